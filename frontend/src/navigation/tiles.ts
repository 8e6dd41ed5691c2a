import type { ViewKey } from ".";

/** A feature in the side bar or the directory: a view, or the tutorials on the website. */
export type Tile = ViewKey | "tutorial";

export interface Layout {
  common: Tile[];
  other: Tile[];
}

const mostCommon = 4;

/**
 * Returns the user's stored arrangement of the tiles. Leaves out tiles that aren't in `shown`, and adds new
 * ones.
 */
export function arranged(
  stored: unknown,
  shown: readonly Tile[],
  isCommonAtFirst: (tile: Tile) => boolean,
): Layout {
  const { common, other } = Object(stored) as Record<string, unknown>;
  const left = new Set<unknown>(shown);
  const known = (list: unknown) =>
    (Array.isArray(list) ? list : []).filter((tile): tile is Tile => left.delete(tile));
  const layout = withoutOverflow({ common: known(common), other: known(other) });
  for (const tile of left as Set<Tile>) {
    const wanted = isCommonAtFirst(tile) && layout.common.length < mostCommon;
    layout[wanted ? "common" : "other"].push(tile);
  }
  return layout;
}

/** Moves a tile to the side bar. If that is full, its last tile goes back to the directory. */
export function movedToCommon({ common, other }: Layout, tile: Tile, position = common.length): Layout {
  const rest = common.filter((each) => each !== tile);
  const at = Math.max(0, Math.min(position, rest.length, mostCommon - 1));
  return withoutOverflow({
    common: rest.toSpliced(at, 0, tile),
    other: other.filter((each) => each !== tile),
  });
}

export function movedToOther({ common, other }: Layout, tile: Tile): Layout {
  return {
    common: common.filter((each) => each !== tile),
    other: [tile, ...other.filter((each) => each !== tile)],
  };
}

const withoutOverflow = ({ common, other }: Layout): Layout => ({
  common: common.slice(0, mostCommon),
  other: [...common.slice(mostCommon), ...other],
});

export const layoutKey = (userId: string, workspace: string, distributor: boolean) =>
  `korvel.moreFeaturesLayout.v1.${[userId, workspace, distributor ? "d" : "n"].map(encodeURIComponent).join(".")}`;
