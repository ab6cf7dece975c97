// What the trail worker answers to each operation of the page.

import { type TrailPiece, thinTrail } from "../../src/track/thinTrail.ts";
import type { TrackFix } from "../../src/track/trackFix.ts";
import type {
  CrewDrawing,
  TrailContext,
  TrailDrawing,
  TrailOptions,
  TrailRequest,
} from "../../storage/tracks/trailClient.ts";
import { drawTrail } from "./trailDrawing.ts";
import { PIECE_MS, TrailPieces, type TrailStores } from "./trailPieces.ts";

/**
 * Holds for one line when the request sets no maxMs: drawCrew may spend it on the crew's line and
 * again on each device's.
 */
const MAX_DRAW_MS = 1500;
/** Pieces of one batch of positions. */
const STREAM_PIECES = 3;

/**
 * Turns requests into reads of TrailPieces and shapes what comes back. Streams are the one thing
 * that lasts between requests here: "open" gives a number, "next" takes a batch by it, and null
 * tells that there are no more.
 */
export class TrailAnswers {
  readonly pieces: TrailPieces;
  private readonly streams = new Map<number, AsyncGenerator<readonly TrackFix[]>>();
  private lastStream = 0;

  constructor(stores: TrailStores) {
    this.pieces = new TrailPieces(stores);
  }

  async answer(request: TrailRequest): Promise<unknown> {
    switch (request.op) {
      case "draw":
        return this.draw(request.ctx, lineOf(request.ctx), request.from, request.to, request.o);
      case "drawCrew":
        return this.drawCrew(request.ctx, request.from, request.to, request.o);
      case "extend": {
        const { ctx, after, to, line } = request;
        // The position at `after` is read again, so that thinning starts from where the drawn line
        // ended.
        const fresh = thinTrail(await this.pieces.fixes(ctx, line, after, to));
        return withoutPoint(drawTrail([fresh]), after);
      }
      case "open":
        this.lastStream += 1;
        // A generator does nothing until its first "next", so opening reads no positions. The cap
        // at `now` also ends a stream whose `to` is infinite.
        this.streams.set(this.lastStream, this.read(request.ctx, request.from, Math.min(request.to, request.now)));
        return this.lastStream;
      case "next": {
        const next = await this.streams.get(request.stream)?.next();
        if (next && !next.done) return next.value;
        this.streams.delete(request.stream);
        return null;
      }
      case "close":
        // Ends the generator early; if a "next" is still reading, this waits for it first.
        await this.streams.get(request.stream)?.return(undefined);
        this.streams.delete(request.stream);
        return null;
      case "slots":
        return this.slots(request.ctx, request.from, Math.min(request.to, request.now), request.slotMs);
      case "aboard":
        return this.pieces.aboard(request.src, request.vessel, request.from, request.now);
    }
  }

  /** The newest pieces first: when time runs out, the oldest are missing. */
  private async draw(
    ctx: TrailContext,
    line: string,
    from: number,
    to: number,
    { now, maxMs = MAX_DRAW_MS }: TrailOptions,
  ): Promise<TrailDrawing> {
    const began = performance.now();
    const drawn: TrailPiece[] = [];
    const first = await this.pieces.firstTime(line);
    // `from` may be 0, so the pieces before the first position are skipped.
    const starts = first === null ? [] : TrailPieces.starts(Math.max(from, first), Math.min(to, now));
    let isCut = false;
    for (const start of starts.reverse()) {
      // Looked at before each piece but the first: a line with positions gets at least its newest
      // piece, and a slow read may overrun the limit.
      isCut = drawn.length > 0 && performance.now() - began > maxMs;
      if (isCut) break;
      drawn.push(await this.pieces.thinned(ctx, line, start, from, to));
    }
    // Back into the order of time, which drawTrail needs: pieces read as 8, 4, 0 hours are joined
    // as 0, 4, 8.
    const drawing = drawTrail(drawn.reverse(), isCut);
    this.pieces.stats.pointsOut += drawing.xyt.length / 3;
    return drawing;
  }

  private async drawCrew(ctx: TrailContext, from: number, to: number, o: TrailOptions): Promise<CrewDrawing> {
    const line = await this.draw(ctx, "crew", from, to, o);
    const own: { id: string; draw: TrailDrawing }[] = [];
    for (const id of await this.pieces.devices(from, to)) {
      // A device's own line takes all its positions, whatever vessel they name.
      const draw = await this.draw(ctx, `device:${id}`, from, to, o);
      if (draw.xyt.length > 0) own.push({ id, draw });
    }
    return { line, own };
  }

  private async *read(ctx: TrailContext, from: number, to: number): AsyncGenerator<readonly TrackFix[]> {
    const span = STREAM_PIECES * PIECE_MS;
    const first = await this.pieces.firstTime(lineOf(ctx));
    if (first === null) return;
    for (let start = Math.max(from, first); start <= to; start += span) {
      // One millisecond less than the span, so that a position on the border is not read in two
      // batches.
      const fixes = await this.pieces.fixes(ctx, lineOf(ctx), start, Math.min(to, start + span - 1));
      // An empty span is passed over, so a reader does not take it for the end.
      if (fixes.length > 0) yield fixes;
    }
  }

  private async slots(ctx: TrailContext, from: number, to: number, slotMs: number): Promise<number[]> {
    const slots = new Set<number>();
    for await (const fixes of this.read(ctx, from, to)) {
      // Rounds down to the slot's start: with slots of an hour, 20:40 counts for 20:00. The set
      // keeps one of each.
      for (const { t } of fixes) slots.add(Math.floor(t / slotMs) * slotMs);
    }
    return [...slots];
  }
}

const lineOf = ({ vessel }: TrailContext): string => (vessel === undefined ? "own" : "crew");

/** What was drawn before ends at this time: the point itself is there already. */
function withoutPoint(drawing: TrailDrawing, t: number): TrailDrawing {
  const { xyt, breaks, isCut } = drawing;
  // Without a position at just this time, or without any, there is nothing to take off.
  if (xyt[2] !== t) return drawing;
  // The break at point 0 goes, as the stretch continues the line drawn before. The others move
  // down by one with their points.
  const later = breaks.filter((point) => point > 0).map((point) => point - 1);
  return { xyt: xyt.slice(3), breaks: later, isCut };
}

/** The buffers of a drawing, or of several in a record, which are handed over instead of copied. */
export function buffersOf(drawing: unknown): ArrayBuffer[] {
  // A shared buffer cannot be handed over, so it is left out.
  if (ArrayBuffer.isView(drawing)) return drawing.buffer instanceof ArrayBuffer ? [drawing.buffer] : [];
  return typeof drawing === "object" && drawing !== null ? Object.values(drawing).flatMap(buffersOf) : [];
}
