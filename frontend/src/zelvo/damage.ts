import { t } from "../i18n";
import { tell } from "../ui/questions";
import { oneByOne } from "../waiting";
import { StoredText } from "../watched";

/** The damaged file whose notice the user has confirmed last. */
const known = new StoredText("korvel.damagedZelvoStore", "");

const inTurn = oneByOne();

/**
 * Tells the user that Zelvo's data was damaged. Every call repeats the message until the user has confirmed
 * it.
 */
export const tellOfDamage = (file: string) =>
  inTurn(async () => {
    if (file === known.get()) return;
    const [title, text] = [t("zelvo.storeDamaged.title"), t("zelvo.storeDamaged.text", { file })];
    if (await tell({ title, text })) known.set(file);
  });
