// Which archive of a release holds which tile of the relief: read from the document that lists them all.
import { PLATE_ZOOM } from "../../src/chart/hachure/plate.ts";
import { type ArchivesRead, LEVELS, RELIEF_DOC, RELIEF_GATE } from "../../src/chart/hachure/reliefGate.ts";
import type { ReliefTileSpec } from "../../src/chart/hachure/reliefTile.ts";
import { isRecord, listOf } from "../../src/json.ts";

type TileAt = Pick<ReliefTileSpec, "zr" | "tx" | "ty">;

/** Archives are told by their path under the data root. */
export interface ReliefArchives {
  /**
   * Made of the build stamp and the archives in use, so it changes when either does.
   */
  readonly id: string;
  plateArchive(x: number, y: number): string | undefined;
  levelArchive(tile: TileAt): string | undefined;
  /** Whether a tile above the published levels has some under it. */
  levelsUnder(tile: TileAt): boolean;
}

/**
 * The archive that was picked for one tile of zoom 9.
 */
interface TileSet {
  readonly url: string;
  readonly isPublic: boolean;
  readonly hasLevels: boolean;
}

/**
 * An archive that offers a tile of zoom 8. It can be judged only when all sets are known.
 */
interface Candidate {
  readonly url: string;
  readonly isPublic: boolean;
  /** Of the four tiles below. */
  readonly sets: readonly string[];
}

/**
 * The sets lie one zoom under the lowest level. Their ids spell out zooms 8 and 9 below, so a
 * change of the lowest level has to change those patterns too.
 */
const SET_ZOOM = LEVELS.lowest + 1;
/**
 * Paths in the document count from the folder that it lies in.
 */
const FOLDER = RELIEF_DOC.slice(0, RELIEF_DOC.lastIndexOf("/") + 1);
/** Archives of open data alone say so in their path. */
const PUBLIC = /^public[-/]/;

/**
 * Version, top and size must match exactly, or the levels count as not there. The set itself still
 * serves plates.
 */
function hasValidLevels(levels: unknown): boolean {
  if (!isRecord(levels)) return false;
  const { v, top, size, land } = levels;
  return v === LEVELS.v && top === LEVELS.top && size === LEVELS.size && typeof land === "string";
}

/** Undefined when no archive can be used. */
export function parseReliefArchives(json: unknown): {
  readonly archives: ReliefArchives | undefined;
  readonly read: ArchivesRead;
} {
  const read: ArchivesRead = { archives: 0, setsValid: 0, setsRejected: 0, rejectedBy: {} };
  // Counts sets, not archives: an archive that is turned down adds as many as it lists.
  const reject = (reason: keyof ArchivesRead["rejectedBy"], count = 1) => {
    read.setsRejected += count;
    read.rejectedBy[reason] = (read.rejectedBy[reason] ?? 0) + count;
  };
  const sets = new Map<string, TileSet>();
  const candidates = new Map<string, Candidate[]>();
  if (!isRecord(json) || json.format !== RELIEF_GATE.format || !Array.isArray(json.archives)) {
    // A document that cannot be read as a whole counts as one rejected set.
    reject("gate");
    return { archives: undefined, read };
  }
  for (const archive of json.archives as unknown[]) {
    read.archives += 1;
    const listed = isRecord(archive) && Array.isArray(archive.sets) ? (archive.sets as unknown[]) : undefined;
    // Without a list there is nothing to count, so such an archive adds one.
    if (!isRecord(archive) || typeof archive.path !== "string" || !listed) reject("gate", listed?.length ?? 1);
    else if (archive.engine !== RELIEF_GATE.engine) reject("engine", listed.length);
    else if (archive.tileSize !== RELIEF_GATE.tileSize) reject("tileSize", listed.length);
    else {
      const held = { url: FOLDER + archive.path, isPublic: PUBLIC.test(archive.path) };
      // Only gathered here, because the sets that a candidate stands on may come with a later
      // archive.
      for (const entry of listOf(archive.z8)) addCandidate(candidates, entry, held);
      for (const entry of listed) {
        // Sets of zoom 5 are "other": known, but counted neither as valid nor as rejected.
        const kind = addSet(sets, entry, held);
        if (kind === "valid") read.setsValid += 1;
        else if (kind === "bad") reject("gate");
      }
    }
  }
  if (sets.size === 0) return { archives: undefined, read };
  const built = typeof json.built === "string" ? json.built : "";
  // Taken after the loop, so an archive whose sets were all replaced by another's does not enter
  // the id.
  const urls = new Set([...sets.values()].map(({ url }) => url));
  return { archives: archivesOf(`${built}/${[...urls].join(",")}`, sets, candidates), read };
}

function addCandidate(candidates: Map<string, Candidate[]>, entry: unknown, held: Omit<Candidate, "sets">): void {
  if (!isRecord(entry) || typeof entry.id !== "string" || !Array.isArray(entry.sets)) return;
  const [, x, y] = /^z8-(\d+)-(\d+)$/.exec(entry.id) ?? [];
  if (x === undefined || y === undefined) return;
  // The four tiles below, by the low and high bit of k. For 5, 3 they are 10-6, 11-6, 10-7 and
  // 11-7.
  const below = [0, 1, 2, 3].map((k) => `${2 * Number(x) + (k & 1)}-${2 * Number(y) + (k >> 1)}`);
  const named: ReadonlySet<unknown> = new Set(entry.sets);
  // Exactly these four must be named; a tile made from fewer is not offered.
  if (entry.sets.length !== 4 || !below.every((place) => named.has(`z9-${place}`))) return;
  // Passing through numbers drops leading zeros, so the key matches the ones that are looked up.
  const key = `${Number(x)}-${Number(y)}`;
  candidates.set(key, [...(candidates.get(key) ?? []), { ...held, sets: below }]);
}

/**
 * Where several archives hold a tile, the later one wins, except that one of open data does not
 * give way to one that is not.
 */
function addSet(
  sets: Map<string, TileSet>,
  entry: unknown,
  held: Omit<TileSet, "hasLevels">,
): "valid" | "other" | "bad" {
  if (!isRecord(entry) || !Array.isArray(entry.routeBounds) || typeof entry.id !== "string") return "bad";
  const [, zoom, x, y] = /^z([59])-(\d+)-(\d+)$/.exec(entry.id) ?? [];
  if (zoom === undefined) return "bad";
  if (zoom === "5") return "other";
  const key = `${Number(x)}-${Number(y)}`;
  // One of open data serves everybody.
  if (!sets.get(key)?.isPublic || held.isPublic) sets.set(key, { ...held, hasLevels: hasValidLevels(entry.levels) });
  return "valid";
}

function archivesOf(
  id: string,
  sets: ReadonlyMap<string, TileSet>,
  candidates: ReadonlyMap<string, readonly Candidate[]>,
): ReliefArchives {
  const chosen = new Map<string, string>();
  const above = new Set<string>();
  for (const [key, offered] of candidates) {
    // A candidate counts only if the sets picked for all four places have levels and are as open
    // as itself. A single gap rules it out.
    const counting = offered.filter(({ isPublic, sets: below }) =>
      below.every((place) => sets.get(place)?.isPublic === isPublic && sets.get(place)?.hasLevels),
    );
    // The last of open data, or else the last of all.
    const taken = counting.findLast(({ isPublic }) => isPublic) ?? counting.at(-1);
    if (!taken) continue;
    chosen.set(key, taken.url);
    let [x = 0, y = 0] = key.split("-").map(Number);
    // Marks every tile above, up to zoom 0. From 5-3 these are 7/2/1, 6/1/0, 5/0/0 and so on.
    for (let z = LEVELS.lowest - 1; z >= 0; z -= 1) {
      [x, y] = [x >> 1, y >> 1];
      above.add(`${z}/${x}/${y}`);
    }
  }
  // The set that covers a tile of zoom 9 or deeper. At zoom 12, tile 1700, 1440 lies in set
  // 212-180. A lower zoom would make the shift negative, so callers check it first.
  const setOver = (z: number, x: number, y: number) => sets.get(`${x >> (z - SET_ZOOM)}-${y >> (z - SET_ZOOM)}`);
  return {
    id,
    plateArchive: (x, y) => setOver(PLATE_ZOOM, x, y)?.url,
    levelArchive: ({ zr, tx, ty }) => {
      // The lowest level lies over four sets and so has its own choice; the finer ones come from
      // the set that covers them.
      if (zr === LEVELS.lowest) return chosen.get(`${tx}-${ty}`);
      if (zr < LEVELS.lowest || zr > LEVELS.top) return undefined;
      const set = setOver(zr, tx, ty);
      return set?.hasLevels ? set.url : undefined;
    },
    levelsUnder: ({ zr, tx, ty }) => above.has(`${zr}/${tx}/${ty}`),
  };
}
