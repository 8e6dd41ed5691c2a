import { dayAndTime } from "../format";
import { t } from "../i18n";

export interface Requirement {
  inviteRequired: boolean;
  /** The account service's message to the user about invitations. */
  notice?: string | null;
}

export interface Device {
  deviceId: string;
  label?: string | null;
  online: boolean;
  lastSeenAt?: string | null;
  createdAt?: string | null;
}

/** Sent by the account service if the account is already signed in on as many computers as allowed. */
export interface DeviceLimit {
  maxDevices: number;
  devices: Device[];
  loginTicket: string;
}

export interface Form {
  phone: string;
  code: string;
  /** Whether this phone number needs an invitation code. Null until the account service has been asked. */
  requirement: Requirement | "asking" | "failed" | null;
  /** An invitation code that the account service has accepted. It is only valid for this phone number. */
  invitation: { code: string; phone: string } | null;
  /** The user has closed the invitation dialog without entering a code. */
  dismissed: boolean;
  /** Set if the user has proved the phone number, but still needs an invitation code to register it. */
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

/** The time between two text messages. */
export const resendAfterSeconds = 60;

export const digits = (text: string, most: number) => text.replace(/\D/g, "").slice(0, most);
export const isPhone = (phone: string) => /^1[3-9]\d{9}$/.test(phone);

/** Returns what is wrong with the phone number, or null. */
export function phoneProblem({
  phone,
  requirement,
}: Form): "login.phoneWrong" | "login.registrationCheckFailed" | null {
  if (phone.length === 11 && !isPhone(phone)) return "login.phoneWrong";
  return requirement === "failed" ? "login.registrationCheckFailed" : null;
}

/** Changes the phone number. This resets the form, except for the code. */
export const withPhone = ({ code }: Form, typed: string): Form => ({
  ...emptyForm,
  phone: digits(typed, 11),
  code,
});

export const withCode = (form: Form, typed: string): Form => ({ ...form, code: digits(typed, 6) });

const known = ({ requirement }: Form) => (typeof requirement === "object" ? requirement : null);

/** Returns the invitation code to send, or undefined if there is none or none is needed. */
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

/** Returns the name by which the user recognises this computer in lists. */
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
