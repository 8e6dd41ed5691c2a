import { deployment } from "../deployment";
import { t } from "../i18n";
import code from "../images/wechat-qr.png";
import { openAddress } from "../desktop/openAddress";
import { Button } from "../ui/Button";
import { Dialog } from "../ui/Dialog";

export function SupportDialog({ onClose }: { onClose: () => void }) {
  return (
    <Dialog
      title={t("menu.support")}
      onClose={onClose}
      actions={
        <Button data-first onClick={() => openAddress(`${deployment.website}/support`)}>
          {t("support.website")}
        </Button>
      }
    >
      <p>{t("support.text")}</p>
      <img src={code} alt="" className="mx-auto mt-4 size-44 rounded-lg border border-line" />
      <p className="mt-2 text-center text-sm text-ink-faint">{t("support.code")}</p>
    </Dialog>
  );
}
