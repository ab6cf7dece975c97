/*
 * Plays the phone's side of a call against `SystemCalls`: inputs go in through `calls.input`, and
 * `present` then yields the requests of that step. State carries over from line to line within a
 * test, so the order of the statements is part of each case. An event only changes state or queues
 * a request; what the system is to do about it shows in the next `present`.
 */
import { expect, test } from "vitest";
import type { CallView } from "../watch/crew/crewView.ts";
import type { CoreRequest } from "../watch/request.ts";
import { SystemCalls } from "./systemCalls.ts";

const RING = { kind: "ring", call: { id: "c1", from: "m1", name: "Ada" } } as const;
const command = (type: string, fields = {}) => ({ kind: "command", cmd: { type, ...fields } });

/** A host after its first output, with its requests in short. */
function host() {
  const calls = new SystemCalls();
  // A priority below 0 stands for no sound. Leaving out `crewCall` means that the crew's call did
  // not change, while null would mean that there is none.
  const present = (requests: CoreRequest[] = [], priority = -1, crewCall?: Pick<CallView, "id" | "phase"> | null) =>
    calls.present(requests, priority < 0 ? null : { priority }, crewCall, undefined);
  // Handle 1 is the first that a new `SystemCalls` gives, so these events match the first added
  // call. The answer is the type that the core would get: "call.event" unless the event was
  // replaced.
  const event = (name: string, fields = {}) =>
    calls.input(command("call.event", { event: name, id: "c1", handle: 1, ...fields })).cmd?.type;
  // Taking the first output here keeps its clearing `call-notify` out of what the tests expect
  // later.
  return { calls, present, event, first: present() };
}

const short = (requests: readonly CoreRequest[]) =>
  requests.map((request) => ("op" in request ? `${request.kind} ${request.op}` : request.kind));

test("the first output clears what a dead process left on the screen", () => {
  expect(host().first).toEqual([{ kind: "call-notify", call: null }]);
});

test("an incoming call: rings, is answered on the system's screen, runs on the right endpoint and ends", () => {
  const { calls, present, event } = host();
  const ringing = present([RING], -1, { id: "c1", phase: "ringing" });
  expect(short(ringing)).toEqual(["ring", "call add"]);
  expect(ringing[0]).toMatchObject({
    silent: false,
    call: { name: "Ada", answer: { label: "Answer", command: { type: "crew.call-answer", id: "c1" } } },
  });
  event("ready");
  expect(event("answer")).toBe("crew.call-answer");
  expect(short(present())).toEqual(["call-open", "call-notify"]);
  // The call became active, but no power record has come in yet, so there is nothing to repeat.
  expect(calls.takeRepower()).toBe(false);

  calls.input(command("call.media", { op: "start", id: "c1", incoming: true }));
  // The entry with a numeric id is dropped. With the speaker off, bluetooth and wired are looked
  // for first, and the earpiece "e" is the first type on offer.
  event("endpoints", { endpoints: [{ id: "e", type: "earpiece" }, { id: "s", type: "speaker" }, { id: 5 }] });
  expect(present()).toEqual([{ kind: "call", op: "route", id: "c1", handle: 1, endpoint: "e" }]);
  // Until this result arrives the route to "e" counts as under way, and no other route is asked
  // for.
  event("result", { op: "route", endpoint: "e", ok: true });
  calls.input(command("call.media", { op: "speaker", on: true }));
  expect(present()).toMatchObject([{ op: "route", endpoint: "s" }]);

  const ended = present([{ kind: "ring", call: null }], -1, { id: "c1", phase: "ended" });
  expect(short(ended)).toEqual(["ring", "event", "call end", "call-notify"]);
});

test("a call that the system refuses is hung up and not added again until the page starts it anew", () => {
  const { calls, present, event } = host();
  calls.input(command("call.media", { op: "start", id: "c1" }));
  expect(present()).toMatchObject([{ op: "add", direction: "outgoing", name: "Someone" }, { kind: "call-notify" }]);
  event("ready");
  expect(present()).toMatchObject([{ op: "active" }]);
  expect(event("result", { op: "active", ok: false })).toBe("crew.call-hangup");
  expect(short(present())).toEqual(["event", "call end", "call-notify"]);
  // The ring itself still goes out; only the system's call is held back, because "c1" is marked as
  // failed.
  expect(present([RING]).filter(({ kind }) => kind === "call")).toEqual([]);
  // A start from the page clears that mark, and the new entry gets the next handle, 2.
  calls.input(command("call.media", { op: "start", id: "c1" }));
  expect(present()).toMatchObject([{ op: "add", handle: 2 }, { kind: "call-notify" }]);
});

test("a ring is silent under an alarm and heard again after it", () => {
  const { present } = host();
  // Priority 4 outranks a ring and 2 does not, so the last step repeats the stored ring, though
  // the core asked for none.
  expect(present([RING], 4)[0]).toMatchObject({ kind: "ring", silent: true });
  expect(present([], 4)).toEqual([]);
  expect(present([], 2)).toMatchObject([{ kind: "ring", silent: false, call: { id: "c1" } }]);
});

test("a call in the system's hands that nobody knows is ended", () => {
  const { present, event } = host();
  event("ready", { id: "old", handle: 9 });
  expect(present()).toEqual([{ kind: "call", op: "end", id: "old", handle: 9, cause: "remote" }]);
});

test("the core hears the host's power again when a call begins or ends", () => {
  const { calls, present, event } = host();
  // Without a stored power record the command passes through unchanged.
  expect(calls.input(command("call.power"))).toEqual(command("call.power"));
  expect(calls.input({ kind: "power", t: 1, m: 2, anchor: true })).toMatchObject({ call: false });
  present([RING]);
  event("active");
  present();
  expect([calls.takeRepower(), calls.takeRepower()]).toEqual([true, false]);
  const again = calls.input({ ...command("call.power"), t: 5, m: 6 });
  expect(again).toEqual({ kind: "power", anchor: true, call: true, t: 5, m: 6 });
});

test("the state goes on in a new script engine", () => {
  const { calls, present, event } = host();
  present([RING]);
  const next = new SystemCalls();
  // The trip through JSON shows that the state survives as plain text. The restored one adds no
  // call and clears no screen, since both were done before the save.
  next.restore(JSON.parse(JSON.stringify(calls.save())));
  event("ready");
  expect(next.present([], null, undefined, undefined)).toEqual([]);
  expect(next.input(command("crew.call-decline", { id: "c1" })).cmd?.type).toBe("crew.call-decline");
  expect(next.present([], null, undefined, undefined)).toEqual([{ kind: "event", name: "call-decline", reason: "c1" }]);
});
