import { create } from "qrcode";
import { useMemo } from "react";

/** A QR code. It is black on white in every theme, because cameras expect that. */
export function QrCode({ label, text }: { label: string; text: string }) {
  const { size, path } = useMemo(() => outline(text), [text]);
  const margin = 2;
  const side = size + 2 * margin;
  return (
    <svg
      role="img"
      aria-label={label}
      viewBox={`${-margin} ${-margin} ${side} ${side}`}
      shapeRendering="crispEdges"
      className="size-full"
    >
      <rect x={-margin} y={-margin} width={side} height={side} fill="#ffffff" />
      <path d={path} fill="#171717" />
    </svg>
  );
}

/** Returns an SVG path in which dark squares that are side by side form one rectangle. */
function outline(text: string) {
  const { size, data } = create(text, { errorCorrectionLevel: "M" }).modules;
  let path = "";
  for (let start = 0, place = 0; place < data.length; place = ++start) {
    if (!data[start]) continue;
    const row = Math.floor(start / size);
    while (start + 1 < (row + 1) * size && data[start + 1]) start++;
    path += `M${place % size} ${row}h${start - place + 1}v1H${place % size}z`;
  }
  return { size, path };
}
