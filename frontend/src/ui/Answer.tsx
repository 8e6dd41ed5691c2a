import type { UseQueryResult } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { t } from "../i18n";
import { Problem, textOf } from "../problem";
import { Held, type HeldPlace } from "./Held";
import { Failed, Loading } from "./states";

interface Props<Data> {
  query: UseQueryResult<Data>;
  /** What can't be shown when reading fails. */
  failed: string;
  /** What stands there while the service can't be reached. */
  offline?: string;
  /** Given where something stands below, which would jump. */
  held?: HeldPlace;
  children: (data: Data) => ReactNode;
}

/** What a query has read, or what stands in its place. A failed refresh keeps what is there. */
export function Answer<Data>({ query, failed, offline, held, children }: Props<Data>) {
  if (held && (query.data !== undefined || !query.error))
    return <Held {...held}>{query.data === undefined ? undefined : children(query.data)}</Held>;
  if (query.data !== undefined) return children(query.data);
  if (!query.error) return <Loading />;
  if (query.error instanceof Problem && query.error.toldAbove)
    return <p className="py-10 text-center text-ink-faint">{offline ?? t("common.notYet")}</p>;
  return <Failed title={failed} reason={textOf(query.error)} onRetry={() => query.refetch()} />;
}
