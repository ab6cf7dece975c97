// Where the signs that spread under a finger stand, each with its label. All in CSS pixels from the tap.
import { type Box, overlaps } from "../../layout/box.ts";
import type { ScreenPoint } from "../map/chartHost.ts";
import { type LabelForm, type LabelledSign, type LabelPlace, placeLabels } from "./placeLabels.ts";
import { assignSlots, type Size, spreadSlots } from "./ringSlots.ts";

/** One of several things under a tap, as the page measured it. */
export interface SpreadThing {
  readonly at: ScreenPoint;
  readonly sign: Size;
  /** What its label may look like; the first is the plain one. */
  readonly forms: readonly LabelForm[];
  /** Its whole label is to be read. */
  readonly isDanger: boolean;
}

export interface ThingPlace {
  readonly sign: Box;
  readonly label: LabelPlace;
}

const TAP: ScreenPoint = { x: 0, y: 0 };
const GAP_PX = 3;
const ROW_GAP_PX = 2;
/** Around a sign, for fingers. */
const AROUND_PX = 4;

/** As near to the tap as can be: with more room for labels only where less leaves one cut that is to be read. */
export function arrangeThings(
  things: readonly SpreadThing[],
  area: Box,
  blocks: readonly Box[],
): readonly ThingPlace[] {
  let best: { readonly places: readonly ThingPlace[]; readonly faults: number } | null = null;
  for (const room of labelRooms(things)) {
    const places = arrangedWith(room, things, area, blocks);
    const faults = faultsOf(places, things, area, blocks);
    if (!best || faults < best.faults) best = { places, faults };
    if (faults === 0) break;
  }
  return best?.places ?? [];
}

/** What is kept free under each sign, the least first. */
function labelRooms(things: readonly SpreadThing[]): readonly Size[] {
  const height = Math.max(0, ...things.map(({ forms }) => forms[0]?.height ?? 0));
  const width = Math.max(0, ...things.map(({ isDanger, forms }) => (isDanger ? 0 : (forms[0]?.width ?? 0))));
  const dangers = things.filter(({ isDanger }) => isDanger).map(({ forms }) => forms.filter(({ isWhole }) => isWhole));
  const whole = (side: "width" | "height"): Size => {
    const least = dangers.flatMap((forms) => [...forms].sort((a, b) => a[side] - b[side]).slice(0, 1));
    return {
      width: Math.max(width, ...least.map((form) => form.width)),
      height: Math.max(height, ...least.map((form) => form.height)),
    };
  };
  return [{ width: 0, height }, { width, height }, ...(dangers.length > 0 ? [whole("width"), whole("height")] : [])];
}

function arrangedWith(
  room: Size,
  things: readonly SpreadThing[],
  area: Box,
  blocks: readonly Box[],
): readonly ThingPlace[] {
  const cell = {
    width: Math.max(room.width, ...things.map(({ sign }) => sign.width + 2 * AROUND_PX)),
    height: Math.max(...things.map(({ sign }) => sign.height)) + ROW_GAP_PX + room.height + 2 * AROUND_PX,
  };
  const { slots, middle } = spreadSlots(TAP, things.length, { ...cell, gap: GAP_PX }, area, blocks);
  const order = assignSlots(
    things.map(({ at }) => at),
    slots,
    middle,
  );
  const up = (ROW_GAP_PX + room.height) / 2;
  const signs = things.map(({ sign, forms, isDanger }, i): LabelledSign => {
    const outward = slots[order[i] ?? i] ?? TAP;
    const [x, y] = [middle.x + outward.x, middle.y + outward.y - up];
    const box = boxAbout(x, y, sign);
    const { width = 0, height = 0 } = forms[0] ?? {};
    const base = boxAbout(x, box.bottom + ROW_GAP_PX + height / 2, { width, height });
    return { sign: box, base, outward, forms, isDanger };
  });
  const leaders = things.map(({ at }, i) => [at, middleOf((signs[i] as LabelledSign).sign)] as const);
  const labels = placeLabels(signs, { area, blocks, leaders, gap: GAP_PX, rowGap: ROW_GAP_PX });
  return signs.map(({ sign }, i) => ({ sign, label: labels[i] as LabelPlace }));
}

/** A sign that lies under something is worse than any label, and a danger that does not say what it is than any other. */
function faultsOf(
  places: readonly ThingPlace[],
  things: readonly SpreadThing[],
  area: Box,
  blocks: readonly Box[],
): number {
  return places.reduce((sum, { sign, label: { form } }, i) => {
    const { isDanger, forms } = things[i] as SpreadThing;
    const isHidden = !isWithin(sign, area) || blocks.some((block) => overlaps(sign, block));
    const isCut = isDanger && (form === null || !forms[form]?.isWhole);
    return sum + (isHidden ? 10_000 : 0) + (isCut ? 100 : 0) + (form === null ? 1 : 0);
  }, 0);
}

const isWithin = (box: Box, area: Box): boolean =>
  box.left >= area.left && box.top >= area.top && box.right <= area.right && box.bottom <= area.bottom;

const boxAbout = (x: number, y: number, { width, height }: Size): Box => ({
  ...{ left: x - width / 2, right: x + width / 2 },
  ...{ top: y - height / 2, bottom: y + height / 2 },
});

export const middleOf = ({ left, top, right, bottom }: Box): ScreenPoint => ({
  x: (left + right) / 2,
  y: (top + bottom) / 2,
});
