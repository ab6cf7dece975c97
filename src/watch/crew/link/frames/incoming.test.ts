/*
 * Feeds made-up frames to `received` and checks which methods of the link they reach, in which
 * order and with what. `frame` stores an opened frame under a fresh byte array, the stubbed
 * channel finds it again by that array, and `take` passes the array to `received`. The stubs and
 * the made link write into one shared `calls` list, which `take` empties first, so an assertion on
 * it concerns only the last frame taken. The final test asks `wantedBy` directly.
 */
import { expect, it } from "vitest";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import type { TakenFrame } from "../../sealing/frameChannel.ts";
import type { HeardBy } from "../../transport/routes.ts";
import { newClockFields } from "./clockExchange.ts";
import { FrameLateness } from "./frameLateness.ts";
import { type IncomingLink, received, wantedBy } from "./incoming.ts";
import { newOutgoing } from "./outgoing.ts";

/**
 * Only BEN and GONE are in the document below. ADA is not, and so counts as neither removed nor
 * ashore.
 */
const [ADA, BEN, GONE] = ["0a0a0a0a0a0a", "0b0b0b0b0b0b", "0c0c0c0c0c0c"];

type Item = readonly [kind: string, body?: unknown];

/** A link whose channel "crew" opens what `frame` made. What it does with it is in `calls`. */
function receiving() {
  const c = new MadeStep();
  // Keyed by the identity of the array, not by its content: all the arrays made here hold one zero
  // byte and still stay apart.
  const frames = new Map<Uint8Array, TakenFrame>();
  const members = {
    [GONE]: { id: GONE, status: { v: "removed" } },
    [BEN]: { id: BEN, status: { v: "active" }, aboard: { v: { ashore: true } } },
  };
  const { link: made, calls } = madeLink({
    replica: { doc: { members } } as never,
    channel: {
      owns: (name: string) => name === "crew",
      stepBegins: () => {},
      // An array that `frame` did not make gives null, which `received` treats as a frame that
      // cannot be opened.
      take: (_: unknown, __: unknown, sealed: Uint8Array) => frames.get(sealed) ?? null,
    } as never,
    vault: { selfId: "0d0d0d0d0d0d" } as never,
    pairing: { receive: (_: unknown, channel: string) => channel === "pairing" } as never,
  });
  const note =
    (name: string, answer?: unknown) =>
    (_: unknown, ...args: unknown[]) => {
      // The step context, the first argument, is left out, so in `calls` the arguments start right
      // after the name.
      calls.push([name, ...args]);
      return answer;
    };
  const transport = {
    heard: note("heard", 5000),
    credit: note("credit"),
    bridgeOffer: note("bridgeOffer"),
    // Called between `heard` and `greet`, but not noted, so the expected lists do not show it.
    bridgeTick: () => {},
  };
  const more = {
    tableWants: {} as never,
    releasedFrames: [],
    tablesSaid: "",
    nextSignal: 1,
    lateness: new FrameLateness(),
  };
  // `Object.assign` changes `made` itself and returns it, so the methods of the made link go on
  // writing to the same `calls`.
  const link: IncomingLink = Object.assign(made, newOutgoing(), newClockFields(), more, {
    transport: transport as never,
  });

  // `from` changes the head and with it each item, since the items copy the head. `more` is spread
  // last and can turn a frame into a duplicate or one for somebody else.
  const frame = (items: readonly Item[], from: Partial<TakenFrame["head"]> = {}, more: Partial<TakenFrame> = {}) => {
    const head = { sender: ADA, dev: "dd", seq: 9, hlc: c.t, ...from };
    const sealed = new Uint8Array(1);
    const all = items.map(([kind, body = {}]) => ({ ...head, kind, body }));
    frames.set(sealed, { head, items: all, forMe: true, stale: false, dup: false, ...more });
    return sealed;
  };
  const take = (sealed: Uint8Array | object, channel = "crew") => {
    // Emptied in place: the stubs hold this very array, and a new one would stay empty.
    calls.length = 0;
    const taken = received(link, c, channel, sealed, "lan", "10.0.0.2");
    return [taken, calls.map(([name]) => name)];
  };
  return { c, link, calls, frame, take };
}

it("opens a frame, says who was heard, offers it to the other way and hands out its items", () => {
  const { calls, frame, take } = receiving();
  // No handler exists for "unheard-of", so it causes no call. It is still among the kinds offered
  // to the bridge, and the items after it are handed out as usual.
  const sealed = frame([["doc"], ["raise"], ["unheard-of"], ["call", { c: { a: 1 } }], ["chat"]]);
  const handed = ["docFrame", "takePress", "callFrame", "takeChat"];
  expect(take(sealed)).toEqual([true, ["heard", "greet", "readvertise", "bridgeOffer", ...handed]]);
  expect(calls[0]).toEqual(["heard", ADA, { path: "lan", bridged: false, address: "10.0.0.2" }]);
  // 5000 is what the stubbed `transport.heard` answered: the quiet time goes from there to
  // `greet`.
  expect(calls[1]).toEqual(["greet", ADA, "crew", 5000]);
  const kinds = ["doc", "raise", "unheard-of", "call", "chat"];
  const offer = { channel: "crew", sealed, path: "lan", sender: ADA, key: `${ADA}.dd.9`, kinds, heldMs: 0 };
  expect(calls[3]).toEqual(["bridgeOffer", offer]);
  // The four calls about the sender and the bridge come first, then `docFrame` and `takePress`,
  // which makes this index 6. The handler unwraps `c` from the body.
  expect(calls[6]).toEqual(["callFrame", ADA, { a: 1 }]);
});

it("reads nothing that is not for this device, was taken before, or is of somebody removed", () => {
  const { link, calls, frame, take } = receiving();
  // A frame for BEN still proves that ADA is there and may need carrying on, so only the handing
  // out of its items is left out.
  expect(take(frame([["doc"]], { to: BEN }, { forMe: false }))).toEqual([
    true,
    ["heard", "greet", "readvertise", "bridgeOffer"],
  ]);
  // A second copy only credits the path that it came by. Its items would otherwise take effect
  // twice.
  expect(take(frame([["doc"]], {}, { dup: true }))).toEqual([false, ["credit"]]);
  expect(take(frame([["silence"], ["pos"]], { sender: GONE }))).toEqual([false, ["greet"]]);
  expect(take(new Uint8Array(3))).toEqual([false, []]);
  // An object is no sealed frame, so "crew" refuses it. A channel that the link does not own goes
  // to pairing, whose answer is passed back: true for "pairing", false for "other".
  expect([take({}), take({}, "pairing"), take({}, "other")].map(([taken]) => taken)).toEqual([false, true, false]);
  // The crew may end in the middle of a frame, and nobody hears it while this device leaves.
  link.docFrame = () => {
    link.leaving = { untilM: 0, again: [] };
  };
  take(frame([["doc"], ["raise"]]));
  // The loop in `open` asks for the crew again before each item, so "raise" is dropped once "doc"
  // has set `leaving`.
  expect(calls.map(([name]) => name)).not.toContain("takePress");
  // With `leaving` set, `received` returns before it touches the channel.
  expect(take(frame([["doc"]]))).toEqual([false, []]);
});

it("opens what a member carried here, but never carries it on", () => {
  const { calls, frame, take } = receiving();
  const inner = frame([["raise"]], { sender: BEN });
  const all = ["heard", "greet", "readvertise"];
  // The first three calls are for ADA, who carried, the next three for BEN, whose frame was
  // inside. Neither frame is offered to the bridge, and the "doc" beside the "fwd" is not read: a
  // frame with a "fwd" counts for that alone.
  expect(take(frame([["fwd", { f: inner, lag: 700 }], ["doc"]]))).toEqual([true, [...all, ...all, "takePress"]]);
  expect(calls[3]).toEqual(["heard", BEN, { path: "lan", bridged: true, address: null }] satisfies [
    string,
    string,
    HeardBy,
  ]);
  // The stamp shows no delay here, so the larger value is the 700 ms that the carrier claimed.
  expect(calls.at(-1)?.[2]).toBe(700);
  const twice = frame([["fwd", { f: inner, lag: 0 }]], { sender: BEN });
  // Two rounds, for the outer frame and the one in it. The innermost is not opened, because its
  // carrier was itself carried; otherwise `takePress` would follow.
  expect(take(frame([["fwd", { f: twice, lag: 0 }]]))).toEqual([true, [...all, ...all]]);
  // Just outside the accepted range of above 0 up to 60,000 ms, and no number at all. Each counts
  // as 0, but the frame is opened all the same.
  for (const lag of [-1, 60_001, null]) {
    take(frame([["fwd", { f: inner, lag }]]));
    expect(calls.at(-1)).toEqual(["takePress", expect.anything(), 0]);
  }
});

it("tells a press how late it came, by the stamp of its frame", () => {
  const { c, calls, frame, take } = receiving();
  // The sender's clock is an hour ahead. This frame, though it has no items, gives `lateness`
  // something to measure the next one against.
  take(frame([], { hlc: c.t + 3_600_000 }));
  // Ten minutes on its way, though this device heard nothing in between.
  const late = frame([["silence"]], { hlc: c.t + 3_600_500 });
  c.pass(600_500);
  take(late);
  // The stamps are 500 ms apart and the arrivals 600,500 ms, which leaves 600,000 ms. The limit on
  // a carrier's claim does not apply to what the stamps tell.
  expect(calls.at(-1)?.[2]).toBe(600_000);
});

it("knows who has a use for which items", () => {
  const wants = (live: boolean, groups: number, member = ADA) => {
    const { link } = receiving();
    link.instRelay = { wantsOf: () => ({ live, groups, fix: false }) } as never;
    return [[], ["inst"], ["ais"], ["inst", "doc"]].map((kinds) => wantedBy(link, member, kinds));
  };
  // A live member wants every frame, even one without kinds.
  expect(wants(true, 0)).toEqual([true, true, true, true]);
  // Without `live` some kind has to be wanted, so the empty list fails. One group is enough for
  // "inst".
  expect(wants(false, 1)).toEqual([false, true, true, true]);
  // BEN is ashore and follows no groups, so neither "ais" nor "inst" is of use to him, but one
  // wanted kind such as "doc" carries the whole frame.
  expect(wants(false, 0, BEN)).toEqual([false, false, false, true]);
});
