// What each command whose type begins with "anchor." does. A malformed command does nothing.
import type { DepthParams } from "../../compute/depthAlarmSettings.ts";
import { type LatLon, parsePlace } from "../../geo.ts";
import { isRecord, type JsonRecord, listOf } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { BoatParams } from "../../settings/boatParams.ts";
import { setUnits, type Units } from "../../units.ts";
import type { StepClock } from "../context.ts";
import type { CoreCommand } from "../input.ts";
import { radiusMeters } from "./anchorCircle.ts";
import { type AnchorSource, parseAnchorSource } from "./anchorSource.ts";
import { type AnchorState, readAnchorSettings } from "./anchorState.ts";
import type { Breadcrumb } from "./anchorView.ts";
import type { BoatAnchor } from "./boatAnchor.ts";
import type { AntennaPlace } from "./hullStations.ts";
import type { JudgedPositions } from "./judgedPositions.ts";
import {
  type AnchorChain,
  anchorMarkKey,
  migratedAnchor,
  parseAnchorChain,
  parseSharedAnchor,
  parseTiedUp,
  type SharedAnchor,
  type TiedUp,
} from "./sharedAnchor.ts";

/** The commands as a page sends them. */
export type AnchorCommand =
  | ({
      readonly type: "anchor.drop";
      readonly radius?: number;
      readonly chain?: AnchorChain;
      readonly tied?: TiedUp;
      readonly source?: AnchorSource;
      readonly alarm?: boolean;
    } & LatLon)
  /** The snapshot of an anchor event, as the page was given it. */
  | { readonly type: "anchor.restore"; readonly snapshot: unknown }
  | ({ readonly type: "anchor.move" | "anchor.re-set" } & LatLon)
  /** A watch that the page judged before there was a core. */
  | { readonly type: "anchor.adopt"; readonly watch: unknown }
  | { readonly type: "anchor.chain"; readonly chain: AnchorChain; readonly radius: number }
  | {
      readonly type: "anchor.reset-circle" | "anchor.track" | "anchor.raise" | "anchor.pause" | "anchor.resume";
    }
  | { readonly type: "anchor.marks-seen"; readonly keys: readonly string[] }
  /** The user has read which anchors no track's log will have. */
  | { readonly type: "anchor.left-out-seen" }
  | { readonly type: "anchor.events-seen"; readonly seen: readonly { readonly start: number; readonly seq: number }[] }
  | { readonly type: "anchor.radius"; readonly radius: number }
  | { readonly type: "anchor.source"; readonly source: AnchorSource }
  | { readonly type: "anchor.alarm"; readonly on: boolean }
  /** Whether an alarm could be heard now: a browser allows no sound before the page was touched. */
  | { readonly type: "anchor.audible"; readonly on: boolean }
  | { readonly type: "anchor.silence"; readonly weather?: readonly unknown[] }
  /** The depth alarms take theirs from it too. */
  | ({
      readonly type: "anchor.settings";
      readonly hullM: number;
      readonly units?: Partial<Units>;
      readonly volume?: number;
      readonly antenna?: AntennaPlace;
    } & Partial<DepthParams & Pick<BoatParams, "groundAlarmMode" | "hazardNotices">>);

/**
 * What an effect may reach. Effects return nothing: whatever a command does shows in these
 * objects, or in what `press` tells the crew.
 */
export interface CommandedWatch {
  readonly state: AnchorState;
  readonly positions: JudgedPositions;
  readonly boat: BoatAnchor;
  readonly breadcrumb: Breadcrumb;
  /** When the command was given, monotonic: a core that runs behind steps it later. */
  readonly givenM: number;
  /** Tells the crew of what was pressed here. */
  press(command: CoreCommand): void;
}

/**
 * The fields arrive as unknown values, whatever `AnchorCommand` promises: an effect narrows one
 * itself, or hands it to a method that can turn it down.
 */
type Effect = (watch: CommandedWatch, c: StepClock, command: JsonRecord) => void;

/**
 * The mapped type demands an entry for each type in `AnchorCommand`, so a command added there does
 * not compile until it has its effect here.
 */
const EFFECTS: { readonly [Type in AnchorCommand["type"]]: Effect } = {
  "anchor.drop"({ state: { drag }, positions, boat }, c, command) {
    const { radius, chain, tied, alarm } = command;
    const place = parsePlace(command);
    if (!place) return;
    const source = parseAnchorSource(command.source);
    // A source that is left out or cannot be read leaves the one in use.
    if (source) drag.setSource(c, source);
    // Rounded first: 7.3 becomes 7.5, and 12.4 becomes 12. A radius of 0.2 rounds to 0, which no
    // circle may have, so the drag judge's present one stands in.
    const radiusM = radiusMeters(radius) ?? drag.state.radius;
    // Only an explicit false drops the anchor with its alarm off.
    const alarmOn = alarm !== false;
    // `chain` and `tied` come unchecked from the command, so the whole anchor is parsed, and
    // nothing is dropped if that fails.
    const anchor = parseSharedAnchor({ ...place, radiusM, setAt: c.t, chain, tied, hullPoint: "boat-gps-bow" });
    if (!anchor) return;
    boat.drop(c, anchor, alarmOn);
    drag.setAlarm(c, alarmOn);
    // Comes last, so that the latest position is judged with the new anchor, source and alarm
    // setting in place.
    positions.judgeLatest(c, true);
  },

  "anchor.restore"({ state, positions, boat }, c, { snapshot }) {
    if (!isRecord(snapshot)) return;
    const { drag } = state;
    const { anchor: saved, circle, radius, alarmOff, radiusCustomized } = snapshot;
    // The shared anchor of the event comes first; an event that has none is read from its older
    // fields.
    const anchor = parseSharedAnchor(snapshot.sharedAnchor) ?? anchorOfCircle(c, snapshot);
    if (!anchor) return;
    // The circle may have been moved away from its anchor, so its own centre counts. Without a
    // readable one the anchor is the centre.
    const { lat, lon } = parsePlace(circle) ?? anchor;
    const time = isRecord(saved) && isFiniteNumber(saved.time) ? saved.time : anchor.setAt;
    // The source in use stays, whatever the event had. If the drag judge refuses, the command ends
    // here with the flags and the shared anchor untouched.
    if (!drag.restore(c, { lat, lon, time }, radius, drag.state.source, alarmOff !== true)) return;
    // Only a stored false parts the circle from the anchor; a snapshot without the field follows
    // it.
    state.followsAnchor = !(isRecord(circle) && circle.followsAnchor === false);
    state.radiusCustomized = radiusCustomized === true;
    state.shared = null;
    // Two times part here: the shared anchor counts as set now, while the drag judge was given the
    // time saved with the event.
    boat.drop(c, { ...withoutMigration(anchor), setAt: c.t });
    positions.judgeLatest(c, true);
  },

  "anchor.move"({ state, positions }, c, command) {
    const place = parsePlace(command);
    if (!place || !state.shared || !state.drag.armed) return;
    // A circle moved by hand no longer follows the anchor, until "anchor.reset-circle" joins them
    // again.
    state.followsAnchor = false;
    state.dirty = true;
    if (state.drag.moveTo(c, place)) positions.judgeLatest(c, false);
  },

  "anchor.re-set"({ state, boat }, c, command) {
    const place = parsePlace(command);
    // `place` is spread last, so it replaces the coordinates alone; chain, radius and setting time
    // stay as they were.
    if (place && state.shared) boat.edit(c, { ...withoutMigration(state.shared), ...place });
  },

  "anchor.adopt"({ state, boat }, c, { watch }) {
    const { drag } = state;
    if (!isRecord(watch) || !drag.adopt(c, watch)) return;
    // Read back from the drag judge once it has adopted the watch, so the shared anchor is built
    // from what it holds and not from the page's record.
    const { anchor, radius } = drag.state;
    if (!anchor) return;
    state.followsAnchor = false;
    state.radiusCustomized = true;
    boat.adopt(c, migratedAnchor(anchor, radius, parseAnchorChain(watch.chain), parseTiedUp(watch.tied)));
  },

  "anchor.chain"({ state: { shared }, boat }, c, { chain, radius }) {
    // Unlike a drop, this has no radius to fall back on: chain and radius change together in one
    // edit, or neither does.
    const radiusM = radiusMeters(radius);
    if (!shared || !parseAnchorChain(chain) || radiusM === undefined) return;
    // Read anew, so that the fields stand in their order.
    const anchor = parseSharedAnchor({ ...withoutMigration(shared), chain, radiusM });
    if (anchor) boat.edit(c, anchor);
  },

  "anchor.reset-circle"({ state, boat }, c) {
    // Undoes "anchor.move": the circle goes back to the shared anchor and follows it again.
    if (!state.shared) return;
    state.followsAnchor = true;
    state.dirty = true;
    boat.centreCircle(c, state.shared);
  },

  "anchor.track"({ breadcrumb }) {
    breadcrumb.asked = true;
  },

  "anchor.marks-seen"({ boat }, _, { keys }) {
    if (!Array.isArray(keys)) return;
    // A set of unknowns, as the entries are not checked: one that is no key simply matches no
    // mark.
    const seen = new Set<unknown>(keys);
    boat.dropMarks((mark) => seen.has(anchorMarkKey(mark)));
  },

  "anchor.left-out-seen"({ boat }) {
    boat.leftOutSeen();
  },

  "anchor.events-seen"({ state }, _, { seen }) {
    if (state.drag.ackEvents(seen)) state.dirty = true;
  },

  "anchor.raise"({ state, boat, press }, c) {
    // Either is enough to raise, as a watch may be armed without a shared anchor. With neither,
    // the crew is told nothing.
    if (!state.shared && !state.drag.armed) return;
    boat.edit(c, null);
    press({ type: "crew.raise" });
  },

  "anchor.radius"({ state }, c, { radius }) {
    // `setRadius` runs first in any case. The second test only spares a radius that is already the
    // user's own from being marked again.
    if (!state.drag.setRadius(c, radius) || state.radiusCustomized) return;
    state.radiusCustomized = true;
    state.dirty = true;
  },

  "anchor.source"({ state, positions }, c, command) {
    const source = parseAnchorSource(command.source);
    if (source && state.drag.setSource(c, source)) positions.judgeLatest(c, true);
  },

  "anchor.alarm"({ state, positions }, c, { on }) {
    // Both on and off reach `setAlarm`, but only an alarm that was switched on calls for a
    // judgement.
    if (typeof on === "boolean" && state.drag.setAlarm(c, on) && on) positions.judgeLatest(c, false);
  },

  "anchor.audible"({ state: { drag } }, c, { on }) {
    if (typeof on === "boolean") drag.setAudible(c, on);
  },

  "anchor.silence"({ state: { drag }, givenM, press }, c, command) {
    // `givenM` goes along because the step may run later than the press.
    const hold = drag.acknowledge(c, undefined, givenM);
    // Without an armed watch there is no distance to share, even if a hold came back.
    const held = hold && drag.armed ? { d: hold.distance } : null;
    const weather = listOf(command.weather);
    // The crew hears only of a press that silenced something: with no drag held but two weather
    // warnings, `drag` is null and `weather` has two entries.
    if (held || weather.length > 0) press({ type: "crew.silence", silence: { drag: held, weather } });
  },

  "anchor.pause"({ state }, c) {
    state.drag.pause(c);
  },

  "anchor.resume"({ state }, c) {
    state.drag.resume(c);
  },

  "anchor.settings"({ state }, _, command) {
    const settings = readAnchorSettings(command, state.settings);
    // Compared as text, so the order of the fields counts too. A page that sends the same settings
    // again changes nothing and marks nothing dirty.
    if (JSON.stringify(settings) === JSON.stringify(state.settings)) return;
    state.settings = settings;
    // The units are also set outside this state, so they must change along with the settings.
    setUnits(settings.units);
    state.dirty = true;
  },
};

/**
 * A map finds only these entries; a plain object would also answer to inherited names such as
 * "toString".
 */
const BY_TYPE = new Map<string, Effect>(Object.entries(EFFECTS));

/**
 * A type without an entry is passed over without an error.
 */
export function anchorCommand(watch: CommandedWatch, c: StepClock, command: CoreCommand): void {
  BY_TYPE.get(command.type)?.(watch, c, command);
}

/** The anchor of an event that was told before anchors were shared. */
function anchorOfCircle(c: StepClock, { anchor, radius, chain, tied }: JsonRecord): SharedAnchor | undefined {
  // The event's radius, chain and time of now are spread over the anchor's own fields and win over
  // them. Without an anchor record there is nothing to restore.
  return isRecord(anchor) ? parseSharedAnchor({ ...anchor, radiusM: radius, setAt: c.t, chain, tied }) : undefined;
}

/**
 * Returns a copy without the `migrated` mark, for an anchor that is edited or dropped again; the
 * one passed in keeps its mark.
 */
function withoutMigration({ migrated: _, ...anchor }: SharedAnchor): SharedAnchor {
  return anchor;
}
