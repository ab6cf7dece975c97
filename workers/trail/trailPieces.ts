// Recorded positions in pieces of some hours, read when a line needs them and kept thinned.

import { deltaLon } from "../../src/geo.ts";
import { fillSilences, SILENT_MS } from "../../src/track/fillSilences.ts";
import { BREAK_MS, type TrailPiece, thinTrail } from "../../src/track/thinTrail.ts";
import type { TrackFix } from "../../src/track/trackFix.ts";
import { readHistoryBetween, type SourceHistoryDb } from "../../storage/history/sourceHistoryDb.ts";
import type { TrackStore } from "../../storage/tracks/trackStore.ts";
import type { AboardState, TrailContext } from "../../storage/tracks/trailClient.ts";

export const PIECE_MS = 4 * 3_600_000;
/** About 12 MB of points. */
const MAX_POINTS = 500_000;
/** Positions still arrive for a while after their time. */
const SETTLED_MS = 1_200_000;

export interface TrailStores {
  readonly track: Pick<TrackStore, "fixesBetween" | "firstFixSlot">;
  readonly history: Pick<SourceHistoryDb, "chunks" | "journal" | "firstTime">;
}

export class TrailPieces {
  private readonly stores: TrailStores;
  /** The oldest first. */
  private readonly fine = new Map<string, TrailPiece>();
  private points = 0;
  /** The newest position that each line was seen to have. */
  private readonly newest = new Map<string, number>();
  readonly stats = { piecesDerived: 0, piecesRead: 0, pointsOut: 0 };

  constructor(stores: TrailStores) {
    this.stores = stores;
  }

  /** The history changed under pieces that are kept. */
  forget(): void {
    this.fine.clear();
    this.newest.clear();
    this.points = 0;
  }

  /** The starts of the pieces that a time reaches into. */
  static starts(from: number, to: number): number[] {
    const first = Math.floor(from / PIECE_MS) * PIECE_MS;
    return Array.from({ length: Math.max(0, Math.floor((to - first) / PIECE_MS) + 1) }, (_, i) => first + i * PIECE_MS);
  }

  /** No position of the line is older; null without any. */
  async firstTime(line: string): Promise<number | null> {
    return line === "own" ? this.stores.track.firstFixSlot() : this.stores.history.firstTime();
  }

  /** "own": what this device recorded of itself. "crew": the context's vessel. Else one source of the history. */
  async fixes(ctx: TrailContext, line: string, from: number, to: number): Promise<readonly TrackFix[]> {
    this.stats.piecesRead += 1;
    if (line === "own") return this.stores.track.fixesBetween(from, to);
    if (line !== "crew") return (await readHistoryBetween(this.stores.history, from, to, line))[0]?.fixes ?? [];
    const sources = await readHistoryBetween(this.stores.history, from, to);
    const aboard = sources.map(({ ref, fixes }) => ({
      ref,
      fixes: fixes.filter(({ vesselId, aboard: isAboard }) => vesselId === ctx.vessel && isAboard !== false),
    }));
    // The boat's own receiver is better placed than any device.
    const boat = oneAtATime(aboard.filter(({ ref }) => ref.kind === "boat"));
    return fillSilences(boat, oneAtATime(aboard.filter(({ ref }) => ref.kind !== "boat")));
  }

  /**
   * What of a piece lies between two times. To be asked for the newest piece first: one is finished when later positions
   * stand, whatever a clock says.
   */
  async thinned(ctx: TrailContext, line: string, start: number, from: number, to: number): Promise<TrailPiece> {
    const lineKey = [line, ctx.vessel ?? "", ctx.version ?? 0].join("|");
    const key = `${lineKey}|${start}`;
    const end = start + PIECE_MS - 1;
    const isWhole = from <= start && to >= end;
    const held = isWhole && this.fine.get(key);
    if (held) return held;
    const fixes = await this.fixes(ctx, line, start, end);
    const newest = Math.max(this.newest.get(lineKey) ?? Number.NEGATIVE_INFINITY, fixes.at(-1)?.t ?? 0);
    this.newest.set(lineKey, newest);
    const piece = thinTrail(isWhole ? fixes : partOf(fixes, from, to));
    this.stats.piecesDerived += 1;
    if (isWhole && start + PIECE_MS + SETTLED_MS < newest) this.keep(key, piece);
    return piece;
  }

  private keep(key: string, piece: TrailPiece): void {
    this.points -= (this.fine.get(key)?.xyt.length ?? 0) / 3;
    this.fine.delete(key);
    this.fine.set(key, piece);
    this.points += piece.xyt.length / 3;
    for (const [oldest, { xyt }] of this.fine) {
      if (this.points <= MAX_POINTS || oldest === key) break;
      this.fine.delete(oldest);
      this.points -= xyt.length / 3;
    }
  }

  /** The devices that recorded anything between two times, by their ids. */
  async devices(from: number, to: number): Promise<string[]> {
    const sources = await readHistoryBetween(this.stores.history, from, to);
    return sources.flatMap(({ ref }) => (ref.kind === "device" ? [ref.id] : [])).sort();
  }

  async aboard(src: string, vessel: string, from: number, now: number): Promise<AboardState> {
    const fixes = await this.fixes({}, src, from, now);
    const last = fixes.findLast(({ vesselId, aboard }) => vesselId === vessel && aboard !== undefined);
    return last?.aboard === undefined ? null : { t: last.t, aboard: last.aboard };
  }
}

type Place = Pick<TrackFix, "t" | "lat" | "lon">;

/**
 * With where the way enters the time and where it leaves. Of a thinned way that could not be told: a straight one is its two
 * ends, however long the boat lay still on it.
 */
function partOf(fixes: readonly Place[], from: number, to: number): readonly Place[] {
  const at = (edge: number): readonly Place[] => {
    const next = fixes.findIndex(({ t }) => t > edge);
    const [a, b] = [fixes[next - 1], fixes[next]];
    if (!a || !b || a.t === edge || b.t - a.t > BREAK_MS) return [];
    const share = (edge - a.t) / (b.t - a.t);
    return [{ t: edge, lat: a.lat + share * (b.lat - a.lat), lon: a.lon + share * deltaLon(a.lon, b.lon) }];
  };
  return [...at(from), ...fixes.filter(({ t }) => t >= from && t <= to), ...at(to)];
}

interface Source {
  readonly fixes: readonly TrackFix[];
}

/** Receivers differ by many metres: all of them together would make a zigzag. */
function oneAtATime(sources: readonly Source[]): TrackFix[] {
  const sourceOf = new Map(sources.flatMap((source) => source.fixes.map((fix) => [fix, source] as const)));
  let speaking: Source | undefined;
  let lastT = Number.NEGATIVE_INFINITY;
  const joined = sources.flatMap(({ fixes }) => fixes).sort((a, b) => a.t - b.t);
  return joined.filter((fix) => {
    const source = sourceOf.get(fix);
    if (source !== speaking && fix.t - lastT <= SILENT_MS) return false;
    speaking = source;
    lastT = fix.t;
    return true;
  });
}
