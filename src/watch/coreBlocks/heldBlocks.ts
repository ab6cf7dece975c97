// The blocks that a use holds. The set is stored in pieces, so that taking a block writes one piece and not all.
import { isZooms } from "../../data/blocks/blockMeta.ts";
import { isTilePlace } from "../../data/blocks/tileKey.ts";
import { isRecord, isTextList, parseJson } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { HeldEntry } from "./blockUse.ts";
import type { UseStore } from "./useStore.ts";

const HELD_PIECE_BYTES = 163_840;
/** Records read back, and blocks that the store refused, kept in memory. */
export const MEMORY_RECORDS = 24;

/** The texts of a block's tiles, by their name. */
export type TileTexts = ReadonlyMap<string, string>;

/** A block that the store refused. It reads from memory until the core restarts. */
export interface UnkeptBlock {
  readonly entry: HeldEntry;
  readonly texts: TileTexts;
}

export class HeldBlocks {
  readonly #store: UseStore;
  #entries = new Map<string, HeldEntry>();
  #isRead = false;
  #isDirty = false;
  /** As last read or written; empty where the store refused one. */
  #pieces: string[] = [];
  /** Entries never change in place, so each is written out once. */
  readonly #texts = new WeakMap<HeldEntry, string>();
  /** Read back or just taken, the most recent last. */
  readonly records = new Map<string, TileTexts>();
  readonly unkept = new Map<string, UnkeptBlock>();

  constructor(store: UseStore) {
    this.#store = store;
  }

  /** A set that was not there is looked for again. */
  refresh(): void {
    if (this.#entries.size === 0 && !this.#isDirty) this.#isRead = false;
  }

  get entries(): ReadonlyMap<string, HeldEntry> {
    if (!this.#isRead && this.#store.kv) this.#read();
    return this.#entries;
  }

  #read(): void {
    this.#isRead = true;
    this.#pieces = [];
    for (;;) {
      const text = this.#store.text(this.#store.keys.held(this.#pieces.length));
      if (text === undefined) return;
      this.#pieces.push(text);
      for (const [id, entry] of entriesOf(text)) this.#entries.set(id, entry);
    }
  }

  get isDirty(): boolean {
    return this.#isDirty;
  }

  set(id: string, entry: HeldEntry): void {
    if (this.entries.get(id) === entry) return;
    this.#entries.set(id, entry);
    this.#isDirty = true;
  }

  /** Lets a block go. */
  drop(id: string): void {
    const { keys } = this.#store;
    this.#dropTiles(id, this.entries.get(id)?.k?.length ?? 0);
    if (this.#entries.delete(id)) this.#isDirty = true;
    this.records.delete(id);
    this.unkept.delete(id);
    this.#store.delete(keys.block(id));
    this.#store.version += 1;
  }

  #dropTiles(id: string, count: number): void {
    for (let i = 0; i < count; i += 1) this.#store.delete(this.#store.keys.codedTile(id, i));
  }

  /** Writes the pieces that changed. */
  write(): void {
    const { keys } = this.#store;
    const pieces = this.#laidOut();
    pieces.forEach((piece, i) => {
      if (piece !== this.#pieces[i] && !this.#store.put(keys.held(i), piece)) pieces[i] = "";
    });
    for (let i = pieces.length; i < this.#pieces.length; i += 1) this.#store.delete(keys.held(i));
    this.#pieces = pieces;
    this.#isDirty = false;
  }

  #laidOut(): string[] {
    const pieces: string[] = [];
    let texts: string[] = [];
    let size = 0;
    for (const [id, entry] of this.entries) {
      const text = this.#textOf(id, entry);
      if (texts.length > 0 && size + text.length > HELD_PIECE_BYTES) {
        pieces.push(`{${texts.join(",")}}`);
        texts = [];
        size = 0;
      }
      texts.push(text);
      size += text.length + 1;
    }
    pieces.push(`{${texts.join(",")}}`);
    return pieces;
  }

  #textOf(id: string, entry: HeldEntry): string {
    let text = this.#texts.get(entry);
    if (text === undefined) {
      text = `${JSON.stringify(id)}:${JSON.stringify(entry)}`;
      this.#texts.set(entry, text);
    }
    return text;
  }
}

function entriesOf(piece: string): [string, HeldEntry][] {
  const json = parseJson(piece);
  if (!isRecord(json)) return [];
  return Object.entries(json).filter((item): item is [string, HeldEntry] => isHeldEntry(item[1]));
}

function isHeldEntry(value: unknown): value is HeldEntry {
  return (
    isRecord(value) &&
    isTilePlace(value.t) &&
    isZooms(value.b) &&
    isTextList(value.s) &&
    isFiniteNumber(value.at) &&
    isFiniteNumber(value.w) &&
    (value.k === undefined || isTextList(value.k))
  );
}
