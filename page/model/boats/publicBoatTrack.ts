// The track of one chosen boat that all sailors see, followed while somebody looks at her.
import { type Bbox, bboxCovers, normalizeBbox } from "../../../src/geo.ts";
import { recordOf } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import type { TrackPoint } from "../../../src/social/liveBoat.ts";
import { SharedTrackReader, type TrackPages, type TrackRead } from "../../../src/social/sharedTrackReader.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { type CallBackend, callBackend } from "../../backend/backendCall.ts";
import { isRateLimit, RATE_LIMIT_MS, SHARING_POLL_MS } from "./boatSharingState.ts";
import { scopeBox } from "./liveBoatsOnChart.ts";
import { trackPagesCache } from "./trackPagesCache.ts";

/**
 * Pause before a read that was left pending while another ran, or that has to start over.
 */
const AGAIN_MS = 100;
/** In a box so much wider than the view, what one looks at now may not be among the pieces. */
const WIDER_MAX = 8;

export interface PublicBoatTrackParts {
  readonly view: () => Bbox | null;
  readonly call?: CallBackend;
  readonly pagesOf?: (name: string) => TrackPages;
}

interface Watched {
  readonly vessel: string;
  readonly reader: SharedTrackReader;
  readonly timer: ReturnType<typeof setInterval>;
  /** Around the view: what was asked for it serves while the chart, which goes along with the boat, stays within. */
  box: Bbox | null;
  /**
   * One read runs at a time: a view change meanwhile waits in `pending`, while a poll is dropped.
   */
  isReading: boolean;
  pending: TrackRead["why"] | null;
  /** The track was another one. Where that goes on, the next poll is soon enough. */
  isRestarted: boolean;
}

/**
 * Restored pages, the timer and a changed view all lead to `read`. Each `Watched` object stands
 * for one spell of watching, and late answers compare theirs with the current one by identity, so
 * even the same boat, chosen again, takes nothing from an earlier spell.
 */
export class PublicBoatTrack {
  private readonly view: () => Bbox | null;
  private readonly call: CallBackend;
  private readonly pagesOf: (name: string) => TrackPages;
  private readonly listeners = new Listeners<void>();
  private account: string | null = null;
  private watched: Watched | null = null;
  /**
   * On the clock of `performance.now()`. It outlives a change of boat or account, so a rate limit
   * still holds after another boat is chosen.
   */
  private notBeforeMs = 0;

  constructor({ view, call = callBackend, pagesOf = trackPagesCache }: PublicBoatTrackParts) {
    this.view = view;
    this.call = call;
    this.pagesOf = pagesOf;
  }

  setAccount(account: string | null): void {
    if (account === this.account) return;
    // The pages are named after the account, so a reader opened for the old one must end here.
    // Nothing is watched afterwards until `watch` is called again.
    this.watch(null);
    this.account = account;
  }

  watch(vessel: string | null): void {
    if (vessel === (this.watched?.vessel ?? null)) return;
    clearInterval(this.watched?.timer);
    this.watched = null;
    if (vessel !== null && this.account !== null) {
      const reader = new SharedTrackReader(this.pagesOf(`shared:${this.account}:${vessel}`));
      const timer = setInterval(() => void this.read("poll"), SHARING_POLL_MS);
      const watched: Watched = {
        ...{ vessel, reader, timer, box: null },
        ...{ isReading: false, pending: null, isRestarted: false },
      };
      this.watched = watched;
      void reader.restore().then(() => {
        if (this.watched !== watched) return;
        this.listeners.tell();
        void this.read("poll");
      });
    }
    this.listeners.tell();
  }

  /** `finer`: what else is known of her way. */
  points(vessel: string, finer: readonly TrackPoint[] = []): readonly TrackPoint[] {
    return this.watched?.vessel === vessel ? this.watched.reader.points(finer) : [];
  }

  viewChanged(): void {
    const { watched } = this;
    // `boxOf` hands back the same object as long as it serves, so comparing by identity is enough.
    if (!watched || (watched.box && this.boxOf(watched) === watched.box)) return;
    // Noted before the call: if a read is running, the new one returns at once and the running one
    // takes this up at its end.
    watched.pending ??= "view";
    void this.read("view");
  }

  subscribe(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  private async read(why: TrackRead["why"]): Promise<void> {
    const { watched } = this;
    if (!watched || watched.isReading) return;
    if (document.visibilityState !== "visible" || performance.now() < this.notBeforeMs) return;
    watched.isReading = true;
    watched.pending = null;
    const isWatched = () => this.watched === watched;
    try {
      const isDone = await watched.reader.read({
        ...{ why, view: () => this.asked(watched), changed: () => isWatched() && this.listeners.tell() },
        ask: (request) => this.ask(watched, request),
        isWanted: () => isWatched() && document.visibilityState === "visible",
      });
      // A first unfinished read is tried again after `AGAIN_MS`. A second in a row waits for the
      // timer, so a track that keeps restarting does not cause a quick loop of requests.
      if (!isDone && !watched.isRestarted) watched.pending = "poll";
      watched.isRestarted = !isDone;
    } catch {
      // The next poll, or the next view, asks again.
      watched.box = null;
    }
    watched.isReading = false;
    const { pending } = watched;
    if (isWatched() && pending) setTimeout(() => isWatched() && void this.read(pending), AGAIN_MS);
  }

  private asked(watched: Watched): Bbox | null {
    watched.box = this.boxOf(watched);
    return watched.box;
  }

  /** The one that was asked for, as long as it serves. */
  private boxOf({ box }: Watched): Bbox | null {
    const view = this.view();
    if (!view) return null;
    const [west, , east] = normalizeBbox(view);
    // A view 1 degree wide and no taller can give a box 2 degrees wide. Zoomed in to 0.3 degrees
    // it still serves, as 8 * 0.3 = 2.4; at 0.2 degrees the limit is 1.6 and a new box is made.
    const isServed =
      box !== null && bboxCovers(box, normalizeBbox(view)) && box[2] - box[0] <= WIDER_MAX * (east - west);
    return isServed ? box : scopeBox(view);
  }

  private async ask(watched: Watched, p_request: object): ReturnType<TrackRead["ask"]> {
    const { data, problem } = await this.call("public_boat_track", { p_vessel: watched.vessel, p_request });
    // Thrown before the answer is looked at, so the reader of a boat no longer watched takes in
    // nothing. `read` catches it.
    if (this.watched !== watched) throw new Error("cancelled");
    if (problem) {
      if (isRateLimit(problem)) this.notBeforeMs = performance.now() + RATE_LIMIT_MS;
      throw problem;
    }
    const answer = recordOf(data);
    if (isFiniteNumber(answer.start)) return answer;
    await watched.reader.clear();
    this.listeners.tell();
    throw new Error("no track for this account");
  }
}
