// Places names in two passes: one that lost its place to a more important name may still find another near by.
import type { LabelCandidate } from "../markTiles/labelCandidate.ts";
import { type PixelBox, toWorldPixels } from "../shapes/worldPixels.ts";
import { displaceLabels, type LabelObstacles } from "./displaceLabels.ts";
import { contest, inTile, type KeptLabels, type LabelTile, ownLabels } from "./keepLabels.ts";

export function placeNames(names: readonly LabelCandidate[], obstacles: LabelObstacles, tile: LabelTile): KeptLabels {
  const { z } = tile;
  const first = contest(displaceLabels(names, obstacles, z), z);
  const standing = new Set(first.kept.map(({ feature }) => feature.properties));
  const others = names.filter(({ feature }) => !standing.has(feature.properties));
  const taken = first.kept.map(({ point, width, height }): PixelBox => {
    const [x, y] = toWorldPixels(point[0], point[1], z);
    return { x, y, hw: width / 2, hh: height / 2 };
  });
  const left = { ...obstacles, fixed: [...obstacles.fixed, ...taken] };
  const second = contest(displaceLabels(others, left, z), z);
  const all = { kept: [...first.kept, ...second.kept], dropped: second.dropped };
  return ownLabels(all, ({ point }) => inTile(tile, point));
}
