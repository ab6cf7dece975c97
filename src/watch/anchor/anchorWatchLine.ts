// The lines about the anchor watch, in the user's words.
import { distanceM, type LatLon } from "../../geo.ts";
import { t } from "../../i18n/index.ts";
import { gpsHoldLine, gpsName } from "../../position/gpsTrust.ts";
import { fmtLen0 } from "../../units.ts";
import { type AnchorSource, sourceLabel } from "./anchorSource.ts";
import type { AnchorState } from "./anchorState.ts";
import type { DragHold, DragState } from "./dragSnapshot.ts";
import type { JudgedPositions } from "./judgedPositions.ts";
import type { TiedUp } from "./sharedAnchor.ts";

/** The circle's centre. */
export interface ShownCircle extends LatLon {
  readonly followsAnchor: boolean;
}

export interface HeldDrag {
  readonly distance: number;
  readonly silenced: DragHold | null;
  readonly circle: ShownCircle | null;
  readonly tied: TiedUp | null;
}

/** Closer than this the centre is the berth's anchor. */
const SAME_PLACE_M = 0.5;

/** Also where the siren was silenced, or has stood down: she is no better off for it. */
export const isOutside = ({
  dragging,
  silenced,
  distance,
  radius,
}: Pick<DragState, "dragging" | "silenced" | "distance" | "radius">): boolean =>
  dragging || (silenced !== null && distance > radius);

/** About a drag that is held, and does not sound. */
export function dragHeldText(drag: HeldDrag): string {
  const words = { distance: fmtLen0(drag.distance), from: fromCentreWords(drag) };
  return t(drag.silenced?.stoodDown ? "core.dragStoodDown" : "core.dragSilenced", words);
}

/** What the distance shown is measured from. */
export function fromCentreWords({ circle, tied }: Pick<HeldDrag, "circle" | "tied">): string {
  if (circle?.followsAnchor === false) return t("core.fromCircleCentre");
  const isOnAnchor = tied === null || (circle !== null && distanceM(circle, tied.anchor) < SAME_PLACE_M);
  return t(isOnAnchor ? "core.fromAnchor" : "core.fromBerth");
}

/** About a source whose GPS holds its position. */
function heldGpsLine(
  source: AnchorSource,
  positions: JudgedPositions,
  now: number | null,
  sourceName: string,
): string | null {
  const hold = now === null ? null : positions.sourceHold(now);
  return hold && now !== null ? gpsHoldLine(hold, now, sourceName || sourceLabel(source, () => null)) : null;
}

/** About a source whose positions leapt away from where she can be. */
function leaptLine(source: AnchorSource, { leapt: { leap } }: JudgedPositions, sourceName: string): string | null {
  if (leap === null) return null;
  const gps = gpsName(sourceName || sourceLabel(source, () => null));
  return t("core.gpsLeapt", { gps, distance: fmtLen0(leap.distanceM) });
}

/** About a GPS that speaks in place of the boat's own, and may be another boat's. */
const newAddressLine = ({ isGuess }: JudgedPositions): string | null => (isGuess ? t("core.gpsNewAddress") : null);

/** About another GPS receiver that tells another place. */
function apartLine({ drag }: AnchorState, { apart, isGuess }: JudgedPositions): string | null {
  const { source, radius } = drag.state;
  if (source.kind !== "boat" || apart.kind === null || (isGuess && apart.kind === "elsewhere")) return null;
  return t(apart.kind === "aboard" ? "core.gpsApart" : "core.gpsElsewhere", { distance: fmtLen0(radius) });
}

/** About positions that may be off by more than the circle. */
const coarseLine = ({ drag: { coarseM } }: AnchorState): string | null =>
  coarseM === null ? null : t("core.gpsCoarse", { distance: fmtLen0(coarseM) });

/** What makes the watched GPS doubtful although it speaks, the gravest first. */
export const DOUBT_KINDS = ["leapt", "newAddress", "coarse", "apart", "held"] as const;

/** Each kind is told with a chime of its own: what was heard of one in a calm must not hide another. */
export interface SourceDoubt {
  readonly kind: (typeof DOUBT_KINDS)[number];
  readonly line: string;
}

export function sourceDoubts(
  state: AnchorState,
  positions: JudgedPositions,
  now: number | null,
  sourceName: string,
): SourceDoubt[] {
  const { anchor, source } = state.drag.state;
  if (!anchor) return [];
  const isBoat = source.kind === "boat";
  // A phone may well pin its place while the boat lies still.
  const isStill = isBoat || (source.kind === "self" && positions.ownGpsHold?.isDead === true);
  const lines = {
    leapt: positions.leapt.stays ? leaptLine(source, positions, sourceName) : null,
    newAddress: newAddressLine(positions),
    coarse: coarseLine(state),
    apart: isBoat && positions.apart.kind === "aboard" ? apartLine(state, positions) : null,
    held: isStill ? heldGpsLine(source, positions, now, sourceName) : null,
  };
  return DOUBT_KINDS.flatMap((kind) => {
    const line = lines[kind];
    return line === null ? [] : [{ kind, line }];
  });
}

/** Why the positions that the alarm judges may be wrong: a line for each reason. */
export function watchDoubts(
  state: AnchorState,
  positions: JudgedPositions,
  now: number | null,
  sourceName: string,
): string[] {
  const { anchor, alarmOn, source } = state.drag.state;
  if (anchor === null || !alarmOn) return [];
  const doubts = [
    leaptLine(source, positions, sourceName),
    newAddressLine(positions),
    heldGpsLine(source, positions, now, sourceName),
    apartLine(state, positions),
    coarseLine(state),
  ];
  return doubts.filter((line) => line !== null);
}

/** Empty while there is nothing to say. `sourceName` names the position source as the page does. */
export function anchorWatchLine(
  state: AnchorState,
  positions: JudgedPositions,
  now: number | null,
  sourceName: string,
): string {
  const { drag, shared, followsAnchor } = state;
  const { anchor, alarmOn, silenced, dragging, distance } = drag.state;
  if (anchor === null) return "";
  if (!alarmOn) return t("core.anchoredAlarmOff");
  const lines = watchDoubts(state, positions, now, sourceName);
  if (silenced && !dragging) {
    const circle = { lat: anchor.lat, lon: anchor.lon, followsAnchor };
    lines.push(dragHeldText({ distance, silenced, circle, tied: shared?.tied ?? null }));
  }
  return lines.join("\n");
}
