/*
 * Sets two crew members' channels against each other: one seals a frame, the other takes it, and
 * the result shows whether it was accepted, for whom and as what. Each member has a ledger in
 * memory, whose numbers the tests read, replace or hand on to a device made anew. Both members are
 * made afresh before each test, while the two keys and the step `c` are shared by the whole file.
 * One group rebuilds the sealing with Node's own crypto and compares the bytes both ways.
 */
import { createCipheriv, createDecipheriv, hkdfSync } from "node:crypto";
import { beforeEach, describe, expect, test } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { fromB64url, hex, joinedBytes, unhex, utf8 } from "../../../bytes.ts";
import { encodeFrame } from "../wire/crewFrame.ts";
import { OWN_TABLE, tableOf, WIRE_PAST } from "../wire/schemaTable.ts";
import { encodeItem, jsonItem } from "../wire/wireItems.ts";
import { WireTables } from "../wire/wireTables.ts";
import type { WireBits } from "../wire/wireType.ts";
import { newCrewKey } from "./crewKeys.ts";
import { FrameChannel, type HighWaters, type SealedOut, type TakenFrame } from "./frameChannel.ts";
import type { EpochKey } from "./sealedFrame.ts";

const ADA = "0a0a0a0a0a0a";
const BEN = "0b0b0b0b0b0b";
const DEV = "0102030405060708";
const AT = 1_750_000_000_000;

const c = new MadeStep();
const [first, second]: [EpochKey, EpochKey] = [
  { crewId: "wild-duck", epoch: 1, key: newCrewKey(c.rand) },
  { crewId: "wild-duck", epoch: 2, key: newCrewKey(c.rand) },
];

/** A device's numbers. */
class Ledger {
  /**
   * The same for both members: only the member id in front of it keeps their numbers apart in the
   * window.
   */
  readonly dev = DEV;
  seq = 0;
  highWaters: HighWaters;
  saved = 0;
  readonly selfId: string;
  constructor(selfId: string, highWaters: HighWaters = {}) {
    this.selfId = selfId;
    this.highWaters = highWaters;
  }
  /**
   * Counts from 1, because 0 tells `sealWire` that no number could be stored.
   */
  takeSeq = () => {
    this.seq += 1;
    return this.seq;
  };
  saveHighWaters = (_: unknown, highWaters: HighWaters) => {
    this.highWaters = highWaters;
    this.saved += 1;
  };
}

function device(id: string, keys: readonly EpochKey[] = [first], highWaters?: HighWaters) {
  const ledger = new Ledger(id, highWaters);
  const channel = new FrameChannel(ledger, new WireTables(new MadeStep()));
  // The first key also makes the replay window out of the ledger's high waters, so these must be
  // in place before this call.
  channel.setEpochs(keys);
  return { ledger, channel };
}

const bits = (kind: "cam" | "clock-query", table = OWN_TABLE) => encodeItem(kind, { id: "q" }, AT, table) as WireBits;

let ada: ReturnType<typeof device>;
let ben: ReturnType<typeof device>;
beforeEach(() => {
  ada = device(ADA);
  ben = device(BEN);
});

function sent(from: typeof ada, how?: Parameters<FrameChannel["sealWire"]>[3]) {
  // The item is encoded by the same table that the frame is sealed under.
  const out = from.channel.sealWire(c, AT, [bits("cam", how?.table)], how);
  if (!out) throw new Error("not sealed");
  return out;
}
const taken = (by: typeof ada, { channel, sealed }: ReturnType<typeof sent>) => by.channel.take(c, channel, sealed);

test("a frame is read once by each other member, and its copy tells of its way alone", () => {
  const frame = sent(ada);
  const head = { sender: ADA, dev: DEV, seq: 1, hlc: AT };
  expect(taken(ben, frame)).toEqual({
    head,
    items: [{ ...head, kind: "cam", body: { id: "q" } }],
    ...{ forMe: true, stale: false, dup: false },
  });
  // Number 1 again: 1 > 1 - 8, so the window calls it a copy, and `forMe` turns false although the
  // frame is for everybody.
  expect(taken(ben, frame)).toMatchObject({ head, forMe: false, dup: true });
  expect(taken(ada, frame)).toBeNull();

  // A frame for another member is still opened and its number counted; only `forMe` tells that it
  // is not meant for ben.
  const only = sent(ada, { to: "0c0c0c0c0c0c" });
  expect(taken(ben, only)).toMatchObject({ forMe: false, dup: false, head: { to: "0c0c0c0c0c0c" } });
  expect(taken(ben, sent(ada, { to: BEN }))).toMatchObject({ forMe: true });
});

test("a position alone is under 90 bytes", () => {
  const pos = { lat: 54, lon: -9.5, acc: 4.2, sog: 0.31, cog: 271.5, observedAt: AT - 1200, uncertaintyMs: 8 };
  // 33 bytes are fixed: 5 of header, 12 of nonce and 16 of tag. That leaves at most 56 for the
  // head and the position.
  expect(ada.channel.sealWire(c, AT, [encodeItem("pos", pos, AT) as WireBits])?.sealed.length).toBeLessThan(90);
});

describe("keys", () => {
  test("earlier ones stay open, and each is known by its channel", () => {
    const late = sent(ada);
    // Two removals at once gave both keys the same number.
    const twin = { ...second, epoch: first.epoch };
    ben.channel.setEpochs([twin, first]);
    ada.channel.setEpochs([twin]);
    // What comes under any key but the first in the list is stale. The window is not asked about
    // its number, so `dup` stays false.
    expect(taken(ben, late)).toMatchObject({ stale: true, dup: false });
    expect(taken(ben, sent(ada))).toMatchObject({ stale: false });
    expect(ben.channel.open.map(({ key }) => key)).toEqual([twin.key, first.key]);

    const answer = sent(ben, { channel: late.channel });
    // ben can still seal under the earlier key by naming its channel, but ada has dropped that key
    // and finds none for it.
    expect([answer.channel, taken(ada, answer)]).toEqual([late.channel, null]);
    ada.channel.setEpochs([first]);
    expect(taken(ada, answer)).toMatchObject({ forMe: true });
  });

  test("without a key or a number nothing is sealed", () => {
    // The key is looked up before a number is taken, so this refusal uses none up.
    expect(ada.channel.sealWire(c, AT, [], { channel: "00" })).toBeNull();
    expect(ada.ledger.seq).toBe(0);
    ada.ledger.takeSeq = () => 0;
    expect(ada.channel.sealWire(c, AT, [])).toBeNull();
    ben.channel.setEpochs([]);
    expect([ben.channel.sealWire(c, AT, []), ben.channel.open, ben.ledger.seq]).toEqual([null, [], 0]);
  });

  test("a frame is bound to its crew, its number and its table", () => {
    const frame = sent(ada);
    // The key is the same, so the channel matches and the frame gets as far as being opened. It
    // fails there, on the crew id and number that it is bound to.
    for (const changed of [{ crewId: "wild-goose" }, { epoch: 9 }]) {
      const other = device(BEN, [{ ...first, ...changed }]);
      expect(other.channel.owns(frame.channel)).toBe(true);
      expect(taken(other, frame)).toBeNull();
    }
    // The header carries only the first 8 digits of a fingerprint, which these two tables share.
    // The whole fingerprint is in the bound data and tells them apart.
    const alike = tableOf(`${OWN_TABLE.id}00000000`, OWN_TABLE.types);
    expect(ben.channel.opens(frame.channel, frame.sealed, alike)).toBeNull();
    expect(ben.channel.opens(frame.channel, frame.sealed, OWN_TABLE)).toBe(true);
    // Now one id stands for two tables. `take` hands both on, and the one that does not fit must
    // not hide the other.
    ben.channel.tables.keep(c, alike);
    expect(taken(ben, frame)).toMatchObject({ forMe: true });
  });
});

test("an item whose kind is no word is left out", () => {
  const items = ["cam", "Cam", "c m", "hb2"].map((kind) => jsonItem(kind, {}) as WireBits);
  const frame = ada.channel.sealWire(c, AT, items) as SealedOut;
  expect((taken(ben, frame) as TakenFrame).items.map(({ kind }) => kind)).toEqual(["cam"]);
});

test("each table of an earlier build is read, and an unknown one is named", () => {
  for (const table of WIRE_PAST) expect(taken(ben, sent(ada, { table }))).toMatchObject({ forMe: true });
  const newer = tableOf("0123456789abcdef", OWN_TABLE.types);
  // The table is looked up before the frame is opened, so the answer comes from the header alone:
  // the first 8 of the 16 digits.
  expect(taken(ben, sent(ada, { table: newer }))).toEqual({ schemaId: "01234567" });
});

describe("bytes on the way", () => {
  // The words are written out here: a label changed in `LABELS` makes these tests fail, where one
  // read from there would change along with it.
  const frameKey = Buffer.from(hkdfSync("sha256", fromB64url(first.key), "", "quillomarn crew frame", 32));
  const bound = joinedBytes([utf8("quillomarn-crew-frame2|wild-duck|1|"), OWN_TABLE.fpBytes]);

  test("the platform opens and seals them too", () => {
    const { channel, sealed } = sent(ada);
    // Byte 0 is the version, 1 to 4 the table's id, 5 to 16 the nonce; the last 16 are the tag,
    // and what is sealed lies between.
    expect(hex(sealed.subarray(0, 5))).toBe(`02${OWN_TABLE.id}`);
    const opening = createDecipheriv("aes-256-gcm", frameKey, sealed.subarray(5, 17)).setAAD(bound);
    opening.setAuthTag(sealed.subarray(-16));
    const plain = Buffer.concat([opening.update(sealed.subarray(17, -16)), opening.final()]);
    const head = { sender: ADA, dev: DEV, seq: 1, hlc: AT };
    expect(plain.toString("hex")).toBe(hex(encodeFrame(head, [bits("cam")])));

    const nonce = c.rand(12);
    const sealing = createCipheriv("aes-256-gcm", frameKey, nonce).setAAD(bound);
    // ben has taken nothing from ada yet, so 8 is new to him although 1 to 7 never came.
    const body = [sealing.update(encodeFrame({ ...head, seq: 8 }, [])), sealing.final(), sealing.getAuthTag()];
    const theirs = joinedBytes([[2], unhex(OWN_TABLE.id), nonce, ...body]);
    expect(ben.channel.take(c, channel, theirs)).toMatchObject({ head: { seq: 8 }, items: [] });
  });

  test("that are no frame give nothing", () => {
    const { channel, sealed } = sent(ada);
    const changed = (at: number) => sealed.map((byte, i) => (i === at ? byte ^ 1 : byte));
    const sized = (size: number) => Uint8Array.from({ length: size }, (_, i) => sealed[i] ?? 0);
    // One flipped bit in the first byte, the nonce, further on and in the tag; then wrong lengths,
    // cut short or filled up with zeros. 33 bytes hold header, nonce and tag with nothing between
    // them.
    const bad = [changed(0), changed(9), changed(40), changed(sealed.length - 1), sized(32), sized(33), sized(48_001)];
    for (const bytes of bad) expect(ben.channel.take(c, channel, bytes)).toBeNull();
    expect(ben.channel.take(c, "00", sealed)).toBeNull();
    // The refused ones must not have used up number 1, or this would be a copy with `forMe` false.
    expect((ben.channel.take(c, channel, sealed) as TakenFrame).forMe).toBe(true);
  });
});

test("what was taken is stored once a minute, and outlives a restart", () => {
  const step = new MadeStep();
  const frames = [sent(ada), sent(ada), sent(ada)] as const;
  expect(ben.channel.due()).toBeNull();
  // The first is taken at 1,000 and sets the time to 61,000; the second, at 2,000, does not move
  // it. The passes below reach 60,999, which is too early, and then 61,000.
  for (const { channel, sealed } of frames.slice(0, 2)) ben.channel.take(step.pass(1000), channel, sealed);
  expect(ben.channel.due()).toBe(61_000);
  ben.channel.tick(step.pass(58_999));
  expect(ben.ledger.saved).toBe(0);
  ben.channel.tick(step.pass(1));
  // `tick` has just stored them, so this finds nothing due and `saved` stays at 1.
  ben.channel.flush(step);
  const stored = { [`${ADA}.${DEV}.${frames[0].channel}`]: 2 };
  expect([ben.ledger.saved, ben.ledger.highWaters, ben.channel.due()]).toEqual([1, stored, null]);

  // An earlier build stored them without their key.
  for (const highWaters of [stored, { [`${ADA}.${DEV}`]: 2 }]) {
    const again = device(BEN, [first], highWaters);
    // 1 and 2 are not above the stored 2 and count as copies, being less than 8 behind it; 3 is
    // new.
    expect(frames.map((frame) => (taken(again, frame) as TakenFrame).dup)).toEqual([true, true, false]);
    // The window was made with the first key and keeps the stored 2 under that channel, so number
    // 1 under the second key is new.
    again.channel.setEpochs([second, first]);
    expect(taken(again, sent(device(ADA, [second])))).toMatchObject({ head: { seq: 1 }, stale: false, dup: false });
  }
});
