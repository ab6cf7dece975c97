/*
 * Checks which tiles are asked for and when, which plates each ask lists as held, and which tiles
 * a view plans. `made` gives ReliefRequests a landing that notes what arrives and a source whose
 * promises stay open until a test settles them. A test calls `want`, looks at the recorded asks,
 * answers or fails some, and moves the fake clock on so that timers and promises run. The last two
 * tests need none of that: they compare what the plan functions return.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ReliefPlate } from "../../../src/chart/chartMessages.ts";
import { plateKey } from "../../../src/chart/hachure/plate.ts";
import { hachureTilePlan, viewOnlyPlan } from "./hachureTilePlan.ts";
import { type ReliefAsk, ReliefRequests, type WantedTile } from "./reliefRequests.ts";

// Retry times are read from performance.now and waited for with setTimeout: both must follow the
// same fake clock.
beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const tile = (tx: number, ty: number, prio = 0, zr = 13): WantedTile => ({
  key: `${zr}/${tx}/${ty}`,
  spec: { zr, tx, ty },
  prio,
});

function made() {
  const plates = new Set<string>();
  const levels: string[] = [];
  const asks: { readonly ask: ReliefAsk; readonly land: (error?: Error) => void }[] = [];
  const requests = new ReliefRequests({
    // Tiles of strokes are never done here: only the plates that came or are on their way keep
    // them from being asked for again.
    isDone: ({ key }) => levels.includes(key),
    hasPlate: (key) => plates.has(key),
    plate: ({ tx, ty }) => plates.add(plateKey(tx, ty)),
    level: ({ key }) => levels.push(key),
    isTurning: () => false,
  });
  requests.setSource((ask) => {
    return new Promise((resolve, reject) => {
      // The executor runs at once, so an ask made by `want` is on record when that returns.
      asks.push({ ask, land: (error) => (error ? reject(error) : resolve({ level: null })) });
    });
  });
  /** Sends every plate that the ask does not have. */
  const answer = ({ ask, land }: (typeof asks)[number]) => {
    for (let x = ask.spec.tx - 1; x <= ask.spec.tx + 1; x += 1) {
      for (let y = ask.spec.ty - 1; y <= ask.spec.ty + 1; y += 1) {
        if (!ask.have.includes(plateKey(x, y))) ask.onPlate({ tx: x, ty: y } as ReliefPlate);
      }
    }
    land();
  };
  return { requests, plates, asks, answer };
}

test("each plate is asked for once, though neighbouring tiles share them, and nothing twice", async () => {
  const { requests, plates, asks, answer } = made();
  // Plates reach one tile out: of its columns 10 to 12 the second tile shares 10 and 11 with the
  // first, 2 x 3 = 6 plates. The coarse one lists none.
  requests.want([tile(10, 10), tile(11, 10), tile(10, 10, 1, 11)], [0, 0]);
  // At once: the view's first frame is being drawn, and takes long.
  expect(asks.map(({ ask }) => ask.have.length)).toEqual([0, 6, 0]);
  for (const asked of asks) answer(asked);
  await vi.runAllTimersAsync();
  // Columns 9 to 12 by rows 9 to 11 make 12 plates.
  expect([asks.length, plates.size >= 12]).toEqual([3, true]);
  requests.want([tile(11, 10)], [0, 0]);
  await vi.runAllTimersAsync();
  expect(asks).toHaveLength(3);
});

test("a tile that left the view is called off, and its plates are asked for by whoever wants them next", async () => {
  const { requests, asks } = made();
  requests.want([tile(10, 10)], [0, 0]);
  await vi.advanceTimersByTimeAsync(1);
  // Calling off the first tile gives up its claim on the six shared plates. Were it kept, `have`
  // would list them and nobody would send them.
  requests.want([tile(11, 10)], [0, 0]);
  await vi.advanceTimersByTimeAsync(1);
  expect(asks.map(({ ask }) => [ask.signal.aborted, ask.have.length])).toEqual([
    [true, 0],
    [false, 0],
  ]);
});

test("a failed tile is asked for again, but not at once, and less and less often", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { requests, asks } = made();
  requests.want([tile(10, 10)], [0, 0]);
  await vi.advanceTimersByTimeAsync(1);
  asks[0]?.land(new Error("no network"));
  await vi.advanceTimersByTimeAsync(1000);
  expect(asks).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(asks).toHaveLength(2);
  // Failing a settled promise again does nothing, so only new asks count. A steady 4 seconds would
  // give about 150 asks in these 600, the cap of 30 about 20.
  for (let second = 0; second < 600; second += 1) {
    asks.at(-1)?.land(new Error("no network"));
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect(asks.length).toBeLessThan(30);
});

test("plates fetched ahead that had to make room for others are not fetched again and again", async () => {
  const { requests, plates, asks, answer } = made();
  requests.want([tile(10, 10, 2), tile(20, 10, 2)], [0, 0]);
  for (let turn = 0; turn < 9; turn += 1) {
    await vi.advanceTimersByTimeAsync(1);
    const next = asks[turn];
    if (!next) break;
    // Emptied before the answer, not after: a flight that lands without its own plates counts as
    // failed.
    plates.clear();
    answer(next);
  }
  expect(asks).toHaveLength(2);
});

test("a view wants its own tiles first, those about it, and the zooms beside its own", () => {
  const view = { left: 0.5, right: 0.5 + 1.5 / 2 ** 13, top: 0.5, bottom: 0.5 + 0.5 / 2 ** 13 };
  const near = hachureTilePlan(view, 13.2);
  expect(near.filter(({ draw }) => draw)).toMatchObject([
    { x: 4096, prio: 0 },
    { x: 4097, prio: 0 },
  ]);
  // Two tiles in one row, with a ring about them: 4 x 3 - 2 = 10.
  expect(near.filter(({ z, prio }) => z === 13 && prio === 2)).toHaveLength(10);
  expect(new Set(near.map(({ z, prio }) => `${z}:${prio}`))).toEqual(
    new Set(["11:0", "13:0", "13:2", "12:1", "14:1", "12:3"]),
  );
  // Coverage of a coarse tile stands in for them until then.
  expect(near[0]).toMatchObject({ z: 11, draw: false });
  expect(hachureTilePlan({ left: -0.1, right: 0.1, top: 0, bottom: 1 }, 0).map(({ z }) => z)).not.toContain(-1);
  expect(new Set(hachureTilePlan(view, 9).map(({ prio }) => prio))).toEqual(new Set([0, 1]));
});

// Up to 11 the zoom beside the drawn one is the next coarser; above, it is 11.
test.each([
  { zoom: 9, ratio: 1, drawn: 9, others: [8] },
  // Just above them coarse tiles are magnified, and no strokes are traced. Fine screens show their pixels sooner.
  { zoom: 12.5, ratio: 1, drawn: 11, others: [10] },
  { zoom: 11.55, ratio: 2, drawn: 11, others: [10] },
  { zoom: 11.65, ratio: 2, drawn: 12, others: [11] },
  { zoom: 13.1, ratio: 1, drawn: 13, others: [11] },
  { zoom: 15, ratio: 3, drawn: 15, others: [11] },
])("to look alone, a view at zoom $zoom and ratio $ratio is drawn from $drawn, and nothing is made ahead", (given) => {
  const size = 1.3 / 2 ** given.zoom;
  const view = { left: 0.3, right: 0.3 + size, top: 0.4, bottom: 0.4 + size };
  const plan = viewOnlyPlan(view, given.zoom, given.ratio);
  const zooms = (isDrawn: boolean) => [...new Set(plan.filter(({ draw }) => draw === isDrawn).map(({ z }) => z))];
  expect([zooms(true), zooms(false)]).toEqual([[given.drawn], given.others]);
  // Strict: a tile that only touches the view's edge is outside.
  const inView = ({ z, x, y }: (typeof plan)[number]) =>
    (x + 1) / 2 ** z > view.left && x / 2 ** z < view.right && (y + 1) / 2 ** z > view.top && y / 2 ** z < view.bottom;
  expect(plan.filter((tile) => !inView(tile))).toEqual([]);
});
