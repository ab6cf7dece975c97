/*
 * Checks that a frame cut into bands or pieces comes out as if painted whole, and that the render
 * and decode pools share out work, keep answers with their requests and get over failing workers.
 * The pools get their workers from `madeWorkers`, whose `MadeWorker` only stores what it is sent
 * until a test answers or fails it, so each test decides the order of events. Render tests answer
 * with the real `paintBand` under a clock that moves only when told to; decode tests answer with
 * made-up pixels.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { letGo } from "../../src/data/tiles/memoryShort.ts";
import { heightAt } from "../../standin/data/area.ts";
import { madeCamera, madeFrame, madeStyle } from "../../test/made/madeFrame.ts";
import type { DecodeRequest } from "../chartData/tileBodies.ts";
import { decodePool } from "./decodePool.ts";
import { rehearseDecoding } from "./decodeRehearsal.ts";
import { assembleBands, type BandRequest, bandRows, paintBand, paintHere } from "./frameBands.ts";
import { renderPool } from "./renderPool.ts";
import { type PoolWorker, SILENCE_MS } from "./workerPool.ts";

/** Takes messages as a worker does, and answers when it is told to. */
class MadeWorker<Request> implements PoolWorker {
  onmessage: PoolWorker["onmessage"] = null;
  onerror: PoolWorker["onerror"] = null;
  onmessageerror: PoolWorker["onmessageerror"] = null;
  isEnded = false;
  /**
   * Requests that wait for an answer, oldest first. `fail` leaves them here.
   */
  readonly asked: Request[] = [];

  /**
   * Cloning with the transfer list empties the sender's buffers as a real worker's `postMessage`
   * does, so a pool that went on using a sent buffer would show it.
   */
  postMessage(message: Request, transfer?: Transferable[] | StructuredSerializeOptions): void {
    this.asked.push(structuredClone(message, Array.isArray(transfer) ? { transfer } : transfer));
  }

  terminate(): void {
    this.isEnded = true;
  }

  /**
   * Answers the oldest request, so calls must follow the order in which the worker was asked.
   */
  answer(data: unknown): void {
    this.asked.shift();
    this.onmessage?.call(this as never, { data } as MessageEvent);
  }

  fail(message = ""): void {
    this.onerror?.call(this as never, { message, preventDefault() {} } as ErrorEvent);
  }
}

/**
 * `workers` fills as the pool calls `start`, so its length also tells how many were started.
 */
function madeWorkers<Request>() {
  const workers: MadeWorker<Request>[] = [];
  const start = () => {
    const worker = new MadeWorker<Request>();
    workers.push(worker);
    return worker;
  };
  return { workers, start };
}

/**
 * Frames are 160 pixels wide; the heights are multiplied by 100 and rounded to whole numbers.
 */
const frameOf = (height: number, engraved = false, bearing = 0) =>
  madeFrame(
    madeCamera({ width: 160, height, zoom: 12, bearing }),
    madeStyle({ engraved, ...(engraved && { lines: { intervalM: 5 } }) }),
    (lon, lat) => Math.round(100 * heightAt(lon, lat)),
  );

// The last two numbers are the count of bands and the rows of the last one. For 1080 rows and 6
// painters, 1080 / 18 = 60 is raised to the least of 64; that makes 17 bands, the last with 1080 -
// 1024 = 56 rows. For 2000 rows and one painter, 666.7 is rounded up to 672, which leaves 656 for
// the third.
test.each([
  [1080, 6, 64, 17, 56],
  [2000, 1, 672, 3, 656],
  [70, 8, 64, 2, 6],
])("%d rows for %d painters: bands of %d", (height, painters, rows, count, last) => {
  const bands = bandRows(height, painters);
  expect([bands[0]?.y1, bands.length, (bands.at(-1)?.y1 ?? 0) - (bands.at(-1)?.y0 ?? 0)]).toEqual([rows, count, last]);
});

test.each([false, true])("bands join to the picture that is painted in one piece (engraved: %s)", async (engraved) => {
  const { frame, mosaics } = frameOf(150, engraved);
  const whole = assembleBands(frame, [{ y0: 0, y1: 150 }], [paintBand(frame, mosaics, { y0: 0, y1: 150 }, true)]);
  const inBands = await paintHere(frame, mosaics, true, () => true);
  // Only the time may differ, as it is measured.
  expect(inBands).toEqual({ ...whole, cpuMs: expect.any(Number) });
  // The field reaches beyond the picture by the margin on all four sides.
  expect(inBands?.field?.length).toBe((160 + 2 * (frame.geo.margin ?? 8)) * (150 + 2 * (frame.geo.margin ?? 8)));
});

describe("the render pool", () => {
  // Promises stay real; only timeouts and the clock stand still until a test moves them.
  beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] }));
  afterEach(() => void vi.useRealTimers());

  // `ms` replaces the measured time, which would be zero under the halted clock, so sums of
  // `cpuMs` count the bands.
  const work = (worker: MadeWorker<BandRequest>, ms = 1) => {
    const [request] = worker.asked;
    if (!request) throw new Error("nothing to paint");
    worker.answer({ ...paintBand(request.frame, request.mosaics, request, request.withField, request.view), ms });
  };
  /** Lets every worker paint until none has anything left. */
  const workOff = async (workers: readonly MadeWorker<BandRequest>[], ms?: number) => {
    // Ends after a round in which no worker had anything. The pause after each answer lets waiting
    // promises go on before the next worker is looked at.
    for (let busy = true; busy; ) {
      busy = false;
      for (const worker of workers) {
        if (worker.asked.length === 0) continue;
        busy = true;
        work(worker, ms);
        await Promise.resolve();
      }
    }
  };

  test("paints bands in several workers, from no more of the mosaics than each needs", async () => {
    const { workers, start } = madeWorkers<BandRequest>();
    const paces: boolean[] = [];
    const render = renderPool({ start, size: 3, pace: (busy) => paces.push(busy) });
    const { frame, mosaics } = frameOf(300);
    const painting = render(frame, mosaics, true, () => true);
    // 300 rows for 3 painters make 5 bands of at most 64 rows. Three go out at once, one to each
    // worker, and two wait.
    expect([workers.length, workers.map(({ asked }) => asked.length)]).toEqual([3, [1, 1, 1]]);
    expect(workers[0]?.asked[0]?.mosaics[0]?.length).toBeLessThan((mosaics[0]?.length ?? 0) / 2);
    await workOff(workers);
    // Five bands at 1 ms each.
    expect(await painting).toEqual({ ...(await paintHere(frame, mosaics, true, () => true)), cpuMs: 5 });
    // Told once when work begins and once when it ends, not for each band.
    expect(paces).toEqual([true, false]);
  });

  test.each([false, true])("a turned frame is painted in squarer pieces, the same (engraved: %s)", async (engraved) => {
    const { workers, start } = madeWorkers<BandRequest>();
    const { frame: plain, mosaics } = frameOf(300, engraved, 30);
    const frame = { ...plain, geo: { ...plain.geo, ext: 40 } };
    const painting = renderPool({ start, size: 2 })(frame, mosaics, false, () => true);
    // Two columns of 80 and rows of 104, 104 and 92 make 6 pieces, hence the 6 ms below.
    expect(workers[0]?.asked[0]?.frame.geo).toMatchObject({ width: 80, height: 104 });
    await workOff(workers);
    expect(await painting).toEqual({ ...(await paintHere(frame, mosaics, false, () => true)), cpuMs: 6 });
  });

  test("a frame that nobody wants any more is given up; one that has begun may go on", async () => {
    const { workers, start } = madeWorkers<BandRequest>();
    const render = renderPool({ start, size: 1 });
    const { frame, mosaics } = frameOf(200);
    let wanted = true;
    // 200 rows make three bands for one painter, so this frame has begun and still has bands left
    // when `wanted` turns false. The one after it has none begun, and ends as null.
    const begun = render(frame, mosaics, false, (hasBegun) => wanted || hasBegun);
    const waiting = render(frame, mosaics, false, (hasBegun) => wanted || hasBegun);
    wanted = false;
    await workOff(workers);
    expect([(await begun)?.rgba.length, await waiting]).toEqual([160 * 200 * 4, null]);
  });

  test("after much painting, paced bands wait until time has paid for them, others do not", async () => {
    const { workers, start } = madeWorkers<BandRequest>();
    const render = renderPool({ start, size: 1 });
    const { frame, mosaics } = frameOf(64);
    const paint = async (paced: boolean, ms: number) => {
      const painting = render(frame, mosaics, false, () => true, paced);
      await workOff(workers, ms);
      return painting;
    };
    await paint(true, 100);
    // Twice a frame's cost may be painted at once.
    await paint(true, 100);
    await paint(true, 100);
    // The last argument is left out, and the frame waits all the same: pacing is the default.
    const late = render(frame, mosaics, false, () => true);
    expect(workers[0]?.asked.length).toBe(0);
    // An unpaced frame is painted although the one before it is still held back.
    expect(await paint(false, 100)).not.toBeNull();
    // No time has passed until here, so nothing was paid off; these 2 ms are enough to release the
    // frame.
    vi.advanceTimersByTime(2);
    await workOff(workers, 1);
    expect(await late).not.toBeNull();
  });

  test("a worker that does not start fails the frame, and the next frame gets another", async () => {
    const { workers, start } = madeWorkers<BandRequest>();
    const render = renderPool({ start, size: 1 });
    const { frame, mosaics } = frameOf(200);
    const failed = render(frame, mosaics, false, () => true);
    workers[0]?.fail();
    await expect(failed).rejects.toThrow("chart band: its worker did not start");
    const next = render(frame, mosaics, false, () => true);
    // The failed worker still holds its unanswered band, so only the later ones may be worked off.
    await workOff(workers.slice(1));
    expect([workers.length, (await next)?.rgba.length]).toEqual([2, 160 * 200 * 4]);
  });

  test("a worker that hangs fails the frame, one that is only slow does not", async () => {
    const { workers, start } = madeWorkers<BandRequest>();
    const render = renderPool({ start, size: 1 });
    const { frame, mosaics } = frameOf(200);
    const slow = render(frame, mosaics, false, () => true);
    while (workers[0]?.asked.length) {
      // Three bands take 2.7 times the allowed silence in all, but each answer comes within it:
      // the limit runs from answer to answer, not over the frame.
      vi.advanceTimersByTime(0.9 * SILENCE_MS);
      work(workers[0]);
      await Promise.resolve();
    }
    expect(await slow).not.toBeNull();
    // A worker that owes nothing may be silent for as long as it likes.
    vi.advanceTimersByTime(5 * SILENCE_MS);
    expect(workers[0]?.isEnded).toBe(false);

    const hanging = render(frame, mosaics, false, () => true);
    // Set up before the clock moves, so that the rejection finds a handler.
    const failed = expect(hanging).rejects.toThrow("chart band: its worker does not answer");
    vi.advanceTimersByTime(2 * SILENCE_MS);
    await failed;
    expect(workers[0]?.isEnded).toBe(true);
  });
});

describe("the decode pool", () => {
  // A view of one byte within a buffer of three, so that sending the whole buffer would be
  // noticed.
  const png = (value: number): DecodeRequest => ({ png: Uint8Array.of(0, value, 0).subarray(1, 2) });
  const pixels = { width: 1, height: 1, rgba: new Uint8Array(4) };

  test("sends all at once, to the worker with the least to do, and no more of a buffer than the tile", async () => {
    const { workers, start } = madeWorkers<DecodeRequest>();
    const decode = decodePool(start, 2);
    const request = png(7);
    const decoding = [request, png(2), png(3)].map(decode);
    // The first two tiles go to one worker each; the third finds both equally busy and goes to the
    // first.
    expect(workers.map(({ asked }) => asked.length)).toEqual([2, 1]);
    expect(workers[0]?.asked[0]).toEqual({ png: Uint8Array.of(7) });
    // The caller's own bytes are still there, since only a copy was transferred; a moved buffer
    // would leave length 0.
    expect("png" in request && request.png.length).toBe(1);
    workers[0]?.answer(pixels);
    // The second answer of the first worker belongs to the third tile, and the other worker's to
    // the second tile.
    workers[0]?.answer({ error: "bad chunk", reason: "corrupt" });
    workers[1]?.answer({ error: "no decoder" });
    expect(await decoding[0]).toBe(pixels);
    await expect(decoding[2]).rejects.toEqual(new FetchFailed("corrupt", "tile: bad chunk"));
    await expect(decoding[1]).rejects.toThrow("no decoder");
    // Both workers are idle by now, and are ended to give back their memory.
    letGo();
    expect(workers.map(({ isEnded }) => isEnded)).toEqual([true, true]);
  });

  test("a tile that could not be sent is not given the pixels of the next", async () => {
    const { workers, start } = madeWorkers<DecodeRequest>();
    const decode = decodePool(start, 1);
    const first = decode(png(1));
    const [worker] = workers;
    if (!worker) throw new Error("no worker was started");
    // Only the next call throws; the later ones reach the real method again.
    vi.spyOn(worker, "postMessage").mockImplementationOnce(() => {
      throw new RangeError("out of memory");
    });
    await expect(decode(png(2))).rejects.toThrow("out of memory");
    const third = decode(png(3));
    // Equal in content but another object, so that `toBe` below can tell whose answer the third
    // tile got.
    const others = { ...pixels };
    worker.answer(pixels);
    worker.answer(others);
    // If the unsent tile kept its place among the asked, the second answer would go to it and the
    // third tile would wait forever.
    expect(await Promise.all([first, third])).toEqual([pixels, others]);
    expect(await third).toBe(others);
  });

  test("a worker that does not start fails all that waits for it, and the next tile gets another", async () => {
    const { workers, start } = madeWorkers<DecodeRequest>();
    const decode = decodePool(start, 1);
    // `allSettled` takes hold of both promises before the failure, so neither rejection goes
    // unhandled.
    const decoding = Promise.allSettled([decode(png(1)), decode(png(2))]);
    workers[0]?.fail();
    const reason = new Error("the decode worker failed: its worker did not start");
    expect(await decoding).toEqual([
      { status: "rejected", reason },
      { status: "rejected", reason },
    ]);
    // The failed worker is not used again: this tile starts a second one.
    const next = decode(png(3));
    workers[1]?.answer(pixels);
    expect(await next).toBe(pixels);
  });

  test("all workers are started before the first tile, and the tiles that they rehearse with can be decoded", async () => {
    const { workers, start } = madeWorkers<DecodeRequest>();
    // No tile is asked for; making the pool is enough to start its workers.
    decodePool(start, 3);
    expect(workers).toHaveLength(3);
    let turns = 0;
    await rehearseDecoding(() => ++turns <= 3);
    // Calls 1 to 3 allow three rounds over the made-up tiles, call 4 ends that loop, and call 5
    // stops the second loop before its first turn. A tile that could not be decoded would throw in
    // the first round.
    expect(turns).toBe(5);
  });
});
