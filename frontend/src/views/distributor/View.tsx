import { useQuery } from "@tanstack/react-query";
import { Copy, Ticket } from "lucide-react";
import { useState } from "react";
import { request } from "../../account/client";
import { count, day, yuan } from "../../format";
import { t } from "../../i18n";
import { ActionDialog } from "../../ui/ActionDialog";
import { Answer } from "../../ui/Answer";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { copyText } from "../../ui/copy";
import { Select } from "../../ui/fields";
import { Figure } from "../../ui/Figure";
import { Badge } from "../../ui/Notice";
import { Page } from "../../ui/Page";
import { Table } from "../../ui/Table";

interface Summary {
  unsettledFen: number;
  settledFen: number;
  downlines: number;
  /** The kinds of redeem codes that this distributor may create. */
  codeKinds: { kind: string; name: string }[];
}

interface Code {
  code: string;
  name: string;
  createdAt: string;
  usedAt: string | null;
}

interface Downline {
  userId: string;
  phone: string;
  joinedAt: string;
  earnedFen: number;
}

interface Settlement {
  id: string;
  amountFen: number;
  settledAt: string;
}

const read =
  <Answer,>(path: string, needs: object) =>
  () =>
    request<Answer>("GET", `/api/distributor${path}`, { needs });

export default function Distributor() {
  const summary = useQuery({
    queryKey: ["distributor"],
    queryFn: read<Summary>("", { unsettledFen: 0, settledFen: 0, downlines: 0, codeKinds: [{}] }),
  });
  const codes = useQuery({
    queryKey: ["distributor", "codes"],
    queryFn: read<{ codes: Code[] }>("/codes", { codes: [{}] }),
  });
  const downlines = useQuery({
    queryKey: ["distributor", "downlines"],
    queryFn: read<{ downlines: Downline[] }>("/downlines", { downlines: [{}] }),
  });
  const settlements = useQuery({
    queryKey: ["distributor", "settlements"],
    queryFn: read<{ settlements: Settlement[] }>("/settlements", { settlements: [{}] }),
  });
  const [creating, setCreating] = useState(false);
  const kinds = summary.data?.codeKinds ?? [];

  const create = async (kind: string) => {
    await request("POST", "/api/distributor/codes", { body: { kind } });
    setCreating(false);
    await codes.refetch();
  };
  return (
    <Page
      title={t("tile.distributor")}
      intro={t("distributor.intro")}
      actions={
        <Button
          look="primary"
          icon={<Ticket size={15} aria-hidden />}
          disabled={kinds.length === 0}
          onClick={() => setCreating(true)}
        >
          {t("distributor.create")}
        </Button>
      }
    >
      <Card>
        <Answer query={summary} failed={t("distributor.failed")} heightKey="distributor.summary">
          {({ unsettledFen, settledFen, downlines }) => (
            <dl className="grid grid-cols-3 gap-4">
              <Figure name={t("distributor.unsettled")} value={yuan(unsettledFen)} />
              <Figure name={t("distributor.settled")} value={yuan(settledFen)} />
              <Figure name={t("distributor.downlines")} value={count(downlines)} />
            </dl>
          )}
        </Answer>
      </Card>
      <Card title={t("distributor.codes")}>
        <Answer query={codes} failed={t("distributor.failed")} heightKey="distributor.codes">
          {({ codes }) => (
            <Rows
              label={t("distributor.codes")}
              rows={codes}
              rowKey={(row) => row.code}
              columns={[
                { title: t("distributor.code"), cell: (row) => <code className="text-sm">{row.code}</code> },
                { title: t("distributor.worth"), cell: (row) => row.name },
                { title: t("distributor.createdAt"), cell: (row) => day(row.createdAt) },
                {
                  title: "",
                  number: true,
                  cell: (row) =>
                    row.usedAt ? (
                      <Badge>{t("distributor.used")}</Badge>
                    ) : (
                      <IconButton
                        label={t("common.copy")}
                        icon={<Copy size={15} aria-hidden />}
                        className="-my-1.5 ml-auto"
                        onClick={() => void copyText(row.code)}
                      />
                    ),
                },
              ]}
            />
          )}
        </Answer>
      </Card>
      <Card title={t("distributor.downlines")}>
        <Answer query={downlines} failed={t("distributor.failed")} heightKey="distributor.downlines">
          {({ downlines }) => (
            <Rows
              label={t("distributor.downlines")}
              rows={downlines}
              rowKey={(row) => row.userId}
              columns={[
                { title: t("login.phone"), cell: (row) => row.phone },
                { title: t("distributor.joinedAt"), cell: (row) => day(row.joinedAt) },
                { title: t("distributor.earned"), number: true, cell: (row) => yuan(row.earnedFen) },
              ]}
            />
          )}
        </Answer>
      </Card>
      <Card title={t("distributor.settlements")}>
        <Answer query={settlements} failed={t("distributor.failed")}>
          {({ settlements }) => (
            <Rows
              label={t("distributor.settlements")}
              rows={settlements}
              rowKey={(row) => row.id}
              columns={[
                { title: t("distributor.settledAt"), cell: (row) => day(row.settledAt) },
                { title: t("distributor.amount"), number: true, cell: (row) => yuan(row.amountFen) },
              ]}
            />
          )}
        </Answer>
      </Card>
      {creating && <CreateDialog kinds={kinds} onCreate={create} onCancel={() => setCreating(false)} />}
    </Page>
  );
}

function Rows<Row>(props: Parameters<typeof Table<Row>>[0]) {
  if (props.rows.length > 0) return <Table {...props} />;
  return <p className="py-4 text-center text-ink-faint">{t("distributor.none")}</p>;
}

interface CreateProps {
  kinds: Summary["codeKinds"];
  onCreate: (kind: string) => Promise<void>;
  onCancel: () => void;
}

function CreateDialog({ kinds, onCreate, onCancel }: CreateProps) {
  const [kind, setKind] = useState(kinds[0]!.kind);
  return (
    <ActionDialog
      title={t("distributor.create")}
      action={t("common.create")}
      onAction={() => onCreate(kind)}
      onCancel={onCancel}
    >
      <Select
        label={t("distributor.worth")}
        value={kind}
        options={kinds.map(({ kind, name }) => ({ value: kind, label: name }))}
        onChange={setKind}
      />
    </ActionDialog>
  );
}

declare module "../../navigation" {
  interface Views {
    distributor: true;
  }
}
