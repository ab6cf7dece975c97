// The charted hazards about each boat, read again until nothing is missing.
import { backoffMs } from "../../src/backoff.ts";
import type { TileKey } from "../../src/data/blocks/tileKey.ts";
import { featureBbox } from "../../src/data/features/chartedHazards.ts";
import type { Geometry } from "../../src/data/geojson.ts";
import { type Bbox, bboxCovers, bboxIntersects, padBbox } from "../../src/geo.ts";
import type { ChartedHazards, ReadHazards } from "./chartHazards.ts";

const PAD_M = 1500;
const RETRY_MS = 10_000;
const RETRY_CAP_MS = 30_000;

export interface BoatHazardRecord extends ChartedHazards {
  readonly bbox: Bbox;
  readonly at: number;
  /** Incomplete reads in a row. */
  readonly fails: number;
  /** Another one: something differs. */
  readonly version: number;
}

export interface BoatHazardsOptions {
  readonly read: ReadHazards;
  /** The tiles that a boat needs from now on; null: none any more. */
  readonly needs: (boat: string, keys: readonly TileKey[] | null) => void;
  /** New hazards came in. */
  readonly updated: (boat: string) => void;
}

interface Reading {
  readonly bbox: Bbox;
  readonly stop: AbortController;
}

export class BoatHazards {
  private readonly options: BoatHazardsOptions;
  private readonly kept = new Map<string, BoatHazardRecord>();
  private readonly reading = new Map<string, Reading>();

  constructor(options: BoatHazardsOptions) {
    this.options = options;
  }

  /** What is known of a box; nothing when the boat's hazards do not cover it. */
  covering(boat: string, box: Bbox): BoatHazardRecord | undefined {
    const record = this.kept.get(boat);
    return record && bboxCovers(record.bbox, box) ? record : undefined;
  }

  has(boat: string): boolean {
    return this.kept.has(boat);
  }

  /** When incomplete hazards are to be read again, by the clock that no one sets; never while they are complete or being read. */
  dueAt(boat: string): number {
    const record = this.kept.get(boat);
    if (!record || record.complete || this.reading.has(boat)) return Number.POSITIVE_INFINITY;
    return record.at + backoffMs(record.fails, RETRY_MS, RETRY_CAP_MS);
  }

  /** Reads them unless they are there, not yet due, or being read. */
  async readBoatHazards(boat: string, box: Bbox, force = false): Promise<void> {
    const running = this.reading.get(boat);
    if (!force) {
      if (this.covering(boat, box) && performance.now() < this.dueAt(boat)) return;
      if (running && bboxCovers(running.bbox, box)) return;
    }
    running?.stop.abort();
    const reading = { bbox: padBbox(box, PAD_M), stop: new AbortController() };
    const isCurrent = () => this.reading.get(boat) === reading;
    this.reading.set(boat, reading);
    try {
      const read = await this.options.read(reading.bbox, {
        signal: reading.stop.signal,
        cls: "boat",
        onTiles: (keys) => {
          if (isCurrent()) this.options.needs(boat, keys);
        },
      });
      if (!isCurrent()) return;
      this.reading.delete(boat);
      this.kept.set(boat, recordOf(read, reading.bbox, this.kept.get(boat)));
      this.options.updated(boat);
    } catch (error) {
      if (!reading.stop.signal.aborted) console.warn(`charted hazards of ${boat} not read`, error);
    } finally {
      if (isCurrent()) this.reading.delete(boat);
    }
  }

  release(boat: string): void {
    this.reading.get(boat)?.stop.abort();
    this.reading.delete(boat);
    this.kept.delete(boat);
    this.options.needs(boat, null);
  }
}

type Charted = ChartedHazards["hazards" | "noAnchor"][number];

/** What a boat under way has left behind is let go, or she would gather hazards for ever. */
function isAbout(box: Bbox, item: Charted): boolean {
  const geometry: Geometry =
    "rings" in item
      ? { type: "MultiLineString", coordinates: [...item.rings, ...item.lines] }
      : (item.geometry ?? { type: "Point", coordinates: [item.lon, item.lat] });
  return bboxIntersects(box, featureBbox({ type: "Feature", properties: {}, geometry }));
}

/** An incomplete read adds to what was known. */
function recordOf(read: ChartedHazards, bbox: Bbox, before: BoatHazardRecord | undefined): BoatHazardRecord {
  const merged = <Item extends Charted>(kept: readonly Item[] | undefined, items: readonly Item[]): readonly Item[] =>
    read.complete || !kept
      ? items
      : [
          ...new Map(
            [...kept.filter((item) => isAbout(bbox, item)), ...items].map((item) => [JSON.stringify(item), item]),
          ).values(),
        ];
  const lists = {
    hazards: merged(before?.hazards, read.hazards),
    noAnchor: merged(before?.noAnchor, read.noAnchor),
    structures: merged(before?.structures, read.structures),
  };
  const told = ({ complete, hazards, noAnchor, structures }: ChartedHazards) =>
    JSON.stringify([complete, hazards, noAnchor, structures]);
  const isSame = before && bboxCovers(before.bbox, bbox) && told(before) === told({ ...read, ...lists });
  return {
    ...read,
    ...lists,
    bbox,
    at: performance.now(),
    fails: read.complete ? 0 : (before?.fails ?? 0) + 1,
    version: (before?.version ?? 0) + (isSame ? 0 : 1),
  };
}
