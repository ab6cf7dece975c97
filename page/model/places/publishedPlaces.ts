// The places that everybody sees: read from the backend cell by cell, and kept on this device for use without a network.
import { FetchFailed } from "../../../src/data/blocks/fetchFailed.ts";
import { PAGE_CACHES } from "../../../src/data/pageCaches.ts";
import { errorMessage } from "../../../src/errorMessage.ts";
import { parseJson } from "../../../src/json.ts";
import { cellsToEvict, type KeptCells, keptCellsJson, parseKeptCells } from "../../../src/places/keptCells.ts";
import { placeCellAt } from "../../../src/places/placeCells.ts";
import type { PlaceRecord } from "../../../src/places/placeRecord.ts";
import {
  cellOfFile,
  type PlacesIndex,
  parsePlacesCellFile,
  parsePlacesIndex,
} from "../../../src/places/placesIndex.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";

const INDEX_KEY = "/places-kept/index.json";
const fileKey = (file: string): string => `/places-kept/cells/${file}`;
const KEPT_KEY = "quillomarn:places-kept";

export interface PlacesSource {
  /** As the backend tells it. Fails with a `FetchFailed`. */
  index(): Promise<unknown>;
  /** Addresses of cell files by their path. Fails with a `FetchFailed`. */
  addresses(files: readonly string[]): Promise<ReadonlyMap<string, string>>;
  text(address: string, label: string): Promise<string>;
}

/** Cells by why they are wanted: each is asked which of the index's cells it means. */
export interface WantedCells {
  /** Somebody looks there, or the boat may come there soon. */
  readonly needed: (cell: string) => boolean;
  /** They stay on the device whatever the budget says. */
  readonly mustStay: (cell: string) => boolean;
}

export interface PublishedPlacesParts {
  readonly source: PlacesSource;
  readonly wanted: WantedCells;
  /** Resolves once it is known who is signed in, with the account or null. */
  readonly account: () => Promise<string | null>;
  readonly texts: DeviceTexts;
  readonly openCache?: () => Promise<Cache | null>;
  readonly maxChars?: number;
}

export interface PlacesSet {
  readonly index: PlacesIndex;
  readonly places: readonly PlaceRecord[];
}

export const openPlacesCache = (): Promise<Cache | null> =>
  "caches" in globalThis ? caches.open(PAGE_CACHES.places).catch(() => null) : Promise.resolve(null);

export class PublishedPlaces {
  readonly changed = new Listeners<void>();
  private readonly parts: PublishedPlacesParts;
  private set: PlacesSet | null = null;
  private running: Promise<void> | null = null;
  private isAskedAgain = false;
  /** Read and valid, by the file's name: a file never changes. */
  private parsed = new Map<string, readonly PlaceRecord[]>();

  constructor(parts: PublishedPlacesParts) {
    this.parts = parts;
  }

  /** Null until a first set was read, here or from the device. */
  get current(): PlacesSet | null {
    return this.set;
  }

  /** Never fails: what was read before stays. Who asks while it runs waits for the same run. */
  refresh(): Promise<void> {
    this.running ??= this.run().finally(() => {
      this.running = null;
      this.changed.tell();
      if (!this.isAskedAgain) return;
      this.isAskedAgain = false;
      void this.refresh();
    });
    return this.running;
  }

  /** For other cells than a run that is under way knew of. */
  refreshAgain(): void {
    if (this.running) this.isAskedAgain = true;
    else void this.refresh();
  }

  /** Not as a run tells it that began before. Answers whether it was read. */
  async readAnew(): Promise<boolean> {
    await this.running;
    const before = this.set;
    await this.refresh();
    return this.set !== before;
  }

  /** Whether the view or the boat needs cells that were not read yet. */
  get lacksCells(): boolean {
    if (!this.set) return true;
    const { needed } = this.parts.wanted;
    return [...this.set.index.cells].some(([cell, { file }]) => needed(cell) && !this.parsed.has(file));
  }

  private async run(): Promise<void> {
    const account = await this.parts.account();
    const cache = await (this.parts.openCache ?? openPlacesCache)();
    // What the device has shows at once: the network may take its time, or not be there.
    if (!this.set && cache) {
      this.set = await this.readKept(cache).catch(() => null);
      if (this.set) this.changed.tell();
    }
    try {
      if (account === null) throw new Error("signed out");
      this.set = await this.load(cache);
    } catch (error) {
      console.warn(`places: ${errorMessage(error)}`);
    }
  }

  private async load(cache: Cache | null): Promise<PlacesSet> {
    const { source } = this.parts;
    const json = await source.index();
    const index = parsePlacesIndex(json);
    let kept = this.keptCells();
    const wanted = this.wantedOf(index, kept);

    const missing: string[] = [];
    for (const cell of wanted) if (!(await this.readCell(index, cell, cache))) missing.push(cell);
    if (missing.length > 0) kept = await this.fetchCells(index, missing, cache, kept);
    const rows = wanted.flatMap((cell) => this.parsed.get(index.cells.get(cell)?.file ?? "") ?? []);
    const after = cache ? await this.tidy(cache, index, json, wanted, kept) : kept;
    const left = new Set(wanted.filter((cell) => !after.evicted.has(cell)));
    this.forgetParsed(index, left);
    return { index, places: rows.filter(({ lon, lat }) => left.has(placeCellAt(lon, lat))) };
  }

  /** What is needed, and what is on the device already. */
  private wantedOf(index: PlacesIndex, { sizes, evicted }: KeptCells): readonly string[] {
    const { needed, mustStay } = this.parts.wanted;
    return [...index.cells.keys()].filter(
      (cell) => needed(cell) || mustStay(cell) || (sizes.has(cell) && !evicted.has(cell)),
    );
  }

  /** From memory or from the device. Answers whether it is there and valid. */
  private async readCell(index: PlacesIndex, cell: string, cache: Cache | null): Promise<boolean> {
    const entry = index.cells.get(cell);
    if (!entry) return false;
    if (this.parsed.has(entry.file)) return true;
    const text = await (await cache?.match(fileKey(entry.file)).catch(() => undefined))?.text();
    if (text === undefined) return false;
    try {
      this.parsed.set(entry.file, parsePlacesCellFile(cell, entry, text));
      return true;
    } catch {
      return false;
    }
  }

  /** Each file is kept as soon as it is there: over a weak link the next try goes on from it. */
  private async fetchCells(
    index: PlacesIndex,
    cells: readonly string[],
    cache: Cache | null,
    kept: KeptCells,
  ): Promise<KeptCells> {
    const { source } = this.parts;
    const files = cells.flatMap((cell) => index.cells.get(cell)?.file ?? []);
    const addresses = await source.addresses(files);
    const sizes = new Map(kept.sizes);
    const evicted = new Set(kept.evicted);
    const fetchOne = async (cell: string) => {
      const entry = index.cells.get(cell);
      if (!entry) return;
      const { file } = entry;
      const address = addresses.get(file);
      if (address === undefined) throw new FetchFailed("missing", `places ${file}: not signed`);
      const text = await source.text(address, `places ${file}`);
      this.parsed.set(file, parsePlacesCellFile(cell, entry, text));
      evicted.delete(cell);
      if (!cache || !(await keep(cache, fileKey(file), text))) return;
      sizes.set(cell, { chars: text.length, firstMs: sizes.get(cell)?.firstMs ?? Date.now() });
    };
    const outcomes = await Promise.allSettled(cells.map(fetchOne));
    this.keepCells({ sizes, evicted });
    const failed = outcomes.find((outcome) => outcome.status === "rejected");
    if (failed) throw failed.reason;
    return { sizes, evicted };
  }

  /** Keeps the index, and gives up what it no longer names and what there is no room for. */
  private async tidy(
    cache: Cache,
    index: PlacesIndex,
    json: unknown,
    wanted: readonly string[],
    kept: KeptCells,
  ): Promise<KeptCells> {
    try {
      await keep(cache, INDEX_KEY, JSON.stringify(json));
      const held = new Set(wanted.map((cell) => fileKey(index.cells.get(cell)?.file ?? "")));
      for (const request of await cache.keys()) {
        const { pathname } = new URL(request.url);
        if (pathname !== INDEX_KEY && !held.has(pathname)) await cache.delete(request);
      }
      const sizes = new Map([...kept.sizes].filter(([cell]) => index.cells.has(cell)));
      const evicted = new Set([...kept.evicted].filter((cell) => index.cells.has(cell)));
      const mustStay = new Set(wanted.filter(this.parts.wanted.mustStay));
      for (const cell of cellsToEvict(index, { sizes, evicted }, mustStay, this.parts.maxChars)) {
        evicted.add(cell);
        sizes.delete(cell);
        await cache.delete(fileKey(index.cells.get(cell)?.file ?? "")).catch(() => false);
      }
      this.keepCells({ sizes, evicted });
      return { sizes, evicted };
    } catch (error) {
      console.warn("places: could not keep the set for offline use", error);
      return kept;
    }
  }

  private async readKept(cache: Cache): Promise<PlacesSet | null> {
    const json = parseJson(await (await cache.match(INDEX_KEY))?.text());
    if (json === undefined) return null;
    const index = parsePlacesIndex(json);
    const places: PlaceRecord[] = [];
    for (const [cell, { file }] of index.cells) {
      if (await this.readCell(index, cell, cache)) places.push(...(this.parsed.get(file) ?? []));
    }
    return { index, places };
  }

  private forgetParsed(index: PlacesIndex, cells: ReadonlySet<string>): void {
    this.parsed = new Map(
      [...this.parsed].filter(([file]) => {
        const cell = cellOfFile(file);
        return cell !== null && cells.has(cell) && index.cells.get(cell)?.file === file;
      }),
    );
  }

  private keptCells(): KeptCells {
    return parseKeptCells(parseJson(this.parts.texts.getItem(KEPT_KEY)));
  }

  private keepCells(kept: KeptCells): void {
    this.parts.texts.setItem(KEPT_KEY, keptCellsJson(kept));
  }
}

/** Answers whether there was room. */
async function keep(cache: Cache, key: string, text: string): Promise<boolean> {
  try {
    await cache.put(key, new Response(text, { headers: { "content-type": "application/json" } }));
    return true;
  } catch (error) {
    console.warn("places: could not keep the set for offline use", error);
    return false;
  }
}
