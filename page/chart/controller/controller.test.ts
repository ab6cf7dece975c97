/*
 * Drives the chart controller against a map that is only a few functions, with the real depth
 * layer and no worker: what would be posted is collected in a list, and the tests hand in the
 * answers themselves. Most tests build a fresh scene, take the newest request from the list,
 * answer it with a made picture, a landing or an error, and then look at what was asked next or
 * what warning is told. The later tests leave the controller out and drive depth requests, tile
 * requests, kept zoom sets and log helpers directly. Time is faked throughout, so waits and
 * delayed warnings are exact.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ChartFrameRequest, ChartWorkerAnswer, ImageAnswer } from "../../../src/chart/chartMessages.ts";
import { latOfMercY, mercY } from "../../../src/geo.ts";
import { madeRegistry, surveyRow } from "../../../test/made/madeChart.ts";
import { madeCamera, madeFrame, madeStyle } from "../../../test/made/madeFrame.ts";
import { DepthChartLayer } from "../depth/depthChartLayer.ts";
import { ChartController } from "./chartController.ts";
import { centreColour, releaseDigest } from "./chartLogs.ts";
import { DataRequests } from "./dataRequests.ts";
import { TileRequests } from "./tileRequests.ts";
import { type KeptDepths, ZoomSetKeep, zoomSetBudget } from "./zoomSetKeep.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("navigator", { deviceMemory: 8 });
  vi.spyOn(console, "error").mockReturnValue();
});
// Stubbed globals and spies are undone by separate calls; restoring the mocks alone would leave
// the made navigator in place.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const registry = madeRegistry([surveyRow([9, 213, 180], { maxzoom: 14 })]);
const style = madeStyle();

/** A map that only knows its camera, the real layer without a screen, and all that was asked of the worker. */
function scene() {
  // One object that is changed in place: getCenter hands out this very object, so a test that
  // alters it alters what the map answers next.
  const view = { lng: -29.993, lat: 46.83, zoom: 13 };
  // Holds one callback for an event name; a second registration under the same name replaces the
  // first.
  const hearers = new Map<string, () => void>();
  const size = { width: 320, height: 200 };
  const map = {
    getCenter: () => view,
    getZoom: () => view.zoom,
    getBearing: () => 0,
    getCanvas: () => size,
    getPixelRatio: () => 1,
    isMoving: () => false,
    transform: { ...size, centerOffset: { x: 0, y: 0 } },
    /** Panels push the map's centre down, and the chart stays where it is. */
    pushDown(px: number) {
      map.transform.centerOffset.y += px;
      // The world is 512 * 2 ** zoom pixels high, 4,194,304 at zoom 13, so 29 pixels move the
      // centre by about 0.0000069 of it. Offset and latitude have to change together, or the chart
      // itself would seem to have moved.
      view.lat = latOfMercY(mercY(view.lat) + px / (512 * 2 ** view.zoom));
      hearers.get("rest")?.();
    },
    on: (event: string, hear: () => void) => hearers.set(event, hear),
  };
  const layer = new DepthChartLayer(undefined, "cpu");
  const asked: ChartFrameRequest[] = [];
  const notes: unknown[] = [];
  const told: string[] = [];
  const controller = new ChartController(map as unknown as MapRenderer, layer, {
    // Other messages, such as cancellations, are dropped here, so the length of the list counts
    // frame requests alone.
    post: (message) => message.type === "chart-frame" && asked.push(message),
    readsAhead: () => true,
    onView: ({ warning }) => told.push(warning),
    onDrawn: ({ lon, lat }) => notes.push(["drawn", lon, lat]),
    onZoomSetUsed: (z, mapZoom) => notes.push(["zoom", z, mapZoom]),
  });
  // Release and style are set before the map is attached. After these three calls exactly one
  // request has been made, with id 1, and the tests count from there.
  controller.setRelease("r1", registry, true);
  layer.setStyle(style);
  controller.attach((hear) => hearers.set("rest", hear));
  // Changes the zoom and reports rest alone, without the events of a movement.
  const move = (zoom: number) => {
    view.zoom = zoom;
    hearers.get("rest")?.();
  };
  // The opposite of a move to rest: the map's own events are fired, but "rest" is not.
  const step = (lng: number) => {
    view.lng += lng;
    for (const event of ["move", "moveend"]) hearers.get(event)?.();
  };
  return { asked, controller, layer, map, move, notes, step, told };
}

const { frame, mosaics } = madeFrame(madeCamera(), style, () => -900);
/**
 * Answers a request with its own id, camera and margin, as a complete picture of release r1 with
 * nothing pending or failed. The given fields are spread last and so win, even when undefined:
 * that is how a test takes the pixels out.
 */
const answerTo = ({ id, cam, ext }: ChartFrameRequest, fields: object = {}): ChartWorkerAnswer => {
  // The margin lies on both sides: 320 by 200 with a margin of 10 would be 340 by 220. The mask
  // then rounds up to blocks of 8, 40 by 25 without a margin.
  const [w, h] = [cam.width + 2 * ext, cam.height + 2 * ext];
  const unknownMask = { block: 8, cols: Math.ceil(w / 8), rows: Math.ceil(h / 8), bits: new Uint8Array(4000) };
  const counts = { pending: 0, pendingOwn: 0, failed: 0, failureReasons: {}, tiles: 1 };
  const flags = { unread: false, loadingOnScreen: false, olderTiles: false, unknownOnScreen: false };
  const pixels = { rgba: new Uint8ClampedArray(4 * w * h) };
  return {
    ...{ type: "chart-frame", want: "image", id, cam, style, ext, version: "r1", frame, sourceMosaics: [] },
    ...{ mosaics: mosaics.map((texels) => texels.slice()), unknownMask, maskExt: ext, ...counts, ...flags, ...pixels },
    ...fields,
  } as ImageAnswer;
};
const last = (asked: readonly ChartFrameRequest[]) => {
  const request = asked.at(-1);
  if (!request) throw new Error("nothing was asked for");
  return request;
};

test("a view is asked for once, and again when it, the style or the release changes", () => {
  const { asked, controller, layer, move } = scene();
  expect(asked).toHaveLength(1);
  // Three things that must not ask again: a plain request, a rest at the same zoom, and a style
  // that differs in its tide only.
  controller.request();
  move(13);
  layer.setStyle({ ...style, tide: { state: "known", at: 5 } });
  expect(asked).toHaveLength(1);
  // Each of these three asks once. The request for the new release repeats camera and style, so
  // its row equals the one before but for the id.
  move(13.2);
  layer.setStyle({ ...style, night: true });
  controller.setRelease("r2", registry, false);
  expect(asked.map(({ id, cam, style: { night } }) => [id, cam.zoom, night])).toEqual([
    [1, 13, false],
    [2, 13.2, false],
    [3, 13.2, true],
    [4, 13.2, true],
  ]);
});

test("a picture that builds on one that is not there is asked for whole", () => {
  const { asked, controller } = scene();
  const first = last(asked);
  controller.receive(answerTo(first, { seq: 7 }));
  // The first delta builds on picture 7, which has been received. The one below names 9 while 8
  // was the latest, so it cannot be applied and a whole picture is asked for with resync.
  const delta = { base: 7, dx: 1, dy: 0, land: false, strips: [] };
  controller.receive(answerTo(first, { seq: 8, delta, rgba: undefined }));
  expect(asked).toHaveLength(1);
  controller.receive(answerTo(first, { seq: 10, delta: { ...delta, base: 9 }, rgba: undefined }));
  expect(last(asked)).toMatchObject({ id: 2, want: "image", resync: true });
});

test("surroundings are asked for once the view has landed, and once only", () => {
  const { asked, controller } = scene();
  const { id, cam } = last(asked);
  controller.receive({ type: "chart-landed", id, want: "image", cam });
  controller.receive({ type: "chart-landed", id, want: "image", cam });
  expect(asked.map(({ want }) => want)).toEqual(["image", "surround"]);
  // The zoom is 1.5 lower at the same width, so the surroundings span about 2.8 times the ground
  // of the view.
  expect(last(asked)).toMatchObject({ readAhead: true, ext: 0, cam: { zoom: 11.5, width: 320 } });
});

test("which depths are shown and where a view is complete is told, for what is read ahead", () => {
  const { asked, controller, notes } = scene();
  const { id, cam } = last(asked);
  // No picture is handed in: the landing alone is enough for both notes. The depths are of zoom 14
  // while the map is at 13.
  controller.receive({ type: "chart-landed", id, want: "image", cam });
  expect(notes).toEqual([
    ["zoom", 14, 13],
    ["drawn", -29.993, 46.83],
  ]);
});

test("a view that fails is told of and tried again, ever more seldom", () => {
  const { asked, controller } = scene();
  const waits: number[] = [];
  for (let round = 0; round < 4; round += 1) {
    const { id, want } = last(asked);
    controller.receive({ type: "chart-frame-error", id, want, message: "no" });
    expect(controller.view.warning).toBe("⚠ The depth chart could not be drawn. Retrying…");
    const from = Date.now();
    // Runs just the next timer, so the difference in Date.now is the wait for the retry. Any other
    // timer due sooner would be measured instead.
    vi.advanceTimersToNextTimer();
    waits.push(Date.now() - from);
  }
  // The first retry comes quickly, then the wait starts at ten seconds and doubles. The late error
  // for id 1 adds no request: five are the first one and four retries.
  expect(waits).toEqual([300, 10_000, 20_000, 40_000]);
  controller.receive({ type: "chart-frame-error", id: 1, want: "image", message: "an old one" });
  controller.receive(answerTo(last(asked)));
  expect([controller.view.warning, asked.length]).toEqual(["", 5]);
});

test("what could not be read is told with its reason, and where data lacks", () => {
  const { asked, controller } = scene();
  const first = last(asked);
  // Failed reads and missing data are reported together, and the failure is the one that is told.
  controller.receive(answerTo(first, { failed: 2, failureReasons: { timeout: 2 }, unknownOnScreen: true }));
  expect(controller.view.warning).toMatch(
    /^⚠ Some depth data failed to load.* — those areas of the chart show no depth/,
  );
  controller.receive(answerTo(first, { unknownOnScreen: true }));
  expect(controller.view.warning).toBe("Parts of this view have no chart data");
  expect(last(asked).want, "now that the view is whole").toBe("surround");
  controller.receive(answerTo(first));
  expect(controller.view.warning).toBe("");
});

test("of a view whose picture is still painted nothing is said but that it loads", () => {
  const { asked, controller, move, told } = scene();
  controller.receive(answerTo(last(asked), { unknownOnScreen: true }));
  expect(told.at(-1)).toBe("Parts of this view have no chart data");
  move(11);
  expect(told.at(-1)).toBe("");
  // A request for the surroundings may be the newest, so the last one for a picture is looked up.
  const { id, cam } = asked.findLast(({ want }) => want === "image") ?? last(asked);
  controller.receive({ type: "chart-landed", id, want: "image", cam });
  expect(controller.view.warning).toBe("");
  // Equals the delay in FillIndicator. Before it has passed the warning stays empty, although the
  // view has landed.
  vi.advanceTimersByTime(1000);
  expect(told.at(-1)).toBe("Chart still loading: the plain areas are not read yet");
});

test("a line of its own that takes room from the chart does not take itself away", () => {
  const { asked, controller, map, told } = scene();
  controller.receive(answerTo(last(asked), { unknownOnScreen: true }));
  const { length } = asked;
  // The pushes add up to 17.5 pixels, and each reports a rest. Neither the told line nor the
  // number of requests may change, or line and chart would chase each other.
  for (const px of [29, -29, 29, -29, 17.5]) map.pushDown(px);
  expect([told.at(-1), asked.length]).toEqual(["Parts of this view have no chart data", length]);
});

test("a boat that is followed does not have the view asked for at each step", () => {
  const { asked, map, step } = scene();
  const { length } = asked;
  // At zoom 13 a step is about 0.12 pixels, so all five stay below one pixel.
  for (let i = 0; i < 5; i += 1) step(0.00001);
  expect(asked).toHaveLength(length);
  // A push of nothing only reports a rest, and that is when the view is asked for.
  map.pushDown(0);
  expect(asked).toHaveLength(length + 1);
});

test("a worker that lost its requests is asked anew, and an old release's picture is not taken", () => {
  const { asked, controller, layer } = scene();
  controller.receive({ type: "chart-request-lost" });
  expect(asked).toHaveLength(2);
  controller.setRelease("r2", registry, false);
  // The answer carries r1 while r2 is set. Nothing is stored, and the view is asked for again only
  // after 300 ms, not at once.
  controller.receive(answerTo(last(asked)));
  expect(layer.memStats().pendingImageBytes).toBe(0);
  expect(asked).toHaveLength(3);
  vi.advanceTimersByTime(300);
  expect(asked).toHaveLength(4);
  controller.receive(answerTo(last(asked), { version: "r2" }));
  expect(layer.memStats().pendingImageBytes).toBeGreaterThan(0);
});

test("depths that a lost worker had not completed are asked for again, whole ones are not", () => {
  const posted: string[] = [];
  let pending = 0;
  const layer = {
    ...{ received: { alsoKept: () => {} }, heldData: { z: 14 }, holdsAhead: () => true, holdsWhole: () => true },
    shownPending: () => pending,
  } as unknown as DepthChartLayer;
  // The new length that push returns serves as the request's id.
  const post = (want: string) => posted.push(want);
  const depths = new DataRequests(
    { layer, post, knowsNoData: () => true, isRetrying: () => false, swapped: () => undefined },
    zoomSetBudget(2),
  );
  depths.setRelease("r1", registry);
  // The loop assigns the outer variable that shownPending reads. With 0 pending, forget leaves
  // nothing cut off and no request follows. With 1, the first requestView posts "data" and clears
  // the mark, so the second finds everything held.
  for (pending of [0, 1]) {
    depths.forget();
    depths.requestView(madeCamera(), style);
    depths.requestView(madeCamera(), style);
  }
  expect(posted).toEqual(["data"]);
});

test.each([
  ["whole depths", {}, ["swapped"]],
  ["depths that lacked land", { unread: true }, ["data"]],
  ["those of an older release", { olderTiles: true }, ["data"]],
])("zooming back to %s", (_, lacks, expected) => {
  const done: string[] = [];
  const cam = madeCamera();
  let z = 0;
  const layer = {
    received: { alsoKept: () => {} },
    // A getter, so that lowering z further down changes which depths the layer seems to hold.
    get heldData() {
      return { z };
    },
    holdsAhead: () => false,
    holdsWhole: () => false,
  } as unknown as DepthChartLayer;
  const depths = new DataRequests(
    {
      layer,
      post: (want) => done.push(want),
      knowsNoData: () => true,
      isRetrying: () => false,
      swapped: () => done.push("swapped"),
    },
    zoomSetBudget(8),
  );
  depths.setRelease(frame.data.version, registry);
  z = depths.zoomSetAt(cam) ?? 0;
  const answer = (at: number, flags: object) =>
    ({
      id: at,
      cam,
      pending: 0,
      ...flags,
      data: { ...frame.data, z: at, contourBand: true },
      mosaics,
      sourceMosaics: [],
    }) as never;
  // Depths of the view's zoom are shown first, then those one zoom lower, which puts the first set
  // into the keep. If the first lacked land or had older tiles it was never remembered, so going
  // back has to post "data".
  depths.take(answer(z, lacks), {} as never);
  depths.take(answer(z - 1, {}), {} as never);
  z -= 1;
  depths.requestData(cam, style);
  expect(done).toEqual(expected);
});

describe("tiles for the engraved layers", () => {
  const cam = madeCamera();
  const relief = { tx: 1, ty: 2, zr: 12 };

  test("bring their hachures one by one, then how long they took", async () => {
    const { asked, controller } = scene();
    const plates: unknown[] = [];
    const have = { plates: [] };
    const options = { focus: [0, 0] as const, have, onPlate: (plate: unknown) => plates.push(plate) };
    // Not awaited yet: the request is posted before this returns, and the promise settles only
    // once the answers below are in.
    const tile = controller.tiles.relief(relief, cam, style, new AbortController().signal, options);
    const tell = (fields: object) =>
      controller.receive(answerTo(last(asked), { want: "relief", debug: true, ...fields }));
    for (const tx of [1, 2, 3]) tell({ reliefPlate: { tx } });
    // An answer without a plate is the last one and carries the time.
    tell({ cpuMs: 40 });
    expect(await tile).toMatchObject({ ms: 40 });
    expect(plates).toEqual([{ tx: 1 }, { tx: 2 }, { tx: 3 }]);
  });

  test("can be called off, before and after they were asked for", async () => {
    const posted: string[] = [];
    const post = ({ type }: { type: string }) => posted.push(type);
    // Ids come from the number of messages posted so far: 0 for the first tile and 2 for the
    // second, after a request and its cancellation.
    const tiles = new TileRequests(() => posted.length, post);
    const paper = { sheet: "a", z: 1, x: 0, y: 0, night: false };
    const control = new AbortController();
    const running = tiles.paper(paper, cam, style, control.signal);
    control.abort();
    // The signal is already aborted, so only a cancellation is posted and no request.
    const never = tiles.paper(paper, cam, style, control.signal);
    for (const tile of [running, never]) await expect(tile).rejects.toMatchObject({ name: "AbortError" });
    expect(posted).toEqual(["chart-frame", "chart-frame-cancel", "chart-frame-cancel"]);
  });
});

describe("depths of zooms just left", () => {
  const set = (z: number, mib = 10, version = "r1") =>
    ({ data: { z, version }, bytes: mib * 2 ** 20, mosaics: [], sourceMosaics: [] }) as unknown as KeptDepths;
  const fits = () => true;

  // Sets are given oldest first, and the oldest go first. In the last row 50, 150 and 150 MiB are
  // too much for 8 GiB, though three small sets fit.
  test.each([
    [2, [set(11), set(12), set(13)], []],
    [4, [set(11), set(12), set(13)], [12, 13]],
    [8, [set(10), set(11), set(12), set(13)], [11, 12, 13]],
    [8, [set(11, 50), set(12, 150), set(13, 150)], [12, 13]],
  ])("on a device with %s GiB", (memory, sets, kept) => {
    const keep = new ZoomSetKeep(zoomSetBudget(memory));
    for (const each of sets) keep.keep(each);
    expect([10, 11, 12, 13].filter((z) => keep.take(z, "r1", fits))).toEqual(kept);
  });

  test("are not taken from another release", () => {
    const keep = new ZoomSetKeep(zoomSetBudget(8));
    keep.keep(set(12));
    // The third take would fit, yet finds nothing: a set that was refused is not put back.
    expect([keep.take(12, "r1", () => false), keep.take(12, "r2", fits), keep.take(12, "r1", fits)]).toEqual([
      null,
      null,
      null,
    ]);
  });
});

test("records are compared by a short text, pictures by their middle", () => {
  expect([releaseDigest(null), releaseDigest([1, 2]) === releaseDigest([2, 1])]).toEqual(["yj2w2m", false]);
  // With a margin of 1 the picture is 5 by 4 pixels, 80 bytes. Its middle is column 2 of row 2,
  // pixel 12, which starts at byte 48.
  const cam = madeCamera({ width: 3, height: 2 });
  expect(
    centreColour(
      Uint8ClampedArray.from({ length: 80 }, (_, i) => i),
      cam,
      1,
    ),
  ).toEqual([48, 49, 50, 51]);
});
