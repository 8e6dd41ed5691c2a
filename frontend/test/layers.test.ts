import { expect, test } from "vitest";

/** The page's folders and single files, lowest first. Each may use only those before it. */
const layers = [
  ...["styles.css", "images", "watched", "json", "waiting", "useCountdown", "useMedia"],
  ...["shell", "native", "deployment", "i18n", "problem", "format", "ui"],
  ...["session", "account", "queries", "desktop", "codex", "navigation"],
  ...["relays", "catalog", "service", "zelvo", "signin", "views", "pet", "app", "main"],
];

const layerOf = (file: string) => file.split("/")[0]!.replace(/\.tsx?$/, "");

const sources = import.meta.glob<string>(["../src/**/*.{ts,tsx}", "!**/*.test.*", "!**/samples.*"], {
  query: "?raw",
  import: "default",
  eager: true,
});

/** The imports of each file. All paths are relative to "src". */
const imports = new Map(
  Object.entries(sources).map(([path, text]) => {
    const used = [...text.matchAll(/(?:from|import\(?)\s*"(\.[^"]*)"/g)].map(([, name]) => {
      const { pathname } = new URL(name!.replace(/\/$/, ""), `file://${path.slice(2)}`);
      const end = ["", ".ts", ".tsx", "/index.ts"].find((end) => `..${pathname}${end}` in sources) ?? "";
      return pathname.slice("/src/".length) + end;
    });
    return [path.slice("../src/".length), used];
  }),
);

test("no layer uses a higher one, and no view another", () => {
  const wrong = [...imports].flatMap(([file, used]) =>
    used
      .filter((other) => {
        const [from, to] = [layers.indexOf(layerOf(file)), layers.indexOf(layerOf(other))];
        const sameView = file.split("/")[1] === other.split("/")[1];
        return from < 0 || to < 0 || to > from || (layerOf(other) === "views" && from === to && !sameView);
      })
      .map((other) => `${file} uses ${other}`),
  );
  expect(wrong).toEqual([]);
});

test("no files use each other in a circle", () => {
  const done = new Set<string>();
  const circles: string[] = [];
  const follow = (file: string, way: string[]) => {
    if (way.includes(file)) circles.push([...way.slice(way.indexOf(file)), file].join(" > "));
    else if (!done.has(file)) for (const used of imports.get(file) ?? []) follow(used, [...way, file]);
    done.add(file);
  };
  for (const file of imports.keys()) follow(file, []);
  expect(circles).toEqual([]);
});
