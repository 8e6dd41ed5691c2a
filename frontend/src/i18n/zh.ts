import { account } from "./zh/account";
import { app } from "./zh/app";
import { codex } from "./zh/codex";
import { connection } from "./zh/connection";
import { catalog } from "./zh/catalog";
import { login } from "./zh/login";
import { navigation } from "./zh/navigation";
import { providers } from "./zh/providers";
import { service } from "./zh/service";
import { settings } from "./zh/settings";
import { updates } from "./zh/updates";
import { usage } from "./zh/usage";

/** Every text, by its key. A topic's texts stand in a file of their own. */
export const zh = {
  ...app,
  ...navigation,
  ...updates,
  ...login,
  ...account,
  ...service,
  ...settings,
  ...connection,
  ...codex,
  ...usage,
  ...catalog,
  ...providers,
} as const;
