/*
 * Checks when a CrewSeatReader asks the backend for the crew's seat, what its step returns for an
 * answer, and when it takes the crew for unclaimed. Each test gets a fresh clock, server and
 * reader, then moves time on with asks and answered. Both work on the same request list: asks
 * counts what waits there, and answered empties it, so a request left unanswered would be counted
 * again. Expectations in one array run from left to right, and each depends on the time passed by
 * those before it.
 */
import { beforeEach, expect, it } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { madeServer } from "../../../../test/made/madeServer.ts";
import { CrewSeatReader, type SeatFacts } from "./seatReader.ts";

const HALF_HOUR = 1_800_000;
const crew: SeatFacts = {
  ...{ crewId: "c1", vesselId: "v1", boatProof: "proof", isAnchored: false },
  hearsOwner: () => false,
};

let c: MadeStep;
let transport: ReturnType<typeof madeServer>;
let reader: CrewSeatReader;
beforeEach(() => {
  c = new MadeStep();
  transport = madeServer(c.t);
  reader = new CrewSeatReader("0a0a0a0a0a0a", transport);
});

/** Time passes, and then the backend answers the call that is open. */
const answered = (ms: number, body: string, ok = true, facts = crew) => {
  // Time moves before the request is taken, so the reply arrives that many ms after the last step.
  c.pass(ms);
  const { id } = c.requests.splice(0)[0] ?? {};
  return reader.step(c, facts, { kind: "fetched", id, ok, status: 200, body });
};
/**
 * Null means no crew and is passed on as it is; the default stands in only for a left out
 * argument.
 */
const asks = (ms: number, facts: SeatFacts | null = crew) => {
  c.pass(ms);
  reader.step(c, facts, null);
  return c.requests.length;
};

it("asks as soon as it can, and again when the grace ends: that answer decides", () => {
  transport.server.online = null;
  expect(asks(0)).toBe(0);
  transport.server.online = true;
  expect(asks(5000)).toBe(1);
  expect(JSON.parse(`${c.requests[0]?.body}`)).toEqual({ p_vessel: "v1", p_device: "0a0a0a0a0a0a", p_proof: "proof" });
  // The half hour runs from the question, not from its answer: asked at 5 000 ms and answered at 5
  // 100, the next is due at 1 805 000.
  expect([answered(100, '"other"'), reader.due()]).toEqual(["other", c.m - 100 + HALF_HOUR]);
  expect([asks(HALF_HOUR - 101), reader.unclaimed(c.m)]).toEqual([0, false]);
  // At the end of the grace the crew is not yet unclaimed; it becomes so only with the second
  // answer, "none".
  expect([asks(1), reader.unclaimed(c.m), answered(100, '"none"'), reader.unclaimed(c.m)]).toEqual([
    ...[1, false, "none", true],
  ]);
  // Another crew has a grace of its own.
  expect([asks(0, { ...crew, crewId: "c2" }), reader.unclaimed(c.m)]).toEqual([1, false]);
});

it("asks for its own seat every half hour, and after ten minutes when there was no answer", () => {
  asks(0);
  expect([answered(0, '"mine"'), reader.due()]).toEqual(["mine", HALF_HOUR]);
  // The body is not valid JSON, so it counts as no answer even with status 200, and the retry
  // comes after 600 000 ms.
  expect([asks(HALF_HOUR), answered(0, "maybe"), reader.due()]).toEqual([1, null, c.m + 600_000]);
  expect(c.logs).toMatchObject([{ kind: "crew-seat-failed", vessel: "v1", status: 200 }]);
  expect([asks(600_000), reader.due()]).toEqual([1, c.m + 20_000]);
  // Drops the open request without a reply, so that the call runs into its timeout of 20 000 ms.
  c.requests.length = 0;
  expect([asks(20_000), reader.due(), reader.unclaimed(c.m)]).toEqual([0, c.m + 600_000, false]);
});

it("asks at once under a new key, also while an earlier question is open", () => {
  const next = { ...crew, boatProof: "next" };
  asks(0);
  answered(0, '"mine"');
  expect([asks(1000), asks(0, next)]).toEqual([0, 1]);
  // The reply to the question under "next" comes when the key is already "last": it is still
  // returned, but a new question follows at once.
  expect([
    answered(0, '"mine"', true, { ...crew, boatProof: "last" }),
    asks(0, { ...crew, boatProof: "last" }),
  ]).toEqual([...["mine", 1]]);
  expect(c.requests.map(({ body }) => JSON.parse(`${body}`).p_proof)).toEqual(["last"]);
});

it("leaves a crew without its seat its half hour from when the anchor was raised", () => {
  const anchored = { ...crew, isAnchored: true };
  asks(0, anchored);
  answered(0, '"none"', true, anchored);
  expect(asks(HALF_HOUR, anchored)).toBe(1);
  answered(0, '"none"', true, anchored);
  // The last anchored step was at 1 800 000 ms, so the crew stays claimed until 3 600 000,
  // although "none" was heard before.
  expect([asks(HALF_HOUR - 1), reader.unclaimed(c.m)]).toEqual([0, false]);
  expect([asks(1), answered(0, '"none"'), reader.unclaimed(c.m)]).toEqual([1, "none", true]);
});

it.each([
  ["whose key changed while it was offline time to hear the new one", '"mine"'],
  ["that had lost its seat before time to get it back", '"none"'],
])("leaves a crew %s", (_, before) => {
  asks(0);
  answered(0, before);
  transport.server.online = false;
  expect(asks(4 * HALF_HOUR)).toBe(0);
  transport.server.online = true;
  // Two hours offline use up none of the grace: the first "none" after them leaves the crew
  // claimed, and only the one half an hour later counts.
  expect([asks(0), answered(100, '"none"'), reader.unclaimed(c.m)]).toEqual([1, "none", false]);
  expect([asks(HALF_HOUR), answered(0, '"none"'), reader.unclaimed(c.m)]).toEqual([1, "none", true]);
});

it("takes a crew without a vessel for unclaimed after half an hour, unasked", () => {
  const afloat = { ...crew, vesselId: null };
  expect([asks(0, afloat), reader.due()]).toEqual([0, HALF_HOUR]);
  expect([asks(HALF_HOUR - 1, afloat), reader.unclaimed(c.m)]).toEqual([0, false]);
  expect([asks(1, afloat), reader.unclaimed(c.m)]).toEqual([0, true]);
  // Without a crew the reader forgets the wait: nothing is unclaimed and nothing is due.
  expect([asks(0, null), reader.unclaimed(c.m), reader.due()]).toEqual([0, false, null]);
});
