// A boat whose device runs the whole core on the sample data release: her GPS speaks once a second, and the data service
// answers what the core asks of it.

import { b64url } from "../../src/bytes.ts";
import { API_ROOT } from "../../src/data/bathymetry/dataRoots.ts";
import { type LatLon, localDestination } from "../../src/geo.ts";
import { tideInfoOf } from "../../src/tide/tideFacts.ts";
import type { TideInfo } from "../../src/tide/tideModel.ts";
import type { DepthFeedView } from "../../src/watch/depth/depthFeed.ts";
import type { CoreRequest, HttpRequest } from "../../src/watch/request.ts";
import { modelFrom } from "../../src/watch/tide/tideRecords.ts";
import { type HeightAt, heightAt } from "../../standin/data/area.ts";
import type { DataService } from "../../standin/data/service.ts";
import { gpsSentences } from "../made/madeBoat.ts";
import { MadeClock } from "../made/madeClock.ts";
import { MadeDevice } from "../made/madeDevice.ts";

export const START_MS = Date.UTC(2026, 2, 1);
/** How long a request takes. */
const ANSWER_MS = 150;
export const DRAFT_M = 3;

const isData = (request: CoreRequest): request is HttpRequest =>
  request.kind === "http" && `${request.url}`.startsWith(`${API_ROOT}/`);

export class ReleaseBoat {
  readonly clock: MadeClock;
  readonly store: Map<string, string>;
  readonly service: DataService;
  device: MadeDevice;
  at: LatLon;
  /** Metres a second. */
  speed = 0;
  /** Degrees. */
  course = 0;
  /** This device's own GPS speaks. */
  hasGps = true;
  /** And tells how fast she goes, and where to. */
  tellsSpeed = true;
  /** How far this device's clock is ahead of the boat's GPS, which then tells her place too. */
  clockAheadMs: number | null = null;

  constructor(service: DataService, at: LatLon, startMs = START_MS, store = new Map<string, string>()) {
    this.service = service;
    this.at = at;
    this.clock = new MadeClock(5_000, startMs);
    this.store = store;
    this.device = new MadeDevice(this.clock, null, store);
    const boat = { hullM: 12, draft: DRAFT_M, alarmUkc: 1 };
    this.device.command("anchor.settings", { ...boat, groundAlarmMode: "chart", hazardNotices: true });
  }

  /** The process ends and begins anew. What was on the wire is lost. */
  restart(): void {
    this.device = this.device.restart();
  }

  /** `ends` is asked after every second. */
  pass(seconds: number, ends: () => boolean = () => false): void {
    for (let i = 0; i < seconds; i += 1) {
      const { lat, lon } = this.at;
      const motion = this.tellsSpeed && { sog: this.speed, cog: this.course };
      const fix = { lat, lon, fixTime: this.clock.now(), acc: 4, ...motion };
      if (this.hasGps) this.device.receive({ kind: "fix", source: "gps", ...fix });
      if (this.clockAheadMs !== null) this.#hearBoatGps(this.clock.now() - this.clockAheadMs);
      for (let ms = 0; ms < 1000; ms += 50) {
        this.#answer();
        this.clock.pass(50);
      }
      if (ends()) return;
      this.at = localDestination(lat, lon, this.speed, this.course);
    }
  }

  #hearBoatGps(gpsTime: number): void {
    const { at, speed: speedMps, course: courseDeg } = this;
    const sentence = gpsSentences.rmc({ ...at, speedMps, courseDeg, headingDeg: courseDeg }, gpsTime);
    this.device.receive({ kind: "nmea", sentence });
  }

  #answer(): void {
    const { device, clock, service } = this;
    for (const { id, url } of device.requests.splice(0).filter(isData)) {
      const path = url.slice(API_ROOT.length + 1);
      clock.set(() => {
        if (device !== this.device) return;
        const fault = service.faultOf(path);
        const { status, body } = service.answer(path, undefined, clock.now());
        const error = fault === "off" ? "no network" : fault === "endless" ? "response too large" : undefined;
        const answer = error === undefined ? { status, bin: b64url(body) } : { error };
        device.receive({ kind: "fetched", id, ok: error === undefined && status === 200, ...answer });
      }, ANSWER_MS);
    }
  }

  /** What the page is shown of the depths. */
  get depth(): DepthFeedView | undefined {
    return this.device.state?.depth;
  }

  /** The water that the core finds under her keel; not a number while it has no word on it. */
  get shownM(): number {
    return this.depth?.ground.ground?.clearM ?? Number.NaN;
  }

  /** The tide that the core resolved for itself. */
  get tide(): TideInfo | undefined {
    const model = modelFrom(JSON.parse(this.store.get("tide.own") ?? "null")?.source?.model);
    return model ? tideInfoOf(model, this.clock.now(), this.clock.now()) : undefined;
  }

  /** The water that there is under her keel. */
  trueM(heights: HeightAt = heightAt, { lat, lon }: LatLon = this.at): number {
    const { now, z0 } = this.tide ?? { now: Number.NaN, z0: 0 };
    return now - z0 - heights(lon, lat) - DRAFT_M;
  }

  rows(kind: RegExp) {
    return this.device.log.filter((row) => kind.test(row.kind));
  }
}
