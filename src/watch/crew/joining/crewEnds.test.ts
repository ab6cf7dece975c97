/*
 * Drives `CrewEnds` through made steps, with a store, a clock and a server that the tests can
 * switch off. `calls` moves time on and returns the requests that went out, and `answer` feeds a
 * reply to one of them in a further step at the same time. Request ids are numbered by one counter
 * per `CrewEnds`, so some tests name an id such as `crew-end-2` directly, and the order of the
 * calls matters.
 */
import { beforeEach, expect, it } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { madeServer } from "../../../../test/made/madeServer.ts";
import { CREW_KV } from "../storeKeys.ts";
import { CrewEnds } from "./crewEnds.ts";

/**
 * Padded to 43 characters, the length a token must have to be read back out of the store.
 */
const token = (n: number) => `${n}`.padStart(43, "t");
const crew = { end: token(901), removed: token(902) };
const MINUTE = 60_000;
const HALF_HOUR = 1_800_000;
const RETRY = 600_000;

let c: MadeStep;
let transport: ReturnType<typeof madeServer>;
let ends: CrewEnds;
beforeEach(() => {
  c = new MadeStep();
  transport = madeServer(c.t);
  ends = new CrewEnds(c, transport);
});

/** The calls that went out in a step after that time. */
const calls = (ms: number, facts: typeof crew | null = crew) => {
  c.pass(ms);
  ends.step(c, facts, null);
  // `splice` empties the list, so the next call sees only newer requests.
  return c.requests.splice(0).map(({ id, url, body }) => {
    const { p_token } = JSON.parse(`${body}`);
    return { id: `${id}`, call: `${`${url}`.split("/").at(-1)} ${p_token}` };
  });
};
const answer = (id: string | undefined, body: string, ok = true, facts: typeof crew | null = crew) =>
  ends.step(c, facts, { kind: "fetched", id, ok, status: ok ? 200 : 503, body });
/**
 * The key is removed when nothing is pending, which reads as an empty list here.
 */
const stored = () => JSON.parse(c.store.get(CREW_KV.ends) ?? "[]");

it("tells the backend one after the other, also after a restart, until it has taken all", () => {
  ends.ended(c, [token(1), token(2)]);
  ends.ended(c, [token(2)]);
  // A new instance knows only what the store holds, and counts its requests from 1 again.
  ends = new CrewEnds(c, transport);
  const { session } = transport.server;
  // Without a session nothing is told, but the tokens stay pending.
  transport.server.session = null;
  expect(calls(0, null)).toEqual([]);
  transport.server.session = session;
  const [first] = calls(0, null);
  expect(first?.call).toBe(`end_crew ${token(1)}`);
  answer(first?.id, "", false, null);
  expect([stored().length, calls(RETRY - 1, null), calls(1, null).length]).toEqual([2, [], 1]);
  // Success drops the first token and sends the second within the same step, as `crew-end-3`.
  answer("crew-end-2", "null", true, null);
  expect(stored()).toEqual([token(2)]);
  answer("crew-end-3", "null", true, null);
  expect(c.store.has(CREW_KV.ends)).toBe(false);
});

it("keeps them once a full store has room again, also without internet", () => {
  transport.server.online = false;
  c.storing = false;
  ends.ended(c, [token(1)]);
  expect(calls(0, null)).toEqual([]);
  c.storing = true;
  // The refused write is tried again after 30 s. That is the only thing due while offline.
  expect([stored(), ends.due()]).toEqual([[], c.m + 30_000]);
  expect([calls(30_000, null), stored(), ends.due()]).toEqual([[], [token(1)], null]);
});

it("keeps the newest 32, and reads nothing else out of the store", () => {
  ends.ended(
    c,
    Array.from({ length: 33 }, (_, n) => token(n)),
  );
  // Of tokens 0 to 32 the oldest, 0, is dropped.
  expect([stored().length, stored()[0]]).toEqual([32, token(1)]);
  c.store.set(CREW_KV.ends, JSON.stringify(["x", 7, token(5)]));
  ends = new CrewEnds(c, transport);
  expect(calls(0, null).map(({ call }) => call)).toEqual([`end_crew ${token(5)}`]);
});

it("asks whether the crew ended or this device was removed, also while signed out", () => {
  transport.server.session = null;
  const asked = calls(0);
  expect(asked.map(({ call }) => call)).toEqual([`crew_ended ${crew.end}`, `crew_ended ${crew.removed}`]);
  // The next round is set only when both answers are in.
  expect([answer(asked[0]?.id, "false"), answer(asked[1]?.id, "false"), ends.due()]).toEqual([null, null, HALF_HOUR]);
  const [, removed] = calls(HALF_HOUR);
  // The first "true" only starts the minute of waiting, so nothing is reported yet. The question
  // is asked again when it is over, and a "true" then counts.
  expect(answer(removed?.id, "true")).toBeNull();
  answer(`crew-ended-3`, "false");
  const [, again] = calls(MINUTE);
  expect([answer(again?.id, "true"), calls(0, null)]).toEqual(["removed", []]);
});

it("believes no end that is told by a key from before, once the others have given it the next one", () => {
  const [ended, removed] = calls(0);
  expect([answer(ended?.id, "true"), answer(removed?.id, "true"), ends.due()]).toEqual([null, null, c.m + MINUTE]);
  const next = { end: token(903), removed: token(904) };
  // Changed tokens drop the earlier answers and the wait, and are asked about at once, 1 ms before
  // the old ones would have been believed.
  const asked = calls(MINUTE - 1, next);
  expect(asked.map(({ call }) => call)).toEqual([`crew_ended ${next.end}`, `crew_ended ${next.removed}`]);
  expect(asked.map(({ id }) => answer(id, "false", true, next))).toEqual([null, null]);
  expect([calls(HALF_HOUR - 1, next), calls(1, next).length]).toEqual([[], 2]);
});

it("asks sooner after a failure, which it logs once, and at once when the internet is back", () => {
  const [first, second] = calls(0);
  // A reply that is no boolean is a failure even with status 200. The second failure is not
  // logged, as no good answer came between.
  answer(first?.id, "<html>");
  answer(second?.id, "false", false);
  expect(c.logs.map(({ kind }) => kind)).toEqual(["crew-ended-failed"]);
  expect([ends.due(), calls(RETRY).length, ends.due()]).toEqual([RETRY, 2, c.m + 20_000]);
  // Unanswered questions are given up after 20 s, and the retry time runs from then.
  expect([calls(20_000), ends.due()]).toEqual([[], c.m + RETRY]);
  transport.server.online = false;
  expect([calls(RETRY), ends.due()]).toEqual([[], null]);
  transport.server.online = true;
  expect(calls(1)).toHaveLength(2);
});

it("tells the backend at once when the internet is back, also after it failed a moment ago", () => {
  ends.ended(c, [token(1)]);
  answer(calls(0, null)[0]?.id, "", false, null);
  transport.server.online = false;
  // This step has to see the server offline, because the wait is lifted only by the change from
  // offline to online.
  expect(calls(1, null)).toEqual([]);
  transport.server.online = true;
  expect(calls(1, null).map(({ call }) => call)).toEqual([`end_crew ${token(1)}`]);
});
