import { queryOptions } from "@tanstack/react-query";
import { request } from "../account/client";
import { outage } from "../account/outage";
import { parseJson } from "../json";
import { queries } from "../queries";
import { modelNames } from "../relays/injection";

const key = "korvel.catalogDefaultModels";

/** The models that Korvel's service offers. */
export const defaultModelsQuery = queryOptions({
  queryKey: ["catalog", "models"],
  queryFn: async () => {
    const { models } = await request<{ models: { id: string }[] }>("GET", "/api/relay/models", {
      as: "nobody",
    });
    const ids = modelNames(models.map(({ id }) => id));
    localStorage.setItem(key, JSON.stringify(ids));
    return ids;
  },
  staleTime: 60_000,
});

/** Returns the models of Korvel's service, or the last known ones if it doesn't answer. */
export const readDefaultModels = async (): Promise<string[]> => {
  // During an outage, a request could take half a minute to fail.
  if (outage.get()) return storedModels();
  return queries
    .fetchQuery(defaultModelsQuery)
    .catch(() => queries.getQueryData(defaultModelsQuery.queryKey) ?? storedModels());
};

export const storedModels = () => modelNames(parseJson(localStorage.getItem(key) ?? ""));
