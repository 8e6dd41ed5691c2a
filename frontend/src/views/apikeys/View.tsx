import { useQuery } from "@tanstack/react-query";
import { Copy, KeyRound, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { request } from "../../account/client";
import { originInUse, routeView } from "../../account/routes/state";
import { dayAndTime } from "../../format";
import { t } from "../../i18n";
import { workspaceId } from "../../session/session";
import { ActionDialog } from "../../ui/ActionDialog";
import { Answer } from "../../ui/Answer";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { copyText } from "../../ui/copy";
import { Dialog } from "../../ui/Dialog";
import { TextField } from "../../ui/fields";
import { Page } from "../../ui/Page";
import { Row } from "../../ui/Row";
import { Empty } from "../../ui/states";
import { Table } from "../../ui/Table";
import { useWatched } from "../../watched";

interface ApiKey {
  id: string;
  name: string;
  /** The first characters of the key, to tell keys apart. */
  prefix: string;
  createdAt: string;
  lastUsedAt: string | null;
}

export default function ApiKeys() {
  const workspace = useWatched(workspaceId);
  const keys = useQuery({
    queryKey: ["apikeys", workspace],
    queryFn: () => request<{ keys: ApiKey[] }>("GET", "/api/relay/api-keys"),
  });
  const [creating, setCreating] = useState(false);
  const [deleting, setDeleting] = useState<ApiKey | null>(null);
  const [secret, setSecret] = useState<string | null>(null);

  const create = async (name: string) => {
    const created = await request<{ secret: string }>("POST", "/api/relay/api-keys", { body: { name } });
    setCreating(false);
    setSecret(created.secret);
    await keys.refetch();
  };
  const remove = async ({ id }: ApiKey) => {
    await request("DELETE", `/api/relay/api-keys/${encodeURIComponent(id)}`);
    setDeleting(null);
    await keys.refetch();
  };
  const createButton = (
    <Button look="primary" icon={<Plus size={15} aria-hidden />} onClick={() => setCreating(true)}>
      {t("apikeys.create")}
    </Button>
  );
  return (
    <Page title={t("tile.apikeys")} intro={t("apikeys.intro")} actions={createButton}>
      <Card>
        <Address />
        <hr className="my-3 border-line" />
        <Answer query={keys} failed={t("apikeys.failed")}>
          {({ keys }) =>
            keys.length === 0 ? (
              <Empty icon={<KeyRound size={20} aria-hidden />} title={t("apikeys.none")}>
                {t("apikeys.noneText")}
              </Empty>
            ) : (
              <Table
                label={t("tile.apikeys")}
                rows={keys}
                rowKey={(key) => key.id}
                columns={[
                  { title: t("apikeys.name"), cell: (key) => key.name },
                  {
                    title: t("apikeys.key"),
                    cell: (key) => <code className="text-sm whitespace-nowrap">{key.prefix}…</code>,
                  },
                  { title: t("apikeys.createdAt"), cell: (key) => dayAndTime(key.createdAt) },
                  {
                    title: t("apikeys.lastUsedAt"),
                    cell: (key) => (key.lastUsedAt ? dayAndTime(key.lastUsedAt) : t("apikeys.neverUsed")),
                  },
                  {
                    title: "",
                    number: true,
                    cell: (key) => (
                      <IconButton
                        label={t("apikeys.delete", { name: key.name })}
                        icon={<Trash2 size={15} aria-hidden />}
                        className="-my-1.5 ml-auto"
                        onClick={() => setDeleting(key)}
                      />
                    ),
                  },
                ]}
              />
            )
          }
        </Answer>
      </Card>
      {creating && <CreateDialog onCreate={create} onCancel={() => setCreating(false)} />}
      {deleting && (
        <ActionDialog
          title={t("apikeys.deleteTitle", { name: deleting.name })}
          action={t("common.delete")}
          danger
          onAction={() => remove(deleting)}
          onCancel={() => setDeleting(null)}
        >
          {t("apikeys.deleteText")}
        </ActionDialog>
      )}
      {secret && <SecretDialog secret={secret} onClose={() => setSecret(null)} />}
    </Page>
  );
}

/** Shows the address of Korvel's API, which other programs need in addition to an API key. */
function Address() {
  useWatched(routeView);
  const address = `${originInUse()}/v1`;
  return (
    <Row label={t("apikeys.address")} hint={t("apikeys.addressText")}>
      <code className="text-sm">{address}</code>
      <IconButton
        label={t("apikeys.copyAddress")}
        icon={<Copy size={15} aria-hidden />}
        onClick={() => void copyText(address)}
      />
    </Row>
  );
}

function CreateDialog({
  onCreate,
  onCancel,
}: {
  onCreate: (name: string) => Promise<void>;
  onCancel: () => void;
}) {
  const [name, setName] = useState("");
  return (
    <ActionDialog
      title={t("apikeys.create")}
      action={t("common.create")}
      disabled={!name.trim()}
      onAction={() => onCreate(name.trim())}
      onCancel={onCancel}
    >
      <TextField
        label={t("apikeys.name")}
        placeholder={t("apikeys.namePlaceholder")}
        maxLength={40}
        value={name}
        onChange={setName}
      />
    </ActionDialog>
  );
}

/** Shows a new API key. The user must save it now, because it is never shown again. */
function SecretDialog({ secret, onClose }: { secret: string; onClose: () => void }) {
  return (
    <Dialog
      title={t("apikeys.secretTitle")}
      actions={
        <>
          <Button icon={<Copy size={15} aria-hidden />} data-first onClick={() => void copyText(secret)}>
            {t("common.copy")}
          </Button>
          <Button look="primary" onClick={onClose}>
            {t("apikeys.secretKept")}
          </Button>
        </>
      }
    >
      <p>{t("apikeys.secretText")}</p>
      <code className="mt-4 block rounded-lg bg-sunken px-4 py-3 break-all text-ink">{secret}</code>
    </Dialog>
  );
}

declare module "../../navigation" {
  interface Views {
    apikeys: true;
  }
}
