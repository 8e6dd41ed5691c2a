import { t } from "../i18n";
import { tell } from "../ui/questions";
import { oneByOne } from "../waiting";
import { StoredText } from "../watched";

/** The damaged database file that the user already knows about. No further notice is shown for it. */
const known = new StoredText("korvel.damagedZelvoStore", "");

const inTurn = oneByOne();

/**
 * Tells the user that the database of phones' tasks was damaged, and that the damaged file was kept as
 * `file`. Shows this notice again on every call until the user has confirmed it.
 */
export const tellOfDamage = (file: string) =>
  inTurn(async () => {
    if (file === known.get()) return;
    const [title, text] = [t("zelvo.storeDamaged.title"), t("zelvo.storeDamaged.text", { file })];
    if (await tell({ title, text })) known.set(file);
  });
