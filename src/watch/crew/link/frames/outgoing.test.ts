/*
 * Checks how `send`, `flushDue` and `inGridFrame` gather items into frames, and when each frame
 * leaves. The stubbed channel encodes real frames and the stubbed transport decodes them again, so
 * `sent` shows what really got into a frame and not what was asked for. Time moves only through
 * `c.pass`. Most tests use `step`, which moves it, sends, flushes what is due and returns the
 * frames of that step.
 */
import { describe, expect, it } from "vitest";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import type { Replica } from "../../document/replica.ts";
import type { Vault } from "../../identity/vault.ts";
import type { FrameChannel } from "../../sealing/frameChannel.ts";
import type { FrameRoute } from "../../transport/routes.ts";
import type { Transport } from "../../transport/transport.ts";
import { decodeFrame, encodeFrame } from "../../wire/crewFrame.ts";
import type { ItemKind } from "../../wire/crewItem.ts";
import { OWN_TABLE } from "../../wire/schemaTable.ts";
import type { SendHow } from "../linkState.ts";
import { flushDue, inGridFrame, newOutgoing, sealOut, send } from "./outgoing.ts";

const IDS = ["0a0a0a0a0a0a", "0b0b0b0b0b0b", "0c0c0c0c0c0c"] as const;
const [ME, ADA, BEN] = IDS;
const pos = { lat: 54, lon: -9, acc: null, sog: null, cog: null, observedAt: 1_750_000_000_000, uncertaintyMs: 1 };

/** A link with two other members. What it sends is in `sent`: the kinds of a frame, its route and its one reader. */
function outgoing() {
  const c = new MadeStep();
  const sent: { readonly kinds: string; readonly route: FrameRoute; readonly only?: string; readonly m: number }[] = [];
  const members = Object.fromEntries(
    IDS.map((id, wall) => [id, { id, joinedAt: { wall, logical: 0, actor: id }, status: { v: "active" } }]),
  );
  const channel: Partial<FrameChannel> = {
    sealWire: (_, hlc, items, how) => {
      // The sender, device and number are fixed, since these tests look only at the items and at
      // the one reader.
      const head = { sender: ME, dev: "00".repeat(8), seq: 1, hlc, ...(how?.to && { to: how.to }) };
      return { channel: how?.channel ?? "now", sealed: encodeFrame(head, items) };
    },
  };
  const transport: Partial<Transport> = {
    put: (_, name, sealed, route) => {
      const frame = decodeFrame(sealed, OWN_TABLE);
      // The name of the channel is put in front only when it is not the present one, as in "old
      // doc".
      const kinds = [...(name === "now" ? [] : [name]), ...(frame?.items ?? []).map(({ kind }) => kind)].join(" ");
      sent.push({ kinds, route, ...(frame?.head.to && { only: frame.head.to }), m: c.m });
    },
  };
  const { link: made } = madeLink({
    vault: { selfId: ME } as Vault,
    replica: { doc: { members } as unknown as CrewDoc } as Replica,
    channel: channel as FrameChannel,
    transport: transport as Transport,
    gridIndex: () => 7,
  });
  const link = Object.assign(made, newOutgoing());
  /** A step of the link, `ms` after the one before: what is sent in it, then what is due. */
  const step = (ms: number, ...items: readonly (readonly [ItemKind, SendHow?, object?])[]) => {
    c.pass(ms);
    // A batch counts as having gathered only if an item joins in a later step than the one that
    // opened it, so the number has to move with each step.
    link.steps += 1;
    for (const [kind, how, body = kind === "pos" ? pos : {}] of items) send(link, c, kind, body as never, how);
    flushDue(link, c);
    // `splice(0)` empties `sent`, so a frame is reported by one step only.
    return sent.splice(0).map(({ kinds, route, only }) => [kinds, route, ...(only ? [only] : [])]);
  };
  return { link, c, step, sent };
}

describe("items to the same members share a frame", () => {
  it("which goes after a quarter of a second, or with the first item that does not wait", () => {
    const { step } = outgoing();
    // Two routes make two batches, each with its own 250 ms. Nothing is due yet.
    expect(step(0, ["pos"], ["pos", { to: [ADA] }])).toEqual([]);
    // Joins the batch for everybody at 100 ms without moving its due time, so that still leaves at
    // 250 ms: not at the 249 of the next step, but at the one after.
    expect(step(100, ["inst", {}, { readings: {} }])).toEqual([]);
    expect(step(149)).toEqual([]);
    expect(step(1)).toEqual([
      ["pos inst", {}],
      ["pos", { to: [ADA] }],
    ]);
    expect(step(10, ["pos"])).toEqual([]);
    // "doc" does not wait and takes the waiting "pos" along. That needs `urgent: false`: an urgent
    // route has its own key and so its own batch.
    expect(step(10, ["doc", { urgent: false }])).toEqual([["pos doc", {}]]);
  });

  it("unless it would be too long", () => {
    const { step } = outgoing();
    const long = { readings: { x: "x".repeat(5000) }, attitudeHistory: [{}] };
    const chat = ["cam", { urgent: false }, { b: "x".repeat(5000) }] as const;
    // Together the two pass `FRAME_FULL_BYTES`, so "ais" leaves first and "cam" opens a new batch,
    // which goes at once because "cam" does not wait.
    expect(step(0, ["ais", {}, { m: 0, long }], chat)).toEqual([
      ["ais", {}],
      ["cam", {}],
    ]);
    // 255 names of three letters with 254 spaces between them make 1019 characters. The 256th item
    // finds the frame full, sends it and opens the next one, which leaves 250 ms later.
    expect(step(1000, ...Array.from({ length: 256 }, () => ["pos"] as const))[0]?.[0]).toHaveLength(255 * 4 - 1);
    expect(step(250)).toEqual([["pos", {}]]);
  });

  it("but a stream that never meets another is not kept waiting for it", () => {
    const { step, sent, c } = outgoing();
    const leaves: number[] = [];
    for (let second = 0; second < 4; second += 1) {
      const fixM = c.m;
      // One fix a second: sent at 0 ms, with a look at what is due at 250 ms and at 1000 ms.
      for (const ms of [0, 250, 750]) {
        const items = ms === 0 ? [["pos"] as const] : [];
        if (step(ms, ...items).length > 0) leaves.push(c.m - fixM);
      }
    }
    // The first two frames wait in vain and bring `lone` to 2. From the third on, the batch is due
    // in the step that opens it, since the last frame left at least 250 ms earlier.
    expect(leaves).toEqual([250, 250, 0, 0]);
    // One that gathers something waits again.
    step(0, ["pos"]);
    // Only 100 ms after the last frame, so this one waits in spite of `lone`. The "inst" that
    // joins in the next step sets `lone` back to 0.
    step(100, ["pos"]);
    step(10, ["inst", {}, { readings: {} }]);
    expect(step(240)).toEqual([["pos inst", {}]]);
    step(1000, ["pos"]);
    expect(sent).toEqual([]);
    // A second later the stream is no longer taken for a lone one, so "pos" waits its 250 ms
    // again.
    expect(step(250)).toHaveLength(1);
  });
});

it("sends alone what one member reads, or what goes under an earlier key", () => {
  const { step } = outgoing();
  expect(
    step(0, ["pos"], ["hist", { only: ADA }, { b: "" }], ["call", { only: BEN }], ["doc", { channel: "old" }]),
  ).toEqual([
    ["hist", { to: [ADA] }, ADA],
    ["call", { to: [BEN], urgent: true }, BEN],
    ["old doc", { urgent: true }],
  ]);
  // A route to nobody sends nothing, and the "pos" from before goes on waiting.
  expect(step(0, ["pos", { to: [] }], ["lnk", { to: [] }])).toEqual([]);
  // "hb" adds no item of its own, but it does not wait and so sends the "pos" on the same route. A
  // list that names all the others becomes the route to everybody.
  expect(step(0, ["hb"], ["lnk", { to: [BEN, ADA] }])).toEqual([
    ["pos", {}],
    ["lnk", { urgent: true }],
  ]);
});

it("puts all of the grid's tick into one frame, and notes who was spoken to", () => {
  const { link, c, step, sent } = outgoing();
  // While `holding` is set, "clock-query" and "hb" do not flush, although they are not kinds that
  // wait. The frame leaves once the callback has returned.
  inGridFrame(link, c, () => {
    send(link, c, "pos", pos, { to: [ADA], grid: true });
    send(link, c, "clock-query", { id: "" }, { grid: true });
    send(link, c, "hb", null, { grid: true });
    expect(sent).toEqual([]);
  });
  expect(sent.map(({ kinds, route }) => [kinds, route])).toEqual([
    ["pos clock-query", { to: [ADA], urgent: true, beat: true }],
  ]);
  // 7 is the tick that the stubbed `gridIndex` gives.
  expect([...link.lastToGrid]).toEqual([
    [ADA, 7],
    [BEN, 7],
  ]);

  const broken = () => {
    send(link, c, "lnk", { have: 0, need: 0, reach: 0, use: [] }, { grid: true });
    throw new Error("broken");
  };
  sent.length = 0;
  expect(() => inGridFrame(link, c, broken)).toThrow("broken");
  // The flush comes after the `finally` and is not reached when the callback throws, but `holding`
  // is cleared. Left set, it would keep later items from flushing their batch at once.
  expect([sent, link.holding]).toEqual([[], false]);
  // The "lnk" stayed in its batch, which got a due time on opening like any other.
  expect(step(250)).toHaveLength(1);
});

it("tells when nothing could be sealed", () => {
  const { link, c } = outgoing();
  Object.assign(link.channel, { sealWire: () => null });
  // "cam" and `sealOut` try to seal at once and fail. "pos" only joins a batch, so its `send`
  // cannot tell yet.
  expect([send(link, c, "cam", {}), sealOut(link, c, c.t, []), send(link, c, "pos", pos)]).toEqual([
    false,
    false,
    true,
  ]);
  // `send` notes the time as soon as the item is in a batch, before anything is sealed. The clock
  // of this step stands at 0.
  expect(link.lastToM.get(BEN)).toBe(0);
});
