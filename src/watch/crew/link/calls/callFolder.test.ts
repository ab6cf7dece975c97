/*
 * Runs the call code of three devices against each other in memory, with made clocks and one crew
 * document. What a device sends is queued in `mail`, `settle` delivers it into the receiver's
 * `callFrame`, and `pass` moves the clocks on and ticks the devices. Tests bring about loss
 * through `away`, silence through `quietMs`, and a reload by putting a new `Device` in the map.
 * The crew, the queue and the document are shared by the helpers and made anew before each test.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { madeCrewDoc, wrote } from "../../../../../test/made/madeCrewDoc.ts";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import type { Link } from "../linkState.ts";
import { callFolder } from "./callFolder.ts";

const [ANN, BEN, CY] = ["0a0a0a0a0a0a", "0b0b0b0b0b0b", "0c0c0c0c0c0c"] as const;
const RING = { kind: "ring", call: { from: ANN, name: "Ann" } };

let doc: CrewDoc;
let crew: Map<string, Device>;
/** Messages on their way. */
let mail: (() => void)[];
/** Members that nothing reaches, and from whom nothing comes. */
let away: Set<string>;

class Device {
  readonly c = new MadeStep();
  readonly link: Link;
  readonly folder: ReturnType<typeof callFolder>;
  /** How often a message of each kind went out. */
  readonly sent: string[] = [];
  /**
   * What this device's transport says of every member alike: 0 is live, null is never heard. It
   * stops no message; `away` does that.
   */
  quietMs: number | null = 0;

  constructor(id: string, name: string, random: number) {
    this.c.rand(random);
    const { link } = madeLink({
      ...{ vault: { selfId: id, self: { name } } as never, replica: { doc } as never },
      transport: {
        reached: () => {},
        link: () => ({ path: null, quietMs: this.quietMs, live: this.quietMs === 0 }),
      } as never,
      onGrid: () => false,
      // Delivery is queued, not done at once, or a reply would enter a device that is still in the
      // middle of its own step. Whether a message is lost is settled here, so clearing `away`
      // later brings back nothing that was sent before; it takes a new send.
      send: (_: CrewStepContext, __: unknown, body: unknown, how?: { readonly only?: string }) => {
        const { c: envelope } = body as { c: { m: { t: string } } };
        this.sent.push(envelope.m.t);
        const to = crew.get(how?.only ?? "");
        const isLost = away.has(id) || away.has(how?.only ?? "");
        if (to && !isLost) mail.push(() => to.link.callFrame(to.c, id, structuredClone(envelope)));
        return true;
      },
    });
    this.folder = callFolder(link);
    this.link = Object.assign(link, this.folder.ops);
  }

  get shown() {
    const view = this.link.callView();
    return view && [view.phase, view.endedReason, ...view.peers.map(({ state }) => state)];
  }
}

const device = (id: string): Device => crew.get(id) as Device;
/**
 * Deliveries queue acks and replies of their own, so it runs until none is left. It comes to an
 * end because an ack is not itself acknowledged.
 */
const settle = () => {
  for (let next = mail.shift(); next; next = mail.shift()) next();
};
/**
 * All devices tick before any mail of that step arrives. Limits are therefore met on whole steps:
 * a wait of 300 ms ends at the third tick.
 */
const pass = (ms: number, everyMs = 100) => {
  for (let passed = 0; passed < ms; passed += everyMs) {
    for (const { c, link } of crew.values()) link.callTick(c.pass(everyMs));
    settle();
  }
};
const call = (...members: string[]) => {
  device(ANN).link.callStart(device(ANN).c, members);
  settle();
};
const idOf = (id: string) => device(id).link.callView()?.id ?? "";
const answer = (id: string) => {
  device(id).link.callAnswer(device(id).c, idOf(id));
  settle();
};
/**
 * The null id means whichever call is on.
 */
const hangUp = (id: string) => {
  device(id).link.callHangup(device(id).c, null);
  settle();
};

/** The page and its core begin anew. */
const renew = (id: string, name: string) => {
  // A new `CallDelivery` counts from its clock, so the clock must not fall back, or the others
  // could take its new messages for ones they already have.
  const { m } = device(id).c;
  crew.set(id, new Device(id, name, 7));
  device(id).c.pass(m + 100);
};

beforeEach(() => {
  // Without this capability `callStart` ends the call before anything is sent.
  doc = [ANN, BEN, CY].reduce(
    (made, id, i) => wrote(made, id, { caps: ["call-core"] }, 9 + i),
    madeCrewDoc(ANN, BEN, CY),
  );
  away = new Set();
  mail = [];
  crew = new Map([ANN, BEN, CY].map((id, i) => [id, new Device(id, i === 0 ? "Ann" : "", i)]));
});

it("rings, is answered, carries the page's signals, and ends for both", () => {
  // The unknown id and the caller's own are left out of the targets, so one peer remains on each
  // side.
  call(BEN, "gone", ANN);
  expect([device(ANN).shown, device(BEN).shown]).toEqual([
    ["ringing", null, "ringing"],
    ["ringing", null, "ringing"],
  ]);
  expect(device(BEN).c.requests).toMatchObject([RING]);
  answer(BEN);
  expect(device(BEN).c.requests.at(-1)).toEqual({ kind: "ring", call: null });
  expect([device(ANN).link.callView(), device(BEN).link.callView()]).toMatchObject([
    { phase: "answered", makeOffer: true },
    { phase: "answered", makeOffer: false, fromName: "Ann" },
  ]);
  const { link, c } = device(ANN);
  link.callMedia(c, idOf(ANN), BEN, { t: "offer" });
  settle();
  const [signal] = device(BEN).link.callView()?.media ?? [];
  expect(signal).toMatchObject({ from: ANN, media: { t: "offer" } });
  device(BEN).link.callMediaSeen([signal?.id ?? ""]);
  expect(device(BEN).link.callView()?.media).toEqual([]);
  hangUp(BEN);
  // Ann stays "ringing" in Ben's list: a callee that hangs up ends its own call without changing
  // its peers.
  expect([device(ANN).shown, device(BEN).shown]).toMatchObject([
    ["ended", "hangup", "left"],
    ["ended", "hangup", "ringing"],
  ]);
  pass(10_000);
  // The five nulls are the fixed entries of `callDue`. A message still waiting would add three
  // more.
  expect([device(ANN).shown, device(BEN).shown, link.inCall(), device(ANN).folder.due?.()]).toEqual([
    ...[null, null, false],
    Array(5).fill(null),
  ]);
});

it("rings again, and tells whoever answers too late, where a page and its core were begun anew", () => {
  call(BEN);
  pass(1000);
  renew(ANN, "Ann");
  // The new Ann neither has this call nor knows it as ended, so she replies to "answered" with an
  // "end".
  answer(BEN);
  expect(device(BEN).shown?.slice(0, 2)).toEqual(["ended", "hangup"]);
  call(BEN);
  renew(BEN, "");
  away.add(BEN);
  device(ANN).quietMs = null;
  // Each ring after 5000 ms replaces the one that waits and starts its age afresh, so it never
  // gets to the 8000 ms at which an unheard member is given up.
  pass(20_000);
  away.clear();
  pass(5000);
  expect([device(ANN).shown, device(BEN).shown]).toEqual(Array(2).fill(["ringing", null, "ringing"]));
  pass(5000);
  // The repeated ring is acknowledged, but Ben's call is no longer "dialing", so it does not ring
  // a second time on his screen.
  expect(device(BEN).c.requests).toHaveLength(1);
  renew(ANN, "Ann");
  answer(BEN);
  expect(device(BEN).shown?.slice(0, 2)).toEqual(["ended", "hangup"]);
});

it("takes nothing of a call from who is not in it", () => {
  call(BEN);
  const id = idOf(ANN);
  for (const m of [{ t: "media", media: { t: "offer" } }, { t: "answered" }, { t: "busy" }]) {
    device(ANN).link.callFrame(device(ANN).c, CY, { v: 2, id, seq: 9, m });
  }
  expect(device(ANN).link.callView()).toMatchObject({ phase: "ringing", media: [] });
  const before = device(ANN).sent.length;
  // A number below 1 makes the envelope unreadable, and what cannot be read is not even
  // acknowledged.
  device(ANN).link.callFrame(device(ANN).c, CY, { v: 2, id, seq: 0, m: { t: "busy" } });
  expect(device(ANN).sent).toHaveLength(before);
});

describe("a message that is lost", () => {
  it("is sent again, ever more rarely, and a ring shows only once the caller knows that it was heard", () => {
    away.add(BEN);
    call(BEN);
    pass(5000);
    // The sends fall at 0, 300, 1000, 2500 and 5000 ms. The next is due at 7500, which the 2500 ms
    // below just reach.
    expect([device(ANN).sent, device(ANN).shown]).toEqual([Array(5).fill("ring"), ["dialing", null, "invited"]]);
    away.clear();
    pass(2500);
    expect(device(BEN).shown).toEqual(["ringing", null, "ringing"]);
  });

  it.each([
    ["cannot be heard", null, "no-link", 8000],
    ["is heard, and does not answer", 0, "unreachable", 30_000],
  ])("is given up when the member %s", (_, quietMs, reason, afterMs) => {
    away.add(BEN);
    device(ANN).quietMs = quietMs;
    call(BEN);
    pass(afterMs - 100);
    expect(device(ANN).shown?.[0]).toBe("dialing");
    pass(100);
    expect(device(ANN).shown).toEqual(["ended", reason, "failed"]);
  });
});

it("gives up a ring after a minute, and an answered call once its member is silent", () => {
  call(BEN);
  pass(60_000);
  expect([device(ANN).shown?.[1], device(BEN).shown?.[1]]).toEqual(["no-answer", "no-answer"]);
  call(BEN);
  answer(BEN);
  // Ben's device alone measures this silence, and 30 seconds is already the limit. Ann gets the
  // same reason from the "end" that he sends.
  device(BEN).quietMs = 30_000;
  pass(100);
  expect([device(ANN).shown?.[1], device(BEN).shown?.[1]]).toEqual(["unreachable", "unreachable"]);
});

it("ends also for who was away while the other hung up, before their silence told", () => {
  call(BEN);
  answer(BEN);
  away.add(BEN);
  hangUp(ANN);
  // Ann's ended call is cleared after 10 seconds, but its "end" goes on being sent, for longer
  // than the 30 seconds of other messages.
  pass(55_000);
  away.clear();
  // As long as the longest wait between two sends, so one of them must fall within it.
  pass(2500);
  expect(device(BEN).shown).toEqual(["ended", "hangup", "left"]);
});

it("ends for those who talk with somebody that left the crew or was removed", () => {
  call(BEN, CY);
  for (const id of [BEN, CY]) answer(id);
  for (const gone of [BEN, CY]) {
    doc = wrote(doc, gone, { status: gone === BEN ? "removed" : "left" }, 20);
    const { link } = device(ANN);
    // The link holds the document it was made with; assigning `doc` alone would not reach it.
    Object.assign(link.replica ?? {}, { doc });
    // Null does not count as silence in `tickAnswered`, so the document alone ends this call.
    device(ANN).quietMs = null;
    pass(100);
    expect(device(ANN).shown?.[0]).toBe(gone === BEN ? "answered" : "ended");
  }
});

it("of two calls that cross, both keep the same one", () => {
  call(BEN);
  const first = idOf(ANN);
  // Ben's call was placed before he heard of Ann's.
  const ring = { t: "ring", members: [BEN, ANN], name: "" };
  // The greater id loses, so this ring is turned away and Ann's call stays.
  device(ANN).link.callFrame(device(ANN).c, BEN, { v: 2, id: `${BEN}-later-aaaaaaaa`, seq: 99, m: ring });
  expect([idOf(ANN), device(ANN).sent.at(-1)]).toEqual([first, "busy"]);
  // Twelve zeros sort before Ann's id, so now her own call gives way. The new one is hidden until
  // its caller says "ringing", yet it already counts as a call.
  device(ANN).link.callFrame(device(ANN).c, BEN, { v: 2, id: `${"0".repeat(12)}-x-aaaaaaaa`, seq: 98, m: ring });
  expect(device(ANN).link.callView()).toBeNull();
  expect(device(ANN).link.inCall()).toBe(true);
});

it.each([
  ["a third one", [CY], () => {}],
  ["one who left their call", [CY, ANN], () => hangUp(ANN)],
  ["one of them whose page was just loaded anew", [CY, ANN], () => renew(ANN, "Ann")],
])("leaves two who talk alone when %s calls", (_, members, leave) => {
  const { link, c } = device(BEN);
  link.callStart(c, members);
  settle();
  for (const id of members) answer(id);
  leave();
  // Ben refuses for a different cause each time: Ann is no peer of his call, she is one that has
  // left, or another peer has already answered.
  call(BEN);
  expect([ANN, BEN, CY].map((id) => device(id).shown?.slice(0, 2))).toEqual([
    ["ended", "busy"],
    ["answered", null],
    ["answered", null],
  ]);
});

it("ends on a person's other devices when one answers, and goes on for others", () => {
  call(BEN, CY);
  answer(BEN);
  expect([device(ANN).shown, device(CY).shown?.[0]]).toEqual([["answered", null, "answered", "ringing"], "ringing"]);
  hangUp(ANN);
  expect(device(CY).shown?.[0]).toBe("ended");
  // Without accounts Cy went on ringing above. With one account for both, Ben's answer ends Cy's
  // ring, and Ben and Ann each work that out from their own document.
  for (const id of [BEN, CY]) doc = wrote(doc, id, { account: "A" }, 20);
  for (const { link } of crew.values()) Object.assign(link.replica ?? {}, { doc });
  call(BEN, CY);
  answer(BEN);
  expect([device(ANN).shown, device(BEN).shown, device(CY).shown?.slice(0, 2)]).toEqual([
    ["answered", null, "answered", "no-answer"],
    ["answered", null, "ringing", "no-answer"],
    ["ended", "decline"],
  ]);
});

it("is refused in words, and says who must update first", () => {
  const { link } = device(ANN);
  call("nobody");
  call(BEN);
  call(CY);
  expect(link.notices.map((notice) => "why" in notice && notice.why)).toEqual([
    expect.stringContaining("Nobody to call"),
    expect.stringContaining("hang up first"),
  ]);
  hangUp(ANN);
  // An empty list marks a device that must update; a member with no list at all would give
  // "not-ready". One such target stops the whole call, so Cy gets no ring either.
  Object.assign(link.replica ?? {}, { doc: wrote(doc, BEN, { caps: [] }, 20) });
  const before = device(ANN).sent.length;
  call(BEN, CY);
  expect(link.callView()).toMatchObject({ endedReason: "update-required", updateRequired: { id: BEN, name: BEN } });
  expect(device(ANN).sent).toHaveLength(before);
  link.replica = null;
  call(BEN);
  expect(link.notices.at(-1)).toMatchObject({ why: expect.stringContaining("in no crew") });
});

it("gives up who rings in vain also after another has answered", () => {
  call(BEN, CY);
  answer(BEN);
  renew(CY, "");
  hangUp(BEN);
  expect(device(ANN).shown).toEqual(["answered", null, "left", "ringing"]);
  // An answer leaves the caller's ring limit running for the others, so Cy is given up at 60
  // seconds. The ended call is then shown for 10 more, which covers the last second here.
  pass(61_000);
  expect(device(ANN).shown).toEqual(["ended", "no-answer", "left", "no-answer"]);
});
