import { t } from "../i18n";
import { tell } from "../ui/questions";
import { oneByOne } from "../waiting";
import { StoredText } from "../watched";

/** The damaged file that the user knows of. */
const known = new StoredText("korvel.damagedZelvoStore", "");

const inTurn = oneByOne();

/** Comes again until the user has read it. */
export const tellOfDamage = (file: string) =>
  inTurn(async () => {
    if (file === known.get()) return;
    const [title, text] = [t("zelvo.storeDamaged.title"), t("zelvo.storeDamaged.text", { file })];
    if (await tell({ title, text })) known.set(file);
  });
