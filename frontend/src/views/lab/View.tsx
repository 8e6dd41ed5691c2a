import { GripVertical, Pin, PinOff } from "lucide-react";
import type { DragEvent } from "react";
import { t } from "../../i18n";
import { entries, openTile } from "../../navigation/entries";
import { movedToCommon, movedToOther, type Tile } from "../../navigation/tiles";
import { useTiles } from "../../navigation/useTiles";
import { IconButton } from "../../ui/Button";
import { Page } from "../../ui/Page";

/** Lists all features in two groups. Those in the upper group also appear in the side bar. */
export default function Lab() {
  const [layout, setLayout] = useTiles();
  const drop = (place: (tile: Tile) => typeof layout) => ({
    onDragOver: (event: DragEvent) => event.preventDefault(),
    onDrop: (event: DragEvent) => {
      event.preventDefault();
      event.stopPropagation();
      const tile = event.dataTransfer.getData("text/plain") as Tile;
      if ([...layout.common, ...layout.other].includes(tile)) setLayout(place(tile));
    },
  });
  return (
    <Page title={t("nav.lab")} intro={t("lab.intro")}>
      <section {...drop((tile) => movedToCommon(layout, tile))}>
        <h2 className="mb-2 text-ink-soft">{t("lab.common")}</h2>
        <div className="grid gap-3 sm:grid-cols-2">
          {layout.common.map((tile, position) => (
            <div key={tile} {...drop((dropped) => movedToCommon(layout, dropped, position))}>
              <TileCard tile={tile} pinned onPin={() => setLayout(movedToOther(layout, tile))} />
            </div>
          ))}
        </div>
      </section>
      {layout.other.length > 0 && (
        <section className="mt-4" {...drop((tile) => movedToOther(layout, tile))}>
          <h2 className="mb-2 text-ink-soft">{t("lab.other")}</h2>
          <div className="grid gap-3 sm:grid-cols-2">
            {layout.other.map((tile) => (
              <TileCard key={tile} tile={tile} onPin={() => setLayout(movedToCommon(layout, tile))} />
            ))}
          </div>
        </section>
      )}
    </Page>
  );
}

function TileCard({ tile, pinned, onPin }: { tile: Tile; pinned?: boolean; onPin: () => void }) {
  const { name, about, Icon } = entries[tile]!;
  return (
    <div
      draggable
      onDragStart={(event) => event.dataTransfer.setData("text/plain", tile)}
      className="group flex items-center gap-1 rounded-xl border border-line bg-surface pr-2 shadow-card transition-colors hover:border-line-strong"
    >
      <button
        type="button"
        onClick={() => openTile(tile)}
        className="flex min-w-0 flex-1 items-center gap-3 p-4 text-left"
      >
        <span className="grid size-9 shrink-0 place-items-center rounded-lg bg-accent-soft text-accent">
          <Icon size={18} aria-hidden />
        </span>
        <span className="min-w-0">
          <span className="block font-medium">{t(name)}</span>
          {about && <span className="block text-sm text-ink-faint">{t(about)}</span>}
        </span>
      </button>
      <IconButton
        label={pinned ? t("lab.unpin") : t("lab.pin")}
        icon={pinned ? <PinOff size={15} aria-hidden /> : <Pin size={15} aria-hidden />}
        onClick={onPin}
      />
      <GripVertical size={15} aria-hidden className="text-line-strong group-hover:text-ink-faint" />
    </div>
  );
}

declare module "../../navigation" {
  interface Views {
    lab: true;
  }
}
