// Recorded positions in pieces of some hours, read when a line needs them and kept thinned.

import { sourceKey } from "../../src/track/sourceHistory.ts";
import type { TrackFix } from "../../src/track/trackFix.ts";
import { readHistoryBetween, type SourceHistoryDb } from "../../storage/history/sourceHistoryDb.ts";
import type { TrackStore } from "../../storage/tracks/trackStore.ts";
import type { AboardState, TrailContext } from "../../storage/tracks/trailClient.ts";
import { type TrailPiece, thinTrail } from "./trailDrawing.ts";

export const PIECE_MS = 4 * 3_600_000;
/** About 12 MB of points. */
const MAX_POINTS = 500_000;
/** Positions still arrive for a while after their time: such a piece is not kept. */
const SETTLED_MS = 1_200_000;
/** The boat's own receiver is better placed than any device: others fill in where it was silent for so long. */
const BOAT_SILENT_MS = 30_000;

export interface TrailStores {
  readonly track: Pick<TrackStore, "fixesBetween">;
  readonly history: Pick<SourceHistoryDb, "chunks" | "journal">;
}

export class TrailPieces {
  private readonly stores: TrailStores;
  /** The oldest first. */
  private readonly fine = new Map<string, TrailPiece>();
  private points = 0;
  readonly stats = { piecesDerived: 0, piecesRead: 0, pointsOut: 0 };

  constructor(stores: TrailStores) {
    this.stores = stores;
  }

  /** The history changed under pieces that are kept. */
  forget(): void {
    this.fine.clear();
    this.points = 0;
  }

  /** The starts of the pieces that a time reaches into. */
  static starts(from: number, to: number): number[] {
    const first = Math.floor(from / PIECE_MS) * PIECE_MS;
    return Array.from({ length: Math.max(0, Math.floor((to - first) / PIECE_MS) + 1) }, (_, i) => first + i * PIECE_MS);
  }

  /** "own": what this device recorded of itself. "crew": the context's vessel. Else one source of the history. */
  async fixes(ctx: TrailContext, line: string, from: number, to: number): Promise<readonly TrackFix[]> {
    this.stats.piecesRead += 1;
    if (line === "own") return this.stores.track.fixesBetween(from, to);
    const sources = await readHistoryBetween(this.stores.history, from, to);
    if (line !== "crew") return sources.find(({ ref }) => sourceKey(ref) === line)?.fixes ?? [];
    const aboard = sources.map(({ ref, fixes }) => ({
      ref,
      fixes: fixes.filter(({ vesselId, aboard: isAboard }) => vesselId === ctx.vessel && isAboard !== false),
    }));
    const boat = joined(aboard.filter(({ ref }) => ref.kind === "boat"));
    return fillSilences(boat, joined(aboard.filter(({ ref }) => ref.kind !== "boat")));
  }

  async thinned(ctx: TrailContext, line: string, start: number, now: number): Promise<TrailPiece> {
    const key = [line, ctx.vessel ?? "", ctx.version ?? 0, start].join("|");
    const held = this.fine.get(key);
    if (held) return held;
    const piece = thinTrail(await this.fixes(ctx, line, start, start + PIECE_MS - 1));
    this.stats.piecesDerived += 1;
    if (start + PIECE_MS + SETTLED_MS < now) this.keep(key, piece);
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

const joined = (sources: readonly { readonly fixes: readonly TrackFix[] }[]): TrackFix[] =>
  sources.flatMap(({ fixes }) => fixes).sort((a, b) => a.t - b.t);

/** The first list, and of the second what falls where the first is silent. Both are ordered by time. */
function fillSilences(fixes: readonly TrackFix[], others: readonly TrackFix[]): TrackFix[] {
  let next = 0;
  const filling = others.filter(({ t }) => {
    while (next < fixes.length && (fixes[next]?.t ?? 0) < t) next += 1;
    const [before, after] = [fixes[next - 1]?.t, fixes[next]?.t];
    const isNear = (time: number | undefined) => time !== undefined && Math.abs(time - t) <= BOAT_SILENT_MS;
    return !isNear(before) && !isNear(after);
  });
  return joined([{ fixes }, { fixes: filling }]);
}
