import { openAddress } from "../../desktop/openAddress";
import { TextButton } from "../../ui/Button";

/** Shows release notes. Supports only some Markdown: headings, lists, bold text, code and links. */
export function ReleaseNotes({ text }: { text: string }) {
  return text.split("\n").map((line, index) => {
    const [, mark = "", rest = ""] = /^\s*(#{1,6}(?= )|[-*+](?= )|\d+[.)](?= ))?\s*(.*)$/.exec(line) ?? [];
    if (!rest) return null;
    if (mark.startsWith("#"))
      return (
        <h3 key={index} className="mt-3 mb-1 first:mt-0">
          {formatted(rest)}
        </h3>
      );
    return (
      <p key={index} className="flex gap-2">
        {mark && <span aria-hidden>{/\d/.test(mark) ? mark : "•"}</span>}
        <span className="min-w-0 break-words">{formatted(rest)}</span>
      </p>
    );
  });
}

function formatted(text: string) {
  return text.split(/(\*\*.+?\*\*|`[^`]+`|\[[^\]]+\]\(https?:[^)\s]+\))/).map((part, index) => {
    if (index % 2 === 0) return part;
    if (part.startsWith("*")) return <strong key={index}>{part.slice(2, -2)}</strong>;
    if (part.startsWith("`")) return <code key={index}>{part.slice(1, -1)}</code>;
    const [name, address] = part.slice(1, -1).split("](");
    return (
      <TextButton key={index} onClick={() => openAddress(address!)}>
        {name}
      </TextButton>
    );
  });
}
