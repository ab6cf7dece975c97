/*
 * Tests how GPS time is asked for, answered and taken between members, on a made link whose sends
 * are recorded instead of sent. Time moves only when a test moves it, so due times and errors can
 * be given to the millisecond. A test that takes an answer first asks, reads the random id from
 * the recorded send, and puts that id into the answer.
 */
import { expect, it } from "vitest";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import { ObservationClock } from "../../../../time/observationClock.ts";
import type { HeardItem } from "../../wire/crewItem.ts";
import { answerClock, askClock, clockDue, clockStep, newClockFields, takeClock } from "./clockExchange.ts";

const [ADA, BEN] = ["0a0a0a0a0a0a", "0b0b0b0b0b0b"];

function asking() {
  const c = new MadeStep();
  const clock = new ObservationClock();
  // The index serves as the wall time of joining, so ADA joined before BEN.
  const members = [ADA, BEN].map((id, wall) => [
    id,
    { id, joinedAt: { wall, logical: 0, actor: id }, status: { v: "active" } },
  ]);
  const { link: made, calls } = madeLink({
    clock,
    vault: { selfId: "me" } as never,
    replica: { doc: { members: Object.fromEntries(members) } } as never,
    // BEN keeps to the grid: the regular question leaves him out, and only `askAllNow` reaches
    // him.
    onGrid: (member) => member === BEN,
  });
  const link = Object.assign(made, newClockFields());
  const item = (body: unknown): HeardItem => ({ sender: ADA, dev: "", seq: 1, hlc: c.t, kind: "", body });
  // Empties the record, so each call tells only what was asked since the one before.
  const asked = () => calls.splice(0).map(([, , body, how]) => ({ id: (body as { id: string }).id, how }));
  return { c, clock, link, item, asked };
}

it("asks every 10 s whoever is not asked in the grid's frame, and all when told to", () => {
  const { c, link, asked } = asking();
  clockStep(link, c);
  expect(asked()).toEqual([{ id: expect.stringMatching(/^[0-9a-z]{12}$/), how: { to: [ADA] } }]);
  expect(clockDue(link)).toBe(10_000);
  clockStep(link, c.pass(9999));
  expect(asked()).toEqual([]);
  link.askAllNow = true;
  clockStep(link, c);
  expect(asked()).toMatchObject([{ how: { to: [ADA, BEN] } }]);
  // Asking all at 9999 began the 10 s anew: at 10 000 only 1 ms has passed, and the next question
  // is due at 9999 + 10 000.
  clockStep(link, c.pass(1));
  expect([asked(), clockDue(link)]).toEqual([[], 19_999]);
});

it("takes half of the way off an answer, and counts it as error", () => {
  const { c, clock, link, item, asked } = asking();
  askClock(link, c);
  const [{ id } = { id: "" }] = asked();
  c.pass(400);
  // Spread last, each of these spoils one field of a good answer: an id never asked, a time that
  // is no number, an error below zero.
  for (const bad of [{ id: "other" }, { gpsTime: null }, { uncertaintyMs: -1 }]) {
    takeClock(link, c, item({ id, gpsTime: 1_000_000, uncertaintyMs: 30, ...bad }));
  }
  expect(clock.now(c.m)).toBeUndefined();
  // 400 ms there and back: 200 go onto the time, and 30 + 200 make the error. The id stays known,
  // so the next answer to it counts too.
  takeClock(link, c, item({ id, gpsTime: 1_000_000, uncertaintyMs: 30 }));
  expect(clock.now(c.m)).toEqual({ gpsTime: 1_000_200, uncertaintyMs: 230 });
  // A nearer member answers as well.
  takeClock(link, c, item({ id, gpsTime: 1_000_007, uncertaintyMs: 1 }));
  expect(clock.now(c.m)).toEqual({ gpsTime: 1_000_207, uncertaintyMs: 201 });
});

it("takes no answer to what it asked before it slept", () => {
  const { c, clock, link, item, asked } = asking();
  clock.step(c);
  askClock(link, c);
  const [{ id } = { id: "" }] = asked();
  // The monotonic clock stood still for ten minutes.
  c.t += 600_000;
  // By the monotonic clock the answer took only 50 ms and would pass for a good one. The wall
  // clock moved on ten minutes more, which is what makes takeClock forget the question.
  clock.step(c.pass(50));
  takeClock(link, c, item({ id, gpsTime: 1_000_000, uncertaintyMs: 30 }));
  expect(clock.now(c.m)).toBeUndefined();
});

it("answers only when it knows", () => {
  const { c, clock, link, item } = asking();
  const replies: unknown[] = [];
  // push returns the new length, so this records the reply and also returns true.
  link.send = (_, kind, body, how) => replies.push([kind, body, how]) > 0;
  // No time is known yet, so nothing is sent. The second query below fails for want of an id, and
  // only the third is answered.
  answerClock(link, c, item({ id: "q" }));
  clock.discipline(5000, c.m, 20);
  answerClock(link, c, item({}));
  answerClock(link, c, item({ id: "q" }));
  expect(replies).toEqual([["clock-reply", { id: "q", gpsTime: 5000, uncertaintyMs: 20 }, { only: ADA }]]);
});
