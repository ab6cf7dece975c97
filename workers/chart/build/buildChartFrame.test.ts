import { setMaxListeners } from "node:events";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import type { ChartFrameRequest, DataAnswer, ImageAnswer } from "../../../src/chart/chartMessages.ts";
import { installDepthPorts } from "../../../src/chart/depth/depthPorts.ts";
import type { BandPainter } from "../../../src/chart/paint/bandPainter.ts";
import type { BathyRow } from "../../../src/data/bathymetry/registryRow.ts";
import { FetchFailed } from "../../../src/data/blocks/fetchFailed.ts";
import { madeBlockDevice } from "../../../test/made/madeBlockDevice.ts";
import { coverTile, depthTile, madeRegistry, officialRow, surveyRow } from "../../../test/made/madeChart.ts";
import { MadeChartClient } from "../../../test/made/madeChartClient.ts";
import { madeCamera, madeStyle } from "../../../test/made/madeFrame.ts";
import type { TilePixels } from "../../chartData/portMessages.ts";
import { openLand, portsOf } from "../../land/depthBuildPorts.ts";
import { paintHere } from "../../pool/frameBands.ts";
import { ChartService, chartDataBudget } from "../chartService.ts";
import { ChartGates } from "../gateHold.ts";
import { planFrameRequest } from "./framePlanning.ts";
import { finerStandIn } from "./standInTiles.ts";
import { finerRoutes } from "./tileLadders.ts";

// Zero lifts Node's limit on listeners for the whole process, so many listeners on one target
// print no leak warning.
setMaxListeners(0);

/**
 * Zoom, column and row of a tile. Tile 13/3412/2886 of the last test lies in it: 3412 >> 4 is 213
 * and 2886 >> 4 is 180.
 */
const AREA = [9, 213, 180] as const;
const survey = surveyRow(AREA, { maxzoom: 14 });
const STYLE = madeStyle({ contours: { intervalM: 0 } });
/**
 * Collects what the made block device opens, so that afterAll can close it.
 */
const open: { close(): void }[] = [];
/** Nothing is known of it, and nothing is read. */
const land = openLand(madeBlockDevice("nowhere", open).join());
// Both stubs resolve without reading, so the builds never wait for land here.
vi.spyOn(land.tiles, "loadLandView").mockResolvedValue();
vi.spyOn(land.coast, "readCoastTiles").mockResolvedValue();
const flat = (cm: number) => depthTile(() => cm) as TilePixels;

beforeAll(() => installDepthPorts(portsOf(land)));
afterAll(() => {
  for (const one of open) one.close();
});
// Only these three are faked. setImmediate has to stay real, because settle waits on it and would
// hang otherwise; Date stays real too.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] }));
afterEach(() => void vi.useRealTimers());

/** Lets everything run that waits for no time. */
const settle = async () => {
  // One turn is not enough: a read that lands starts promises that start further ones. Thirty
  // turns let such chains run out, while faked timeouts stay where they are.
  for (let i = 0; i < 30; i += 1) await new Promise((done) => setImmediate(done));
};

type Told = Pick<DataAnswer, "id" | "pending" | "data" | "mosaics">;

/**
 * Wires a service to a made client and records what it posts: `heard` keeps type and id in order,
 * `answers` the frames alone, `gates` what the gate port is told. Nothing is joined yet, so a test
 * can ask before there is a data port.
 */
function madeWorker(rows: readonly BathyRow[] = [survey], render: BandPainter = paintHere) {
  const client = new MadeChartClient(madeRegistry(rows));
  const heard: string[] = [];
  const answers: Told[] = [];
  const gates: string[] = [];
  const chartGates = new ChartGates();
  const service = new ChartService({
    post: (message) => {
      heard.push(`${message.type} ${"id" in message ? message.id : ""}`);
      if (message.type === "chart-frame") answers.push(message as Told);
      // The error text becomes an entry of its own after the type and id, so one failure adds two
      // entries to `heard`.
      if (message.type === "chart-frame-error") heard.push(message.message);
    },
    land,
    gates: chartGates,
    render,
    openClient: () => client,
  });
  const port = { postMessage: ({ gate, held }: { gate: string; held: boolean }) => gates.push(`${gate} ${held}`) };
  const join = () => service.take({ type: "chart-data-port", port: port as unknown as MessagePort });
  const ask = (id: number, fields: Partial<ChartFrameRequest> = {}) => {
    const cam = madeCamera({ width: 64, height: 48, ...fields.cam });
    // `cam` comes after the spread of `fields`, so the merged camera wins over the partial one
    // given by the test.
    service.take({ type: "chart-frame", id, want: "image", style: STYLE, ext: 0, ...fields, cam });
  };
  return { client, service, heard, answers, gates, port: port as unknown as MessagePort, join, ask };
}

/**
 * Brings a worker to the point where request 1 has its reads open and none has landed. `give` then
 * lands every open read with one flat depth and waits for what follows.
 */
async function begun(rows?: readonly BathyRow[], fields?: Partial<ChartFrameRequest>) {
  const worker = madeWorker(rows);
  worker.join();
  worker.ask(1, fields);
  await settle();
  const give = (cm = -1000) => {
    for (const url of worker.client.open) worker.client.give(url, flat(cm));
    return settle();
  };
  return { ...worker, give };
}

describe("which requests run", () => {
  test("of three pictures asked for in one turn only the last is made, and no surroundings of the ones before", async () => {
    const { client, ask, join, heard, answers } = madeWorker();
    ask(1);
    ask(2, { want: "surround" });
    ask(3);
    ask(4);
    await settle();
    // Without the data port no tile is asked for, however many requests wait.
    expect(client.asked).toEqual([]);
    join();
    await settle();
    for (const url of client.open) client.give(url, flat(-1000));
    await settle();
    expect(answers.map(({ id, pending }) => [id, pending])).toEqual([[4, 0]]);
    expect(heard).toEqual(["chart-loading 4", "chart-landed 4", "chart-frame 4"]);
  });

  // The first picture is held in its painter while the second request arrives. A small pan leaves
  // it wanted, so both are answered; a new zoom makes it useless, so only the second is.
  test.each([
    ["after a pan", { lon: -29.9931 }, [1, 2]],
    ["but not after a zoom", { zoom: 13.2 }, [2]],
  ])("a picture that is being painted still comes %s", async (_, moved, expected) => {
    let goOn: () => void = () => undefined;
    const waits = new Promise<void>((resolve) => {
      goOn = resolve;
    });
    // Asks `wanted` once before the wait and once after it, with different arguments, and gives
    // null when the answer is no. Past the second check the real painter gets a constant yes, so
    // it cannot be called off halfway.
    const { client, ask, answers, join } = madeWorker(undefined, async (frame, mosaics, withField, wanted) => {
      if (!wanted(false)) return null;
      await waits;
      return wanted(true) ? paintHere(frame, mosaics, withField, () => true) : null;
    });
    join();
    ask(1);
    await settle();
    for (const url of client.open) {
      client.ready.set(url, flat(-1000));
      client.give(url, flat(-1000));
    }
    await settle();
    ask(2, { cam: madeCamera(moved) });
    await settle();
    goOn();
    await settle();
    expect(answers.map(({ id }) => id)).toEqual(expected);
  });

  test("reads that both need go on; others end once the newer request has asked for its own", async () => {
    const { client, ask } = await begun();
    const shared = client.open;
    ask(2, { cam: madeCamera({ lon: -29.9931 }) });
    await settle();
    // Twice the first request's open reads: the panned request has asked for as many tiles again
    // in its own name.
    expect(client.asked.length).toBe(2 * shared.length);
  });

  test("what fails is told, and pictures on the screen hold the others' gates", async () => {
    const { service, client, gates, port, heard, ask } = await begun();
    service.take({ type: "relief-gate-port", port });
    // The gate port joins while request 1 is still loading, so it is told at once that both gates
    // are held.
    expect(gates).toEqual(["cores true", "link true"]);
    for (const url of client.open) client.give(url, flat(-1000));
    await settle();
    // Sorted, since the order in which the two gates are released does not matter.
    expect(gates.slice(2).sort()).toEqual(["cores false", "link false"]);
    // Only the next call rejects, so just request 2 meets the error.
    vi.spyOn(client, "readAll").mockRejectedValueOnce(new Error("no tiles today"));
    ask(2);
    await settle();
    expect(heard.slice(-2)).toEqual(["chart-frame-error 2", "no tiles today"]);
    // Budgets are in bytes: 48 << 20 is 50,331,648. No argument and 9 both give 48 MiB, while 0.5
    // gives 6 MiB.
    expect([chartDataBudget(), chartDataBudget(0.5), chartDataBudget(9)]).toEqual([48, 6, 48].map((mb) => mb << 20));
  });
});

describe("while tiles are on their way", () => {
  test.each([
    ["a coarser tile stands in", true],
    ["or the picture tells what is loading", false],
  ])("%s", async (_, hasCoarser) => {
    const { client, answers, heard, join, ask } = madeWorker();
    join();
    ask(1, { want: "data" });
    await settle();
    expect(heard).toEqual(["chart-loading 1"]);
    const [late = "", ...others] = client.open.filter((url) => url.includes("survey"));
    // The parent tile one zoom up has half the column and row, rounded down: 14/6825/5773 becomes
    // 13/3412/2886.
    const coarser = late.replace(/14\/(\d+)\/(\d+)/, (__, x, y) => `13/${Number(x) >> 1}/${Number(y) >> 1}`);
    if (hasCoarser) client.device.set(coarser, flat(-900));
    for (const url of [...others, ...client.open.filter((one) => one.includes("base"))]) client.give(url, flat(-1000));
    await settle();
    // All but one tile have landed, and the picture is answered without waiting for the last.
    expect(answers).toMatchObject([{ pending: 1, pendingOwn: 1, loadingOnScreen: true }]);
    expect((answers[0]?.data.loading?.length ?? 0) > 0).toBe(!hasCoarser);
    expect(answers[0]?.mosaics[0]?.includes(-900)).toBe(hasCoarser);

    client.give(late, flat(-1000));
    await settle();
    expect(answers.at(-1)).toMatchObject({ pending: 0, loadingOnScreen: false, failed: 0 });
    expect(answers.at(-1)?.mosaics[0]?.every((cm) => cm === -1000)).toBe(true);
  });

  test("a tile that is replaced meanwhile is read again", async () => {
    const { client, answers, give } = await begun(undefined, { want: "data" });
    const [url = ""] = client.open.filter((one) => one.includes("survey"));
    client.replace(url);
    await give(-1000);
    // The first landing does not count, as the tile was replaced while its read was under way. The
    // same address is open again, and its second content is the one that must show.
    expect(client.open).toEqual([url]);
    await give(-1200);
    expect(answers.at(-1)).toMatchObject({ pending: 0, olderTiles: false });
    expect(new Set(answers.at(-1)?.mosaics[0])).toContain(-1200);
  });
});

describe("after failures", () => {
  test("reads are tried again after ever longer waits, and at once when one has landed elsewhere", async () => {
    const { client, answers, give } = await begun();
    const [url = ""] = client.open;
    const lose = () => client.fail(url, new FetchFailed("timeout", "late"));
    lose();
    await give();
    expect(answers.at(-1)).toMatchObject({ pending: 0, failed: 1, failureReasons: { timeout: 1 } });
    const waits: number[] = [];
    // The waits double from 2 s and stop growing at 16 s. Each round looks 10 ms before the
    // expected time, when nothing may be open, and 10 ms after it, when one read must be, and then
    // fails that read to start the next wait.
    for (const expected of [2000, 4000, 8000, 16_000, 16_000]) {
      vi.advanceTimersByTime(expected - 10);
      await settle();
      expect(client.open).toEqual([]);
      vi.advanceTimersByTime(20);
      await settle();
      waits.push(client.open.length);
      lose();
      await settle();
    }
    expect(waits).toEqual([1, 1, 1, 1, 1]);
    // No time is advanced here: news that the tile has landed elsewhere must start the read by
    // itself, without the 16 s wait.
    client.land(url);
    await settle();
    await give();
    expect(answers.at(-1)).toMatchObject({ pending: 0, failed: 0 });
  });

  test("a published tile that is not there is told apart, and not asked for again", async () => {
    const { client, answers, give } = await begun();
    client.fail(client.open[0] ?? "", new FetchFailed("missing", "gone"));
    await give();
    // A missing tile has its own count and appears neither in `failed` nor among the reasons.
    expect(answers.at(-1)).toMatchObject({ pending: 0, failed: 0, missing: 1, failureReasons: {} });
    // Far longer than the longest wait between retries, so a planned retry would have shown.
    vi.advanceTimersByTime(60_000);
    await settle();
    expect(client.open).toEqual([]);
  });

  test("the official charts' own contour lines may be missing for a while", async () => {
    const rows = [officialRow(AREA, 1, { maxzoom: 14 }), survey];
    // The plain made style is used in place of STYLE, whose contour interval is 0, because this
    // test needs line tiles to be asked for.
    const style = madeStyle();
    const { client, answers } = await begun(rows, { want: "data", style });
    const isLine = (url: string) => url.includes("lines");
    for (const url of client.open.filter((one) => !isLine(one))) {
      client.give(url, url.includes("cover") ? (coverTile(() => true) as TilePixels) : flat(-1000));
    }
    for (const url of client.open) client.fail(url, new FetchFailed("network", "off"));
    await settle();
    // Lost lines count neither as failed tiles nor as reasons; only `unread` tells that something
    // is still to come.
    expect(answers.at(-1)).toMatchObject({ pending: 0, failed: 0, failureReasons: {}, unread: true });
    // Just past the first wait of 2 s. Only the lines are read again, as everything else has
    // landed.
    vi.advanceTimersByTime(2001);
    await settle();
    expect([client.open.length > 0, client.open.every(isLine)]).toEqual([true, true]);
  });
});

test.each([
  ["is kept for the next pan", undefined],
  ["that lacks land is not: later it has it", "network" as const],
])("a picture %s", async (_, reason) => {
  const failed = vi.spyOn(land.tiles, "failureAt").mockReturnValue(reason);
  const { answers, give } = await begun();
  await give();
  // Restored before the checks, so a failing one cannot leave the stub on the land that other
  // tests share.
  failed.mockRestore();
  const told = answers.at(-1) as Partial<ImageAnswer> | undefined;
  // A picture carries `seq` only in the case without a land failure, where it may be kept. With
  // one, it says `unread` instead.
  expect([told?.failed, told?.unread, told?.seq !== undefined]).toEqual([
    0,
    reason !== undefined,
    reason === undefined,
  ]);
});

test("a margin shrinks until each mosaic fits the GPU", () => {
  const registry = madeRegistry([survey]);
  const request = { id: 1, want: "data", cam: madeCamera(), style: STYLE, ext: 300 } as const;
  // Gives the margin left after planning and whether the longest mosaic side fits the limit.
  const sides = (maxMosaic?: number) => {
    const { ext, frame } = planFrameRequest(registry, { ...request, ...(maxMosaic && { maxMosaic }) });
    return [ext, Math.max(...frame.mosaics.flatMap(({ w, h }) => [w, h])) <= (maxMosaic ?? Infinity)];
  };
  // Without a limit the margin stays 300. With 1024 it becomes a whole fraction of 300, such as
  // 150 or 100. A limit of 1 can never be met, so the margin ends at 0 and the mosaics still
  // exceed it.
  expect([sides(), sides(1024), sides(1)]).toEqual([
    [300, true],
    [expect.toSatisfy((ext: number) => ext > 0 && 300 / ext === Math.round(300 / ext)), true],
    [0, false],
  ]);
});

test("finer tiles stand in with the highest of their texels", () => {
  const registry = madeRegistry([survey]);
  const src = { z: 13, x: 3412, y: 2886, nativeZ: 14, row: survey };
  const ladder = finerRoutes(registry, src, "survey");
  if (!ladder) throw new Error("no finer tiles");
  const urls = ladder.routes.map(({ route }) => route.url);
  // One rock at column 5, row 3 rises to -200 from a floor of -1000; columns 0 and 1 are unknown.
  const rocks = depthTile((i, j) => (i === 5 && j === 3 ? -200 : i < 2 ? undefined : -1000)) as TilePixels;
  // Only the second of the four finer tiles is held; it fills the upper right quarter, from column
  // 128 on.
  const held = new Map<string, TilePixels | "absent">([[urls[1] ?? "", rocks]]);
  const one = finerStandIn(ladder, held);
  // Four bytes a texel and 256 texels a row: texel (130, 1) starts at byte 4 * (256 + 130) = 1544.
  const texel = (x: number, y: number) => [...(one?.bytes.subarray(4 * (y * 256 + x), 4 * (y * 256 + x) + 4) ?? [])];
  const coded = (cm: number) => [...depthTile(() => cm).subarray(0, 4)];
  // Each texel covers two by two finer ones. (130, 1) takes columns 4 and 5 of rows 2 and 3, which
  // hold the rock, so -200 wins; (131, 1) next to it sees only floor. (128, 9) covers unknown
  // columns, and (3, 3) lies in a quarter whose tile is not held, so both stay zero.
  expect([texel(130, 1), texel(131, 1), texel(128, 9), texel(3, 3)]).toEqual([
    coded(-200),
    coded(-1000),
    [0, 0, 0, 0],
    [0, 0, 0, 0],
  ]);
  expect([one?.whole, one?.url]).toEqual([false, `finer:0100:${urls[0]}`]);
  expect(finerStandIn(ladder, new Map(urls.map((url) => [url, rocks])))?.whole).toBe(true);
  expect(finerStandIn(ladder, new Map())).toBeUndefined();
});
