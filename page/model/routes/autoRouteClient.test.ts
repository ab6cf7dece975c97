/*
 * Checks the route client against a hand-driven worker, without charts or a thread. What the
 * client does to the worker and to the chart data port goes as words into one log, so a test can
 * compare the order of calls across both. The tests play the worker's answers themselves, and
 * faked timers let the idle time pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AutoRouteAnswer, AutoRouteRequest, RouteParams } from "../../../src/route/autoRouteMessages.ts";
import { AutoRouteClient, type RouteWorker } from "./autoRouteClient.ts";

const PARAMS: RouteParams = { draft: 2, alarmUkc: 0, waterLevel: 0, z0: 0, datum: null, loa: 12, beam: 4 };
const POINTS = [
  { lat: 1, lon: 1 },
  { lat: 2, lon: 2 },
];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * `say`, `done` and `fail` reach the worker started last, so a test must first call something that
 * starts one. They call the handlers that `warm` put on it, and the client has dealt with the
 * answer when they return.
 */
function madeClient() {
  const heard: string[] = [];
  const ids: number[] = [];
  let worker: RouteWorker;
  const client = new AutoRouteClient({
    start: () => {
      heard.push("started");
      const postMessage = (request: AutoRouteRequest) => {
        heard.push(request.type);
        if (request.type === "start") ids.push(request.id);
      };
      worker = { postMessage, terminate: () => heard.push("ended"), onmessage: null, onerror: null } as RouteWorker;
      return worker;
    },
    data: (port) => {
      heard.push(port ? "joined" : "left");
      port?.close();
    },
  });
  const say = (answer: AutoRouteAnswer) => worker.onmessage?.call(worker as Worker, { data: answer } as MessageEvent);
  const done = (id: number, nm = id) =>
    say({ type: "done", id, result: { paths: [null], legs: [{ from: 0, to: 1, nm }] } });
  return { client, heard, ids, say, done, fail: () => worker.onerror?.call(worker as Worker, {} as ErrorEvent) };
}

test("a newer request takes the place of the one before, whose late answer is no answer", async () => {
  const { client, heard, ids, done } = madeClient();
  const first = client.run(POINTS, PARAMS);
  const second = client.run(POINTS, PARAMS);
  await expect(first).rejects.toMatchObject({ name: "AbortError", message: "Cancelled" });
  expect(heard).toEqual(["started", "joined", "init", "start", "cancel", "start"]);
  // Both `cancel` and `run` raise the sequence, so the two ids are 2 and 4.
  const [old, id] = ids as [number, number];
  // The job waiting now has id 4, so `hear` drops this answer and 99 does not reach the second
  // promise.
  done(old, 99);
  done(id, 7);
  expect((await second).legs[0]?.nm).toBe(7);
});

test("several lists are routed in turn, with their progress, until they are called off", async () => {
  const { client, heard, ids, say, done } = madeClient();
  const told: unknown[] = [];
  const lists = [POINTS, POINTS, POINTS];
  const all = client.runLegs(lists, PARAMS, false, ({ list, lists }) => told.push([list, lists]));
  for (let i = 0; i < lists.length; i++) {
    const id = ids[i] as number;
    say({ type: "progress", id, progress: { leg: 1, legs: 1, part: 0 } });
    done(id, i);
    // Lets the awaits in `runLegs` go on: only then is the next list started and its id in `ids`.
    await vi.advanceTimersByTimeAsync(0);
  }
  expect((await all).legs.map(({ nm }) => nm)).toEqual([0, 1, 2]);
  expect(told).toEqual([1, 2, 3].map((list) => [list, 3]));

  const next = client.runLegs(lists, PARAMS);
  done(ids.at(-1) as number);
  await vi.advanceTimersByTimeAsync(0);
  client.cancel();
  await expect(next).rejects.toMatchObject({ name: "AbortError" });
  // A list that is done leaves no job, so going on to the next posts no "cancel"; the one counted
  // comes from stopping the second list.
  expect(heard.filter((word) => word === "cancel")).toHaveLength(1);
});

test("a worker that nobody needs ends, and one that fails is replaced", async () => {
  const { client, heard, fail } = madeClient();
  client.warm();
  await vi.advanceTimersByTimeAsync(61_000);
  // `splice` also empties the log, so the later check starts with the second worker.
  expect(heard.splice(0)).toEqual(["started", "joined", "init", "ended", "left"]);
  const failed = client.run(POINTS, PARAMS);
  fail();
  await expect(failed).rejects.toThrow("Auto route: depth data unavailable");
  client.warm();
  // One "start" only: the replacement worker is made ready, but the failed request is not sent
  // again.
  expect(heard).toEqual(["started", "joined", "init", "start", "ended", "left", "started", "joined", "init"]);
});

test("what the worker counted is told, and nothing where there is none", async () => {
  const { client, heard, say } = madeClient();
  expect(await client.stats()).toEqual({});
  client.warm();
  const asked = client.stats();
  expect(heard.at(-1)).toBe("debug-mem");
  say({ type: "debug-mem", stats: { "route.blocksLoaded": 3 } });
  expect(await asked).toEqual({ "route.blocksLoaded": 3 });
  const late = client.stats();
  client.lose();
  // Ending the worker answers those still waiting with an empty record, so the promise does not
  // hang.
  expect(await late).toEqual({});
});
