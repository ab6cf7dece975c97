// A squall line that closes on a boat from the west, as the weather service would tell of it at any moment.
import { DEG, type LatLon, wrap } from "../../src/geo.ts";
import { OBJECTS } from "./area.ts";

export const WEATHER_ROOT = "weather/v1";
const FEED = "standin";
/** Where the feed's two tiles lie, side by side. The boat's area has a part in both. */
const TILE_DEG = 2;
const TILES = [
  [-16, 23],
  [-15, 23],
] as const;
const BOUNDS = [-32, 46, -28, 48];
/** One bit a tile: the radar covers both. */
const COVER = { i0: -16, j0: 23, w: 2, h: 1, bits: "wA==" };

const FRAME_MS = 120_000;
const MINUTE_MS = 60_000;
const EARLIER_MIN = 10;
const NOWCAST_MIN = [5, 10];
/** The line comes from so far west of the boat, passes her and comes again. */
const COMES_FROM_KM = 60;
/** How far west it is at the start. */
const START_KM = 30;
const KM_PER_MIN = 1.2;
const EVERY_MIN = 180;
/** The heavy rain follows behind the line. */
const CORE_KM = [35, 25] as const;
const CORE_MIDDLE_KM = [32, 28] as const;
const KM_PER_DEG = 111.32;

const GRID_SIDE = 20;
const ALARM = { dbz: 45, rangeKm: 50, horizonMin: 10, probability: 0.9 };

type Points = [lat: number, lon: number][];

export class MadeSquall {
  readonly #boat: LatLon;
  readonly #startMs: number;

  /** At the start the line is 30 km west of the boat, and 10 minutes later near enough for a warning. */
  constructor(startMs: number, boat: LatLon = OBJECTS.westBay) {
    this.#startMs = startMs;
    this.#boat = boat;
  }

  /** A document of the weather service as it is at a moment; nothing where there is none. */
  document(path: string, nowMs: number): string | undefined {
    const frameMs = Math.floor(nowMs / FRAME_MS) * FRAME_MS;
    if (path === "feeds.json") return JSON.stringify({ v: 1, feeds: { [FEED]: { bounds: BOUNDS } } });
    if (path === `feed/${FEED}.json`) return JSON.stringify(this.#pointer(frameMs));
    // A file of cells is named after its frame, and stays when the next frame has come.
    const cells = new RegExp(`^cells/${FEED}/([0-9a-f]{12})\\.bin$`).exec(path);
    return cells ? this.#tiles(1000 * Number.parseInt(cells[1] ?? "", 16)).join("") : undefined;
  }

  #pointer(frameMs: number): object {
    const t = frameMs / 1000;
    let offset = 0;
    const spans = this.#tiles(frameMs).map((text, i) => {
      offset += text.length;
      return [TILES[i]?.join("_"), [offset - text.length, text.length]];
    });
    const ok = { t, status: "ok" };
    return {
      v: 1,
      feed: FEED,
      sources: { edges: ok, lightning: ok },
      now: t,
      predicted: NOWCAST_MIN.map((minutes) => t + 60 * minutes),
      tileDeg: TILE_DEG,
      cells: t.toString(16).padStart(12, "0"),
      spans: Object.fromEntries(spans),
      cover: COVER,
    };
  }

  /** How far east of the boat the line is, in kilometres. */
  #lineKm(atMs: number): number {
    const minutes = (atMs - this.#startMs) / MINUTE_MS + (COMES_FROM_KM - START_KM) / KM_PER_MIN;
    return KM_PER_MIN * wrap(minutes, EVERY_MIN) - COMES_FROM_KM;
  }

  #lonAt(eastKm: number): number {
    return this.#boat.lon + eastKm / (KM_PER_DEG * Math.cos(this.#boat.lat * DEG));
  }

  #tiles(frameMs: number): string[] {
    const lineKm = this.#lineKm(frameMs);
    const lats = Array.from({ length: 17 }, (_, i) => this.#boat.lat + (i - 8) / 20);
    const line = (eastKm: number): Points => lats.map((lat) => [lat, this.#lonAt(eastKm)]);
    const around = ([west, east]: readonly [number, number]): Points => [
      ...line(lineKm - west),
      ...line(lineKm - east).reverse(),
    ];
    const t = frameMs / 1000;
    const edge = {
      v: 1,
      id: "line-1",
      t,
      thresholdDbz: 30,
      maxDbz: 56,
      flashes10m: 40,
      edge: line(lineKm),
      edge10: line(lineKm - KM_PER_MIN * EARLIER_MIN),
      core45: around(CORE_KM),
      core50: around(CORE_MIDDLE_KM),
    };
    const coreKm = lineKm - (CORE_KM[0] + CORE_KM[1]) / 2;
    const nowcastCells = NOWCAST_MIN.map((leadMin) => ({
      id: `core-${leadMin}`,
      lat: this.#boat.lat,
      lon: this.#lonAt(coreKm + KM_PER_MIN * leadMin),
      rKm: 5,
      dbz: 54,
      leadMin,
    }));
    return TILES.map(([column, row]) =>
      JSON.stringify({
        v: 1,
        t,
        tile: `${column}_${row}`,
        edges: [edge],
        nowcastCells,
        alarm: this.#alarmGrid(column, coreKm),
      }),
    );
  }

  /** How probable heavy rain is within reach of each cell, soon: certain or not at all, for the line keeps its speed. */
  #alarmGrid(column: number, coreKm: number): object {
    const resolutionDeg = TILE_DEG / GRID_SIDE;
    const nearest = coreKm - ALARM.rangeKm;
    const farthest = coreKm + KM_PER_MIN * ALARM.horizonMin + ALARM.rangeKm;
    const row = Uint8Array.from({ length: GRID_SIDE }, (_, i) => {
      const lon = column * TILE_DEG + (i + 0.5) * resolutionDeg;
      return lon >= this.#lonAt(nearest) && lon <= this.#lonAt(farthest) ? 255 : 0;
    });
    const values = Buffer.concat(Array.from({ length: GRID_SIDE }, () => row)).toString("base64");
    const form = { v: 1, kind: "core-range-probability", origin: "sw", encoding: "uint8-base64" };
    return { ...form, nx: GRID_SIDE, ny: GRID_SIDE, values, resolutionDeg, ...ALARM };
  }
}
