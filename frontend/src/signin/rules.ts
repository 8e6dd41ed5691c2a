import { dayAndTime } from "../format";
import { t } from "../i18n";

export interface Requirement {
  inviteRequired: boolean;
  /** What the service wants to say about it. */
  notice?: string | null;
}

export interface Device {
  deviceId: string;
  label?: string | null;
  online: boolean;
  lastSeenAt?: string | null;
  createdAt?: string | null;
}

/** The account is in use on as many computers as it may be. */
export interface DeviceLimit {
  maxDevices: number;
  devices: Device[];
  loginTicket: string;
}

export interface Form {
  phone: string;
  code: string;
  /** What the service demands of this number; null until it is asked. */
  requirement: Requirement | "asking" | "failed" | null;
  /** An invitation code that the service accepted, and the number it was accepted for. */
  invitation: { code: string; phone: string } | null;
  /** The user closed the invitation dialog without a code. */
  dismissed: boolean;
  /** The number is proven, and waits for an invitation code to be registered. */
  registerTicket: string | null;
  limit: DeviceLimit | null;
  running: "sending" | "verifying" | null;
}

export const emptyForm: Form = {
  phone: "",
  code: "",
  requirement: null,
  invitation: null,
  dismissed: false,
  registerTicket: null,
  limit: null,
  running: null,
};

/** Between two text messages. */
export const resendAfterSeconds = 60;

export const digits = (text: string, most: number) => text.replace(/\D/g, "").slice(0, most);
export const isPhone = (phone: string) => /^1[3-9]\d{9}$/.test(phone);

/** What is wrong with the number, or null. */
export function phoneProblem({
  phone,
  requirement,
}: Form): "login.phoneWrong" | "login.registrationCheckFailed" | null {
  if (phone.length === 11 && !isPhone(phone)) return "login.phoneWrong";
  return requirement === "failed" ? "login.registrationCheckFailed" : null;
}

/** Another number begins anew, but for the typed code. */
export const withPhone = ({ code }: Form, typed: string): Form => ({
  ...emptyForm,
  phone: digits(typed, 11),
  code,
});

export const withCode = (form: Form, typed: string): Form => ({ ...form, code: digits(typed, 6) });

const known = ({ requirement }: Form) => (typeof requirement === "object" ? requirement : null);

/** The invitation code to send along, if one is demanded and there is one. */
export const inviteCode = (form: Form) =>
  known(form)?.inviteRequired && form.invitation?.phone === form.phone ? form.invitation.code : undefined;

const isInvited = (form: Form) => !known(form)?.inviteRequired || inviteCode(form) !== undefined;

export const asksForInvitation = (form: Form) =>
  form.registerTicket !== null || (isPhone(form.phone) && !isInvited(form));

export const canSendCode = (form: Form) =>
  isPhone(form.phone) && known(form) !== null && isInvited(form) && !form.running;

export const canContinue = (form: Form) =>
  isPhone(form.phone) &&
  known(form) !== null &&
  isInvited(form) &&
  form.code.length >= 4 &&
  !form.running &&
  form.registerTicket === null &&
  form.limit === null;

/** By this the user tells this computer from others. */
export const deviceLabel = (machine: string): string | null =>
  machine.trim().replace(/\s+/g, " ").slice(0, 128) || null;

export function deviceName({ label, deviceId }: Device): string {
  return label || t("devices.unnamed", { id: deviceId.length > 10 ? deviceId.slice(0, 8) : deviceId });
}

export function deviceActivity({ online, lastSeenAt, createdAt }: Device): string {
  const at = lastSeenAt ?? createdAt;
  if (!at) return t(online ? "devices.online" : "devices.offline");
  const time = dayAndTime(at);
  return online ? t("devices.onlineSince", { time }) : t("devices.lastOnline", { time });
}
