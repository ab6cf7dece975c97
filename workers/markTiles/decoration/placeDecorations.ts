// Where the compass rose and the title may stand: beside an edge or a panel, one above the other, and where they stood
// before unless another place is much better.
import type {
  DecorationAnswer,
  DecorationPlace,
  DecorationRoom,
  DecorationSize,
  DecorationSizes,
  ScreenBox,
} from "../../../src/chart/markTiles/decoration.ts";

/** What a place is worth. */
export interface PlaceJudge {
  /** Minus infinity for a place that must not be taken. `whole`: the box of both, where there are two. */
  readonly score: (box: ScreenBox, step: 0 | 1, whole: ScreenBox) => number;
  /** Nothing lies under it. */
  readonly clear: (box: ScreenBox) => boolean;
  /** Good enough to stay. */
  readonly keep: (box: ScreenBox) => boolean;
}

/**
 * Centring can put a box on half pixels, so overlaps and overhangs up to this much are let pass.
 */
const SLACK_PX = 0.5;
const EVERY_PX = 8;
const CLEARANCE_PX = 24;
const BETWEEN_PX = 6;
/** A better place must be better by this much. */
const STAY = 40;

const overlap = (a: ScreenBox, b: ScreenBox): boolean =>
  Math.min(a.x1, b.x1) - Math.max(a.x0, b.x0) > SLACK_PX && Math.min(a.y1, b.y1) - Math.max(a.y0, b.y0) > SLACK_PX;

const inside = (box: ScreenBox, area: ScreenBox): boolean =>
  box.x0 >= area.x0 - SLACK_PX &&
  box.y0 >= area.y0 - SLACK_PX &&
  box.x1 <= area.x1 + SLACK_PX &&
  box.y1 <= area.y1 + SLACK_PX;

const toEdge = (box: ScreenBox, { x0, y0, x1, y1 }: ScreenBox): number =>
  Math.min(box.x0 - x0, box.y0 - y0, x1 - box.x1, y1 - box.y1);

/**
 * The larger of the two gaps, not the slanting distance: 3 across and 4 down give 4. Zero when
 * they touch or overlap.
 */
const gap = (a: ScreenBox, b: ScreenBox): number => Math.max(a.x0 - b.x1, b.x0 - a.x1, a.y0 - b.y1, b.y0 - a.y1, 0);

/**
 * A box further than `band` from its nearest area edge is refused, which keeps the pair out of the
 * middle; without a band that limit falls away.
 */
function admissible(box: ScreenBox, { area, blocks, band = Number.POSITIVE_INFINITY }: DecorationRoom): boolean {
  return inside(box, area) && !blocks.some((block) => overlap(box, block)) && toEdge(box, area) <= band + SLACK_PX;
}

/** The best first, as far as the room alone tells. */
export function candidateBoxes(room: DecorationRoom, { w, h }: DecorationSize): ScreenBox[] {
  const { area, blocks, info } = room;
  const beside = [...blocks, ...(info ? [info] : [])];
  // Whole-pixel starts for a box of `size`: every 8 pixels, the last that fits, and those that
  // line up with a panel's edges from outside or inside. For a size of 224 in 0 to 1000, a panel
  // from 0 to 500 adds 500, 0 and 276; its -224 falls to the filter.
  const along = (from: number, to: number, size: number, edges: readonly (readonly [number, number])[]): number[] => {
    const [first, last] = [Math.ceil(from), Math.floor(to - size)];
    const places = new Set<number>();
    for (let at = first; at <= last; at += EVERY_PX) places.add(at);
    places.add(last);
    for (const [low, high] of edges) {
      for (const at of [Math.ceil(high), Math.floor(low - size), Math.ceil(low), Math.floor(high - size)])
        places.add(at);
    }
    // Where the size does not fit, `last` is below `first` and nothing passes.
    return [...places].filter((at) => at >= first && at <= last);
  };
  const columns = along(
    area.x0,
    area.x1,
    w,
    beside.map(({ x0, x1 }) => [x0, x1] as const),
  );
  const rows = along(
    area.y0,
    area.y1,
    h,
    beside.map(({ y0, y1 }) => [y0, y1] as const),
  );
  const corner = info ?? area;
  const keyed = columns.flatMap((x0) =>
    rows.flatMap((y0) => {
      const box = { x0, y0, x1: x0 + w, y1: y0 + h };
      if (!admissible(box, room)) return [];
      const clearance = Math.max(0, Math.min(toEdge(box, area), ...blocks.map((block) => gap(box, block))));
      const outside = info && inside(box, info) ? 0 : 1e9;
      const away = Math.hypot(x0 - corner.x0, box.y1 - corner.y1);
      // One number that sorts by three things in turn: inside `info` first, then the clearance in
      // steps of 24 pixels, then the distance to the lower left corner. Clearances of 5 and 20 tie
      // and the distance decides; 30 comes after both.
      return [{ box, key: outside + 1e6 * Math.floor(clearance / CLEARANCE_PX) + away }];
    }),
  );
  return keyed.sort((a, b) => a.key - b.key).map(({ box }) => box);
}

/**
 * With an unchanged size this gives the same box again, so a place that stays does not creep.
 */
function centredOn({ x0, y0, x1, y1 }: ScreenBox, { w, h }: DecorationSize): ScreenBox {
  const [left, top] = [(x0 + x1 - w) / 2, (y0 + y1 - h) / 2];
  return { x0: left, y0: top, x1: left + w, y1: top + h };
}

function kept(
  room: DecorationRoom,
  sizes: DecorationSizes,
  current: DecorationPlace | null,
  judge: PlaceJudge,
): DecorationPlace | null {
  if (!current) return null;
  // A small one first tries to grow about its centre. A large one is not shrunk in place: if it
  // cannot stay, the search decides.
  for (const step of current.step === 1 ? ([0, 1] as const) : ([0] as const)) {
    const box = centredOn(current.box, sizes[step]);
    if (admissible(box, room) && judge.keep(box)) return { box, step };
  }
  return null;
}

export function searchPlacement(
  room: DecorationRoom,
  sizes: DecorationSizes,
  current: DecorationPlace | null,
  judge: PlaceJudge,
): DecorationPlace | null {
  const stays = kept(room, sizes, current, judge);
  // The large size wins whenever it has a clear place, even over a small one that could stay.
  for (const step of [0, 1] as const) {
    const scored = candidateBoxes(room, sizes[step])
      .map((box) => ({ box, score: judge.score(box, step, box) }))
      .filter(({ score }) => score > Number.NEGATIVE_INFINITY)
      // Equal ones stay in the order in which they came.
      .sort((a, b) => b.score - a.score);
    // Sorted by worth, so the first clear one is the best and the rest need no test.
    const best = scored.find(({ box }) => judge.clear(box));
    if (stays?.step === step) {
      // With a best of 530, a stay worth 490 or more holds; at 489 it gives way.
      if (!best || judge.score(stays.box, step, stays.box) >= best.score - STAY) return stays;
    }
    if (best) return { box: best.box, step };
  }
  // Null by now: a stay of either size has been settled in the round of its own step.
  return stays;
}

/** Rose and title in the box of both, the title towards the nearer edge. */
function split(
  box: ScreenBox,
  { area }: DecorationRoom,
  rose: DecorationSize,
  cart: DecorationSize,
): { readonly rose: ScreenBox; readonly cart: ScreenBox } {
  const middle = (box.x0 + box.x1) / 2;
  // In a view from 0 to 700, a large pair of 140 and 86 at 468 to 700 is low: the rose goes from
  // 468 to 608 and the title from 614 to 700, with the 6 pixels of BETWEEN_PX left over.
  const isLow = box.y0 + box.y1 > area.y0 + area.y1;
  const at = ({ w, h }: DecorationSize, isTop: boolean): ScreenBox => {
    const y0 = isTop ? box.y0 : box.y1 - h;
    return { x0: middle - w / 2, y0, x1: middle + w / 2, y1: y0 + h };
  };
  return { rose: at(rose, isLow), cart: at(cart, !isLow) };
}

export function placeDecorations(
  room: DecorationRoom,
  roseSizes: DecorationSizes,
  cartSizes: DecorationSizes,
  current: DecorationAnswer | null,
  judge: PlaceJudge,
  parts: { readonly rose: boolean; readonly cart: boolean } = { rose: true, cart: true },
): DecorationAnswer {
  const nothing = { rose: null, cart: null, at: null };
  if (!parts.rose && !parts.cart) return nothing;
  if (parts.rose !== parts.cart) {
    // An earlier place counts only if the same part stood alone there; the box of a pair has
    // another size and its centre is not that of either part.
    const wasAlone = current !== null && (parts.rose ? current.rose && !current.cart : current.cart && !current.rose);
    const place = searchPlacement(room, parts.rose ? roseSizes : cartSizes, wasAlone ? current.at : null, judge);
    return { ...nothing, at: place, ...(parts.rose ? { rose: place } : { cart: place }) };
  }
  const stacked = (step: 0 | 1): DecorationSize => ({
    w: Math.max(roseSizes[step].w, cartSizes[step].w),
    h: roseSizes[step].h + cartSizes[step].h + BETWEEN_PX,
  });
  const partsOf = (box: ScreenBox, step: 0 | 1) => split(box, room, roseSizes[step], cartSizes[step]);
  const together: PlaceJudge = {
    ...judge,
    // The rose's own box goes first and the pair's as `whole`. `clear` and `keep` come over
    // unchanged and so test the whole box, the gap between included.
    score: (box, step) => judge.score(partsOf(box, step).rose, step, box),
  };
  const at = searchPlacement(
    room,
    [stacked(0), stacked(1)],
    current?.rose && current.cart ? current.at : null,
    together,
  );
  if (!at) return nothing;
  // `at` keeps the box of both: handed back in `current`, it is what the next search centres on.
  const { rose, cart } = partsOf(at.box, at.step);
  return { rose: { box: rose, step: at.step }, cart: { box: cart, step: at.step }, at };
}
