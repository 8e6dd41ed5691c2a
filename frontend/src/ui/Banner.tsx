import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";

/** A message at the window's lower edge that concerns every view. Its buttons are the children. */
export function Banner({ text, children }: { text: string; children?: ReactNode }) {
  return (
    <div
      role="status"
      className="flex shrink-0 items-center justify-center gap-3 bg-warn-soft px-4 py-1.5 text-warn"
    >
      <TriangleAlert size={16} aria-hidden className="shrink-0" />
      <span className="min-w-0">{text}</span>
      {children}
    </div>
  );
}
