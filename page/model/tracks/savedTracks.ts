// The account's tracks: those of this device and of its others, and what the user does to them.
import type { TrackMeta } from "../../../src/track/trackFix.ts";
import { type ListedTrack, TRACK_NAME_MAX } from "../../../src/track/tripRecord.ts";
import { metresAlong } from "../../../src/track/tripSummary.ts";
import type { CrewCommand } from "../../../src/watch/crew/crewCommand.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { TrackMirror } from "../../../storage/tracks/trackMirror.ts";
import { timeId } from "../../run/timeId.ts";
import type { OwnHistory } from "../position/historySteps.ts";
import type { TrackReads } from "./trackReads.ts";
import type { TripRecordsSync } from "./tripRecordsSync.ts";

export interface SavedTracksParts {
  readonly mirror: Pick<TrackMirror, "own" | "changed" | "putMeta" | "isFailing" | "loaded">;
  /** Where positions go, the boat's too. */
  readonly history: Pick<OwnHistory, "changed" | "isFailing">;
  readonly trips: Pick<TripRecordsSync, "remote" | "byId" | "onChange" | "rename" | "setHidden" | "status">;
  readonly reads: Pick<TrackReads, "line">;
  readonly isInCrew: () => boolean;
  readonly vesselId: () => string | null;
  readonly command: (command: CrewCommand) => void;
}

/** The way of an open track is measured anew once it may have grown by so much. */
const MEASURE_MS = 60_000;

export class SavedTracks {
  private readonly parts: SavedTracksParts;
  private readonly changes = new Listeners<void>();
  private readonly lengths = new Map<string, { readonly metres: number; readonly at: number }>();
  private measuring: Promise<void> = Promise.resolve();
  private readonly asked = new Set<string>();

  /** The tracks of this device have been read. */
  isLoaded = false;

  constructor(parts: SavedTracksParts) {
    this.parts = parts;
    void parts.mirror.loaded.then(() => {
      this.isLoaded = true;
      this.changes.tell();
    });
    for (const { changed } of [parts.mirror, parts.history]) changed.add(() => this.changes.tell());
    parts.trips.onChange(() => this.changes.tell());
  }

  onChange(hear: () => void): Release {
    return this.changes.add(hear);
  }

  /** The newest first. */
  get tracks(): readonly ListedTrack[] {
    const { mirror, trips } = this.parts;
    const here = mirror.own.filter(({ deleted }) => !deleted);
    return [...here, ...trips.remote].sort((a, b) => b.start - a.start);
  }

  track(id: string): ListedTrack | undefined {
    return this.tracks.find((track) => track.id === id);
  }

  /** The one that is recorded now. */
  get open(): TrackMeta | undefined {
    return this.parts.mirror.own.find(({ end, deleted }) => end === null && !deleted);
  }

  get isInCrew(): boolean {
    return this.parts.isInCrew();
  }

  /** The device refuses positions: closing the page now would lose some. */
  get storeFails(): boolean {
    return this.parts.mirror.isFailing || this.parts.history.isFailing;
  }

  get syncStatus(): TripRecordsSync["status"] {
    return this.parts.trips.status;
  }

  /** Undefined until it is measured, which begins with the question. */
  metres(track: ListedTrack): number | undefined {
    const known = track.remote?.metres ?? (track.end === null ? null : this.parts.trips.byId(track.id)?.metres);
    if (typeof known === "number") return known;
    const measured = this.lengths.get(track.id);
    // Where another device's positions are not asked for, its list would be read whole.
    const isDue = !track.remote && (!measured || (track.end === null && Date.now() - measured.at > MEASURE_MS));
    if (isDue && !this.asked.has(track.id)) this.measure(track);
    return measured?.metres;
  }

  private measure(track: ListedTrack): void {
    this.asked.add(track.id);
    this.measuring = this.measuring.then(async () => {
      try {
        const metres = metresAlong(await this.parts.reads.line(track));
        this.lengths.set(track.id, { metres, at: Date.now() });
      } catch (error) {
        console.warn("tracks: length not measured", error);
        this.lengths.set(track.id, { metres: 0, at: Date.now() });
      }
      this.asked.delete(track.id);
      this.changes.tell();
    });
  }

  // What the user does

  async rename({ id }: ListedTrack, name: string): Promise<void> {
    const cut = name.trim().slice(0, TRACK_NAME_MAX);
    await this.change(id, { name: cut }, () => this.parts.trips.rename(id, cut));
  }

  /** Takes it off the list of all devices, or back onto it. Its positions stay. */
  async setDeleted(id: string, isDeleted: boolean): Promise<void> {
    await this.change(id, { deleted: isDeleted }, () => this.parts.trips.setHidden(id, isDeleted));
  }

  private async change(id: string, edit: Partial<TrackMeta>, elsewhere: () => Promise<void>): Promise<void> {
    const { mirror } = this.parts;
    const here = mirror.own.find((track) => track.id === id);
    if (here) await mirror.putMeta({ ...here, ...edit });
    else await elsewhere();
  }

  /** In a crew the open track ends, and the crew's next one begins by itself. */
  async start(): Promise<void> {
    const { command, mirror, vesselId } = this.parts;
    if (this.isInCrew) {
      command({ type: "crew.track", on: this.open === undefined, start: Date.now() });
      return;
    }
    const vessel = vesselId();
    await mirror.putMeta({ id: timeId(), start: Date.now(), end: null, ...(vessel !== null && { vessel }) });
  }

  /**
   * The crew's open track began before somebody started it: her positions are recorded in any case. Answers false for a
   * later time, which would lose some.
   */
  moveStart(start: number): boolean {
    const { open } = this;
    if (!this.isInCrew || !open || !(start < open.start)) return false;
    this.parts.command({ type: "crew.track-start", id: open.id, start });
    return true;
  }

  /** Alone: in a crew her track is always on. The core hears of both as the list changes. */
  async end(): Promise<void> {
    const { open } = this;
    if (open) await this.parts.mirror.putMeta({ ...open, end: Math.max(open.start, Date.now()) });
  }

  /** The crew's last one, for when it was ended too early. */
  mayGoOn({ id }: ListedTrack): boolean {
    const last = this.parts.mirror.own.find(({ end, by, deleted }) => end !== null && by !== undefined && !deleted);
    return this.isInCrew && last?.id === id;
  }

  /** The crew goes on with an ended track, as if it had never ended. */
  goOn({ id, start, end, gaps, vessel }: TrackMeta): void {
    const span = {
      start,
      ...(end !== null && { end }),
      ...(gaps && { gaps }),
      ...(vessel !== undefined && { vessel }),
    };
    this.parts.command({ type: "crew.track-restart", id, from: Date.now(), saved: span });
  }
}
