import { request } from "../account/client";
import { call } from "../native";
import { deviceId } from "../session/device";
import type { Session } from "../session/session";
import { type DeviceLimit, deviceLabel, type Requirement } from "./rules";

const post = <Answer>(path: string, body: object) =>
  request<Answer>("POST", `/api/auth/${path}`, { as: "nobody", body });

export const askRequirement = (phone: string) => post<Requirement>("registration-requirement", { phone });

export const checkInvitation = (phone: string, inviteCode: string) =>
  post<Requirement>("validate-invite-code", { phone, inviteCode });

/** Sends a code as a text message. In development, the service returns the code instead. */
export const sendCode = (phone: string, inviteCode?: string) =>
  post<{ devCode?: string } | null>("send-code", { phone, purpose: "login", inviteCode });

export type Verified =
  | Session
  | { deviceLimit: DeviceLimit }
  | { inviteRequired: { registerTicket: string; notice?: string | null } };

interface Proof {
  phone: string;
  code: string;
  inviteCode?: string;
  kickDeviceId?: string;
  loginTicket?: string;
}

export async function verify(
  proof: Proof | { registerTicket: string; inviteCode: string },
): Promise<Verified> {
  const label = await call("get_machine_label").then(deviceLabel, () => null);
  return post<Verified>("verify", {
    ...proof,
    deviceId: await deviceId(),
    client: "desktop",
    deviceLabel: label,
  });
}
