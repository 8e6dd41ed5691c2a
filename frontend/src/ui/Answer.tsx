import type { UseQueryResult } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { t } from "../i18n";
import { Problem, textOf } from "../problem";
import { Boundary } from "./Boundary";
import { classes } from "./classes";
import { Notice } from "./Notice";
import { ReservedSpace } from "./ReservedSpace";
import { Failed, Loading } from "./states";

interface Props<Data> {
  query: UseQueryResult<Data>;
  /** The title of the message when the query fails. */
  failed: string;
  /** An additional button in the message about a failed query, beside the one for trying again. */
  instead?: ReactNode;
  /** The text while the account service can't be reached. */
  offline?: string;
  /**
   * Reserves the content's last height while the data is being read, so that nothing below jumps. The height
   * is stored under this key.
   */
  heightKey?: string;
  firstHeight?: number;
  /** Shown while the data is being read. The default is a placeholder of grey lines. */
  outline?: ReactNode;
  children: (data: Data) => ReactNode;
}

/** Shows the data of a query, or why it failed. If only a refresh fails, the old data stays, with a note. */
export function Answer<Data>({
  query,
  failed,
  instead,
  offline,
  heightKey,
  firstHeight,
  outline,
  children,
}: Props<Data>) {
  const { data, error } = query;
  const shownCentrally = error instanceof Problem && error.shownCentrally;
  const failedFor = (reason: string) => (
    <Failed title={failed} reason={reason} onRetry={() => query.refetch()}>
      {instead}
    </Failed>
  );
  const failure =
    data === undefined &&
    error &&
    (shownCentrally ? (
      <p className={classes("text-center text-ink-faint", heightKey ? "m-auto" : "py-10")}>
        {offline ?? t("common.notYet")}
      </p>
    ) : (
      failedFor(textOf(error))
    ));
  const shown = data !== undefined && (
    <>
      {error && !shownCentrally && (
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
  if (!heightKey) return content || <Loading />;
  return (
    <ReservedSpace
      heightKey={heightKey}
      firstHeight={firstHeight}
      temporary={Boolean(failure)}
      outline={outline}
    >
      {content || undefined}
    </ReservedSpace>
  );
}

const Drawn = ({ children }: { children: () => ReactNode }) => children();
