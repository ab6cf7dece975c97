// The track of somebody else's boat, read in pieces: all of it coarsely, then finely where one looks.
import type { Bbox } from "../geo.ts";
import { asText, isRecord, type JsonRecord, listOf, parseJson, recordsOf } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import { isTrackPoint, type TrackPoint } from "./liveBoat.ts";

/** A piece is of so long, and is named by the wall ms at which it begins. */
const PIECE_MS = 6 * 3_600_000;
const PIECES_A_REQUEST = 12;
/** Of 36 days. */
const PIECES_MAX = 144;
const OVERVIEW = "overview";

export type TrackRequest =
  | { readonly mode: "overview"; readonly start?: number; readonly since?: number }
  | { readonly mode: "manifest"; readonly bounds: Bbox }
  | { readonly mode: "detail"; readonly chunks: readonly string[] };

/** Texts by key, which outlast the page. */
export interface TrackPages {
  get(key: string): Promise<string | null>;
  put(key: string, text: string): Promise<void>;
  clear(): Promise<void>;
}

export interface TrackRead {
  /** Fails where there is no answer. */
  readonly ask: (request: TrackRequest) => Promise<JsonRecord>;
  /** What one looks at now. */
  readonly view: () => Bbox | null;
  readonly changed: () => void;
  readonly isWanted: () => boolean;
  /** "poll": the boat may have moved on. "view": only the view has. */
  readonly why: "poll" | "view";
}

interface Overview {
  readonly start: number;
  /** The time of the last point. */
  readonly since: number;
  readonly points: readonly TrackPoint[];
}

interface Piece {
  readonly rev: number;
  readonly points: readonly TrackPoint[];
}

const pointsOf = (value: unknown): readonly TrackPoint[] => listOf(value).filter(isTrackPoint);

function overviewOf(value: unknown): Overview | null {
  if (!isRecord(value) || !Array.isArray(value.overview)) return null;
  const { start, since } = value;
  return isFiniteNumber(start) && isFiniteNumber(since) ? { start, since, points: pointsOf(value.overview) } : null;
}

export class SharedTrackReader {
  private readonly pages: TrackPages;
  private overview: Overview | null = null;
  private readonly pieces = new Map<string, Piece>();
  /** Of these bounds every piece is there, up to that time. */
  private whole: string | null = null;

  constructor(pages: TrackPages) {
    this.pages = pages;
  }

  /** What was read before, also with no connection. */
  async restore(): Promise<void> {
    const kept = overviewOf(parseJson(await this.pages.get(OVERVIEW)));
    this.overview ??= kept;
  }

  /** False: the track is another one now, and is to be read again from its beginning. */
  async read({ ask, view, changed, isWanted, why }: TrackRead): Promise<boolean> {
    if (why === "poll" || !this.overview) {
      const { start, since } = this.overview ?? {};
      const held = start === undefined || since === undefined ? {} : { start, since };
      const answer = await ask({ mode: "overview", ...held });
      if (!isWanted()) return true;
      await this.takeOverview(answer);
      if (!this.overview || this.overview.start !== answer.start || this.overview.since !== answer.since) {
        await this.clear();
        changed();
        return false;
      }
      changed();
    }
    const bounds = view();
    const sought = `${bounds} ${this.overview?.start} ${this.overview?.since}`;
    if (!bounds || !isWanted() || sought === this.whole) return true;
    const manifest = await ask({ mode: "manifest", bounds });
    if (!isWanted()) return true;
    if (manifest.start !== this.overview?.start) {
      await this.clear();
      changed();
      return false;
    }
    await this.readPieces(recordsOf(manifest.chunks), { ask, changed, isWanted });
    if (isWanted()) this.whole = sought;
    return true;
  }

  /** By time. `finer`: what was heard of her meanwhile. */
  points(finer: readonly TrackPoint[] = []): readonly TrackPoint[] {
    const coarse = (this.overview?.points ?? []).filter(
      ([, , at]) => !this.pieces.has(String(Math.floor(at / PIECE_MS) * PIECE_MS)),
    );
    const detail = [...this.pieces.values()].flatMap(({ points }) => points);
    const all = [...coarse, ...detail, ...finer].sort((a, b) => a[2] - b[2]);
    return all.filter((point, i) => point[2] !== all[i - 1]?.[2]);
  }

  async clear(): Promise<void> {
    this.overview = null;
    this.pieces.clear();
    this.whole = null;
    await this.pages.clear();
  }

  private async takeOverview(answer: JsonRecord): Promise<void> {
    const next = overviewOf(answer);
    if (!next) return;
    if (next.start !== this.overview?.start) this.pieces.clear();
    this.overview = next;
    const { start, since, points } = next;
    await this.pages.put(OVERVIEW, JSON.stringify({ start, since, overview: points }));
  }

  private async readPieces(
    named: readonly JsonRecord[],
    { ask, changed, isWanted }: Pick<TrackRead, "ask" | "changed" | "isWanted">,
  ): Promise<void> {
    const missing = new Map<string, number>();
    const start = this.overview?.start;
    const keyOf = (id: string, rev: number) => `${start} ${id} ${rev}`;
    for (const { id, rev } of named.slice(-PIECES_MAX)) {
      if (typeof id !== "string" || !isFiniteNumber(rev) || this.pieces.get(id)?.rev === rev) continue;
      const kept = parseJson(await this.pages.get(keyOf(id, rev)));
      if (!isWanted()) return;
      if (Array.isArray(kept)) this.keep(id, { rev, points: pointsOf(kept) });
      else missing.set(id, rev);
    }
    changed();
    const ids = [...missing.keys()];
    for (let i = 0; i < ids.length; i += PIECES_A_REQUEST) {
      const answer = await ask({ mode: "detail", chunks: ids.slice(i, i + PIECES_A_REQUEST) });
      if (!isWanted()) return;
      for (const piece of recordsOf(answer.detail)) {
        const id = asText(piece.id);
        if (id === null || !missing.has(id) || !isFiniteNumber(piece.rev)) continue;
        const points = pointsOf(piece.points);
        this.keep(id, { rev: piece.rev, points });
        await this.pages.put(keyOf(id, piece.rev), JSON.stringify(points));
      }
      changed();
    }
  }

  private keep(id: string, piece: Piece): void {
    this.pieces.delete(id);
    this.pieces.set(id, piece);
    const [oldest] = this.pieces.keys();
    if (this.pieces.size > PIECES_MAX && oldest !== undefined) this.pieces.delete(oldest);
  }
}
