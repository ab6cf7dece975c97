// The chart worker's service over the sample waters, judged by the function that made them.
import { setMaxListeners } from "node:events";
import { expect, test, vi } from "vitest";
import type {
  ChartFrameRequest,
  ChartWorkerAnswer,
  DataAnswer,
  ImageAnswer,
  KeyAnswer,
  PaperAnswer,
  SurroundImageAnswer,
} from "../../src/chart/chartMessages.ts";
import { installDepthPorts } from "../../src/chart/depth/depthPorts.ts";
import { Q } from "../../src/chart/depthCodes.ts";
import { fieldAt } from "../../src/chart/field/depthField.ts";
import { PainterScratch } from "../../src/chart/field/painterScratch.ts";
import { plannedGeometry } from "../../src/chart/frame/cameraPlan.ts";
import { movePixels, putPixels } from "../../src/chart/shift/frameShift.ts";
import type { ChartCamera } from "../../src/chart/style/chartStyle.ts";
import { paintRecord } from "../../src/chart/style/paintRecord.ts";
import { type LatLon, mercX, mercY } from "../../src/geo.ts";
import { CHART_DATUM, DATUM_M, depthOfHeight, heightAt, OBJECTS } from "../../standin/data/area.ts";
import { madeCamera, madeStyle } from "../../test/made/madeFrame.ts";
import { SampleWaters } from "../../test/made/sampleWaters.ts";
import { openChartData } from "../chartData/chartData.ts";
import { chartDataPortClient } from "../chartData/portClient.ts";
import { serveChartDataPort } from "../chartData/portServer.ts";
import { openLand, portsOf } from "../land/depthBuildPorts.ts";
import { paintHere } from "../pool/frameBands.ts";
import { ChartService } from "./chartService.ts";
import { ChartGates } from "./gateHold.ts";
import { Rehearsal } from "./rehearsal.ts";

// It takes longer than the tests, and holds up what they ask for.
vi.spyOn(Rehearsal.prototype, "begin").mockResolvedValue();

// Each read of a frame listens to its signal.
setMaxListeners(0);

const BAY = OBJECTS.westBay;
/** On the chart's datum, so that a field's values are depths below it. */
const STYLE = madeStyle({ datum: { z0: DATUM_M, datum: CHART_DATUM }, shiftM: -DATUM_M });

/**
 * All tests share these waters. The last one brings in another release and does not set it back,
 * so tests that count on the first release belong before it.
 */
const waters = new SampleWaters();

/**
 * Joins a ChartService to chart data over a real MessageChannel in one thread: the data side
 * serves port1, the service takes port2. Each call makes its own service, answers and ids, so kept
 * frames do not pass from one test to the next.
 */
async function madeWorker() {
  const device = waters.device();
  const { host } = await device.startHost();
  const data = openChartData({ blocks: device.join() });
  await data.blocks.release();
  const land = openLand(device.join());
  installDepthPorts(portsOf(land));
  const { port1, port2 } = new MessageChannel();
  waters.open.push(port1, port2);
  serveChartDataPort(data, port1, "chart");
  const heard: ChartWorkerAnswer[] = [];
  const gates = new ChartGates();
  const service = new ChartService({
    post: (message) => heard.push(message),
    land,
    gates,
    render: paintHere,
    openClient: chartDataPortClient,
  });
  service.take({ type: "chart-data-port", port: port2 });

  let ids = 0;
  const ask = (want: ChartFrameRequest["want"], cam: ChartCamera, fields: Partial<ChartFrameRequest> = {}): number => {
    ids += 1;
    // Ids rise from 1, and the schedule relies on that: it runs requests by id and drops a
    // surround older than the newest image or data request. The given fields come last so that
    // they can replace style and ext.
    service.take({ type: "chart-frame", id: ids, want, cam, style: STYLE, ext: 0, ...fields });
    return ids;
  };
  const answersTo = <Answer>(id: number): Answer[] =>
    heard.filter((answer) => answer.type === "chart-frame" && answer.id === id) as Answer[];
  /** The first answer to a request that a test holds for. */
  const answer = <Answer>(id: number, test: (answer: Answer) => boolean): Promise<Answer> =>
    vi.waitFor(
      () => {
        const found = answersTo<Answer>(id).find(test);
        // The throw makes waitFor try again, every 10 ms for up to 15 s.
        if (!found) throw new Error(`not yet: ${JSON.stringify(heard.map(({ type }) => type))}`);
        return found;
      },
      { timeout: 15_000, interval: 10 },
    );
  // An answer with nothing pending can still have failed tiles, so a test that minds them must
  // look at failed too.
  const whole = <Answer extends { readonly pending: number }>(id: number) =>
    answer<Answer>(id, ({ pending }) => pending === 0);
  return { host, service, heard, ask, answersTo, answer, whole };
}

/** The value that the frame of a data answer gives a place. */
function valueAt({ data, mosaics, cam, style }: DataAnswer, { lon, lat }: LatLon): number {
  const frame = { data, geo: plannedGeometry(cam, style, data), paint: paintRecord(cam, style) };
  const world = 2 ** data.z * 256;
  // From a share of the world to texels at data.z, then from the view's origin, then in whole
  // steps of 1/Q texel. At z 12 the world is 4096 * 256 = 1,048,576 texels wide, so a mercX of 0.5
  // gives 524,288 before vx is taken off. Values come in hundredths of a metre, hence the tests'
  // division by 100.
  const [x, y] = [mercX(lon) * world - data.vx, mercY(lat) * world - data.vy].map((texels) => Math.round(texels * Q));
  return fieldAt(new PainterScratch(frame, mosaics), x ?? 0, y ?? 0);
}

/** Of large arrays, at once. */
function isSame(a: ArrayBufferView | undefined, b: ArrayBufferView | undefined): boolean {
  const bytes = (view = new Uint8Array() as ArrayBufferView) =>
    Buffer.from(view.buffer, view.byteOffset, view.byteLength);
  // Without the first check two missing arrays would both be read as empty, and so as the same.
  return a !== undefined && bytes(a).equals(bytes(b));
}

const view = (fields: Parameters<typeof madeCamera>[0] = {}) => madeCamera({ width: 320, height: 240, ...fields });

test("the depths of a view are those of the sea bed, and the next view tells what changed", async () => {
  const { ask, answersTo, whole, heard } = await madeWorker();
  const id = ask("data", view({ ...BAY, zoom: 12 }), { ext: 40 });
  const first = await whole<DataAnswer>(id);
  expect(first).toMatchObject({ failed: 0, pendingOwn: 0, loadingOnScreen: false, olderTiles: false, ext: 40 });
  expect(first.failureReasons).toEqual({});
  for (const place of [BAY, { lon: -30.013, lat: 46.838 }, { lon: -30.03, lat: 46.82 }]) {
    expect(valueAt(first, place) / 100).toBeCloseTo(depthOfHeight(heightAt(place.lon, place.lat)), 0);
  }
  expect(valueAt(first, OBJECTS.hollinIsland)).toBeLessThan(0);
  // The margin has no tiles yet beyond those of the view.
  expect(first.unknownOnScreen).toBe(false);
  // Where tiles come slowly there are answers before the whole one, and each builds on the one before it.
  const steps = answersTo<DataAnswer>(id).map(({ shift }) => shift);
  // Each answer after the first names the seq before it: seqs 7, 8, 9 need the bases null, 7, 8. A
  // gap would give the page changes to mosaics that it does not have.
  expect(steps.map(({ base }) => base)).toEqual([null, ...steps.slice(0, -1).map(({ seq }) => seq)]);
  expect(heard.map(({ type }) => type)).toContain("chart-landed");

  const next = await whole<DataAnswer>(
    ask("data", view({ lon: BAY.lon + 0.001, lat: BAY.lat, zoom: 12 }), { ext: 40 }),
  );
  // At z 12 a pan of 0.001 degrees is about 3 texels. Empty lists of blocks say that no mosaic
  // changed, and the next check holds that against the bytes themselves.
  expect(next.shift).toMatchObject({ base: first.shift.seq, mosaics: next.mosaics.map(() => ({ blocks: [] })) });
  expect(next.mosaics.map((mosaic, k) => isSame(mosaic, first.mosaics[k]))).toEqual(next.mosaics.map(() => true));
});

/** The picture that the page has after a delta. */
function applied(old: Uint8ClampedArray, { delta, frame }: Pick<ImageAnswer, "delta" | "frame">): Uint8ClampedArray {
  const { width, height } = frame.geo;
  const pixels = old.slice();
  // The move comes before the strips, whose places are those of the new picture; the other way
  // round they would be moved too.
  movePixels(pixels, 4, width, height, delta?.dx ?? 0, delta?.dy ?? 0);
  for (const { rgba, w, x, y } of delta?.strips ?? []) putPixels(pixels, 4, width, rgba, w, x, y);
  return pixels;
}

test("after a pan only what came into view is painted, and joins the moved picture", async () => {
  const { ask, whole } = await madeWorker();
  const cam = view({ bearing: 25 });
  const first = await whole<ImageAnswer>(ask("image", cam, { ext: 8 }));
  // An ext of 8 adds a margin on each side: 320 + 16 = 336 by 240 + 16 = 256, at 4 bytes a pixel.
  expect([first.rgba?.length, first.seq !== undefined]).toEqual([336 * 256 * 4, true]);

  const moved = { ...cam, lon: cam.lon + 0.0011, lat: cam.lat - 0.0004 };
  const next = await whole<ImageAnswer>(ask("image", moved, { ext: 8 }));
  expect(next.delta).toMatchObject({ base: first.seq, land: false });
  // The same frame painted whole is the measure. Moved pixels and strips must equal it byte for
  // byte, so a seam or a slip of one pixel fails.
  const painted = await paintHere(next.frame, next.mosaics, false, () => true);
  expect(isSame(applied(first.rgba ?? new Uint8ClampedArray(), next), painted?.rgba)).toBe(true);

  // A page that lost its picture gets all of it.
  const again = await whole<ImageAnswer>(ask("image", moved, { ext: 8, resync: true }));
  expect(isSame(again.rgba, painted?.rgba)).toBe(true);
  const surround = await whole<SurroundImageAnswer>(ask("surround", moved));
  expect([surround.rgba?.length, surround.cam]).toEqual([320 * 240 * 4, moved]);
});

test("masks tell where the chart is known, and a paper tile can be called off", async () => {
  const { ask, whole, service, answersTo } = await madeWorker();
  const key = await whole<KeyAnswer>(ask("key", view({ lon: -30.2, lat: 46.6 })));
  // A cell covers 8 by 8 pixels: 320 / 8 = 40 columns, 240 / 8 = 30 rows.
  expect(key).toMatchObject({ unknownOnScreen: false, unknownMask: { block: 8, cols: 40, rows: 30 } });
  const land = { ...STYLE, cover: "land" } as const;
  const paper = await whole<PaperAnswer>(ask("paper", view(), { debug: true, style: land }));
  const { known, w } = paper.paper;
  // Both places are in the middle row, 120: column 160 is the centre of the view, column 319 its
  // right edge.
  expect([known[120 * w + 160], known[120 * w + 319]]).toEqual([1, 0]);
  // With debug the schedule runs a request at once instead of a turn later, so the job has begun
  // when the cancel comes.
  const id = ask("paper", view({ zoom: 11 }), { debug: true });
  service.take({ type: "chart-frame-cancel", id });
  // A later request that runs to its end gives the cancelled one time to answer; without it the
  // empty list would prove little.
  await whole<KeyAnswer>(ask("key", view()));
  expect(answersTo(id)).toEqual([]);
});

test("what cannot be read is told, hatched, and put in as soon as it can", async () => {
  const { ask, whole, answer } = await madeWorker();
  // Must be whole before the fault is set. The pattern below spares paths that have a 0 right
  // after /b/water/.
  await whole(ask("key", view({ zoom: 5 })));
  // The survey's own blocks; those of the world are there.
  Object.assign(waters.service, { fault: "unavailable", faulty: /\/b\/water\/(?!0)/ });
  const id = ask("image", view(), { ext: 0 });
  const failed = await answer<ImageAnswer>(id, ({ pending, failed }) => pending === 0 && failed > 0);
  expect(failed).toMatchObject({ unknownOnScreen: true, loadingOnScreen: false });
  expect(Object.keys(failed.failureReasons)).toEqual(["http"]);
  waters.service.fault = undefined;
  // Nothing is asked again: the same id gets a further answer once the service has read the failed
  // tiles by itself.
  const whole2 = await answer<ImageAnswer>(id, ({ pending, failed }) => pending === 0 && failed === 0);
  expect(whole2).toMatchObject({ unknownOnScreen: false });
}, 40_000);

test("a release that comes in the middle of a pan replaces what it changed", async () => {
  const { ask, whole, answer, host } = await madeWorker();
  const ground = OBJECTS.middleGround;
  const cam = view({ ...ground, zoom: 12 });
  const before = await whole<DataAnswer>(ask("data", cam));
  Object.assign(waters.service, { release: "resurveyed", fault: "slow", slowMs: 300 });
  // Not awaited, so that the pan is still open, slowed by 300 ms, when the host reads the new
  // release.
  const panned = ask("data", { ...cam, lon: cam.lon + 0.1 });
  await host.read();
  // Answered from either release; the page asks again when it hears of the new one.
  expect((await whole<DataAnswer>(panned)).failed).toBe(0);
  const after = await vi.waitFor(async () => {
    // Each try sends a new request, because the version of an answer already given does not
    // change.
    const next = await whole<DataAnswer>(ask("data", cam));
    expect(next.version).not.toBe(before.version);
    return next;
  }, 10_000);
  // An answer of the new version may still show tiles of the older release, so the same request is
  // followed until none are left.
  const current = await answer<DataAnswer>(after.id, ({ pending, olderTiles }) => pending === 0 && !olderTiles);
  expect([valueAt(before, ground) / 100, valueAt(current, ground) / 100]).toEqual([
    expect.closeTo(4.5, 1),
    expect.closeTo(3.5, 1),
  ]);
}, 40_000);
