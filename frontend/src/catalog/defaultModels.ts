import { queryOptions } from "@tanstack/react-query";
import { request } from "../account/client";
import { parseJson } from "../json";
import { modelNames } from "../providers/injection";
import { queries } from "../queries";

const key = "korvel.catalogDefaultModels";

/** The models of Korvel's relay. */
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

/** The last list that is known holds while the service doesn't answer. */
export const readDefaultModels = (): Promise<string[]> =>
  queries
    .fetchQuery(defaultModelsQuery)
    .catch(() => queries.getQueryData(defaultModelsQuery.queryKey) ?? storedModels());

export const storedModels = () => modelNames(parseJson(localStorage.getItem(key) ?? ""));
