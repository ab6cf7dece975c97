/*
 * Tests the folder for frames between made devices that seal, encode and read with real keys and
 * tables, while the transport only collects what is put on it. A test sends on one device, carries
 * the collected frames over with `deliver`, and looks at what the other device took, sent or
 * logged. Much of it is about tables: frames written by one the reader lacks are held, the table
 * is asked for, and then the frames are read or dropped. The tests share one step, so its time and
 * its logs run on from each to the next.
 */
import { expect, it } from "vitest";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import { newCrewKey } from "../../sealing/crewKeys.ts";
import { FrameChannel, type FrameLedger } from "../../sealing/frameChannel.ts";
import { type EpochKeys, openEpoch, sealFrame } from "../../sealing/sealedFrame.ts";
import { encodeFrame } from "../../wire/crewFrame.ts";
import { BitReader, BitWriter } from "../../wire/perBits.ts";
import { DECODED_MAX } from "../../wire/perCodec.ts";
import { fingerprintOf, OWN_TABLE, type SchemaTable, tableOf, tableText } from "../../wire/schemaTable.ts";
import { WireTables } from "../../wire/wireTables.ts";
import type { WireType } from "../../wire/wireType.ts";
import type { Link } from "../linkState.ts";
import { frameFolder } from "./frameFolder.ts";

/**
 * The first test compares all the `crew-wire` logs so far and so has to stay first. Later ones
 * look at the last logs or for a single one.
 */
const c = new MadeStep();
const KEY = { crewId: "wild-duck", epoch: 1, key: newCrewKey(c.rand) };
const ADA = "0a0a0a0a0a0a";
const BEN = "0b0b0b0b0b0b";
const CY = "0c0c0c0c0c0c";

const ITEM = OWN_TABLE.types.get("Item") as Extract<WireType, { t: "choice" }>;

type Sent = readonly [channel: string, sealed: Uint8Array];

/** The frames of a device, with real keys and tables. What it puts on its way is in `sent`. */
function device(selfId: string, own: SchemaTable = OWN_TABLE) {
  let seq = 0;
  // Derived from the member's id: "0a0a0a0a0a0a" gives "0a" eight times. High waters are not
  // saved, so each device begins with none.
  const ledger = { selfId, dev: selfId.slice(0, 2).repeat(8), highWaters: {}, saveHighWaters: () => {} };
  const takeSeq = () => {
    seq += 1;
    return seq;
  };
  const channel = new FrameChannel({ ...ledger, takeSeq } as FrameLedger, new WireTables(new MadeStep(), own));
  channel.setEpochs([KEY]);
  const sent: Sent[] = [];
  const transport = {
    // Leaves out the step and keeps the channel and the sealed octets, which is what `deliver`
    // needs.
    put: (_: unknown, ...frame: Sent) => sent.push(frame),
    ...{ heard: () => 0, credit: () => {}, bridgeTick: () => {}, bridgeOffer: () => {} },
  };
  const { link: made, calls } = madeLink({ channel, transport: transport as never, vault: { selfId } as never });
  // CY is not among the members, on any device.
  const active = [ADA, BEN].map((id) => [
    id,
    { id, joinedAt: { wall: 0, logical: 0, actor: id }, status: { v: "active" } },
  ]);
  made.replica = { doc: { members: Object.fromEntries(active) } } as never;
  const folder = frameFolder(made);
  // The real operations are laid over the made link. What the folder does not provide, such as
  // `takePress`, is still recorded in `calls`.
  const link: Link = Object.assign(made, folder.ops);
  return { link, folder, calls, sent };
}

/**
 * Empties `sent`, so no frame is carried over twice. The result is what `received` answered for
 * each frame, in order.
 */
const deliver = (sent: Sent[], to: ReturnType<typeof device>) =>
  sent.splice(0).map(([channel, sealed]) => to.link.received(c, channel, sealed, "relay", null));

function tableWith(name: string, type: WireType): SchemaTable {
  // A name that is there already gets the new type and keeps its place in the map. The fingerprint
  // is made from the changed text, so the table differs from the own one in that too.
  const types = new Map([...OWN_TABLE.types, [name, type]]);
  return tableOf(fingerprintOf(tableText(types)), types);
}

/** A later build's: it knows one kind of item more. */
const laterTable = (moo: WireType = { t: "bool" }) => tableWith("Item", { ...ITEM, add: [...ITEM.add, ["moo", moo]] });

it("reads the frames of a later build as soon as their table has come, and no press in them grows younger", () => {
  const ada = device(ADA, laterTable());
  const ben = device(BEN);
  ada.link.send(c, "raise", { id: "press", age: 0 });
  expect(deliver(ada.sent, ben)).toEqual([false]);
  expect(ben.calls).toEqual([]);

  // Ben held the frame he could not read, and this step asks for its table. If none comes, he is
  // due again 3000 ms later.
  ben.link.tableStep(c.pass(200));
  expect(ben.sent).toHaveLength(1);
  expect(ben.folder.due?.()).toContain(c.m + 3000);
  deliver(ben.sent, ada);
  // Once the table is complete, the held press is read as well. It is handed on with the 200 ms it
  // waited, so its age of 0 is not taken for the present.
  expect(deliver(ada.sent, ben)).toEqual([true, true, true]);
  expect(ben.calls.filter(([name]) => name === "takePress")).toEqual([
    ["takePress", expect.objectContaining({ sender: ADA, kind: "raise" }), 200],
  ]);

  const actions = c.logs.filter(({ kind }) => kind === "crew-wire").map(({ action }) => action);
  expect(actions).toEqual(["unknown-table", "sent-table", "table"]);
  ada.link.send(c, "raise", { id: "again", age: 0 });
  expect(deliver(ada.sent, ben)).toEqual([true]);
});

it("sends a position in under 90 octets", () => {
  const { link, sent } = device(ADA);
  const place = { lat: 54.1234567, lon: -9.7654321, acc: 3.5, sog: 2.1, cog: 271.5 };
  link.send(c, "pos", { ...place, observedAt: c.t - 200, uncertaintyMs: 30 });
  // The position waits in a batch until it is due; 250 ms later it goes out as a single frame.
  link.flushDue(c.pass(250));
  expect(sent.map(([, sealed]) => sealed.length)).toEqual([79]);
});

/**
 * With equal bounds neither the length nor the 7 takes a bit. Three levels make 65,535 × 65,535 ×
 * 65,535 values, about 2.8 × 10^14, out of no input at all.
 */
const lists = (of: WireType): WireType => ({ t: "seqOf", lb: 65_535, ub: 65_535, of });
/** A value of no octets, and without an end. */
const ENDLESS = lists(lists(lists({ t: "int", lb: 7, ub: 7 })));

/** How often bits are read while it runs. */
function readsOf(run: () => void): number {
  // Each of its millions of calls would be kept by a mock.
  const { get } = BitReader.prototype;
  let reads = 0;
  // Replaced on the prototype, so the reads of all readers count, whoever makes them. It is a
  // `function` because it needs the reader as `this`.
  BitReader.prototype.get = function (count) {
    reads += 1;
    return get.call(this, count);
  };
  try {
    run();
  } finally {
    // Put back even when the run throws, or later tests would go on through the counter.
    BitReader.prototype.get = get;
  }
  return reads;
}

it("tries few of the frames that a table of endless lists makes of some octets, and none a second time", () => {
  const frame = OWN_TABLE.types.get("Frame") as Extract<WireType, { t: "seq" }>;
  // Put first in the frame, so that reading runs into the endless lists before it reaches anything
  // else.
  const table = tableWith("Frame", { ...frame, root: [["x", ENDLESS, false], ...frame.root] });
  const ben = device(BEN);
  const keys = openEpoch(KEY);
  const hold = () => {
    // Short ones hold little anyway: only long ones show that all frames of a step share what it may read.
    for (let i = 0; i < 50; i += 1) {
      // Sealed with the crew's real key, so the frames can only fail at their table or at what it
      // makes of the zeros.
      ben.link.received(c, keys.channel, sealFrame(keys, c.rand(12), table, new Uint8Array(9000)), "lan", null);
    }
  };
  hold();
  const ada = device(ADA);
  // Ada herself writes by the own table, so Ben can read the parts of the bad one.
  for (const part of new WireTables(c, table).ownParts()) ada.link.send(c, "wire-table", part, { urgent: true });
  // The limit is for all 50 held frames together. An allowance for each of them could come to many
  // times as much.
  expect(readsOf(() => deliver(ada.sent, ben))).toBeLessThan(1.5 * DECODED_MAX);
  expect(c.logs.slice(-2)).toMatchObject([
    { action: "table-refused" },
    { action: "dropped", n: 50, why: "unreadable" },
  ]);
});

it("reads no more of a short frame than it can carry, by whatever table", () => {
  const table = laterTable(ENDLESS);
  const ben = device(BEN);
  // Kept directly, without the exchange: here the frame is tried as soon as it comes.
  ben.link.channel.tables.keep(c, table);
  const head = { sender: ADA, dev: "ab".repeat(8), seq: 1, hlc: c.t };
  // Written by hand, as an endless value cannot be encoded. `moo` was appended to the additions,
  // so its place is the old length of that list. 1 + 1 + 6 + 8 + 8 bits make three octets.
  const moo = new BitWriter();
  // An addition, its place among them, and its one octet.
  for (const [value, bits] of [
    [1, 1],
    [0, 1],
    [ITEM.add.length, 6],
    [1, 8],
    [0, 8],
  ] as const)
    moo.put(value, bits);
  const sealed = sealFrame(openEpoch(KEY), c.rand(12), table, encodeFrame(head, [moo.finish()], table));
  const [{ channel }] = ben.link.channel.open as [EpochKeys];
  // The bound goes by the frame's own length, not by what the table promises.
  expect(readsOf(() => ben.link.received(c, channel, sealed, "lan", null))).toBeLessThan(50 * sealed.length);
});

it("refuses a table by which none of the waiting frames opens", () => {
  const later = laterTable();
  const ben = device(BEN);
  // Its table's fingerprint begins like that of another.
  const other = device(ADA, tableOf(`${later.id}00000000`, later.types));
  other.link.send(c, "cam", {});
  deliver(other.sent, ben);
  const cy = device(CY, later);
  ben.link.tableStep(c);
  deliver(ben.sent, cy);
  deliver(cy.sent, ben);
  expect(c.logs).toContainEqual({
    kind: "crew-wire",
    action: "table-refused",
    id: later.id,
    from: CY,
    why: "frames",
  });
  expect(ben.link.otherFormats(c.m + 10_000)).toEqual([{ from: CY }]);
  // Dropping the crew clears the wanted tables, and with them what was said about other formats.
  ben.folder.crewDropped?.(c);
  expect(ben.link.otherFormats(c.m + 10_000)).toEqual([]);
});
