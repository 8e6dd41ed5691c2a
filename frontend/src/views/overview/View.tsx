import { useQuery } from "@tanstack/react-query";
import { ThemeChoice } from "../../app/Frame";
import { t } from "../../i18n";
import { call } from "../../native";
import { program } from "../../shell";
import { Card } from "../../ui/Card";
import { Failed, Loading } from "../../ui/states";

export function Overview() {
  const facts = useQuery({
    queryKey: ["overview", "facts"],
    queryFn: async () => ({ version: await program.version(), dev: await call("network_route_is_dev") }),
  });
  return (
    <>
      <header className="mb-6 flex items-start justify-between gap-4">
        <div>
          <h1 className="text-xl">{t("overview.title")}</h1>
          <p className="text-ink-soft">{t("overview.intro")}</p>
        </div>
        <ThemeChoice />
      </header>
      <Card>
        {facts.isPending && <Loading />}
        {facts.isError && (
          <Failed title={t("overview.failed")} reason={String(facts.error)} onRetry={() => facts.refetch()} />
        )}
        {facts.isSuccess && (
          <dl className="grid grid-cols-2 gap-6">
            <Fact name={t("overview.version")} value={facts.data.version} />
            <Fact
              name={t("overview.routes")}
              value={facts.data.dev ? t("overview.routes.dev") : t("overview.routes.live")}
            />
          </dl>
        )}
      </Card>
    </>
  );
}

function Fact({ name, value }: { name: string; value: string }) {
  return (
    <div>
      <dt className="text-sm text-ink-faint">{name}</dt>
      <dd className="mt-0.5 text-lg font-medium tabular-nums">{value}</dd>
    </div>
  );
}
