import { useQuery } from "@tanstack/react-query";
import { Pencil, UserMinus, UserPlus } from "lucide-react";
import { useMemo, useState } from "react";
import { useWorkspace, type Workspace, workspacesQuery } from "../../account/overview";
import { isActive, type Seat, type TeamBilling, teamBillingQuery } from "../../account/team";
import { day, yuan } from "../../format";
import { t } from "../../i18n";
import { openView } from "../../navigation";
import { queries } from "../../queries";
import { switchWorkspace } from "../../service/workspace";
import { session, workspaceId } from "../../session/session";
import { isPhone } from "../../signin/rules";
import { ActionDialog } from "../../ui/ActionDialog";
import { Answer } from "../../ui/Answer";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Select, Switch, TextField } from "../../ui/fields";
import { LongList } from "../../ui/LongList";
import { Badge } from "../../ui/Notice";
import { Page } from "../../ui/Page";
import { Empty } from "../../ui/states";
import { Table } from "../../ui/Table";
import { useWatched } from "../../watched";
import { type Member, teamService } from "./service";

/** The view of a team: its members and, for the owner, its seats and settings. */
export default function Team({ target }: { target: string | null }) {
  const teams = useQuery(workspacesQuery);
  const selected = useWorkspace().team;
  const team = teams.data?.workspaces.find(({ id }) => id === target) ?? selected;
  if (team) return <OpenTeam key={team.id} team={team} />;
  return (
    <Page title={t("team.title")}>
      <Card>
        <Answer query={teams} failed={t("team.failed")}>
          {() => (
            <Empty icon={<UserPlus size={20} aria-hidden />} title={t("team.gone")}>
              {t("team.goneText")}
            </Empty>
          )}
        </Answer>
      </Card>
    </Page>
  );
}

type Open =
  | { kind: "invite" | "rename" | "leave" | "delete" }
  | { kind: "remark" | "remove"; member: Member }
  | { kind: "seat"; seat: Seat };

function OpenTeam({ team }: { team: Workspace }) {
  const service = useMemo(() => teamService(team.id), [team.id]);
  const owner = team.role === "owner";
  const selected = useWatched(workspaceId) === team.id;
  const members = useQuery({ queryKey: ["team", team.id, "members"], queryFn: service.members });
  const billing = useQuery(teamBillingQuery(team.id));
  const [open, setOpen] = useState<Open | null>(null);
  const close = () => setOpen(null);

  /** Waits until a change to the team is saved. Then closes the dialog and reads the team again. */
  const change = async (run: Promise<unknown>) => {
    await run;
    close();
    await queries.invalidateQueries({ queryKey: ["team"] });
  };
  const leaveBehind = async (run: Promise<unknown>) => {
    await run;
    if (workspaceId.get() === team.id) await switchWorkspace("personal");
    await openView("overview");
    await queries.invalidateQueries({ queryKey: ["team"] });
  };
  const nameOf = (userId: string | null) => {
    const member = members.data?.members.find((each) => each.userId === userId);
    return member ? member.remark || member.phone : "";
  };

  return (
    <Page
      title={team.name}
      intro={owner ? t("team.introOwner") : t("team.introMember")}
      actions={
        owner && (
          <>
            <Button icon={<Pencil size={14} aria-hidden />} onClick={() => setOpen({ kind: "rename" })}>
              {t("team.rename")}
            </Button>
            <Button
              look="primary"
              icon={<UserPlus size={15} aria-hidden />}
              onClick={() => setOpen({ kind: "invite" })}
            >
              {t("team.invite")}
            </Button>
          </>
        )
      }
    >
      <Card title={t("team.members")}>
        <Answer query={members} failed={t("team.membersFailed")}>
          {({ members }) => <Members members={members} owner={owner} onOpen={setOpen} />}
        </Answer>
      </Card>
      {owner && (
        <Card title={t("team.seats")} action={billing.data && <Balance billing={billing.data} />}>
          <Answer query={billing} failed={t("team.seatsFailed")}>
            {({ seats }) =>
              seats.length === 0 ? (
                <Empty
                  icon={<UserPlus size={20} aria-hidden />}
                  title={t("team.noSeats")}
                  action={
                    <Button
                      onClick={() => (selected ? openView("billing") : switchWorkspace(team.id, "billing"))}
                    >
                      {t(selected ? "team.buySeats" : "team.buySeatsThere")}
                    </Button>
                  }
                >
                  {t("team.noSeatsText")}
                </Empty>
              ) : (
                <Table
                  label={t("team.seats")}
                  rows={seats}
                  rowKey={(seat) => seat.id}
                  columns={[
                    { title: t("team.plan"), cell: (seat) => seat.plan?.name ?? "—" },
                    {
                      title: t("team.seatUser"),
                      cell: (seat) => nameOf(seat.assignedUserId) || <Badge>{t("team.seatFree")}</Badge>,
                    },
                    {
                      title: t("team.seatUntil"),
                      cell: (seat) =>
                        isActive(seat) ? (
                          day(seat.expiresAt)
                        ) : (
                          <Badge tone="warn">{t("team.seatOver")}</Badge>
                        ),
                    },
                    {
                      title: "",
                      number: true,
                      cell: (seat) =>
                        isActive(seat) && (
                          <Button
                            look="quiet"
                            className="-my-1.5"
                            onClick={() => setOpen({ kind: "seat", seat })}
                          >
                            {t("team.seatChange")}
                          </Button>
                        ),
                    },
                  ]}
                />
              )
            }
          </Answer>
        </Card>
      )}
      <Card>
        <div className="flex items-center justify-between gap-4">
          <div className="text-ink-soft">{owner ? t("team.deleteText") : t("team.leaveText")}</div>
          <Button onClick={() => setOpen({ kind: owner ? "delete" : "leave" })}>
            {owner ? t("team.delete") : t("team.leave")}
          </Button>
        </div>
      </Card>

      {open?.kind === "invite" && (
        <TextDialog
          title={t("team.invite")}
          action={t("team.inviteAction")}
          label={t("login.phone")}
          clean={(typed) => typed.replace(/\D/g, "").slice(0, 11)}
          allowed={isPhone}
          onAction={(phone) => change(service.invite(phone))}
          onCancel={close}
        />
      )}
      {open?.kind === "rename" && (
        <TextDialog
          title={t("team.rename")}
          action={t("common.save")}
          label={t("team.name")}
          start={team.name}
          clean={(typed) => typed.slice(0, 40)}
          allowed={(name) => name !== "" && name !== team.name}
          onAction={(name) => change(service.rename(name))}
          onCancel={close}
        />
      )}
      {open?.kind === "remark" && (
        <TextDialog
          title={t("team.remark")}
          action={t("common.save")}
          label={t("team.remark")}
          start={open.member.remark ?? ""}
          clean={(typed) => typed.slice(0, 40)}
          onAction={(remark) => change(service.setRemark(open.member.userId, remark))}
          onCancel={close}
        />
      )}
      {open?.kind === "remove" && (
        <ActionDialog
          title={t("team.removeTitle", { name: open.member.remark || open.member.phone })}
          action={t("team.remove")}
          danger
          onAction={() => change(service.remove(open.member.userId))}
          onCancel={close}
        >
          {t("team.removeText")}
        </ActionDialog>
      )}
      {open?.kind === "seat" && (
        <SeatDialog
          seat={open.seat}
          members={members.data?.members ?? []}
          onAction={(userId) =>
            change(userId ? service.giveSeat(open.seat.id, userId) : service.takeSeat(open.seat.id))
          }
          onCancel={close}
        />
      )}
      {open?.kind === "leave" && (
        <ActionDialog
          title={t("team.leaveTitle", { name: team.name })}
          action={t("team.leave")}
          danger
          onAction={() => leaveBehind(service.leave())}
          onCancel={close}
        >
          {t("team.leaveText")}
        </ActionDialog>
      )}
      {open?.kind === "delete" && (
        <DeleteDialog
          name={team.name}
          balanceFen={billing.data?.balance.amountFen ?? 0}
          onAction={(forfeit) => leaveBehind(service.delete(team.name, forfeit))}
          onCancel={close}
        />
      )}
    </Page>
  );
}

const Balance = ({ billing }: { billing: TeamBilling }) => (
  <span className="text-ink-soft tabular-nums">
    {t("team.balance", { amount: yuan(billing.balance.amountFen) })}
  </span>
);

interface MembersProps {
  members: Member[];
  owner: boolean;
  onOpen: (open: Open) => void;
}

function Members({ members, owner, onOpen }: MembersProps) {
  const self = useWatched(session).current?.user.id;
  return (
    <LongList itemHeight={49} className="divide-y divide-line border-line not-last:border-b">
      {members.map((member) => (
        <li key={member.userId} className="flex min-h-12 items-center gap-3 py-1.5">
          <span className="min-w-0 flex-1">
            <span className="font-medium">{member.remark || member.phone}</span>
            {member.remark && (
              <span className="ml-2 text-sm text-ink-faint tabular-nums">{member.phone}</span>
            )}
          </span>
          {member.role === "owner" && <Badge tone="accent">{t("team.owner")}</Badge>}
          {member.userId === self && <Badge>{t("team.you")}</Badge>}
          {owner && (
            <IconButton
              label={t("team.remark")}
              icon={<Pencil size={14} aria-hidden />}
              onClick={() => onOpen({ kind: "remark", member })}
            />
          )}
          {owner && member.role !== "owner" && (
            <IconButton
              label={t("team.remove")}
              icon={<UserMinus size={15} aria-hidden />}
              onClick={() => onOpen({ kind: "remove", member })}
            />
          )}
        </li>
      ))}
    </LongList>
  );
}

interface TextDialogProps {
  title: string;
  action: string;
  label: string;
  start?: string;
  clean: (typed: string) => string;
  allowed?: (text: string) => boolean;
  onAction: (text: string) => Promise<void>;
  onCancel: () => void;
}

function TextDialog({ label, start = "", clean, allowed = () => true, onAction, ...rest }: TextDialogProps) {
  const [text, setText] = useState(start);
  return (
    <ActionDialog {...rest} disabled={!allowed(text.trim())} onAction={() => onAction(text.trim())}>
      <TextField label={label} value={text} onChange={(typed) => setText(clean(typed))} />
    </ActionDialog>
  );
}

interface SeatDialogProps {
  seat: Seat;
  members: Member[];
  onAction: (userId: string) => Promise<void>;
  onCancel: () => void;
}

function SeatDialog({ seat, members, onAction, onCancel }: SeatDialogProps) {
  const [userId, setUserId] = useState(seat.assignedUserId ?? "");
  const people = members.map((member) => ({ value: member.userId, label: member.remark || member.phone }));
  return (
    <ActionDialog
      title={t("team.seatChange")}
      action={t("common.save")}
      disabled={userId === (seat.assignedUserId ?? "")}
      onAction={() => onAction(userId)}
      onCancel={onCancel}
    >
      <Select
        label={t("team.seatUser")}
        value={userId}
        options={[{ value: "", label: t("team.seatFree") }, ...people]}
        onChange={setUserId}
      />
    </ActionDialog>
  );
}

interface DeleteDialogProps {
  name: string;
  balanceFen: number;
  onAction: (forfeit: boolean) => Promise<void>;
  onCancel: () => void;
}

/** To delete a team, the owner has to type its name and give up the remaining balance. */
function DeleteDialog({ name, balanceFen, onAction, onCancel }: DeleteDialogProps) {
  const [typed, setTyped] = useState("");
  const [forfeit, setForfeit] = useState(false);
  return (
    <ActionDialog
      title={t("team.deleteTitle", { name })}
      action={t("team.delete")}
      danger
      disabled={typed.trim() !== name || (balanceFen > 0 && !forfeit)}
      onAction={() => onAction(forfeit)}
      onCancel={onCancel}
    >
      <p className="mb-4">{t("team.deleteText")}</p>
      <TextField label={t("team.deleteName", { name })} value={typed} onChange={setTyped} />
      {balanceFen > 0 && (
        <Switch label={t("team.forfeit", { amount: yuan(balanceFen) })} on={forfeit} onChange={setForfeit} />
      )}
    </ActionDialog>
  );
}

declare module "../../navigation" {
  interface Views {
    team: true;
  }
}
