/*
 * Drives ServerCalls with a made clock, a list that collects its requests, and facts that a test
 * may change midway. The helpers play the other sides: server() sends an event, outgoing() begins
 * a call on the page, and step() lets time pass and may answer a request. Signals leave in a step,
 * so a test steps before it looks at what was asked.
 */
import { beforeEach, expect, test } from "vitest";
import { madeServer } from "../../../test/made/madeServer.ts";
import type { CrewStepContext } from "../context.ts";
import type { CallsFacts } from "../core/crewContracts.ts";
import type { CoreRequest } from "../request.ts";
import { ServerCalls } from "./serverCalls.ts";

const SELF = "aaaaaaaaaaaa";
const OTHER = "bbbbbbbbbbbb";
const ME = "00000000-0000-0000-0000-00000000000a";
const THEM = "00000000-0000-0000-0000-00000000000b";
const OUT = `${SELF}-abcd1234-random12`;
const IN = `${OTHER}-abcd1234-random12`;
const SECOND = 1000;

/**
 * Writable here and handed out by reference, so a change counts from the next look at the facts.
 */
let facts: { -readonly [Field in keyof CallsFacts]: CallsFacts[Field] };
let calls: ServerCalls;
let m: number;
let requests: CoreRequest[];

const context = (): CrewStepContext => ({
  ...{ t: 1e12 + m, m, kvGet: () => null, kvPut: () => true, rand: (count) => new Uint8Array(count) },
  now: () => 1e12 + m,
  ...{ log: () => {}, crewFact: () => {}, crewNews: () => {}, request: (request) => requests.push(request) },
});

beforeEach(() => {
  m = 1000;
  requests = [];
  facts = { ...madeServer(1e12).server, selfId: SELF, account: ME, linkBusy: false };
  calls = new ServerCalls(() => facts);
});

/** Lets so much time pass; the server may answer the last request. */
function step(
  ms = 0,
  answer?: { readonly ok: boolean; readonly status?: number; readonly body?: string; id?: string },
) {
  // Time moves first, so an answer arrives at the later time.
  m += ms;
  const last = requests.findLast(({ kind }) => kind === "http");
  // The answer goes to the newest http request, unless it names an id of its own, which is spread
  // last and wins.
  calls.step(context(), answer ? { kind: "fetched", id: last?.id as string, ...answer } : null);
}

/** What was asked of the host since the last time. */
const asked = () =>
  requests.splice(0).map((request) => {
    if (request.kind === "ring") return request.call ? "ring" : "quiet";
    // A read of the open rings carries no p_event and shows as "open".
    const { p_event: event = "open" } = JSON.parse(String(request.body)) as { p_event?: string };
    return event;
  });

const server = (event: string | null, payload: object | null = null, call_id = IN, from = THEM) =>
  calls.event(context(), event, { call_id, from, payload });
const outgoing = () => calls.intent(context(), { type: "calls.outgoing", id: OUT, to: THEM });
const outcomes = () => calls.view().events.flatMap(({ event, payload }) => (event === "rung" ? [payload] : []));

test("a call rings until it is answered here, and then waits for the page", () => {
  server("ring", { name: "  Ben " });
  step();
  expect(calls.view().ring).toEqual({ id: IN, from: THEM, name: "Ben" });
  expect(asked()).toEqual(["ring"]);
  expect(calls.answer(context(), "another")).toBe(false);
  expect(calls.answer(context(), IN)).toBe(true);
  // That another device took it does not end a ring already answered here.
  server("taken", { device: OTHER });
  step();
  expect(asked()).toEqual(["quiet", "accept"]);
  expect(calls.view().ring).toMatchObject({ answered: true });
  // Even with false the page takes the call over, as it was answered on the host's screen before.
  expect(calls.ringSeen(context(), IN, false)).toBe(true);
  expect(calls.view()).toMatchObject({ ring: null, active: IN });
  server("hangup");
  expect(calls.view().active).toBeUndefined();
});

test.each([
  ["another device answers", () => server("taken", { device: OTHER })],
  ["the caller gives up", () => server("cancel")],
  ["its time is over", () => step(45 * SECOND)],
  ["the account changes", () => Object.assign(facts, { account: "" })],
  ["it is declined here", () => calls.decline(context(), IN)],
])("a ring ends when %s, and never comes back", (_, end) => {
  server("ring");
  end();
  step();
  expect([calls.view().ring, asked().includes("quiet")]).toEqual([null, true]);
  // Back on the same account, the id is still known as done: a change of account does not wipe
  // that.
  facts.account = ME;
  server("ring");
  expect(calls.view().ring).toBeNull();
});

test("nothing rings for this account's own calls or beside a call of the crew; a ring of the crew is never quieted", () => {
  server("ring", null, OUT, ME);
  facts.linkBusy = true;
  server("ring");
  expect([calls.view().ring, asked()]).toEqual([null, []]);
  facts.linkBusy = false;
  // The ring refused while the link was busy was not marked as done, so the same id may ring now.
  server("ring");
  facts.linkBusy = true;
  server("cancel");
  // There is no "quiet" after the cancel: that request names no call, and would silence the crew's
  // ring too.
  expect(asked()).toEqual(["ring"]);
});

test("what rang while this device was away is read when the topic is joined, and again while it rings", () => {
  server(null);
  step();
  server("ring", null, `${OTHER}-abcd1234-another1`);
  // That read was on its way before the ring came.
  step(1, { ok: true, body: "[]" });
  expect(calls.view().ring).not.toBeNull();
  // The first read left at 1_000, so the next may go from 11_000; this step lands at 11_001.
  step(10 * SECOND);
  // The call that rang is not in this list and ends, IN rings in its place, and the torn row is
  // skipped.
  step(1, { ok: true, body: JSON.stringify([{ call_id: IN, from: THEM, name: "Ben" }, { call_id: "torn" }]) });
  expect(calls.view().ring).toMatchObject({ id: IN, name: "Ben" });
});

test("a cancel waits until the ring was answered or given up, and no ring follows it", () => {
  outgoing();
  step();
  calls.intent(context(), { type: "calls.ended", id: OUT });
  step();
  expect(asked()).toEqual(["ring"]);
  // The ring left at 1_000 and has 15 s to be answered; until then the cancel is held back.
  expect(calls.due()).toBe(16_000);
  step(15 * SECOND);
  expect(asked()).toEqual(["cancel"]);
  step(1, { ok: true, status: 204 });
  step(2 * SECOND);
  expect(asked()).toEqual([]);
  expect(calls.view().active).toBeUndefined();
});

test("a ring that never went out needs no cancel", () => {
  facts.online = false;
  outgoing();
  // Null stands for whichever call there is. The ring is still queued, so it is dropped together
  // with its cancel.
  calls.hangup(context(), null);
  facts.online = true;
  step();
  expect(asked()).toEqual([]);
});

test.each([
  ["taken", { ok: true, status: 204 }, { ok: true }],
  ["refused", { ok: true, body: '{"refused":{"why":"Not now."}}' }, { refused: "Not now." }],
  ["refused without words", { ok: false, status: 500, body: "<html>" }, { refused: "That call didn’t go through." }],
])("the page hears that its ring was %s", (_, answer, outcome) => {
  outgoing();
  step();
  step(1, answer);
  expect(outcomes()).toEqual([outcome]);
});

test("a ring that nobody answers for is given up after three tries, and taken back", () => {
  outgoing();
  // A failure without a status is no word from the server, so the ring is tried again; the 2 s
  // cover the wait between tries.
  for (let i = 0; i < 3; i += 1) {
    step(2 * SECOND);
    step(1, { ok: false });
  }
  step();
  expect(asked()).toEqual(["ring", "ring", "ring", "cancel"]);
  expect(outcomes()).toEqual([{ failed: true }]);
});

test("a late answer to the first request counts, and the second one is not sent", () => {
  outgoing();
  step();
  // Kept now, as step() would otherwise answer the newest request.
  const id = requests[0]?.id as string;
  step(15 * SECOND);
  step(1, { ok: true, id });
  step(5 * SECOND);
  expect(asked()).toEqual(["ring"]);
  expect(outcomes()).toEqual([{ ok: true }]);
});

test("a call that cannot be is told to the page, which says what it has seen", () => {
  // IN starts with the other device's id, so this device cannot have placed it.
  calls.intent(context(), { type: "calls.outgoing", id: IN, to: THEM });
  const [event] = calls.view().events;
  expect(event).toMatchObject({ event: "rung", payload: { failed: true } });
  calls.intent(context(), { type: "calls.seen", n: event?.n });
  expect(calls.view().events).toEqual([]);
});
