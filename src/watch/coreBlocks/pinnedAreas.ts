// The areas that the page saved for use without a network: the blocks that each needs and those pinned for it.
import type { BlockIndex } from "../../data/blocks/blockIndex.ts";
import type { BlockEntry } from "../../data/blocks/indexFile.ts";
import type { IndexFile } from "../../data/blocks/releaseManifest.ts";
import {
  type Bbox,
  deltaLon,
  type LatLon,
  lonInBbox,
  metresPerDegLat,
  metresPerDegLon,
  normalizeBbox,
  padBbox,
} from "../../geo.ts";
import { isRecord, isTextList, recordOf } from "../../json.ts";
import type { PartContext } from "../context.ts";
import type { CoreCommand } from "../input.ts";
import type { BlockUse, PinnedArea } from "./blockUse.ts";
import type { UseStore } from "./useStore.ts";

/** A saved area reaches so far beyond its box. */
const SAVE_HALO_M = 3_000;
/** Ten nautical miles. An area farther from the boat is fetched slowly. */
export const NEAR_PIN_M = 18_520;

/** What an area still lacks: index files first, and with them its blocks. */
export interface AreaNeeds {
  readonly files: readonly IndexFile[];
  readonly blocks: readonly BlockEntry[];
}

const NOTHING: AreaNeeds = { files: [], blocks: [] };

export class PinnedAreas {
  readonly #store: UseStore;
  readonly #areas = new Map<string, PinnedArea>();
  #isRead = false;
  #isDirty = false;

  constructor(store: UseStore) {
    this.#store = store;
  }

  /** Areas that were not there are looked for again. */
  refresh(): void {
    if (this.#areas.size === 0 && !this.#isDirty) this.#isRead = false;
  }

  get all(): ReadonlyMap<string, PinnedArea> {
    if (!this.#isRead && this.#store.kv) {
      this.#isRead = true;
      const areas = this.#store.json(this.#store.keys.pins);
      for (const [id, area] of Object.entries(recordOf(areas))) {
        if (isSavedArea(area)) this.#areas.set(id, area);
      }
    }
    return this.#areas;
  }

  #set(id: string, area: PinnedArea): void {
    this.#areas.set(id, area);
    this.#isDirty = true;
  }

  /** Every block that an area needs or has. */
  pinned(): Set<string> {
    return new Set([...this.all.values()].flatMap(({ ids, plan = [] }) => [...ids, ...plan]));
  }

  /** The page saves an area, or saves it with another box. */
  save(context: PartContext, { id, bbox }: CoreCommand): void {
    if (!isBox(bbox)) return;
    const name = typeof id === "string" && id !== "" ? id : `bbox:${bbox.join(",")}`;
    const old = this.all.get(name);
    if (old?.bbox.every((degrees, i) => degrees === bbox[i])) return;
    this.#set(name, { bbox, ids: old?.ids ?? [] });
    this.#store.plans += 1;
    context.log(`${this.#store.use.name}-pin`, { id: name, bbox });
  }

  forget(id: unknown): void {
    if (typeof id !== "string" || !this.all.has(id)) return;
    this.#areas.delete(id);
    this.#isDirty = true;
    this.#store.plans += 1;
  }

  /** The nearest to the boat first, with the distance. */
  byDistance(boat: LatLon | null): [id: string, distanceM: number][] {
    const areas = Array.from(this.all, ([id, { bbox }]): [string, number] => [
      id,
      boat ? distanceToBox(boat, bbox) : Number.POSITIVE_INFINITY,
    ]);
    return boat ? areas.sort((a, b) => a[1] - b[1]) : areas;
  }

  /** What the area lacks of a release. Once it lacks nothing, its blocks are pinned in place of the old ones. */
  needs(
    context: PartContext,
    id: string,
    index: BlockIndex,
    isHeld: (block: string) => boolean,
    given: number,
  ): AreaNeeds {
    let area = this.all.get(id);
    if (!area) return NOTHING;
    const { version } = index.manifest;
    if (area.v !== version) {
      const box = padBbox(area.bbox, SAVE_HALO_M);
      const files = index.filesUnder(box);
      if (files.length > 0) return { files, blocks: [] };
      area = { ...area, plan: planned(this.#store.use, index.allIn(box)), v: version };
      this.#set(id, area);
    }
    // A pinned block that was damaged and let go is fetched again as well.
    const missing = (area.plan ?? area.ids).filter((block) => !isHeld(block));
    if (missing.length === 0 && area.plan) this.#pin(context, id, area, area.plan, given);
    const blocks = missing.flatMap((block) => {
      const entry = index.fetchable(block);
      return entry && "band" in entry ? [entry] : [];
    });
    // The store may have refused the index files that name the others.
    const files = blocks.length < missing.length ? index.filesUnder(padBbox(area.bbox, SAVE_HALO_M)) : [];
    return { files, blocks };
  }

  #pin(context: PartContext, id: string, { bbox, v }: PinnedArea, ids: readonly string[], given: number): void {
    const { use } = this.#store;
    this.#set(id, { bbox, ids, ...(v !== undefined && { v }) });
    context.log(`${use.name}-pinned`, { id, blocks: ids.length, ...(use.given && { given }) });
  }

  write(): void {
    if (!this.#isDirty) return;
    this.#store.put(this.#store.keys.pins, JSON.stringify(Object.fromEntries(this.#areas)));
    this.#isDirty = false;
  }
}

function planned({ sources, pinZoom, pinMinZoom = 0 }: BlockUse, blocks: readonly BlockEntry[]): string[] {
  return blocks
    .filter(({ band: [min, max], sources: has }) => {
      const isOwn = sources === "*" || has.some((source) => sources.includes(source));
      return isOwn && max >= pinMinZoom && (pinZoom === undefined || (min <= pinZoom && pinZoom <= max));
    })
    .map(({ id }) => id);
}

/** Four numbers that make a box on the globe. One that makes none would break every later plan. */
function isBox(value: unknown): value is Bbox {
  if (!Array.isArray(value) || value.length !== 4 || !value.every(Number.isFinite)) return false;
  const [west, south, east, north]: number[] = value;
  return Math.abs(Number(south)) <= 90 && Math.abs(Number(north)) <= 90 && Number(east) - Number(west) >= -360;
}

function isSavedArea(value: unknown): value is PinnedArea {
  if (!isRecord(value)) return false;
  return isBox(value.bbox) && isTextList(value.ids) && (value.plan === undefined || isTextList(value.plan));
}

/** Metres to the nearest point of the box, 0 inside. */
function distanceToBox({ lat, lon }: LatLon, bbox: Bbox): number {
  const box = normalizeBbox(bbox);
  const [west, south, east, north] = box;
  const aside = lonInBbox(lon, box) ? 0 : Math.min(Math.abs(deltaLon(lon, west)), Math.abs(deltaLon(lon, east)));
  const above = Math.max(south - lat, lat - north, 0);
  return Math.hypot(aside * metresPerDegLon(lat), above * metresPerDegLat(lat));
}
