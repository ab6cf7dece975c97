// Tells the account who watched the boat's anchor, and when.

import { isRecord } from "../../../src/json.ts";
import type { BoatWatchSpan } from "../../../src/watch/anchor/watchSpans.ts";
import type { BoatServiceView } from "../../../src/watch/crew/boatLive/serviceControl.ts";
import type { BackendClient } from "../../backend/backendClient.ts";

export interface PublishedBoat {
  /** This device, as the crew knows it. */
  readonly selfId: string;
  /** What the server says of publishing her. */
  readonly service: Pick<BoatServiceView, "account" | "start" | "viewed"> | null;
  readonly vessel: string | null;
  readonly watch: readonly BoatWatchSpan[];
}

export const WATCH_TICK_MS = 15_000;
/**
 * How long an unchanged open span waits to be sent again while nobody views the boat. With a
 * viewer it is WATCH_TICK_MS.
 */
const OPEN_SPAN_MS = 120_000;
const RETRY_MS = 60_000;

/**
 * A tick that is due first reports through onViewed, then uploads the spans if they differ from
 * what was last accepted or if an open one is due again.
 */
export class WatchSpanUpload {
  private readonly read: () => PublishedBoat | null;
  private readonly rpc: BackendClient["rpc"];
  private readonly onViewed: (isViewed: boolean, isRecording: boolean) => void;
  private busy = false;
  private nextAt = 0;
  private retryAt = 0;
  private refreshAt = 0;
  /**
   * The text the server last accepted in this scope; empty before the first.
   */
  private sent = "";
  private scope = "";

  constructor(
    read: () => PublishedBoat | null,
    rpc: BackendClient["rpc"],
    onViewed: (isViewed: boolean, isRecording: boolean) => void,
  ) {
    this.read = read;
    this.rpc = rpc;
    this.onViewed = onViewed;
  }

  /** To be called often: it does something every quarter of a minute. */
  async tick(now = Date.now()): Promise<void> {
    if (this.busy || now < this.nextAt) return;
    this.nextAt = now + WATCH_TICK_MS;
    const boat = this.read();
    const service = boat?.service;
    if (!boat || !service) {
      this.onViewed(false, false);
      return;
    }
    const scope = `${boat.selfId} ${service.account}`;
    // Another device id or account has accepted nothing yet, so the spans go out anew and an
    // earlier failure no longer delays them.
    if (scope !== this.scope) [this.scope, this.sent, this.retryAt] = [scope, "", 0];
    this.onViewed(service.viewed, service.start !== null);
    const { watch, vessel } = boat;
    if (vessel === null || watch.length === 0 || now < this.retryAt) return;
    const spans = watch.map(({ by, from, to, src }) => [by, from, to, src]);
    const text = JSON.stringify([vessel, spans]);
    const isOpen = watch.some(({ to }) => to === null);
    // An open span sent at 0 without a viewer is held here until 120 seconds, then sent again.
    // Once it closes, its text differs and the next tick sends it.
    if (text === this.sent && !(isOpen && now >= this.refreshAt)) return;
    this.refreshAt = now + (service.viewed ? WATCH_TICK_MS : OPEN_SPAN_MS);
    this.busy = true;
    try {
      const sent = { p_vessel: vessel, p_device: boat.selfId, p_spans: spans };
      const { data, error } = await this.rpc("vessel_watch_upload", sent);
      // An answer without ok counts as a failure, like an error or a throw: sent keeps its old
      // text and a minute passes before the next try.
      if (!error && isRecord(data) && data.ok === true) this.sent = text;
      else this.retryAt = now + RETRY_MS;
    } catch {
      this.retryAt = now + RETRY_MS;
    } finally {
      this.busy = false;
    }
  }
}
