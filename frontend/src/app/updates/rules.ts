export interface Offer {
  version: string;
  notes: string;
}

/** Returns a negative number if `a` is the older version. "1.2.0-beta" is older than "1.2.0". */
export function compareVersions(a: string, b: string): number {
  const [left, right] = [parts(a), parts(b)];
  for (const index of [0, 1, 2]) {
    const difference = (left.numbers[index] ?? 0) - (right.numbers[index] ?? 0);
    if (difference) return difference;
  }
  if (left.suffix === right.suffix) return 0;
  if (!left.suffix || !right.suffix) return left.suffix ? -1 : 1;
  return left.suffix < right.suffix ? -1 : 1;
}

function parts(version: string) {
  const [, numbers = "", suffix = ""] = /^v?([\d.]*)(?:-([^+]*))?/.exec(version.trim()) ?? [];
  return { numbers: numbers.split(".").map(Number), suffix };
}

export const isSameOffer = (a: Offer | null, b: Offer | null) =>
  a?.version === b?.version && a?.notes.trim() === b?.notes.trim();

/** Returns the release notes, or null if they contain nothing but the version. */
export function notesWorthReading({ notes }: Offer): string | null {
  const text = notes.trim();
  return text && !/^(korvel\s*)?v?\d+(\.\d+)*(-[\w.]+)?$/i.test(text) ? text : null;
}
