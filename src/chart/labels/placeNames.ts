// Places names in two passes: one that lost its place to a more important name may still find another near by.
import type { LabelCandidate } from "../markTiles/labelCandidate.ts";
import { type PixelBox, toWorldPixels } from "../shapes/worldPixels.ts";
import { displaceLabels } from "./displaceLabels.ts";
import { contest, inTile, type KeptLabels, type LabelTile, ownLabels } from "./keepLabels.ts";

export interface LabelObstacles {
  /** Never covered. */
  readonly fixed: readonly PixelBox[];
  /** Not covered by letters, and by the air around them where it can be. */
  readonly soft: readonly PixelBox[];
}

export function placeNames(
  names: readonly LabelCandidate[],
  { fixed, soft }: LabelObstacles,
  tile: LabelTile,
): KeptLabels {
  const { z } = tile;
  const first = contest(displaceLabels(names, fixed, soft, z), z);
  const standing = new Set(first.kept.map(({ feature }) => feature.properties));
  const others = names.filter(({ feature }) => !standing.has(feature.properties));
  const taken = first.kept.map(({ point, width, height }): PixelBox => {
    const [x, y] = toWorldPixels(point[0], point[1], z);
    return { x, y, hw: width / 2, hh: height / 2 };
  });
  const second = contest(displaceLabels(others, [...fixed, ...taken], soft, z), z);
  const all = { kept: [...first.kept, ...second.kept], dropped: second.dropped };
  return ownLabels(all, ({ point }) => inTile(tile, point));
}
