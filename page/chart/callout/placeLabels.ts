// Which form the label of each button takes and where it stands: beside its sign, on nothing else, and on no leader.
import { segmentInBox } from "../../../src/rings.ts";
import { type Box, grown, heightOf, overlaps, widthOf } from "../../layout/box.ts";
import type { ScreenPoint } from "../map/chartHost.ts";

export interface LabelForm {
  readonly width: number;
  readonly height: number;
  /** It shows the whole text. */
  readonly isWhole: boolean;
  /** How much of a text that is too long it shows. */
  readonly room: number;
}

export interface LabelledSign {
  readonly sign: Box;
  /** Where the label stands if there is no better place. */
  readonly base: Box;
  /** From the middle of the callout. */
  readonly outward: ScreenPoint;
  readonly forms: readonly LabelForm[];
  /** It chooses first, and other labels make way. */
  readonly isDanger: boolean;
}

export interface LabelPlace {
  /** Null: no form found a place, and the label stays at its base, or as near as the area lets it. */
  readonly form: number | null;
  readonly box: Box;
}

export interface LabelRoom {
  readonly area: Box;
  readonly blocks: readonly Box[];
  readonly leaders: readonly (readonly [from: ScreenPoint, to: ScreenPoint])[];
  /** Between a label and whatever else stands there, and between a label and its own sign. */
  readonly gap: number;
  readonly rowGap: number;
}

const FROM_LEADER_PX = 3;
/** Side by side nearer to each other two labels read as one. */
const BESIDE_PX = 6;
/** The second time around the others have left their first places. */
const ROUNDS = 2;

export function placeLabels(signs: readonly LabelledSign[], room: LabelRoom): readonly LabelPlace[] {
  const unplaced = signs.map(({ base }): LabelPlace => ({ form: null, box: movedInto(room.area, base) }));
  const places = [...unplaced];
  const isFree = (box: Box, own: number, leaders = room.leaders): boolean => {
    const isInside =
      box.left >= room.area.left &&
      box.top >= room.area.top &&
      box.right <= room.area.right &&
      box.bottom <= room.area.bottom;
    if (!isInside || room.blocks.some((block) => overlaps(box, block))) return false;
    const wide = grown(box, room.gap);
    const line = { ...wide, left: box.left - BESIDE_PX, right: box.right + BESIDE_PX };
    const meetsOther = signs.some(({ sign, isDanger }, i) => {
      const makesWay = signs[own]?.isDanger && !isDanger;
      return i !== own && (overlaps(wide, sign) || (!makesWay && overlaps(line, (places[i] as LabelPlace).box)));
    });
    if (meetsOther) return false;
    const { left, top, right, bottom } = grown(box, FROM_LEADER_PX);
    return !leaders.some(([from, to]) => segmentInBox(from.x, from.y, to.x, to.y, left, top, right, bottom));
  };
  const inTurn = [...signs.entries()].sort(([, a], [, b]) => Number(b.isDanger) - Number(a.isDanger));
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const [i, sign] of inTurn) {
      const all = candidatesOf(sign, room.rowGap);
      const whole = all.filter(({ form }) => form !== null && sign.forms[form]?.isWhole);
      // Rather on a leader than on another label, and rather than that a danger's is cut.
      const found = (sign.isDanger ? [whole, all] : [all]).flatMap((candidates) => {
        const free = candidates.find(({ box }) => isFree(box, i)) ?? candidates.find(({ box }) => isFree(box, i, []));
        return free ?? [];
      });
      places[i] = found[0] ?? (unplaced[i] as LabelPlace);
    }
  }
  return places;
}

function movedInto(area: Box, { left, top, right, bottom }: Box): Box {
  const x = Math.max(area.left - left, Math.min(0, area.right - right));
  const y = Math.max(area.top - top, Math.min(0, area.bottom - bottom));
  return { left: left + x, right: right + x, top: top + y, bottom: bottom + y };
}

/** The best first: whole texts in each place, then as much of a text as can be. */
function candidatesOf(sign: LabelledSign, rowGap: number): LabelPlace[] {
  const forms = sign.forms.map((form, i) => ({ ...form, form: i, boxes: boxesOf(sign, form, rowGap) }));
  const whole = forms.filter(({ isWhole }) => isWhole).sort((a, b) => a.width * a.height - b.width * b.height);
  const cut = forms.filter(({ isWhole }) => !isWhole).sort((a, b) => b.room - a.room);
  const positions = forms[0]?.boxes.keys() ?? [];
  const at = (position: number) => (one: (typeof forms)[number]) => ({
    form: one.form,
    box: one.boxes[position] as Box,
  });
  return [
    ...[...positions].flatMap((position) => whole.map(at(position))),
    ...cut.flatMap(({ form, boxes }) => boxes.map((box) => ({ form, box }))),
  ];
}

/** Below the sign, then the others, those that lie farthest outward first. */
function boxesOf({ sign, base, outward }: LabelledSign, { width, height }: LabelForm, rowGap: number): Box[] {
  const isRight = outward.x >= 0;
  const middle = { x: (sign.left + sign.right) / 2, y: (sign.top + sign.bottom) / 2 };
  const box = (left: number, top: number): Box => ({ left, top, right: left + width, bottom: top + height });
  const centred = middle.x - width / 2;
  const aligned = isRight ? base.left : base.right - width;
  const below = sign.bottom + rowGap;
  const above = sign.top - rowGap - height;
  const others = [
    box(aligned, below),
    box(isRight ? sign.right + rowGap : sign.left - rowGap - width, middle.y - height / 2),
    box(centred, above),
    box(aligned, above),
  ];
  const outwardness = (one: Box): number =>
    (one.left + widthOf(one) / 2 - middle.x) * outward.x + (one.top + heightOf(one) / 2 - middle.y) * outward.y;
  return [box(centred, below), ...others.sort((a, b) => outwardness(b) - outwardness(a))];
}
