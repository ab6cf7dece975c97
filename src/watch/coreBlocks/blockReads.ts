// Finds the held block that a tile is read from, reads the tile back and verifies it.
import type { TileKey, TilePlace } from "../../data/blocks/tileKey.ts";
import { isRecord, parseJson } from "../../json.ts";
import { keepRecent } from "../../keepRecent.ts";
import { type HeldEntry, type HeldManifest, tileName } from "./blockUse.ts";
import type { FollowedRelease } from "./followedRelease.ts";
import { type HeldBlocks, MEMORY_RECORDS, type TileTexts } from "./heldBlocks.ts";
import { openText, type UseStore } from "./useStore.ts";

/**
 * Keeps no tiles itself: blocks and cached records live in `HeldBlocks`, which a failed read here
 * also changes. `tile` and `has` both choose their block through `locate`.
 */
export class BlockReads {
  readonly #store: UseStore;
  readonly #followed: FollowedRelease;
  readonly #held: HeldBlocks;

  constructor(store: UseStore, followed: FollowedRelease, held: HeldBlocks) {
    this.#store = store;
    this.#followed = followed;
    this.#held = held;
  }

  locate(key: TileKey): string | undefined {
    const entry = this.#followed.entryFor(key);
    if (entry === "none") return undefined;
    if (entry !== "not yet" && this.#holds(entry.id)) return entry.id;
    return this.#standIn(key);
  }

  current(key: TileKey): boolean {
    const entry = this.#followed.entryFor(key);
    return typeof entry === "object" && this.#holds(entry.id);
  }

  /**
   * A block counts whether it is in the store or only in memory because the store refused it.
   */
  #holds(id: string): boolean {
    return this.#held.entries.has(id) || this.#held.unkept.has(id);
  }

  /** Of the other blocks that hold the tile and may still be read, the one taken last. */
  #standIn(key: TileKey): string | undefined {
    const { release, newest } = this.#followed;
    let found: string | undefined;
    let at = Number.NEGATIVE_INFINITY;
    // Kept blocks are looked at first and an equal `at` does not replace the find, so a kept block
    // wins a tie.
    const look = (id: string, entry: HeldEntry) => {
      if (entry.at <= at || !holdsTile(entry, key) || !mayStandIn(entry, release) || isWithdrawn(entry, newest)) return;
      found = id;
      at = entry.at;
    };
    for (const [id, entry] of this.#held.entries) look(id, entry);
    for (const [id, { entry }] of this.#held.unkept) look(id, entry);
    return found;
  }

  tile(key: TileKey): string | undefined {
    const id = this.locate(key);
    if (id === undefined) return undefined;
    return this.#store.use.coded ? this.#codedTile(id, key) : this.#record(id)?.get(tileName(key));
  }

  has(key: TileKey): boolean {
    const id = this.locate(key);
    if (id === undefined) return false;
    const name = tileName(key);
    if (!this.#store.use.coded) return this.#record(id)?.has(name) === true;
    // Coded uses answer from the list of names without reading the store, so a damaged tile shows
    // only in `tile`.
    return this.#held.unkept.get(id)?.texts.has(name) ?? this.#held.entries.get(id)?.k?.includes(name) === true;
  }

  #record(id: string): TileTexts | undefined {
    const { unkept, records } = this.#held;
    const known = unkept.get(id)?.texts ?? records.get(id) ?? this.#readRecord(id);
    // A damaged block goes, and is fetched again when it is wanted.
    if (!known) this.#held.drop(id);
    else if (!unkept.has(id)) keepRecent(records, id, known, MEMORY_RECORDS);
    return known;
  }

  #readRecord(id: string): TileTexts | undefined {
    const json = parseJson(openText(this.#store.text(this.#store.keys.block(id))));
    if (!isRecord(json)) return undefined;
    // Values that are not strings are left out, so such a tile reads as not there while the block
    // stays.
    return new Map(Object.entries(json).filter((item): item is [string, string] => typeof item[1] === "string"));
  }

  #codedTile(id: string, key: TileKey): string | undefined {
    const name = tileName(key);
    const unkept = this.#held.unkept.get(id);
    if (unkept) return unkept.texts.get(name);
    // The position in `k` is part of the store key, so the order of `k` must stay as it was when
    // the block was stored.
    const i = this.#held.entries.get(id)?.k?.indexOf(name) ?? -1;
    if (i < 0) return undefined;
    const text = openText(this.#store.text(this.#store.keys.codedTile(id, i)));
    // One unreadable tile gives up the whole block.
    if (text === undefined) this.#held.drop(id);
    return text;
  }
}

/** Whether the tile lies in the area, at the area's zoom or deeper. */
export function isUnder([z, x, y]: TilePlace, [areaZ, areaX, areaY]: TilePlace): boolean {
  // Tile 12/2200/1300 lies in area 10/550/325, as both numbers shifted by 2 match. The zoom is
  // tested first because a negative shift count would wrap around.
  return z >= areaZ && x >> (z - areaZ) === areaX && y >> (z - areaZ) === areaY;
}

function holdsTile({ t, b, s }: HeldEntry, { source, z, x, y }: TileKey): boolean {
  return z >= b[0] && z <= b[1] && isUnder([z, x, y], t) && s.includes(source);
}

/** Whether a block of an earlier release may be read until the followed one's is there. */
function mayStandIn({ v, bt, r }: HeldEntry, release: HeldManifest | undefined): boolean {
  if (v === undefined) return false;
  if (!release) return true;
  const { built, reader } = release.m;
  // Build marks are compared as text; an equal one is not newer, and an empty or absent one skips
  // the test.
  const isNewer = built !== "" && bt !== undefined && bt > built;
  return !isNewer && r === reader;
}

/**
 * Asks the newest manifest, which need not be the followed one.
 */
function isWithdrawn({ v }: HeldEntry, newest: HeldManifest | undefined): boolean {
  return v !== undefined && newest?.m.withdrawn?.includes(v) === true;
}
