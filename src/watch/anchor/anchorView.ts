// What the page is shown of the anchor watch.

import { parsePlace } from "../../geo.ts";
import { isRecord } from "../../json.ts";
import type { Draft } from "../../nmea/reading.ts";
import type { BoatLinkProblem } from "../../nmea/signalk/boatSignalK.ts";
import type { GpsHold } from "../../position/gpsTrust.ts";
import { type AnchorSource, SOURCE_QUIET_MS } from "./anchorSource.ts";
import type { AnchorState, CirclePlacing } from "./anchorState.ts";
import type { ShownCircle } from "./anchorWatchLine.ts";
import type { BoatAnchor } from "./boatAnchor.ts";
import type { DragAnchor, DragEventRow, ToldEvent } from "./dragEvents.ts";
import type { DragHold, DragPoint, MeasuredFix } from "./dragSnapshot.ts";
import type { DragWatch } from "./dragWatch.ts";
import type { JudgedPositions } from "./judgedPositions.ts";
import type { AnchorChain, AnchorMark, LeftOutMarks, SharedAnchor, TiedUp } from "./sharedAnchor.ts";

/** Distances in metres, times wall ms. */
export interface DragView {
  /** The first monotonic time that the drag judge saw in this run of the core. */
  readonly boot: number;
  /** The boat's anchor, with the time at which it was set. */
  readonly anchor: DragAnchor | null;
  readonly circle: ShownCircle | null;
  /** The anchor's own radius; this device's circle may have another. */
  readonly swingRadius: number;
  readonly radius: number;
  readonly distance: number;
  readonly judgedFix: MeasuredFix | null;
  /** The judged position is old. */
  readonly judgedFixQuiet?: true;
  /** It is old because the GPS holds it. */
  readonly judgedFixHeld?: true;
  readonly maxDistance: number;
  readonly dragging: boolean;
  /** Since when the siren counts as sounding, monotonic: anew after a time in which nobody could hear it. */
  readonly soundingSinceM?: number;
  readonly silenced: DragHold | null;
  readonly source: AnchorSource;
  readonly chain: AnchorChain | null;
  readonly tied: TiedUp | null;
  readonly alarmOff?: true;
  readonly insideRing: boolean;
  /** No position has been observed since the host stopped watching. */
  readonly gapOpen: boolean;
  /** Goes on while the watch judges, or its source's GPS is heard and holds its position. */
  readonly judged: number;
  /** 0 in a run of the core that has judged nothing. */
  readonly judgedFixAt: number;
  readonly ownGpsHold: GpsHold | null;
  readonly sourceGpsHold: GpsHold | null;
  readonly boatLinkProblem: BoatLinkProblem | null;
  /** The watch was ended by a Raise. */
  readonly raised?: true;
  /** The oldest that wait for the track's log; others follow once these stand there. */
  readonly marks?: readonly AnchorMark[];
  readonly marksLeftOut?: LeftOutMarks;
  /** The whole watch track, sent now and then. */
  readonly track?: readonly DragPoint[];
  /** The points since the whole track was last sent. */
  readonly trackTail?: readonly DragPoint[];
  /** The drag events of the step. */
  readonly events?: readonly DragEventRow[];
  /** The anchor watch stalls: the distance shown is no longer judged. */
  readonly distanceStale?: true;
}

export interface ShownWatch {
  readonly state: AnchorState;
  readonly positions: JudgedPositions;
  readonly boat: BoatAnchor;
  readonly linkProblem: BoatLinkProblem | null;
}

/** They are in every view until a page takes them. */
const MARKS_SHOWN = 8;

type ShownTrack = Pick<DragView, "track" | "trackTail">;

export function dragView(
  { state, positions, boat, linkProblem }: ShownWatch,
  t: number | null,
  track: ShownTrack,
  events: readonly DragEventRow[],
): DragView {
  const { drag, shared, followsAnchor } = state;
  const { anchor: centre, radius, distance, judgedFix, maxDistance, dragging, silenced, source, alarmOn } = drag.state;
  const { marks, leftOut } = boat;
  // Made anew in every step: an object put together of many is ten times as slow.
  const view: Draft<DragView> = {
    anchor: shared && { lat: shared.lat, lon: shared.lon, time: shared.setAt },
    circle: centre && { lat: centre.lat, lon: centre.lon, followsAnchor },
    swingRadius: shared?.radiusM ?? radius,
    radius,
    distance,
    judgedFix,
    maxDistance,
    dragging,
    silenced,
    source,
    chain: shared?.chain ?? null,
    tied: shared?.tied ?? null,
    insideRing: drag.insideRing,
    gapOpen: drag.gapOpen,
    judged: positions.judged,
    judgedFixAt: drag.judgedFixAt,
    ownGpsHold: positions.ownGpsHold,
    sourceGpsHold: positions.sourceHold(t),
    boatLinkProblem: linkProblem,
    boot: drag.boot,
  };
  if (judgedFix !== null && t !== null && t - judgedFix.time >= SOURCE_QUIET_MS) {
    view.judgedFixQuiet = true;
    if (positions.sourceHold(t)?.live === true) view.judgedFixHeld = true;
  }
  if (dragging) view.soundingSinceM = drag.soundingSinceM;
  if (track.track) view.track = track.track;
  if (track.trackTail) view.trackTail = track.trackTail;
  if (!alarmOn) view.alarmOff = true;
  if (boat.raised && !shared) view.raised = true;
  if (marks.length > 0) view.marks = marks.slice(0, MARKS_SHOWN);
  if (leftOut) view.marksLeftOut = leftOut;
  if (events.length > 0) view.events = events;
  return view;
}

/** While the new points would do, the whole track is sent at most this often. */
const TRACK_EVERY_MS = 30_000;
const TRACK_TAIL_MAX = 60;

/** Sends the boat's track whole now and then, and only its new points in between. */
export class Breadcrumb {
  /** The page wants the whole track. */
  asked = false;
  private key = "";
  /** When the whole track was last sent, monotonic, with its last point and the points counted until then. */
  private sentM = Number.NEGATIVE_INFINITY;
  private sentPushes = 0;
  private sentLast: DragPoint | undefined;

  take({ state: { track }, trackPushes }: DragWatch, m: number): ShownTrack {
    const last = track.at(-1);
    const key = `${track.length} ${track[0]} ${last}`;
    const isNew = key !== this.key;
    const tail = isNew && !this.asked ? this.tailOf(track, trackPushes) : null;
    if (!this.asked && (!isNew || (tail && m - this.sentM < TRACK_EVERY_MS))) return tail ? { trackTail: tail } : {};
    this.key = key;
    this.sentM = m;
    this.sentPushes = trackPushes;
    this.sentLast = last;
    this.asked = false;
    return { track };
  }

  /** The points since the whole track was sent, if it still goes on from there. */
  private tailOf(track: readonly DragPoint[], pushes: number): readonly DragPoint[] | null {
    const count = pushes - this.sentPushes;
    const joint = count > 0 && count <= TRACK_TAIL_MAX ? track[track.length - 1 - count] : undefined;
    const isJoined = joint && this.sentLast && joint[0] === this.sentLast[0] && joint[1] === this.sentLast[1];
    return isJoined ? track.slice(-count) : null;
  }
}

/** An anchor event with all that a page needs to restore the anchor. Every other event stays as it is. */
export function eventForPage(
  event: ToldEvent,
  anchor: SharedAnchor | null,
  { followsAnchor, radiusCustomized }: Readonly<CirclePlacing>,
): ToldEvent {
  const { type, snapshot } = event;
  if (type !== "anchor" || !anchor || !isRecord(snapshot) || snapshot.sharedAnchor !== undefined) return event;
  const centre = parsePlace(snapshot.anchor);
  if (!centre) return event;
  const { lat, lon, setAt: time } = anchor;
  const circle: ShownCircle = { ...centre, followsAnchor };
  return {
    ...event,
    snapshot: { ...snapshot, anchor: { lat, lon, time }, sharedAnchor: anchor, circle, radiusCustomized },
  };
}
