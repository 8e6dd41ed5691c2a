import type { UseQueryResult } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { t } from "../i18n";
import { Problem, textOf } from "../problem";
import { Held, type HeldPlace } from "./Held";
import { Notice } from "./Notice";
import { Failed, Loading } from "./states";

interface Props<Data> {
  query: UseQueryResult<Data>;
  /** What can't be shown when reading fails. */
  failed: string;
  /** Another way out than trying again: a button. */
  instead?: ReactNode;
  /** What stands there while the service can't be reached. */
  offline?: string;
  /** Given where something stands below, which would jump. */
  held?: HeldPlace;
  children: (data: Data) => ReactNode;
}

/** What a query has read, or what stands in its place. A failed refresh keeps what is there, and says so. */
export function Answer<Data>({ query, failed, instead, offline, held, children }: Props<Data>) {
  const { data, error } = query;
  const toldAbove = error instanceof Problem && error.toldAbove;
  if (data === undefined && toldAbove)
    return <p className="py-10 text-center text-ink-faint">{offline ?? t("common.notYet")}</p>;
  if (data === undefined && error)
    return (
      <Failed title={failed} reason={textOf(error)} onRetry={() => query.refetch()}>
        {instead}
      </Failed>
    );

  const shown = data !== undefined && (
    <>
      {error && !toldAbove && (
        <Notice tone="warn" className="mb-3">
          {t("common.notRefreshed", { reason: textOf(error) })}
        </Notice>
      )}
      {children(data)}
    </>
  );
  if (held) return <Held {...held}>{shown || undefined}</Held>;
  return shown || <Loading />;
}
