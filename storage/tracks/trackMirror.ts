// The page's track recorder: this device's positions in the open track, and the crew's tracks as the store lists them.

import { backoffMs } from "../../src/backoff.ts";
import { quantizeFix, type RawFix, type TrackFix, type TrackMeta, validFix } from "../../src/track/trackFix.ts";
import { sessionStart } from "../../src/watch/crew/document/boatTrack.ts";
import type { TrackView } from "../../src/watch/trackState.ts";
import { Listeners } from "../listeners.ts";
import type { TrackStore } from "./trackStore.ts";

/** Positions are written together: each write encodes its chunk anew. */
const WRITE_MS = 5000;
const READ_AGAIN_MS = { first: 1000, cap: 60_000 } as const;
/** While the store refuses them, so many wait. */
const MAX_WAITING = 7200;

/** The `track` section of the watch state, as far as it tells of tracks. */
export type TrackSection = Pick<TrackView, "vessel" | "cell" | "start" | "list">;

export class TrackMirror {
  /** The list of tracks, or `isFailing`, changed. */
  readonly changed = new Listeners<void>();
  private readonly store: TrackStore;
  private readonly otherTabs: Pick<BroadcastChannel, "postMessage" | "onmessage"> | null;
  private tracks = new Map<string, TrackMeta>();
  private waiting: TrackFix[] = [];
  private lastT = Number.NEGATIVE_INFINITY;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private writes: Promise<void> = Promise.resolve();
  /** Resolves when the store's tracks are known: a store that cannot be read is tried again and again. */
  readonly loaded: Promise<void>;
  /** The try that goes on, or the last one. */
  private reading: Promise<void>;
  private mirrored = "";
  private account: string | null = null;
  /** Positions cannot be written: the user is told until they can. */
  isFailing = false;

  /** `otherTabs`: tells of tracks that another tab of the application wrote. */
  constructor(store: TrackStore, otherTabs: Pick<BroadcastChannel, "postMessage" | "onmessage"> | null = null) {
    this.store = store;
    this.otherTabs = otherTabs;
    this.reading = this.load();
    this.loaded = this.untilRead();
    if (otherTabs) otherTabs.onmessage = () => void this.load().catch((error) => console.warn("tracks:", error));
  }

  private async untilRead(): Promise<void> {
    for (let failures = 1; ; failures++) {
      try {
        return await this.reading;
      } catch (error) {
        console.warn("tracks: not read", error);
        await new Promise((resolve) =>
          setTimeout(resolve, backoffMs(failures, READ_AGAIN_MS.first, READ_AGAIN_MS.cap)),
        );
        this.reading = this.load();
      }
    }
  }

  private async load(): Promise<void> {
    this.tracks = new Map((await this.store.listTracks()).map((track) => [track.id, track]));
    this.changed.tell();
  }

  /** The newest first. */
  get metas(): readonly TrackMeta[] {
    return [...this.tracks.values()].sort((a, b) => b.start - a.start);
  }

  /** The newest first, without what another account recorded on this device. */
  get own(): readonly TrackMeta[] {
    return this.metas.filter(({ owner }) => owner === undefined || owner === this.account);
  }

  /**
   * Who is signed in. Tracks that nobody owns go to the first account; one that another account left open ends, since
   * what follows is not theirs.
   */
  async setAccount(account: string | null, now = Date.now()): Promise<void> {
    this.account = account;
    await this.loaded;
    if (account === null || account !== this.account) return;
    const changed = this.metas.flatMap((track) => {
      if (track.owner === undefined) return { ...track, owner: account };
      const isLeftOpen = track.owner !== account && track.end === null && track.by === undefined;
      return isLeftOpen ? { ...track, end: Math.max(track.start, now) } : [];
    });
    if (changed.length > 0) await this.replaceTracks(changed, []);
    else this.changed.tell();
  }

  private get open(): TrackMeta | undefined {
    return this.metas.find(({ end, deleted }) => end === null && !deleted);
  }

  // Positions

  /** What was stored of the fix; nothing without an open track, or for one that brings no new time. */
  record(fix: RawFix): Pick<TrackFix, "t" | "lat" | "lon"> | undefined {
    const { open } = this;
    if (!open || !validFix(fix)) return undefined;
    const kept = quantizeFix({ ...fix, ...(open.vessel !== undefined && { vesselId: open.vessel }) });
    if (kept.t < open.start || kept.t === this.lastT) return undefined;
    this.lastT = kept.t;
    this.waiting.push(kept);
    this.timer ??= setTimeout(() => void this.settled().catch(() => undefined), WRITE_MS);
    return { t: kept.t, lat: kept.lat, lon: kept.lon };
  }

  /** Resolves when everything recorded so far stands. Call it also when the page is hidden. */
  settled(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.writes = this.writes
      .catch(() => undefined)
      .then(async () => {
        const fixes = this.waiting;
        this.waiting = [];
        try {
          if (fixes.length > 0) await this.store.putFixes(fixes);
          this.setFailing(false);
        } catch (error) {
          this.setFailing(true);
          this.waiting = [...fixes, ...this.waiting].slice(-MAX_WAITING);
          this.timer ??= setTimeout(() => void this.settled().catch(() => undefined), WRITE_MS);
          console.warn("track: positions not written yet", error);
          throw error;
        }
      });
    return this.writes;
  }

  private setFailing(isFailing: boolean): void {
    if (isFailing === this.isFailing) return;
    this.isFailing = isFailing;
    this.changed.tell();
  }

  async fixesBetween(from: number, to: number): Promise<TrackFix[]> {
    await this.settled().catch(() => undefined);
    return this.store.fixesBetween(from, to);
  }

  async count(from: number, to: number): Promise<number> {
    await this.settled().catch(() => undefined);
    return this.store.countFixes(from, to);
  }

  // Tracks

  putMeta(track: TrackMeta): Promise<void> {
    return this.replaceTracks([track], []);
  }

  /** Fails while the store cannot be read: whoever asked is told, and does not wait. */
  async replaceTracks(given: readonly TrackMeta[], gone: readonly string[]): Promise<void> {
    await this.reading;
    const { account } = this;
    const put = given.map((track) => (track.owner === undefined && account ? { ...track, owner: account } : track));
    await this.store.replaceTracks(put, gone);
    for (const id of gone) this.tracks.delete(id);
    for (const track of put) this.tracks.set(track.id, track);
    this.otherTabs?.postMessage(0);
    this.changed.tell();
  }

  /** A crew began: what this device recorded for itself ends. */
  async endPersonalTracks(time: number): Promise<void> {
    await this.loaded;
    const open = this.metas.filter(({ end, by }) => end === null && by === undefined);
    await this.replaceTracks(
      open.map((track) => ({ ...track, end: Math.max(track.start, time) })),
      [],
    );
  }

  /** Writes the crew's tracks into the store. A name given here, and a track deleted here, stay so. */
  async mirrorTrack(section: TrackSection): Promise<void> {
    // The state comes with every step, the list changes a few times a day.
    const text = JSON.stringify([section.cell?.v, section.start?.v, section.list]);
    if (text === this.mirrored) return;
    this.mirrored = text;
    await this.loaded;
    const changed = metasOf(section)
      .map((track) => ({ ...this.tracks.get(track.id), ...track }))
      .filter((track) => JSON.stringify(track) !== JSON.stringify(this.tracks.get(track.id)));
    if (changed.length === 0) return;
    try {
      await this.replaceTracks(changed, []);
    } catch (error) {
      this.mirrored = "";
      throw error;
    }
  }
}

/** The crew has one open track at most: any other without an end goes no further than the next one's start. */
function metasOf({ vessel, cell, start, list }: TrackSection): TrackMeta[] {
  const current = cell?.v;
  // One that goes on may still stand in the list as it ended before.
  const rows = [...list.filter(({ id }) => id !== current?.id), ...(current ? [current] : [])];
  const starts = rows.map((row) => sessionStart(row, start, list)).sort((a, b) => a - b);
  return rows.map((row): TrackMeta => {
    const begin = sessionStart(row, start, list);
    const isOpen = row.end === undefined && row.id === current?.id && current.end === undefined;
    const end = row.end ?? starts.find((next) => next > begin);
    const from = row.vessel ?? vessel;
    return {
      id: row.id,
      start: begin,
      end: isOpen || end === undefined ? null : Math.max(begin, end),
      by: row.by,
      ...(from !== null && { vessel: from }),
      ...(row.endBy !== undefined && { endBy: row.endBy }),
      ...(row.gaps && { gaps: row.gaps }),
    };
  });
}
