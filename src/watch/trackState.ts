// Whether this device records the boat's track, and whether its fixes were taken aboard.
import { t } from "../i18n/index.ts";
import { isRecord, listOf, parseJson } from "../json.ts";
import type { AboardRule } from "../position/aboard/aboardRule.ts";
import type { StepClock } from "./context.ts";
import { type BoatTrack, sessionStart, type TrackRow, type TrackStart } from "./crew/document/boatTrack.ts";
import type { DocCell } from "./crew/document/cell.ts";
import type { CoreInput } from "./input.ts";
import type { Persist } from "./request.ts";

/** How long a host that could not record is left alone before it is asked again. */
const RETRY_MS = 30_000;
const ABOARD_SAVE_MS = 60_000;

/** The crew document, as far as it tells of tracks. */
export interface TrackDocument {
  readonly crewId: string;
  readonly track?: DocCell<BoatTrack>;
  readonly trackStart?: DocCell<TrackStart>;
  readonly trackList?: readonly TrackRow[];
}

/** When this device was last tagged aboard during the open track. */
export interface TrackAboard {
  /** The track's id. */
  readonly id: string;
  /** Wall ms. */
  readonly t: number;
}

export interface TrackView {
  readonly crew: string | null;
  readonly vessel: string | null;
  readonly cell: DocCell<BoatTrack> | null;
  readonly start: DocCell<TrackStart> | null;
  readonly list: readonly TrackRow[];
  /** This device is on a boat. */
  readonly boat: boolean;
  readonly record: boolean;
  readonly demand: boolean;
  /** The host's service must run. */
  readonly service: boolean;
  /** The notification's words; null while a watch words its own. */
  readonly title: string | null;
  readonly body: string | null;
  readonly hosted: boolean;
  /** The host starts recording anew when this grows. */
  readonly attempt: number;
  readonly tag: string | null;
  readonly rev: number;
}

type Shown = Omit<TrackView, "rev">;

const NO_TRACKS: readonly TrackRow[] = [];

export class TrackState {
  /** What the host last said; null before it says anything. */
  hostRecording: boolean | null = null;
  aboardAt: TrackAboard | null = null;
  /** Without a crew this device is its own boat, and records it. */
  private own = false;
  /** The chart last had open water under this device, and the boat has not stopped where it has nothing. */
  private openWater = false;
  private tag: boolean | null = null;
  /** The monotonic time at which the host is asked again. */
  private retryAtM: number | null = null;
  private attempt = 0;
  private demanded = false;
  private disarmed = false;
  private dirty: Persist = false;
  private savedAt = 0;
  private clockT = 0;
  private shown: TrackView | null = null;
  private shownText = "";

  constructor(saved?: unknown) {
    if (!isRecord(saved)) return;
    this.own = saved.solo === true;
    this.openWater = saved.openWater === true;
    const { aboardAt } = saved;
    if (isRecord(aboardAt) && typeof aboardAt.id === "string" && isWallMs(aboardAt.t)) {
      this.aboardAt = { id: aboardAt.id, t: aboardAt.t };
    }
  }

  snapshot(): object {
    const { own: solo, openWater, aboardAt } = this;
    return { solo, openWater, ...(aboardAt && { aboardAt }) };
  }

  takePersist(): Persist {
    const { dirty } = this;
    this.dirty = false;
    return dirty;
  }

  /** Takes every input that has both clocks. */
  step(input: CoreInput, doc: TrackDocument | null): void {
    const { t: wall = 0, m = 0, cmd } = input;
    this.clockT = wall;
    const switched = input.kind === "command" && cmd?.type === "crew.track" && typeof cmd.on === "boolean";
    const own = doc ? false : switched ? cmd.on === true : this.own;
    if (own !== this.own) this.dirty = "durable";
    this.own = own;
    if (input.kind === "watch" && input.op === "disarm") this.disarmed = true;
    if (input.kind === "track-log") this.taggedAboard(input.aboardAt, doc);
    if (input.kind === "track-host") {
      this.hostRecording = input.recording === true;
      this.retryAtM = this.hostRecording ? null : m + RETRY_MS;
    } else if (this.retryAtM !== null && m >= this.retryAtM) {
      this.retryAtM = null;
      this.attempt += 1;
    }
  }

  /** When the host is to be asked again, on the monotonic clock. */
  due(c: StepClock): number | null {
    return this.retryAtM === null ? null : Math.max(c.m, this.retryAtM);
  }

  /** Tags this device's latest fix: aboard or not, null without a fix. */
  observe(
    aboard: { readonly fix: AboardRule["fix"]; readonly view: { readonly ashore: boolean } },
    stopped: boolean,
  ): boolean | null {
    const { fix } = aboard;
    const ground = fix?.ground ?? null;
    const openWater = ground === null ? this.openWater && !stopped : ground === "water";
    if (openWater !== this.openWater) this.dirty ||= "lazy";
    this.openWater = openWater;
    this.tag = fix && !aboard.view.ashore && fix.took && (ground !== null || openWater);
    return this.tag;
  }

  /** This device was aboard at that wall time. Counts only within the crew's open track. */
  taggedAboard(time: unknown, doc: TrackDocument | null): void {
    const track = doc?.track?.v;
    if (!isWallMs(time) || !track || track.end !== undefined) return;
    if (time < sessionStart(track, doc.trackStart, doc.trackList)) return;
    const isFirst = this.aboardAt?.id !== track.id;
    if (!isFirst && this.aboardAt !== null && this.aboardAt.t >= time) return;
    this.aboardAt = { id: track.id, t: time };
    if (!isFirst && (this.dirty || time - this.savedAt < ABOARD_SAVE_MS)) return;
    this.dirty = isFirst ? "durable" : "lazy";
    this.savedAt = time;
  }

  onBoat(doc: TrackDocument | null): boolean {
    return doc !== null || this.own;
  }

  /** Whether recording is demanded: by the crew's open track, or by the switch of a device alone. */
  recording(doc: TrackDocument | null): boolean {
    return doc ? doc.track !== undefined && doc.track.v.end === undefined : this.own;
  }

  hosted(doc: TrackDocument | null): boolean {
    return this.recording(doc) && this.hostRecording === true;
  }

  /** The notification's line. `boatName`: that of the crew's vessel, null without a crew. */
  recordingLine(doc: TrackDocument | null, boatName: string | null): string | null {
    return recordingLine(this.recording(doc), boatName, this.hostRecording);
  }

  /** The same object while it shows the same. */
  view(
    doc: TrackDocument | null,
    vesselId: string | null,
    scope: string | null,
    watching: boolean,
    line: string | null,
  ): TrackView {
    const record = this.recording(doc);
    if (record && !this.demanded) this.attempt = this.next(this.attempt);
    this.demanded = record;
    if (!record) this.hostRecording = null;
    const shown: Shown = {
      crew: doc?.crewId ?? null,
      vessel: vesselId,
      cell: doc?.track ?? null,
      start: doc?.trackStart ?? null,
      list: doc?.trackList ?? NO_TRACKS,
      boat: this.onBoat(doc),
      record,
      demand: record,
      service: record || watching,
      title: watching ? null : t("core.recordingTitle"),
      body: watching ? null : (line ?? t("core.trackStarting")),
      hosted: this.hosted(doc),
      attempt: this.attempt,
      tag: encodeTrackTag(this.tag, scope),
    };
    if (this.shown !== null && !this.disarmed && isSame(shown, this.shown)) return this.shown;
    const text = JSON.stringify(shown);
    if (this.shown !== null && !this.disarmed && text === this.shownText) return this.shown;
    this.shown = { ...shown, rev: this.next(this.shown?.rev ?? 0) };
    this.shownText = text;
    this.disarmed = false;
    return this.shown;
  }

  /** Counts on from the time of the first use, so that a core that starts anew repeats no earlier number. */
  private next(counter: number): number {
    return (counter === 0 ? Math.floor(this.clockT) : counter) + 1;
  }
}

const isWallMs = (value: unknown): value is number => Number.isSafeInteger(value);

function isSame(a: Shown, b: Shown): boolean {
  return (Object.keys(a) as (keyof Shown)[]).every((key) => a[key] === b[key]);
}

/** What the host keeps beside each fix: aboard or not, and the vessel that the fix is kept for. */
export function encodeTrackTag(tag: boolean | null, scope: string | null): string | null {
  return tag === null && scope === null ? null : encodeURIComponent(JSON.stringify([tag, scope]));
}

export function readTrackTag(tag: string | undefined): { readonly aboard?: boolean; readonly vesselId?: string } {
  const [aboard, vesselId] = listOf(parseJson(tag && decoded(tag)));
  return {
    ...(typeof aboard === "boolean" && { aboard }),
    ...(typeof vesselId === "string" && { vesselId }),
  };
}

/** Nothing for a text that no encoder wrote. */
function decoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

/** Nothing while the host has not said whether it records. */
export function recordingLine(
  recording: boolean,
  boatName: string | null,
  hostRecording: boolean | null = true,
): string | null {
  if (!recording || hostRecording === null) return null;
  if (!hostRecording) return t("core.trackNotRecording");
  if (boatName === null) return t("core.trackLineAlone");
  return boatName ? t("core.trackLine", { boat: boatName }) : t("core.trackLineNoName");
}
