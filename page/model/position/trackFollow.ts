// Follows the core's word on the boat's open track: this page's store lists it, and the chart shows it.
import type { TrackMeta } from "../../../src/track/trackFix.ts";
import { sessionStart, shortReplacedTrack } from "../../../src/watch/crew/document/boatTrack.ts";
import type { TrackView } from "../../../src/watch/trackState.ts";
import type { TrackMirror } from "../../../storage/tracks/trackMirror.ts";

export type FollowedTrack = Pick<TrackView, "crew" | "vessel" | "cell" | "start" | "list">;

/** The open track on the chart. */
export interface LiveTrackView {
  /** The track shown. */
  readonly id: string | null;
  show(id: string, start: number): void;
  stop(): void;
  /** Another of the crew ended it; null takes the notice away. */
  endedBy(by: string | null, at?: number): void;
}

type Store = Pick<TrackMirror, "metas" | "replaceTracks" | "endPersonalTracks" | "mirrorTrack">;

export class TrackFollow {
  private readonly store: Store;
  private view: LiveTrackView | null;
  private last: FollowedTrack | null = null;
  private readonly selfId: () => string | null;
  private readonly crewsSeen = new Set<string>();
  private crew: string | null = null;
  private work: Promise<void> = Promise.resolve();

  constructor(store: Store, selfId: () => string | null = () => null, view: LiveTrackView | null = null) {
    this.store = store;
    this.view = view;
    this.selfId = selfId;
  }

  /** The chart came after the first states. */
  showIn(view: LiveTrackView): void {
    this.view = view;
    if (this.last) this.show(this.last);
  }

  /** Resolves when the store has it. States that come meanwhile wait their turn. */
  follow(track: FollowedTrack, now = Date.now()): Promise<void> {
    this.last = track;
    this.show(track);
    this.work = this.work
      .then(() => this.keep(track, now))
      .catch((error: unknown) => console.warn("the boat's tracks were not stored:", error));
    return this.work;
  }

  private async keep(track: FollowedTrack, now: number): Promise<void> {
    const { crew, vessel, cell, list } = track;
    const known = new Set(list.map(({ id }) => id));
    // The crew's own track stays hers while her boat gets another id: the next one follows at once.
    const isOthers = (row: TrackMeta) =>
      row.by !== undefined &&
      row.id !== cell?.v.id &&
      ((vessel !== null && row.vessel !== undefined && row.vessel !== vessel) || !known.has(row.id));
    const left = this.store.metas.filter((row) => row.end === null && isOthers(row));
    if (left.length > 0) {
      // Several devices begin the crew's next track at once, and one of them stands: her list never tells of the others.
      const isFollowed = crew !== null && this.crewsSeen.has(crew) && cell !== null;
      const isReplaced = ({ id, start }: TrackMeta) => isFollowed && !known.has(id) && shortReplacedTrack(start, now);
      const closed = left.map((row) => ({
        ...{ ...row, end: Math.max(row.start, now) },
        ...(isReplaced(row) && { deleted: true }),
      }));
      await this.store.replaceTracks(closed, []);
    }
    if (crew === null) return;
    if (!this.crewsSeen.has(crew)) {
      this.crewsSeen.add(crew);
      await this.store.endPersonalTracks(now);
    }
    await this.store.mirrorTrack(track);
  }

  private show({ crew, cell, start, list }: FollowedTrack): void {
    const { view } = this;
    if (!view) return;
    if (crew !== this.crew && view.id !== null) view.stop();
    this.crew = crew;
    if (crew === null) return;
    const track = cell?.v;
    if (track === undefined || track.end !== undefined) {
      if (view.id === null) return;
      const by = track?.id === view.id ? (track.endBy ?? null) : null;
      if (by !== null && by !== this.selfId()) view.endedBy(by, track?.end);
      view.stop();
      return;
    }
    view.endedBy(null);
    view.show(track.id, sessionStart(track, start, list));
  }
}
