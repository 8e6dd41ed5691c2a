import { expect, test } from "vitest";
import { readInjections, writeInjections } from "./injection";

const only = (change: object) => ({ enabled: false, customModels: [], modelReasoning: {}, ...change });

test.each<[string, unknown, unknown]>([
  ["nothing", null, {}],
  ["a list of Korvel's models", { work: ["gpt-5.5"], home: [] }, { work: only({ enabled: true }) }],
  [
    "a list of the service's models",
    { version: 2, providers: { work: ["a", " a ", "", 7], home: [] } },
    { work: only({ enabled: true, customModels: ["a"] }), home: only({ enabled: true }) },
  ],
  [
    "today's form, with entries that say nothing",
    {
      version: 3,
      providers: {
        work: {
          enabled: false,
          customModels: ["a"],
          modelReasoning: { a: { efforts: ["high", "low", "huge"] } },
        },
        home: { enabled: false, customModels: [], modelReasoning: { a: { efforts: [] } } },
        korvel: { enabled: true },
      },
    },
    {
      work: only({
        customModels: ["a"],
        modelReasoning: { a: { efforts: ["low", "high"], defaultEffort: null } },
      }),
    },
  ],
])("stored choices of models: %s", (_, stored, expected) => {
  const read = readInjections(stored);
  expect(read).toEqual(expected);
  expect(readInjections(JSON.parse(writeInjections(read) || "null"))).toEqual(expected);
});
