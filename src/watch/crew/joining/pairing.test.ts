/*
 * Plays pairings between made devices, from the code of an invite to the crew in the joiner's
 * hands, and checks how each attempt ends. A `Device` is the host of its own `Pairing`: what that
 * posts waits in `posted` until another device calls `hear`, so a test decides which messages
 * arrive and in what order. Time moves by `pass`, separately for each device. The usual path is
 * `invite`, `join`, then `hear` by the inviter, by the joiner and again by the inviter.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { madeCrewDoc, wrote } from "../../../../test/made/madeCrewDoc.ts";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { b64url, fromB64url, utf8 } from "../../../bytes.ts";
import { newEcKeyPair } from "../../../crypto.ts";
import type { CrewHandoff } from "../document/crewRecord.ts";
import { lineRecord } from "../lanRuntime/lanRecord.ts";
import { newDeviceKeyPair, sharedTag } from "../sealing/deviceKeys.ts";
import { BOX_USES } from "../sealing/labels.ts";
import { type SealedBox, sealBox } from "../sealing/sealedBox.ts";
import { lineText } from "../transport/lanLine.ts";
import { decodeCrewInvite, encodeCrewInvite } from "./inviteCode.ts";
import { type Joiner, Pairing, type PairingHost } from "./pairing.ts";
import { type PairingBody, PairingChannel, type PairingEnvelope } from "./pairingChannel.ts";

const [ANN, BEN, CAT] = ["0a0a0a0a0a0a", "0b0b0b0b0b0b", "0c0c0c0c0c0c"];
/**
 * 43 characters are 32 bytes in base64url, and the final A leaves the spare bits at zero.
 * `KEY.slice(21)` below is the last 22 characters, which decode to the 16 bytes that a secret and
 * a key hash need.
 */
const KEY = `${"k".repeat(42)}A`;

type Post = readonly [channel: string, message: object];

/** A device whose messages wait in `posted` until a test delivers them. */
class Device implements PairingHost {
  readonly c = new MadeStep();
  readonly selfId: string;
  readonly selfName: string;
  readonly devicePub: string;
  readonly pairing: Pairing;
  posted: Post[] = [];
  /**
   * What `crewFor` answers. With null the inviter posts nothing; "refused" turns into the crew
   * once the call comes with `replace`.
   */
  crew: CrewHandoff | "refused" | null = null;
  readonly asked: (readonly [Joiner, boolean])[] = [];
  readonly taken: CrewHandoff[] = [];
  takes = true;

  constructor(selfId: string, selfName: string) {
    this.selfId = selfId;
    this.selfName = selfName;
    // Draws 97, 98 or 99 bytes first, by the letter in the id, so that random sources which start
    // alike still give each device keys of its own.
    this.c.rand(selfId.charCodeAt(1));
    this.devicePub = newDeviceKeyPair(this.c.rand).pub;
    this.pairing = new Pairing(this);
  }

  /**
   * This and the functions below are fields, which are set before the constructor's body runs, so
   * `Pairing` is given a complete host.
   */
  deviceClock = () => ({ wall: 7, logical: 0, actor: this.selfId });
  crewFor = (_: unknown, joiner: Joiner, replace: boolean) => {
    this.asked.push([joiner, replace]);
    return this.crew === "refused" && replace ? handoff : this.crew;
  };
  takeCrew = (_: unknown, crew: CrewHandoff) => {
    if (this.takes) this.taken.push(crew);
    return this.takes;
  };
  post = (_: unknown, ...post: Post) => this.posted.push(post);

  pass(ms: number): this {
    // One tick after the whole jump, not one for each moment in between. The tests therefore stop
    // a millisecond short of a limit and then pass the last one.
    this.c.pass(ms);
    this.pairing.tick(this.c);
    return this;
  }

  /** Takes what waits at the other; answers which of it was of a pairing here. */
  hear(other: Device): boolean[] {
    // Empties the other's queue, so a message is delivered once and to one device.
    const posts = other.posted.splice(0);
    return posts.map(([channel, message]) => this.pairing.receive(this.c, channel, message));
  }

  invite(): string {
    this.pairing.createInvite(this.c);
    return this.pairing.view.code ?? "";
  }
}

const handoff: CrewHandoff = { crewId: "c1", epoch: 0, key: KEY, doc: madeCrewDoc(ANN, BEN) };

let ann: Device;
let ben: Device;
let cat: Device;
beforeEach(() => {
  [ann, ben, cat] = [new Device(ANN, "Ann"), new Device(BEN, "Ben"), new Device(CAT, "Cat")];
  ann.crew = handoff;
});

it("hands the crew to whoever has the code, and both tell with whom they paired", () => {
  ben.pairing.join(ben.c, ann.invite());
  expect(ben.pairing.view).toMatchObject({ phase: "joining", with: ANN, withName: "Ann", joined: null });
  expect(ben.pairing.channels).toEqual(ann.pairing.channels);
  expect([ann.hear(ben), ben.hear(ann)]).toEqual([[true], [true]]);
  expect(ann.asked).toEqual([[{ id: BEN, name: "Ben", key: ben.devicePub, clock: ben.deviceClock() }, false]]);
  expect(ben.taken).toEqual([handoff]);
  expect([ann.hear(ben), ann.pairing.view]).toMatchObject([
    [true],
    { phase: "inviting", joined: BEN, withName: "Ben", end: null },
  ]);
  expect(ben.pairing.view).toMatchObject({ phase: "idle", joined: ANN, with: ANN, end: null });
  // After taking the crew, Ben tells so again at 1000 and 3000 ms. His channel is still open at
  // 3999 ms and gone at 4000.
  const told = [999, 1, 1999, 1, 999].map((ms) => ben.pass(ms).posted.splice(0).length);
  expect([told, ben.pairing.channels.length]).toEqual([[0, 1, 0, 1, 0], 1]);
  expect([ben.pass(1).pairing.channels, ben.pairing.due()]).toEqual([[], null]);
});

it("asks at once, every five seconds, and when a way comes up; each join is answered with the same crew", () => {
  ben.pairing.join(ben.c, ann.invite());
  expect(ben.pairing.due()).toBe(ben.c.m + 5000);
  // Nothing is delivered in between, so the lengths add up: one join at once and a second at 5000
  // ms.
  expect([4999, 1].map((ms) => ben.pass(ms).posted.length)).toEqual([1, 2]);
  ben.pairing.ready(ben.c);
  expect([ann.hear(ben), ann.asked.length, ann.posted.length]).toEqual([[true, true, true], 1, 3]);
  // Drops two of the three answers, to show that the last one alone is enough.
  ann.posted = ann.posted.slice(2);
  ben.hear(ann);
  expect(ben.taken).toHaveLength(1);
});

// Cat joins with a code that Ben has used. Ann's first answer to her is kept back, then forged
// messages are delivered, and after them Ann's real answer to the second join.
it("tells a second device that the code is used; nobody else who has the code can say so, or hand over a crew", () => {
  const code = ann.invite();
  // The secret in the code is all it takes to open this channel, so whoever has the code can read
  // and write on it.
  const line = new PairingChannel(decodeCrewInvite(code).secret);
  const read = ({ posted }: Device) => posted.map(([, message]) => line.open(message, "")).at(-1) as PairingEnvelope;
  const other = newEcKeyPair(ben.c.rand);
  ben.pairing.join(ben.c, code);
  ann.hear(ben);
  ann.posted = [];
  cat.pairing.join(cat.c, code);
  ann.hear(cat);
  const earlier = read(ann);
  ann.posted = [];
  // Five seconds bring Cat's second join. The kept answer belongs to the first one.
  cat.pass(5000);
  const join = read(cat);
  if (join.k !== "join" || earlier.k !== "used") throw new Error("no join, or no answer");

  const { sid } = join;
  const tag = sharedTag(other.priv, fromB64url(join.epk), utf8(`used|${sid}`)) as Uint8Array;
  const box = sealBox(ben.c.rand, join.epk, utf8(JSON.stringify(handoff)), BOX_USES.handOver, other) as SealedBox;
  // The first has a correct tag, but of a key that is not the inviter's. The second has the
  // inviter's key with the tag for the earlier join. The third is a box sealed with the foreign
  // key.
  const forged: readonly PairingBody[] = [
    { k: "used", pk: b64url(other.pub), mac: b64url(tag) },
    { k: "used", pk: earlier.pk, mac: earlier.mac },
    { k: "crew", box },
  ];
  for (const [ts, body] of forged.entries()) {
    const message = line.seal(ben.c, { ...body, sid, from: ANN, ts });
    // True says that the message was of this pairing, not that it was believed: Cat is still
    // joining afterwards and has taken nothing.
    expect(cat.pairing.receive(cat.c, line.topic.channel, message)).toBe(true);
  }
  expect([cat.pairing.view.phase, cat.taken]).toEqual(["joining", []]);

  ann.hear(cat);
  cat.hear(ann);
  expect(cat.pairing.view).toMatchObject({ phase: "idle", end: "used", joined: null });
});

it("refuses a member that came back as another device, until the user lets it in", () => {
  ann.crew = "refused";
  const code = ann.invite();
  // Uses the same code each time, as a refusal does not use up the invite.
  const tryJoin = () => {
    ben.pairing.join(ben.c, code);
    ann.hear(ben);
    ben.hear(ann);
    return [ben.pairing.view.end, ann.pairing.view.refused];
  };
  expect(tryJoin()).toEqual(["refused", BEN]);
  // Names a device that was not refused, so the next try ends as the first did.
  ann.pairing.replaceRefused(CAT);
  expect(tryJoin()).toEqual(["refused", BEN]);
  ann.pairing.replaceRefused(BEN);
  expect([tryJoin(), ben.taken.length]).toEqual([[null, null], 1]);
});

it("hands over a long document in its small form, which fits a line of the local network", () => {
  // 32 members in all, with Ben last. The crew he takes has just Ann and himself as members, and
  // Ann's key is still there.
  const long = { doc: madeCrewDoc(ANN, ...Array.from({ length: 30 }, (_, i) => `0d0d0d0d0d${i + 10}`), BEN) };
  ann.crew = { ...handoff, ...long, doc: wrote(long.doc, ANN, { key: "K".repeat(87), label: "Tablet" }, 50) };
  ben.pairing.join(ben.c, ann.invite());
  ann.hear(ben);
  const [[channel, message]] = ann.posted as [Post];
  expect(lineRecord(lineText(ann.c, channel, message))).toBeDefined();
  ben.hear(ann);
  expect(Object.keys(ben.taken[0]?.doc.members ?? {})).toEqual([ANN, BEN]);
  expect(ben.taken[0]?.doc.members[ANN]?.key?.v).toBe("K".repeat(87));
});

describe("how an attempt ends", () => {
  it("for a code that is none, or the device's own", () => {
    // Fails in decoding: the last two characters, LO, make 21 + 24 × 44 = 1077, which is more than
    // one byte can hold.
    ben.pairing.join(ben.c, "HELLO");
    expect([ben.pairing.view.end, ben.pairing.channels]).toEqual(["failed", []]);
    // Trying her own code also closes the invite that was open: no channel is left.
    ann.pairing.join(ann.c, ann.invite());
    expect([ann.pairing.view, ann.pairing.channels]).toMatchObject([{ end: "own-invite", phase: "idle" }, []]);
  });

  it("for a joiner whom nobody answers, or who cannot keep the crew", () => {
    ann.crew = null;
    const code = ann.invite();
    ben.pairing.join(ben.c, code);
    ann.hear(ben);
    // The joiner gives up after 300,000 ms. Ann's own clock has not moved, so the same code still
    // works for the second half.
    expect([ann.posted, ben.pass(299_999).pairing.view.phase]).toEqual([[], "joining"]);
    expect(ben.pass(1).pairing.view).toMatchObject({ phase: "idle", end: "failed" });
    ann.crew = handoff;
    ben.posted = [];
    ben.takes = false;
    ben.pairing.join(ben.c, code);
    ann.hear(ben);
    ben.hear(ann);
    expect(ben.pairing.view).toMatchObject({ end: "failed", joined: null });
  });

  it("for an inviter: expired, or joined when the crew was handed over", () => {
    ann.invite();
    expect(ann.pass(300_000).pairing.view).toMatchObject({ phase: "idle", code: null, end: "expired" });
    ben.pairing.join(ben.c, ann.invite());
    ann.hear(ben);
    // Ben never heard the answer here. For the inviter, handing over the crew is enough to end as
    // joined and not as expired.
    expect(ann.pass(300_000).pairing.view).toMatchObject({ phase: "idle", end: null, joined: BEN });
  });

  // The joiner's clock may be a minute past the expiry before the code looks expired; exactly
  // 60,000 ms is still within it.
  it.each([
    [60_000, false],
    [60_001, true],
  ])("%i ms past the code's end it looks expired: %s", (lateMs, looksExpired) => {
    const expires = 1_750_000_300_000;
    const code = encodeCrewInvite({ inviter: ANN, secret: KEY.slice(21), hostKey: KEY.slice(21), expires, name: "" });
    ben.c.t = expires + lateMs;
    ben.pairing.join(ben.c, code);
    expect(ben.pairing.view.looksExpired).toBe(looksExpired);
  });
});

it("passes over what is forged, repeated or malformed", () => {
  const code = ann.invite();
  ben.pairing.join(ben.c, code);
  const [[name, join]] = ben.posted as [Post];
  // The very same message a second time is turned away, though its first delivery was accepted.
  expect([ann.hear(ben), ann.pairing.receive(ann.c, name, join)]).toEqual([[true], false]);
  const bad = [null, {}, { ...join, v: 2 }, { ...join, n: "short" }, { ...join, x: "A".repeat(100_001) }];
  expect(bad.filter((message) => ann.pairing.receive(ann.c, name, message))).toEqual([]);
  // A channel made from another secret cannot open the message and gives null instead of throwing.
  expect(new PairingChannel(KEY.slice(21)).open(join, ANN)).toBeNull();
});
