// Places names in two passes: one that lost its place to a more important name may still find another near by.
import type { LabelCandidate } from "../markTiles/labelCandidate.ts";
import { type PixelBox, toWorldPixels } from "../shapes/worldPixels.ts";
import { displaceLabels, type LabelObstacles } from "./displaceLabels.ts";
import { contest, type KeptLabels, type LabelTile, liesIn, ownLabels } from "./keepLabels.ts";
import { fixedNear } from "./labelOffset.ts";

export function placeNames(names: readonly LabelCandidate[], obstacles: LabelObstacles, tile: LabelTile): KeptLabels {
  const { z } = tile;
  const first = contest(displaceLabels(names, obstacles, z), z);
  // Names are matched by their properties object itself, which displaceLabels must therefore hand
  // on uncopied. fixedNear may replace it, so it has to come after the matching.
  const standing = new Set(first.kept.map(({ feature }) => feature.properties));
  const others = names.filter(({ feature }) => !standing.has(feature.properties));
  const taken = first.kept.map(({ point, width, height }): PixelBox => {
    const [x, y] = toWorldPixels(point[0], point[1], z);
    return { x, y, hw: width / 2, hh: height / 2 };
  });
  // Names that stand become fixed obstacles, so the second pass goes round them and cannot unseat
  // them.
  const left = { ...obstacles, fixed: [...obstacles.fixed, ...taken] };
  const second = contest(displaceLabels(others, left, z), z);
  const named = new Map(names.map(({ feature, point }) => [feature.properties, point]));
  const kept = [...first.kept, ...second.kept].map((label) =>
    fixedNear(label, named.get(label.feature.properties) ?? label.point, z),
  );
  // Losers of the first contest were tried again, so counting the second's dropped names counts
  // none twice. The tile that holds the fixed point gives the name, even if it is written across
  // the border.
  return ownLabels({ kept, dropped: second.dropped }, liesIn(tile));
}
