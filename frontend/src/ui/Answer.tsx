import type { UseQueryResult } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { t } from "../i18n";
import { Problem, textOf } from "../problem";
import { Boundary } from "./Boundary";
import { classes } from "./classes";
import { Held } from "./Held";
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
  /** Given where something stands below, which would jump: the name of this place. */
  held?: string;
  firstHeight?: number;
  /** Drawn there in place of lines while it is being read. */
  outline?: ReactNode;
  children: (data: Data) => ReactNode;
}

/** What a query has read, or what stands in its place. A failed refresh keeps what is there, and says so. */
export function Answer<Data>({
  query,
  failed,
  instead,
  offline,
  held,
  firstHeight,
  outline,
  children,
}: Props<Data>) {
  const { data, error } = query;
  const toldOnce = error instanceof Problem && error.toldOnce;
  const failedFor = (reason: string) => (
    <Failed title={failed} reason={reason} onRetry={() => query.refetch()}>
      {instead}
    </Failed>
  );
  const failure =
    data === undefined &&
    error &&
    (toldOnce ? (
      <p className={classes("text-center text-ink-faint", held ? "m-auto" : "py-10")}>
        {offline ?? t("common.notYet")}
      </p>
    ) : (
      failedFor(textOf(error))
    ));
  const shown = data !== undefined && (
    <>
      {error && !toldOnce && (
        <Notice tone="warn" className="mb-3">
          {t("common.notRefreshed", { reason: textOf(error) })}
        </Notice>
      )}
      <Boundary of={data} instead={failedFor(t("error.unexpected"))}>
        <Drawn>{() => children(data)}</Drawn>
      </Boundary>
    </>
  );
  const content = failure || shown;
  if (!held) return content || <Loading />;
  return (
    <Held name={held} firstHeight={firstHeight} makeshift={Boolean(failure)} outline={outline}>
      {content || undefined}
    </Held>
  );
}

const Drawn = ({ children }: { children: () => ReactNode }) => children();
