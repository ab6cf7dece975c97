/*
 * Runs several crew devices in one process, with an outbox each instead of a network, and checks
 * that they end up with the same key and the same document. A change made on one device waits in
 * its `sent` until `carry` hands it to the rest; `pass` moves time second by second and carries
 * after each. Tests bring about trouble by setting `away`, by emptying an outbox before it is
 * carried, by refusing storage, or by sealing frames with a key that a removed member kept.
 * `devices` and `listener` are shared by the helpers, so a new device takes part only once it is
 * pushed there.
 */
import { beforeEach, describe, expect, it, test } from "vitest";
import { RemovedGuest } from "../../../../../test/crew/removedGuest.ts";
import { MadeCrewDevice, type SentFrame } from "../../../../../test/made/madeCrewDevice.ts";
import { SeededRandom } from "../../../../../test/made/seededRandom.ts";
import { b64url } from "../../../../bytes.ts";
import { recordOf } from "../../../../json.ts";
import type { SharedAnchor } from "../../../anchor/sharedAnchor.ts";
import type { OwnWatches } from "../../../core/crewContracts.ts";
import type { SwingGrid } from "../../../swing/swingGrids.ts";
import { cell } from "../../document/cell.ts";
import { standingAnchors } from "../../document/crewAnchors.ts";
import type { CrewMember } from "../../document/crewDoc.ts";
import { aboardSince } from "../../document/crewPeople.ts";
import { activeMembers } from "../../document/crewRoles.ts";
import { statusEntry } from "../../document/docParts.ts";
import { makeCrewDocUpdate } from "../../document/docUpdate.ts";
import { Vault } from "../../identity/vault.ts";
import { FrameChannel } from "../../sealing/frameChannel.ts";
import type { ItemKind } from "../../wire/crewItem.ts";
import { encodeItem } from "../../wire/wireItems.ts";
import { WireTables } from "../../wire/wireTables.ts";
import { proofOf, provenDoc } from "./provenDoc.ts";

/** What one sends the others hear when `carry` is called. */
class Device extends MadeCrewDevice {
  /** Switched off, or out of reach. */
  away = false;

  /**
   * An entry without an action becomes an empty list, which `flatMap` drops, so `at(-1)` gives the
   * last entry that did name one.
   */
  actions = () => this.c.logs.flatMap(({ action }) => action ?? []);
}

let devices: Device[];

/** Hears all that is carried. */
let listener: RemovedGuest | null;

/** Answers how many frames were carried until all was said. */
function carry(): number {
  // Counts what left a device that was not away, not what was heard: a frame counts once, however
  // many devices it reaches.
  let carried = 0;
  for (;;) {
    // The outboxes of all devices are emptied before the first frame is heard. Answers given while
    // hearing therefore land in the next round, and the loop ends with the first round in which
    // nobody had anything to say.
    const frames = devices.flatMap((from) => from.sent.splice(0).map((frame) => ({ from, frame })));
    if (frames.length === 0) return carried;
    for (const { from, frame } of frames) {
      // The frame was already taken out of the outbox, so what a device says while away is lost
      // and not delayed. The same holds for a frame that would have reached one that is away.
      if (from.away) continue;
      carried += 1;
      listener?.hear(frame);
      for (const to of devices) {
        if (to !== from && !to.away) to.hear(frame);
      }
    }
    // Two devices that answer each other without end would otherwise hang the run. The check comes
    // after a whole round, so the count may go somewhat beyond 1000 before it throws.
    if (carried > 1000) throw new Error("they never stop talking");
  }
}

/** Second by second, as the link's own tick. */
function pass(seconds: number): void {
  // For a device that is away time still goes by, but its tick does not run. On its return its
  // stamps and waiting times are as old as everybody's. Carrying inside the loop lets an answer
  // arrive within the second in which it was called for.
  for (let i = 0; i < seconds; i += 1) {
    for (const device of devices) {
      if (device.away) device.c.pass(1000);
      else device.pass(1000);
    }
    carry();
  }
}

/**
 * Two devices agree when both values are equal: the key alone would not show a differing document,
 * nor the digest a differing key.
 */
const crewOf = ({ crew }: Device) => [crew.key, crew.digest];

/**
 * Sets the shared `devices` before the first `pass`, which walks through that list. The first
 * device founds the crew and invites both others, so in the tests below Ann is the founder and Ben
 * and Cy are her guests.
 */
function three(): [Device, Device, Device] {
  devices = [new Device(0), new Device(7), new Device(19)];
  const [first, second, third] = devices as [Device, Device, Device];
  first.link.mintCrew(first.c, { id: "v1", name: "Wild Duck" });
  pass(1);
  second.join(first);
  carry();
  third.join(first);
  pass(1);
  return [first, second, third];
}

/** What it opens frames with after a kill. */
function restarted({ c, crew }: Device): FrameChannel {
  // The vault and the tables are built anew from `c`, so what the running channel holds only in
  // memory does not come along. The keys are taken from the live crew, since this is about the
  // frame numbers that were seen.
  const channel = new FrameChannel(new Vault(c), new WireTables(c));
  channel.setEpochs(crew.epochKeys(c.t));
  return channel;
}

/**
 * The removal is written on one device at once, but the others learn of it only with the next
 * `carry` or `pass`. Tests use that gap to let somebody miss it.
 */
const remove = (by: Device, gone: Device) => by.link.removeMembers(by.c, [gone.id]);

let ann: Device;
let ben: Device;
let cy: Device;
// `listener` outlives a test because it belongs to the module. Without the reset, the guest of one
// test would go on hearing the frames of the next.
beforeEach(() => {
  listener = null;
  [ann, ben, cy] = three();
});

it("tells a change to all at once; one that the store refuses is neither told nor kept", () => {
  expect(ann.link.write(ann.c, { t: "captain", id: ben.id })).toBe(true);
  carry();
  expect([crewOf(ben), crewOf(cy)]).toEqual([crewOf(ann), crewOf(ann)]);
  expect(cy.link.notices).toMatchObject([{ kind: "captain", captainId: ben.id, automatic: false }]);
  // With the store refusing, `write` answers false. The last check then wants both halves: no
  // frame was carried, and the captain is still Ben, so the device does not run ahead of its own
  // store.
  ann.c.storing = false;
  expect(ann.link.write(ann.c, { t: "captain", id: cy.id })).toBe(false);
  expect([carry(), ann.crew.doc.captainId.v]).toEqual([0, ben.id]);
});

it("makes copies equal that missed something, and tells one that stays different ever more rarely", () => {
  // The frame about the anchor is dropped for Ben and not kept for him. That he has the same
  // digest later shows that the devices found the difference by themselves.
  ben.away = true;
  ann.link.write(ann.c, { t: "anchor", anchor: { lat: 50, lon: -1, radiusM: 30, setAt: 5 } });
  pass(1);
  ben.away = false;
  pass(61);
  expect(crewOf(ben)).toEqual(crewOf(ann));

  ann.link.write(ann.c, { t: "captain", id: ben.id });
  // The outbox is emptied so that the loop counts nothing but answers to the foreign digest. The
  // write before it would otherwise look like an answer in minute 0.
  ann.sent.splice(0);
  const digest = { sender: ben.id, kind: "doc", body: { kind: "digest", d: "other" }, dev: "", seq: 1, hlc: 0 };
  const toldAt: number[] = [];
  for (let minute = 0; minute < 10; minute += 1) {
    ann.link.docFrame(ann.c, digest);
    if (ann.sent.splice(0).length > 0) toldAt.push(minute);
    ann.c.pass(60_000);
  }
  // The pauses double: 1, 2, then 4 minutes. The next answer would be due in minute 15, beyond the
  // ten that are tried here.
  expect(toldAt).toEqual([0, 1, 3, 7]);
});

it("logs the same refusal of a sender once", () => {
  const bad = { sender: ben.id, kind: "doc", body: { kind: "?" }, dev: "", seq: 4, hlc: 0 };
  for (let i = 0; i < 3; i += 1) ann.link.docFrame(ann.c, bad);
  const refusals = ann.c.logs.filter(({ action }) => action === "receive-refused");
  expect(refusals).toEqual([
    { kind: "crew-doc", action: "receive-refused", reason: "bad-payload", from: ben.id, seq: 4 },
  ]);
});

describe("the key", () => {
  it("changes for all that stay, and who was removed is dropped", () => {
    remove(ann, cy);
    carry();
    expect(crewOf(ben)).toEqual(crewOf(ann));
    expect([cy.link.replica, cy.actions().at(-1)]).toEqual([null, "removed"]);
    expect(cy.link.notices).toMatchObject([{ kind: "removed" }]);
  });

  it("comes to a device that was away while it changed twice", () => {
    ben.away = true;
    const dee = new Device(31);
    devices.push(dee);
    dee.join(ann);
    remove(ann, cy);
    pass(40);
    remove(ann, dee);
    pass(40);
    // Makes sure that Ben really missed the changes. Without this the equality further down could
    // hold for the wrong reason.
    expect(ben.crew.key).not.toBe(ann.crew.key);
    ben.away = false;
    pass(70);
    expect(crewOf(ben)).toEqual(crewOf(ann));
    expect([cy.link.replica, dee.link.replica]).toEqual([null, null]);
  });

  // Worked out in seconds: in the first case Ben is away for 1 + 86,280, and with the 61 after his
  // return that makes 86,342, still less than the 86,400 of a day. In the second he returns after
  // 86,401, so the day is over before he hears a word.
  it.each([
    ["comes to a device that was away for less than a day", -120_000, true],
    ["is not opened by the one before after a day", 0, false],
  ])("%s", (_, fromDayMs, isLed) => {
    ben.away = true;
    remove(ann, cy);
    const { key } = ben.crew;
    pass(1);
    // Moves time without ticks and without carrying, so nothing is said during that day. Going
    // through `pass` would take 86,400 rounds, and the others would talk in between.
    for (const { c } of devices) c.pass(86_400_000 + fromDayMs);
    ben.away = false;
    pass(61);
    expect([ben.crew.key === ann.crew.key, ben.crew.key === key]).toEqual([isLed, !isLed]);
  });

  it("comes to a joiner of whom its maker had not heard", () => {
    ben.away = true;
    const dee = new Device(31);
    devices.push(dee);
    // Joining works while Ben is away, as it does not go through `carry`. Ann therefore makes the
    // next key without knowing Dee, and has no entry for it in the cell that she writes.
    dee.join(ben);
    dee.away = true;
    remove(ann, cy);
    pass(5);
    ben.away = false;
    dee.away = false;
    pass(70);
    expect([crewOf(ben), crewOf(dee)]).toEqual([crewOf(ann), crewOf(ann)]);
  });

  it("is one again after two devices removed somebody in the same moment", () => {
    const dee = new Device(31);
    devices.push(dee);
    dee.join(ann);
    pass(1);
    // Neither removal is carried before the other is written, so each is made without knowledge of
    // the other. Both write a next key, and the documents have to settle on one.
    remove(ann, cy);
    remove(ben, dee);
    pass(70);
    expect(crewOf(ben)).toEqual(crewOf(ann));
    // Each had given the key to the one whom the other removed: there is a next one, which neither has.
    expect(Object.keys(ann.crew.doc.epoch?.v.keys ?? {}).sort()).toEqual([ann.id, ben.id].sort());
    expect([cy.link.replica, dee.link.replica]).toEqual([null, null]);
    expect([...ann.ended, ...ben.ended].length).toBeGreaterThan(0);
  });

  it("proves that somebody was invited again by a member that has gone", () => {
    remove(ann, cy);
    pass(1);
    ann.away = true;
    cy.join(ben);
    const until = ben.c.t;
    pass(1);
    // Ben is taken out of the list and not just set away, so nothing more can come from him. What
    // Ann learns of the second invitation has to come from Cy.
    devices = [ann, cy];
    ann.away = false;
    pass(5);
    cy.link.sendDigest(cy.c);
    pass(70);
    expect(crewOf(cy)).toEqual(crewOf(ann));
    const member = ann.crew.doc.members[cy.id];
    expect([member?.status.v, member && aboardSince(ann.crew.doc)(member)]).toEqual(["active", until]);
  });

  // The three ways of going leave different traces in Ann's document, and the last one also has an
  // anchor standing. The outcome has to be the same for each.
  it.each([
    ["was removed", () => remove(ann, cy)],
    ["had left", () => cy.link.leave(cy.c)],
    [
      "had left a boat at anchor",
      () => {
        ann.link.write(ann.c, { t: "anchor", anchor: { lat: 50, lon: -1, radiusM: 30, setAt: 5 } });
        cy.link.leave(cy.c);
      },
    ],
  ])("is taken from who %s and was invited again by somebody removed: it would never learn of it", (_, go) => {
    const { t } = ann.c;
    go();
    pass(10);
    ann.away = true;
    cy.join(ben);
    pass(1);
    remove(ann, ben);
    ann.away = false;
    // Both are made to speak each minute, since Ann asks only whom she hears. `hearInvitation`
    // ends an invitation at the fourth equal answer, and `nextNudge` leaves 30 seconds between
    // questions, so it takes 90 seconds at the least; four minutes leave room for lost turns.
    for (let minute = 0; minute < 4; minute += 1) {
      for (const { link, c } of [ben, cy]) link.sendDigest(c);
      pass(60);
    }
    expect([ben.link.replica, cy.link.replica]).toEqual([null, null]);
    const status = ann.crew.doc.members[cy.id]?.status;
    // `since` still holds the moment of the first going, which `hearInvitation` copies over from
    // the status known before. The stamp itself has moved on: it is ticked from that of the second
    // invitation, made ten seconds after `t`.
    expect([status?.since, Number(status?.at.wall) > t]).toEqual([t, true]);
  });

  it("comes by the server to a device that slept, which takes no made-up and no earlier one", () => {
    // The trip through JSON gives a copy of plain values, as a server would pass on. Changes made
    // to it below cannot reach Ann's own document.
    const asTold = (by: Device) => JSON.parse(JSON.stringify(by.link.keyToPass()));
    /** As the server passes on what `by` told, or something else. */
    const hears = (by: Device, { doc, proofs }: ReturnType<typeof asTold>, proof = proofs[ben.id]) => {
      const keys = [{ sender: by.id, doc, proof }];
      ben.link.hearBoat(ben.c, { vessel: "v1", account: "B" }, { owner: null, requests: [], keys });
      return ben.crew.key;
    };
    // No key change has been written yet, so the document gives no key that equals the one in use,
    // and `keyToPass` answers null.
    expect(ann.link.keyToPass()).toBeNull();
    ben.away = true;
    const dee = new Device(31);
    devices.push(dee);
    dee.join(ann);
    remove(ann, cy);
    pass(1);
    // Kept from the time when Dee was still aboard, so it has a proof for Dee and one for Ben. The
    // word told after Dee's removal has one for Ben alone, which is checked at the end.
    const first = { told: asTold(ann), key: ann.crew.key };
    remove(ann, dee);
    const last = asTold(ann);
    const { key } = ben.crew;
    const { at, v } = last.doc.epoch;
    // The same key dated one millisecond later, with the proofs left as they were. The proof is
    // made over the text of the whole document, so even this small change makes it fail.
    const later = { ...last.doc, epoch: { v, at: { ...at, wall: at.wall + 1 } } };
    // Four words that must leave Ben's key as it is: Ann's word under Cy's name, an earlier word
    // with the proof meant for Dee, the last word with the proof of the earlier one, and the last
    // word with a changed stamp. In each the tag that Ben works out differs from the one he is
    // given.
    expect([
      hears(cy, last),
      hears(ann, first.told, first.told.proofs[dee.id]),
      hears(ann, last, first.told.proofs[ben.id]),
      hears(ann, { ...last, doc: later }),
    ]).toEqual([key, key, key, key]);
    // The order matters. First the right word brings Ben to Ann's key, then the earlier one, which
    // is just as well proven, must not take him back to the key before.
    expect([hears(ann, last), hears(ann, first.told)]).toEqual([ann.crew.key, ann.crew.key]);
    // As Ann may have told him before he was invited again.
    const { epoch, ...removal } = structuredClone(last.doc);
    // Dated far beyond the other stamps, so that its age cannot be the reason why it is left
    // aside.
    Object.assign(removal.members[ben.id].status, { v: "removed", at: { ...at, wall: 2 ** 52 } });
    const { replica, leaving, vault } = ann.link;
    // The proof is a right one, made with Ann's vault over just this document. What keeps the word
    // out is that `takePassedKeys` skips a document without an `epoch`.
    const proof = proofOf({ replica, leaving, vault, tagKeys: new Map() }, ben.id, removal);
    expect(hears(ann, { doc: removal, proofs: {} }, proof)).toBe(ann.crew.key);
    expect(Object.keys(last.proofs)).toEqual([ben.id]);
    expect([first.key === ann.crew.key, ben.crew.doc.members[dee.id]?.status.v]).toEqual([false, "removed"]);
  });

  describe("and a removed guest who listens", () => {
    let guest: RemovedGuest;
    beforeEach(() => {
      const gus = new Device(31);
      devices.push(gus);
      gus.join(ann);
      pass(1);
      // Made while Gus is still aboard, as it is to have the key of that time. Ben sleeps over the
      // removal and so still speaks under this key when he wakes, which is what the guest waits
      // for.
      guest = new RemovedGuest(gus, new SeededRandom(1));
      listener = guest;
      ben.away = true;
      remove(ann, gus);
      pass(5);
      // From here on his own device takes no part, while the guest goes on hearing through
      // `listener`, which gets each carried frame.
      gus.away = true;
      ben.away = false;
    });

    it("is not given to him by somebody who slept over his removal, and leaves with two devices", () => {
      const dee = new Device(43);
      devices.push(dee);
      dee.join(ann);
      for (const { id } of [ben, cy]) ben.crew.update(ben.c, { t: "member", id, account: "acc" });
      ben.link.disembark(ben.c);
      // Looks once a second and not just at the end: a key that was given away and soon replaced
      // by another would go unnoticed there.
      const heard = Array.from({ length: 30 }, () => {
        pass(1);
        return [ann, dee].some(({ crew }) => guest.hasKeyOf(crew));
      });
      expect([heard.includes(true), crewOf(dee), ben.link.replica, cy.link.replica]).toEqual([
        ...[false, crewOf(ann)],
        ...[null, null],
      ]);
      expect(activeMembers(ann.crew.doc).map(({ id }) => id)).toEqual([ann.id, dee.id]);
    });

    // The number is how far Ann's clock is put ahead. The flag tells whether she sleeps while Ben
    // is invited again, and with it how often the guest speaks before that.
    it.each([
      ["left", "", 0, false, () => ben.link.leave(ben.c)],
      ["left", ", by a clock that is ahead", 120_000, false, () => ben.link.leave(ben.c)],
      ["left", " while who is asked slept", 0, true, () => ben.link.leave(ben.c)],
      ["was removed", " while who is asked slept", 0, true, () => remove(ann, ben)],
    ])("stays with who %s and was invited again%s, whatever he repeats", (_, __, aheadMs, sleeps, go) => {
      ann.c.t += aheadMs;
      pass(70);
      go();
      pass(20);
      const stranger = new Device(43);
      const ask = () => {
        for (const as of [stranger, ben]) guest.askAs(as, ann);
      };
      // Rounds are 31 seconds apart, just over the 30 that `nextNudge` wants between two
      // questions. If Ann sleeps there are three rounds before and one right after she wakes:
      // four, the number of answers at which an invitation ends. Otherwise six rounds go beyond it
      // beforehand.
      for (let i = 0; i < (sleeps ? 3 : 6); i += 1) {
        ask();
        pass(31);
      }
      ann.away = sleeps;
      ben.join(cy);
      pass(35);
      ann.away = false;
      // Before she hears anybody else.
      ask();
      pass(1);
      // What he recorded goes to each of the three, whoever it was first meant for, so that an old
      // question or answer would have its chance to do harm.
      for (const device of [ann, ben, cy]) guest.repeatTo(device, [ann, ben, cy]);
      pass(65);
      expect([ben, cy].map(crewOf)).toEqual([crewOf(ann), crewOf(ann)]);
      expect(activeMembers(ann.crew.doc)).toHaveLength(3);
    });

    it("changes nothing in the crew by all the names that he speaks in", () => {
      // Twenty names in eight rounds, twice as many rounds as `ANSWERS_HEARD`. Names may fill the
      // short-lived maps, but the sequence number of the stored record shows that nothing was
      // written for them.
      const strangers = Array.from({ length: 20 }, (_, i) => new Device(50 + i));
      const { seq } = ann.crew.record;
      for (let i = 0; i < 8; i += 1) {
        for (const as of strangers) guest.askAs(as, ann);
        pass(31);
      }
      expect(ann.crew.record.seq).toBe(seq);
    });
  });

  it("is taken from who was invited again and is removed by somebody who has not heard it, though its clock is ahead", () => {
    const dee = new Device(31);
    devices.push(dee);
    dee.c.t += 300_000;
    dee.join(cy);
    pass(1);
    dee.link.leave(dee.c);
    pass(20);
    dee.join(cy);
    // Dee's word of its return is held back, so that it can be given to the others while Ann is
    // away. She then removes Dee knowing of its leaving, but not of its coming back.
    const said = dee.sent.splice(0);
    pass(1);
    ann.away = true;
    dee.sent.push(...said);
    carry();
    ann.away = false;
    remove(ann, dee);
    pass(65);
    expect([dee.link.replica, activeMembers(cy.crew.doc).length]).toEqual([null, 3]);
  });

  it("stays with who is invited again by a member that has not heard the goodbye, which a clock ahead dated later", () => {
    ben.c.t += 300_000;
    // Cy misses the goodbye, so he invites Ben again without having seen its stamp, which is five
    // minutes ahead. Ann has heard the goodbye but not the invitation, and the two meet when she
    // returns.
    cy.away = true;
    ben.link.leave(ben.c);
    pass(20);
    ann.away = true;
    cy.away = false;
    ben.join(cy);
    pass(5);
    ann.away = false;
    pass(65);
    expect([ben, cy].map(crewOf)).toEqual([crewOf(ann), crewOf(ann)]);
    expect(activeMembers(ann.crew.doc)).toHaveLength(3);
  });

  it("stays hidden from who was removed while it was away, and is told so, at most every half minute", () => {
    cy.away = true;
    remove(ann, cy);
    pass(40);
    const { key } = cy.crew;
    // Counts and empties in one go, so a second call tells just what was said since. Cy's own
    // outbox is left out.
    const frames = () => devices.filter((device) => device !== cy).flatMap(({ sent }) => sent.splice(0)).length;
    const speak = () => {
      // The frame goes to Ann directly, since `carry` would drop it while Cy is away.
      cy.link.send(cy.c, "raise", { id: "p", age: 0 });
      for (const frame of cy.sent.splice(0)) ann.hear(frame);
    };
    speak();
    const [told] = ann.sent.splice(0);
    speak();
    // The answer comes on the channel on which Cy spoke, the only one that it can still open. The
    // second time it speaks no time has passed since, so `nextNudge` gives null and there are 0
    // frames.
    expect([told?.[0], frames()]).toEqual([cy.link.channel.open[0]?.channel, 0]);
    if (told) cy.hear(told);
    // Cy takes the word and drops the crew, while its own raise became no fact at Ann's.
    expect([cy.link.replica, ann.c.facts, ann.crew.key === key]).toEqual([null, [], false]);
  });
});

it("a vessel's crew is taken over from her seller by the buyer's device that knew first; one that slept takes off no guest", () => {
  const accountOf = (device: Device) => (device === ann ? "A" : "B");
  // Kept outside the helper because it changes midway: the first owner is told with 0, the buyer
  // with the time of the sale.
  let soldAt = 0;
  /** As the server tells their devices. */
  const ownerIs = (owner: string, ...told: Device[]) => {
    for (const device of told)
      device.link.hearBoat(
        device.c,
        { vessel: "v1", account: accountOf(device) },
        { owner, requests: [], sold_at: soldAt },
      );
    pass(1);
  };
  const isAboard = () => ben.crew.doc.members[ann.id]?.status.v === "active";
  for (const device of devices) device.link.write(device.c, { t: "member", id: device.id, account: accountOf(device) });
  pass(1);
  ownerIs("A", ann, ben, cy);
  const { digest } = ben.crew;
  ownerIs("A", ann, ben, cy);
  // Being told the same owner again writes nothing: the digest stays as it was.
  expect(ben.crew.digest).toBe(digest);
  cy.away = true;
  soldAt = ben.c.t;
  ownerIs("B", ben);
  // `takeOver` waits for `HEAR_FIRST_MS`, 60 seconds, before it takes anybody off; 61 go beyond
  // that.
  pass(61);
  ownerIs("B", ben);
  expect(isAboard()).toBe(false);
  // Ann comes back after the sale, so her status is dated later than the word of the new owner. By
  // the comparison in `takeOver` that makes her a guest and no longer one of the seller's.
  ann.join(ben);
  ann.link.write(ann.c, { t: "member", id: ann.id, account: "A" });
  const { key } = ben.crew;
  // Its server's word comes before the crew's.
  ownerIs("B", cy);
  cy.away = false;
  for (let minute = 0; minute < 3; minute += 1) {
    pass(61);
    ownerIs("B", ben, cy);
  }
  // Cy learned of the sale while asleep and could take over once more. That its key equals the one
  // from Ben's takeover shows that it removed nobody and wrote no next key, and the seller is
  // cleared all the same.
  expect([isAboard(), cy.crew.key === key, cy.crew.record.seller]).toEqual([true, true, undefined]);
});

describe("somebody removed who kept the key, and speaks in a member's name", () => {
  /** Seals as the member `as` would, under the key that `cy` had. */
  function forger(as = ben, to = ann): (kind: ItemKind, body: unknown, after?: number) => void {
    // The key is copied at this moment, so a forger has to be made while Cy is still aboard. The
    // tests do so before they remove it.
    const { crewId, epoch, key } = cy.crew;
    let seq = 1_000_000;
    const takeSeq = () => {
      seq += 1;
      return seq;
    };
    // Stands in the place of a vault: the channel takes from it the name and the device under
    // which it seals, here those of the member that is imitated. Nothing is saved, so the real
    // member's own numbers stay untouched.
    const ledger = { selfId: as.id, dev: as.vault.dev, takeSeq, highWaters: {}, saveHighWaters: () => {} };
    const channel = new FrameChannel(ledger, new WireTables(cy.c));
    channel.setEpochs([{ crewId, epoch, key }]);
    return (kind, body, after = seq) => {
      // The number given is the one before the first that is used: with 1,000,000 the next to be
      // taken is 1,000,001. Without one, the count goes on from the last frame.
      seq = after;
      const item = encodeItem(kind, body as never, to.c.t);
      const out = item && channel.sealWire(to.c, to.c.t, [item]);
      // Goes past `carry` straight to one device, so no other hears it, and it arrives even where
      // `away` is set.
      if (out) to.hear([out.channel, out.sealed]);
    };
  }

  it("presses, writes and invites nothing, and silences nobody", () => {
    const say = forger();
    const { doc } = cy.crew;
    remove(ann, cy);
    pass(40);
    const before = crewOf(ann);
    // Five seconds ahead of Ann's clock, so that being old is not what keeps these forged changes
    // out.
    const at = { wall: ann.c.t + 5000, logical: 0, actor: ben.id };
    const member = { ...(doc.members[cy.id] as CrewMember), status: cell("active" as const, at) };
    const raised = { ...doc, anchor: cell(null, at), members: { ...doc.members, [cy.id]: member } };
    say("raise", { id: "p1", age: 0 });
    say("silence", { id: "p2", age: 0, silence: { drag: { d: 190 }, weather: [] } });
    say("doc", { kind: "state", doc: raised });
    say("doc", { kind: "state", doc: raised, proof: b64url(new Uint8Array(16)) });
    say("doc", { kind: "op", update: makeCrewDocUpdate(ben.id, 99, at, { t: "member", id: cy.id, status: "active" }) });
    expect([crewOf(ann), ann.c.facts, ann.link.peers.has(ben.id)]).toEqual([before, [], true]);
    // What it was told is for the member's device alone, and tells where nobody is.
    const told = ann.sent.splice(0);
    // Five frames were forged, but they came in the same moment under one name and on one channel,
    // so `nextNudge` let just the first of them have an answer.
    expect(told).toHaveLength(1);
    for (const frame of told) cy.hear(frame);
    expect(ann.crew.doc.epoch?.v.keys).not.toHaveProperty(cy.id);
    // The member itself is still heard: its numbers were not used up.
    ben.link.send(ben.c, "raise", { id: "p3", age: 0 });
    carry();
    expect(ann.c.facts).toMatchObject([{ kind: "crew-raise", from: ben.id }]);
  });

  it.each([
    ["with the next key", () => remove(ann, cy)],
    [
      "in the next crew",
      () => {
        for (const { link, c } of [ann, ben]) link.leave(c);
        pass(10);
        ann.link.mintCrew(ann.c, { id: "v1", name: "Wild Duck" });
        ben.join(ann);
      },
    ],
  ])("used up a member's numbers while it was aboard: %s the member is heard again, also after a kill", (_, change) => {
    const say = forger();
    // Sent while the key is still everybody's, so Ann takes it as Ben's and notes a number above a
    // million for him. Ben's real numbers are far below, and would look old if that note still
    // counted after the change.
    say("doc", { kind: "digest", d: ann.crew.digest });
    ann.link.channel.flush(ann.c);
    change();
    pass(40);
    ben.link.send(ben.c, "raise", { id: "p1", age: 0 });
    // The raise is only looked at and stays in Ben's outbox. So the restarted channel tries it
    // first, and `carry` then brings the same frame to the running one.
    const [raise] = ben.sent as [SentFrame];
    expect(restarted(ann).take(ann.c, ...raise)).toMatchObject({ stale: false, dup: false });
    carry();
    expect(ann.c.facts).toMatchObject([{ kind: "crew-raise", from: ben.id }]);
  });

  const farAhead = () => 1_000_000;
  // Takes a number N from the member's own vault. The forged frames then get N + 1 to N + 8, those
  // that the member itself would come to next.
  const present = ({ vault, c }: Device) => vault.takeSeq(c);
  it.each([
    ["far ahead", farAhead, false],
    ["far ahead, in a crew of four", farAhead, true],
    ["just ahead, again and again", present, false],
    ["just ahead, again and again, in a crew of four", present, true],
  ])("uses up all others' numbers %s: a member learns of the next key all the same", (_, numberOf, isFour) => {
    const dee = new Device(31);
    if (isFour) {
      devices.push(dee);
      dee.join(ann);
      pass(1);
    }
    const forged = (isFour ? [ann, dee] : [ann]).map((as) => ({ as, say: forger(as, ben) }));
    // Done once before the key changes and then each second, so that the member telling the next
    // key meets used numbers whenever it tries.
    const useUp = () => {
      const digest = { kind: "digest", d: ben.crew.digest };
      for (const { as, say } of forged) {
        const number = numberOf(as);
        for (let i = 0; i < 8; i += 1) say("doc", digest, number + i);
      }
    };
    useUp();
    remove(ann, cy);
    for (let second = 0; second < 70; second += 1) {
      pass(1);
      useUp();
    }
    expect(crewOf(ben)).toEqual(crewOf(ann));
    // Numbered above all that was forged before, so that it is not dropped as a repetition. The
    // silence is still no fact, because it comes under the earlier key.
    forged[0]?.say("silence", { id: "p1", age: 0, silence: { drag: { d: 190 }, weather: [] } }, 2_000_000);
    expect(ben.c.facts).toEqual([]);
    ann.link.send(ann.c, "raise", { id: "p2", age: 0 });
    carry();
    expect(ben.c.facts).toMatchObject([{ kind: "crew-raise", from: ann.id }]);
  });

  it("is not let in by a joiner to whom nobody has given the next key yet", () => {
    const dee = new Device(31);
    devices.push(dee);
    ann.away = true;
    dee.join(ben);
    pass(1);
    ben.away = true;
    ann.away = false;
    const say = forger(cy, dee);
    remove(ann, cy);
    carry();
    // Dee has read of the removal, but its key is not Ann's. It is still on the key that the
    // removed one has, and this is the state in which the forged digest reaches it.
    expect([dee.crew.doc.members[cy.id]?.status.v, dee.crew.key === ann.crew.key]).toEqual(["removed", false]);
    say("doc", { kind: "digest", d: "" });
    expect(dee.crew.doc.members[cy.id]?.status.v).toBe("removed");
  });

  it("is not let in by who slept while it was invited again, and removed again", () => {
    remove(ann, cy);
    pass(10);
    ann.away = true;
    cy.join(ben);
    pass(1);
    const say = forger(cy);
    remove(ben, cy);
    pass(10);
    // Ann is away, but a forged frame reaches her all the same. She knows Cy as removed once, and
    // has heard neither of the second invitation nor of the second removal.
    say("doc", { kind: "digest", d: "" });
    ann.away = false;
    pass(70);
    expect([activeMembers(ann.crew.doc).length, crewOf(ben)]).toEqual([2, crewOf(ann)]);
  });

  // A guest who comes and is removed again makes the crew change her key. Eve is not in `devices`,
  // so she hears nothing of it.
  const changeKey = (by: Device) => {
    const eve = new Device(41);
    eve.join(by);
    pass(1);
    remove(by, eve);
    pass(10);
  };
  it.each([
    ["left", "", () => ben.link.leave(ben.c), () => {}],
    ["was removed", "", () => remove(ann, ben), () => {}],
    ["was removed", ", and the key changed once more", () => remove(ann, ben), changeKey],
  ])("has nobody thrown out who %s and was invited again while who hears it slept%s", (_, __, go, meanwhile) => {
    const dee = new Device(31);
    devices.push(dee);
    dee.join(ann);
    pass(1);
    const say = forger();
    // Opens frames with what Cy had while aboard, and so shows what he can read of the answers.
    const reader = restarted(cy);
    remove(ann, cy);
    pass(10);
    go();
    pass(20);
    ann.away = true;
    meanwhile(dee);
    ben.join(dee);
    pass(5);
    Object.assign(ann, { away: false });
    for (const device of [ben, dee]) device.away = true;
    const answers: unknown[] = [];
    // Eight turns, 30 seconds apart, are twice the answers that would end an invitation. Ben's
    // answers are real, but they name the present key of Ann among his own, so `invitationIn`
    // gives null and they are not counted.
    for (let half = 0; half < 8; half += 1) {
      say("doc", { kind: "digest", d: "" });
      // He passes on to the member itself what it is asked, and its answer.
      for (const [channel, sealed] of ann.sent.splice(0)) {
        ben.hear([channel, sealed]);
        for (const answer of ben.sent.splice(0).filter(([under]) => under === channel)) {
          answers.push(reader.take(cy.c, ...answer));
          ann.hear(answer);
        }
      }
      pass(30);
    }
    expect(answers.length).toBeGreaterThan(3);
    expect(JSON.stringify(answers)).toContain("asked");
    // The present channel stands first in `open` and the oldest last. The last is left out because
    // the forger has it; the later ones may appear in the answers only as the hash that `keyTag`
    // makes, not by name.
    for (const { channel } of dee.link.channel.open.slice(0, -1)) {
      expect(JSON.stringify(answers)).not.toContain(channel);
    }
    dee.away = false;
    pass(70);
    ben.away = false;
    pass(70);
    expect([ben, dee].map(crewOf)).toEqual([crewOf(ann), crewOf(ann)]);
    expect(activeMembers(ann.crew.doc)).toHaveLength(3);
  });

  it("has nobody new thrown out by answers of its own", () => {
    const dee = new Device(31);
    const say = forger(dee);
    const reader = restarted(cy);
    remove(ann, cy);
    pass(10);
    ann.away = true;
    devices.push(dee);
    dee.join(ben);
    pass(5);
    const status = cell("active" as const, { wall: ann.c.t, logical: 9, actor: ben.id });
    ann.away = false;
    for (const device of [ben, dee]) device.away = true;
    for (let half = 0; half < 5; half += 1) {
      // Gives Cy's device key as if it were Dee's. Ann does not know Dee yet, so she has no better
      // key at hand and checks the answers with this one.
      say("doc", { kind: "digest", d: "", key: cy.vault.devicePub });
      const told = ann.sent.splice(0).map((frame) => reader.take(cy.c, ...frame));
      const { asked } = recordOf(
        recordOf(told.flatMap((frame) => (frame && "items" in frame ? frame.items : []))[0]?.body).doc,
      );
      // An empty `under` claims no key, so Ann does not find her present one in it and counts the
      // answer. Five turns are enough for the four that end an invitation.
      const doc = { ...statusEntry(ann.crew.doc, dee.id, status), asked, under: [] };
      // Without a replica `proofOf` falls back on the key that is handed to it, here Ann's. The
      // tag is made with Cy's private key and fits what Ann was told. The ending is then kept with
      // Cy's key, and `endLateInvitations` does not apply it to the real Dee, whose key is
      // another.
      const proving = { replica: null, leaving: null, vault: cy.vault, tagKeys: new Map() } as never;
      say("doc", provenDoc(proving, ann.id, doc, ann.vault.devicePub));
      pass(30);
    }
    for (const device of [ben, dee]) device.away = false;
    pass(130);
    expect([ben, dee].map(crewOf)).toEqual([crewOf(ann), crewOf(ann)]);
    expect(activeMembers(ann.crew.doc)).toHaveLength(3);
  });

  it("has nobody thrown out by repeating the key to a member that slept while somebody was invited again", () => {
    const dee = new Device(31);
    devices.push(dee);
    dee.join(ann);
    pass(1);
    const say = forger(dee);
    remove(ann, cy);
    pass(10);
    remove(dee, ben);
    pass(10);
    dee.away = true;
    ben.join(ann);
    pass(40);
    say("doc", { kind: "digest", d: "" });
    // Meant for Dee, but taken out before it is carried. It is given to Dee later, when Ann is
    // away and cannot tell it that Ben was invited again.
    const told = ann.sent.splice(0);
    expect(told).not.toEqual([]);
    ann.away = true;
    dee.away = false;
    for (const frame of told) dee.hear(frame);
    pass(200);
    ann.away = false;
    pass(70);
    expect([ben, dee].map(crewOf)).toEqual([crewOf(ann), crewOf(ann)]);
    expect(activeMembers(ann.crew.doc)).toHaveLength(3);
  });

  it("has nobody thrown out by a member that is late, and whose numbers of them it used up", () => {
    forger(ann, ben)("doc", { kind: "digest", d: ben.crew.digest });
    const say = forger(cy, ben);
    ben.away = true;
    remove(ann, cy);
    pass(5);
    const at = { wall: ben.c.t + 5000, logical: 0, actor: cy.id };
    const update = makeCrewDocUpdate(cy.id, 99, at, { t: "member", id: ann.id, status: "removed" });
    say("doc", { kind: "op", update });
    // Ben slept over Cy's removal, so to him this is still a member's change, and he takes it. The
    // test does not deny that; it wants Ann still to have her crew after the two have compared.
    expect(ben.crew.doc.members[ann.id]?.status.v).toBe("removed");
    ben.away = false;
    pass(130);
    expect(ann.link.replica).not.toBeNull();
  });
});

it.each([
  ["", () => {}],
  [" from another crew", () => ben.link.mintCrew(ben.c, { id: "v2", name: "Grey Goose" })],
])("takes no recorded frame again once it left and came back%s under the same key", (_, meanwhile) => {
  ann.link.send(ann.c, "raise", { id: "p1", age: 0 });
  // Only looked at: the frame stays in the outbox, so Ben hears it once in the usual way before it
  // is tried again.
  const [recorded] = ann.sent as [SentFrame];
  carry();
  const { key } = ben.crew;
  // Further back than a copy that came by another way.
  for (let i = 0; i < 10; i += 1) ann.link.sendDigest(ann.c);
  carry();
  // Who is heard to leave comes back by a new one.
  for (const other of [ann, cy]) other.away = true;
  ben.link.leave(ben.c);
  pass(10);
  meanwhile();
  pass(10);
  for (const other of [ann, cy]) other.away = false;
  ben.join(ann);
  expect(ben.crew.key).toBe(key);
  // Tried on the running channel and on one built from the store, as either could have forgotten
  // what was heard before Ben left.
  for (const channel of [ben.link.channel, restarted(ben)]) expect(channel.take(ben.c, ...recorded)).toBeNull();
});

describe("this device's entry", () => {
  const watches: OwnWatches = {
    ...{ alarm: {}, alarmSources: { anchor: ["gps"], grounding: [], sounder: [], weather: [] } },
    ...{ aboard: null, watch: [], swing: [], battery: { pct: 57, charging: false } },
  };
  const own = () => ben.crew.doc.members[ben.id];
  const writes = (more: Partial<OwnWatches>) => {
    ben.link.writeOwn(ben.c, { ...watches, ...more });
    // Emptied after counting, so each call tells of its own write alone, and the others never hear
    // of it.
    return ben.sent.splice(0).length;
  };

  it("is written once for each change that counts", () => {
    expect([writes({}), writes({}), writes({ alarm: { off: true } })]).toEqual([1, 0, 1]);
    expect(own()).toMatchObject({
      alarm: { v: { off: true } },
      caps: { v: ["call-core"] },
      key: { v: ben.vault.devicePub },
    });
    const at = (pct: number) => writes({ alarm: { off: true }, battery: { pct, charging: false } });
    // Starting from the 57 written first: 55 is not worth a write, 21 is, and so is the single
    // point from 21 to 20. The same 20 again is not.
    expect([at(55), at(21), at(20), at(20)]).toEqual([0, 1, 1, 0]);
    expect(writes({ alarm: { off: true }, battery: null })).toBe(0);
    expect(own()?.battery?.v.pct).toBe(20);
  });

  it("has the swings about the anchor as it is set, written once for each list", () => {
    const anchor = { lat: 50, lon: -1, radiusM: 30, setAt: 100 };
    const grid = (set: number): SwingGrid => ({
      ...{ src: "own", set, lat: 50, lon: -1, m: 1, cov: 5, long: 0, run: 0, acc: null, last: 0, end: [50, -1] },
      h: "AQAAAAU",
    });
    ben.link.write(ben.c, { t: "anchor", anchor });
    writes({});
    const swing = [grid(100)];
    // The list is written only if its `set` is the `setAt` of the anchor that stands: 99 does not
    // fit 100 and sends nothing, 100 does.
    expect([writes({ swing: [grid(99)] }), writes({ swing }), own()?.swing?.v]).toEqual([0, 1, swing]);
    // As when four other members watched longer.
    ben.link.write(ben.c, { t: "anchor", anchor: { ...anchor, setAt: 101 } });
    ben.link.write(ben.c, { t: "anchor", anchor });
    ben.sent.splice(0);
    // Setting another anchor and then the first again has cleared the list from Ben's entry. The
    // same list is still not sent a second time, so the entry stays without one.
    expect([writes({ swing }), own()?.swing]).toEqual([0, undefined]);
  });
});

describe("the anchor", () => {
  const anchor = { lat: 50, lon: -1, radiusM: 30, setAt: 1_750_000_000_000 };
  const next = { ...anchor, setAt: anchor.setAt + 60_000 };
  // The same `setAt` as the first anchor, so this counts as that one with more chain. `next` is
  // dated a minute later and is an anchor of its own.
  const longer = { ...anchor, radiusM: 35 };
  /** Changed there: the anchor that its crew has keeps its name. */
  const offer = ({ link, c, crew }: Device, changed: SharedAnchor | null, known = standingAnchors(crew.doc)) => {
    // An anchor is recognised by its `setAt`: `longer` finds the name of the one that it changes,
    // while `next` and a Raise find none and go with null.
    const name = known.find(({ v }) => v.setAt === changed?.setAt)?.name ?? null;
    return link.syncAnchor(c, { anchor: changed, name, isChanged: true, alarmOn: true });
  };
  const hear = ({ link, c }: Device) =>
    link.syncAnchor(c, { anchor: null, name: null, isChanged: false, alarmOn: false });
  const held = () => [ann, ben, cy].map(({ crew }) => crew.doc.anchor?.v);

  it("is written when it was changed here, and offered again while the store refuses it", () => {
    ann.c.storing = false;
    expect(offer(ann, anchor)).toMatchObject({ accepted: false, anchor: null });
    ann.c.storing = true;
    ann.link.vault.update(ann.c, { name: "Ann" });
    ann.link.writeOwn(ann.c);
    expect(offer(ann, anchor)).toMatchObject({ accepted: true, anchor, by: "Ann" });
    carry();
    expect(hear(ben)).toMatchObject({ anchor, by: "Ann" });
    expect(offer(ann, null)).toMatchObject({ accepted: true, anchor: null });
  });

  it.each([
    ["ended by a Raise", "who heard nobody", 0, null],
    ["ended by a Raise", "who heard others", 1, null],
    ["replaced by more chain", "who heard nobody", 0, longer],
    ["replaced by more chain", "who heard others", 1, longer],
  ])("that was dropped out of reach is not %s of the one before, by one %s", (_, __, number, edited) => {
    // With 0 Ann herself is away and edits alone; with 1 Ben is, and Ann edits with Cy in reach.
    // Ann's edit is a minute later than the new anchor both times, yet the new one has to stand.
    const away = devices[number] as Device;
    offer(ann, anchor);
    carry();
    away.away = true;
    pass(60);
    offer(ben, next);
    pass(60);
    offer(ann, edited);
    expect(ann.crew.doc.anchor?.v).toEqual(edited);
    away.away = false;
    pass(61);
    expect(held()).toEqual([next, next, next]);
  });

  it("is not ended by a Raise of the one before while the word of it is lost, though all hear each other", () => {
    offer(ann, anchor);
    carry();
    offer(ben, next);
    // The word of the new anchor is lost. The labels written next do arrive, so Ann hears from
    // both others after it without learning of the anchor.
    ben.sent.splice(0);
    pass(1);
    for (const { link, c, id } of [ben, cy]) link.write(c, { t: "member", id, label: "Phone" });
    carry();
    offer(ann, null);
    expect(ann.crew.doc.anchor?.v).toBeNull();
    pass(61);
    expect(held()).toEqual([next, next, next]);
  });

  it.each(["before", "after"])("that somebody out of reach changed %s the Raise stays raised", (when) => {
    offer(ann, anchor);
    carry();
    ann.away = true;
    pass(60);
    // Ben changes the radius of the same anchor and drops no new one, so the Raise holds even when
    // his change is made a second after it.
    if (when === "before") offer(ben, longer);
    pass(60);
    offer(ann, null);
    pass(1);
    if (when === "after") offer(ben, longer);
    ann.away = false;
    pass(61);
    expect(held()).toEqual([null, null, null]);
  });

  it.each([
    ["dropped since is not ended by a Raise", null, next],
    ["raised since does not stand again by a change", longer, null],
  ])("that others %s that a full store kept back", (_, edited, theirs) => {
    offer(ann, anchor);
    carry();
    // Remembered before Ben changes anything. Read at the time of the second offer, the list would
    // already hold his change, and Ann's edit would seem made with knowledge of it.
    const known = standingAnchors(ann.crew.doc);
    ann.c.storing = false;
    expect(offer(ann, edited)).toMatchObject({ accepted: false, anchor });
    offer(ben, theirs);
    carry();
    ann.c.storing = true;
    // Accepted means here that the offer is settled, not that it won: the anchor that comes back
    // is the one of the others.
    expect(offer(ann, edited, known)).toMatchObject({ accepted: true, anchor: theirs });
  });

  it("of a device's own watch becomes the crew's while she has none", () => {
    const own = { anchor, name: null, isChanged: false, alarmOn: true };
    const agreed = { anchor: { ...anchor, migrated: true }, accepted: true, changedAt: anchor.setAt };
    expect(ben.link.syncAnchor(ben.c, own)).toMatchObject(agreed);
    expect(ben.sent.splice(0)).toHaveLength(1);
    ben.link.syncAnchor(ben.c, own);
    expect(ben.sent).toHaveLength(0);
  });
});

describe("the end of a crew", () => {
  const removeAll = (by: Device, ...gone: Device[]) => {
    // Uses `update`, which leaves the telling to `announce`, so that the others hear of all
    // removals together. The device that does it goes last.
    for (const { id } of gone) by.crew.update(by.c, { t: "member", id, status: "removed" });
    by.crew.update(by.c, { t: "member", id: by.id, status: "left" });
    by.link.announce(by.c);
  };

  test("is told when another member removed everybody", () => {
    removeAll(ann, ben, cy);
    carry();
    expect(ben.link.notices).toMatchObject([{ kind: "disbanded", boat: "Wild Duck" }]);
    expect([ben.link.replica, cy.link.replica]).toEqual([null, null]);
  });

  test("is none when a person leaves with all devices", () => {
    for (const { id } of [ann, ben, cy]) ann.link.write(ann.c, { t: "member", id, account: "acc" });
    carry();
    removeAll(ann, ben, cy);
    carry();
    // The same removals as in the test before, but one account for all: the crew is gone and there
    // is no notice.
    expect([ben.link.replica, ben.link.notices]).toEqual([null, []]);
  });

  test("is news where the anchor was watched, also for the same person's other device", () => {
    for (const { id } of [ann, ben]) ann.link.write(ann.c, { t: "member", id, account: "acc" });
    const anchor = { lat: 1, lon: 2, radiusM: 30, setAt: ann.c.t };
    ann.crew.update(ann.c, { t: "anchor", anchor: anchor as never });
    ann.link.announce(ann.c);
    carry();
    removeAll(ann, ben, cy);
    carry();
    expect(ben.link.notices).toMatchObject([{ kind: "removed", anchor: true }]);
  });
});

it("greets a member that is another device now, and forgets what the one before sent", () => {
  ben.link.peer(cy.id).lastPosFx = 5;
  ann.link.write(ann.c, { t: "member", id: cy.id, key: ann.vault.devicePub });
  ann.away = true;
  // Handed to Ben alone. A changed device key means that what he noted of the peer, such as
  // `lastPosFx`, belongs to another device, so the whole entry goes.
  for (const frame of ann.sent.splice(0)) ben.hear(frame);
  expect(ben.link.peers.has(cy.id)).toBe(false);
  ben.sent.splice(0);
  ben.link.greet(ben.c, cy.id, ben.link.channel.open[0]?.channel ?? "", 0);
  ben.link.greet(ben.c, cy.id, ben.link.channel.open[0]?.channel ?? "", 0);
  // The second greeting in the same moment sends nothing.
  expect(ben.sent).toHaveLength(1);
});

it("opens the boat's track where there is none and somebody records it", () => {
  ann.link.keepBoatTrack(ann.c, false);
  expect(ann.crew.doc.track).toBeUndefined();
  ann.link.keepBoatTrack(ann.c, true);
  const track = ann.crew.doc.track?.v;
  expect(track).toMatchObject({ start: ann.c.t, by: ann.id, vessel: "v1" });
  ann.link.keepBoatTrack(ann.c.pass(5000), true);
  // `toBe` asks for the very same object: a track that exists is neither replaced nor written
  // again when it is recorded five seconds later.
  expect(ann.crew.doc.track?.v).toBe(track);
});

it("keeps a position of the boat once, whoever relays it, and a wrong clock holds up no other", () => {
  const keep = (observedAt: number, from = ben.id) =>
    ann.link.keepBoat(ann.c, from, { lat: 50, lon: -1, observedAt, uncertaintyMs: 5, errorM: 4 }, 700);
  const { t } = ann.c;
  // Of the five, the repeated `t` and the earlier `t - 1` are dropped. `t + 1` is kept though it
  // comes after one that is 100 seconds ahead; a comparison with the latest time alone would lose
  // it.
  for (const time of [t, t, t - 1, t + 100_000, t + 1]) keep(time, time === t ? cy.id : ben.id);
  keep(0);
  expect(ann.fixes).toMatchObject(
    [t, t + 100_000, t + 1].map((fixTime) => ({ kind: 1, fixTime, accM: 4, headingDeg: null })),
  );
});
