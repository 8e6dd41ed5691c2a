import { t } from "../i18n";
import { ask } from "../ui/questions";
import { StoredText } from "../watched";

/** The damaged file that the user knows of. */
const known = new StoredText("korvel.damagedZelvoStore", "");

/** Comes again until the user has read it. */
export async function tellOfDamage(file: string) {
  if (file === known.get()) return;
  const [title, text] = [t("zelvo.storeDamaged.title"), t("zelvo.storeDamaged.text", { file })];
  if (await ask({ title, text, yes: t("common.gotIt"), no: null })) known.set(file);
}
