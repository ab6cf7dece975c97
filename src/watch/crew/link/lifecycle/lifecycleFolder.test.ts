/*
 * Runs the crew lifecycle between two made devices: start, hand-over, farewell, ending and the tie
 * to an account. Each has a real vault, frame channel and replica, while the transport and the end
 * tokens go to plain arrays that the tests read. The lifecycle folder's operations are laid over a
 * made link, and the link's other operations are only counted as calls. Each device has its own
 * step with its own clock and store. Parting works by time, so a test must call `pass`, even with
 * 0 ms, before a farewell is posted.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import { b64url, utf8 } from "../../../../bytes.ts";
import { NO_CONTACTS } from "../../../../contacts.ts";
import type { Session } from "../../account/session.ts";
import { parseCrewHandoff } from "../../document/crewRecord.ts";
import type { Hlc } from "../../document/hlc.ts";
import { Replica } from "../../document/replica.ts";
import { Vault } from "../../identity/vault.ts";
import { crewEndToken, crewRemovedToken } from "../../sealing/crewKeys.ts";
import { FrameChannel } from "../../sealing/frameChannel.ts";
import { CREW_KV } from "../../storeKeys.ts";
import { WireTables } from "../../wire/wireTables.ts";
import { crewOf, type Link } from "../linkState.ts";
import { deviceClock } from "./deviceClock.ts";
import { lifecycleFolder } from "./lifecycleFolder.ts";

const BOAT = { id: "v1", name: "Wild Duck" };

/**
 * Only the middle part of the token is filled: its `sub` claim is where the account is read from.
 */
const signedIn = (account: string): Session => {
  const claims = b64url(utf8(JSON.stringify({ sub: account })));
  return { accessToken: `.${claims}.`, refreshToken: "", expiresAt: 0 };
};

/** A device with real keys and a real record. Its changes reach nobody; what it posts is in `posted`. */
class Device {
  readonly c = new MadeStep();
  readonly vault: Vault;
  readonly channel: FrameChannel;
  readonly link: Link;
  readonly calls: ReturnType<typeof madeLink>["calls"];
  readonly posted: (readonly [channel: string, sealed: Uint8Array])[] = [];
  readonly ended: string[] = [];
  /**
   * May change after the link is built: the transport's getter below reads it anew each time.
   */
  session: Session | null = null;

  /**
   * Draws random bytes before the vault is made: ben takes 7 and ann none, so steps that start
   * alike do not give both the same id and keys.
   */
  constructor(random = 0) {
    this.c.rand(random);
    this.vault = new Vault(this.c);
    const tables = new WireTables(this.c);
    this.channel = new FrameChannel(this.vault, tables);
    // Inside the getter below, `this` would be the transport object and not the device.
    const device = this;
    const { link, calls } = madeLink({
      ...{ vault: this.vault, channel: this.channel },
      transport: {
        post: (_: unknown, ...frame: readonly [string, Uint8Array]) => this.posted.push(frame),
        get server() {
          return { session: device.session };
        },
      } as never,
      ends: { ended: (_: unknown, tokens: readonly string[]) => this.ended.push(...tokens) } as never,
      // Gives false when the replica refuses the change and also when crewOf finds no crew, which
      // is what `leave` goes by when it chooses to make a farewell.
      write: (c, patch) => crewOf(link)?.update(c, patch) != null,
    });
    this.calls = calls;
    const folder = lifecycleFolder(link);
    // The folder's operations replace the made ones, so that they call each other as in use. Those
    // it does not have, such as docChanged and writeOwn, stay counted in `calls`.
    this.link = Object.assign(link, folder.ops, { folders: [folder] });
  }

  /** Passes time, and says farewell where it is due. */
  pass(ms: number): this {
    // The step runs once, after all of the time has passed: a jump over several repeats says
    // farewell at most once.
    this.c.pass(ms);
    this.link.partingStep(this.c);
    return this;
  }

  get crew(): Replica {
    if (!this.link.replica) throw new Error("in no crew");
    return this.link.replica;
  }

  /**
   * Carries no clock, so crewFor observes none unless a test adds it.
   */
  get joiner() {
    return { id: this.vault.selfId, name: "", key: this.vault.devicePub };
  }

  /** Comes into the crew of another, as after a code. */
  join(host: Device, replace = false): boolean {
    // Each half runs on its own device's step. False covers a host without a crew, a refusal and a
    // store here that takes nothing.
    const crew = host.link.crewFor(host.c, this.joiner, replace);
    return crew !== null && crew !== "refused" && this.link.takeCrew(this.c, crew, host.vault.selfId);
  }

  /** The ways on which an old crew heard something, until now. */
  told = () => this.posted.splice(0).map(([channel]) => channel);
  /**
   * Counts from the start of the test, unlike `told`, which empties the list that it reads.
   */
  asked = (name: string) => this.calls.filter(([op]) => op === name).length;
  actions = () => this.c.logs.flatMap(({ action }) => action ?? []);
}

let ann: Device;
let ben: Device;
// Ann begins in a crew of her own and ben in none. Both clocks move on by the same second, so
// times of one can be compared with those of the other.
beforeEach(() => {
  ann = new Device();
  ben = new Device(7);
  ann.link.mintCrew(ann.c, BOAT);
  ann.pass(1000);
  ben.c.pass(1000);
});

it("hands the crew to a joiner, who is written into it", () => {
  expect(ben.join(ann)).toBe(true);
  expect(ben.crew).toMatchObject({ crewId: ann.crew.crewId, key: ann.crew.key });
  expect(ben.crew.doc.members[ben.vault.selfId]).toMatchObject({
    ...{ invitedBy: ann.vault.selfId, status: { v: "active" }, key: { v: ben.vault.devicePub } },
    joinedAt: { actor: ann.vault.selfId },
  });
  // The channel follows from the crew's key, so equal names show that both can hear each other.
  expect(ben.channel.open[0]?.channel).toBe(ann.channel.open[0]?.channel);
  expect([ben.asked("docChanged"), ben.asked("writeOwn"), ben.asked("sendDigest")]).toEqual([1, 1, 1]);
});

it("dates an invitation later than the joiner's clock ever was, also after a restart, unless its date was set wrong", () => {
  const [hour, month] = [3_600_000, 30 * 86_400_000];
  /** What it knows of a crew in which it was so far ahead. */
  const keptFrom = (aheadMs: number) => {
    // Only the wall clock is moved. The crew is made and left while it is ahead, so that leaving
    // stores the clock in the vault, and the new Vault below reads it back as after a restart.
    ben.c.t += aheadMs;
    ben.link.mintCrew(ben.c, null);
    ben.link.leave(ben.c);
    ben.c.t -= aheadMs;
    return deviceClock({ vault: new Vault(ben.c), replica: null }, ben.c);
  };
  const invitedT = (clock: Hlc) => {
    ann.link.crewFor(ann.c, { ...ben.joiner, clock }, false);
    return ann.crew.doc.members[ben.vault.selfId]?.status.at.wall;
  };
  const { t } = ann.c;
  const madeUp = { wall: t + month, logical: 0, actor: ben.vault.selfId };
  // A month ahead counts as set wrong and is ignored, whether the device or the joiner's message
  // says it; an hour is believed. The hour comes last because ann's clock does not go back: after
  // it the other two would be dated t + hour as well.
  expect([keptFrom(month), madeUp, keptFrom(hour)].map(invitedT)).toEqual([t, t, t + hour]);
});

it("refuses another device under a member's id, until the user lets it take the place", () => {
  ben.join(ann);
  // Ben's id with a key that is not his, while his membership is active.
  const other = { ...ben.joiner, key: ann.vault.devicePub };
  expect(ann.link.crewFor(ann.c, other, false)).toBe("refused");
  expect(ann.link.crewFor(ann.c, other, true)).toMatchObject({ crewId: ann.crew.crewId });
});

it("leaves: says so for five seconds, and a restart meanwhile does not bring the crew back", () => {
  ann.link.leave(ann.c);
  // The crew is gone for crewOf and for the store, yet the replica stays in memory to say
  // farewell, which is why its document can still be read.
  expect([crewOf(ann.link), ann.c.store.has(CREW_KV.crew), ann.crew.doc.members[ann.vault.selfId]?.status.v]).toEqual([
    null,
    false,
    "left",
  ]);
  expect(ann.link.crewFor(ann.c, ben.joiner, false)).toBeNull();
  // The repeats are due 1500 and 3000 ms after leaving. The checks fall at 1499, 1500, 3000 and
  // 4999 ms, hence 0, 1, 2 and 2; one more millisecond reaches the end at 5000.
  const announced = [1499, 1, 1500, 1999].map((ms) => ann.pass(ms).asked("announce"));
  expect(announced).toEqual([0, 1, 2, 2]);
  expect(ann.link.folders[0]?.due?.()).toContain(ann.c.m + 1);
  ann.pass(1);
  expect([ann.link.replica, ann.channel.open, ann.asked("forgetMembers")]).toEqual([null, [], 1]);
});

it("tells the others also when the store is full", () => {
  // The frame numbers reserved before are good for that.
  ann.vault.takeSeq(ann.c);
  ann.c.storing = false;
  // The refused write leaves the document without the departure, so a separate farewell is made,
  // whose first sending is due at once.
  ann.link.leave(ann.c);
  ann.pass(0);
  expect(ann.told()).toEqual([ann.channel.open[0]?.channel]);
  // A restart would bring the crew back: it is forgotten as soon as the store takes anything again.
  ann.pass(5000);
  // Forgetting failed on leaving and again when the crew was dropped at 5000 ms. The second
  // failure sets the next try 30,000 ms later, just what is passed below.
  expect(ann.c.store.has(CREW_KV.crew)).toBe(true);
  ann.c.storing = true;
  ann.pass(30_000);
  expect(ann.c.store.has(CREW_KV.crew)).toBe(false);
});

describe("coming from another crew", () => {
  it("tells the old one, also after a restart and whenever a way comes up", () => {
    ben.link.mintCrew(ben.c, null);
    const old = ben.channel.open[0]?.channel ?? "";
    ben.join(ann);
    expect([ben.actions().at(-2), ben.crew.crewId]).toEqual(["left", ann.crew.crewId]);
    // Coming from another crew, the first farewell is due at once and the repeats at 1500 and 3000
    // ms. The passes add up to 0, 1499, 1500 and 3000.
    expect([0, 1499, 1, 1500].map((ms) => ben.pass(ms).told())).toEqual([[old], [], [old], [old]]);
    // Null stands for every way and the old channel belongs to the farewell, so both send. The
    // present crew's channel does not, which leaves two posts.
    for (const channel of [null, old, ben.channel.open[0]?.channel ?? ""]) ben.link.farewellReady(ben.c, channel);
    expect(ben.told()).toEqual([old, old]);

    // A restart finds it in the record.
    ben.link.farewell = null;
    ben.link.replica = Replica.load(ben.c, ben.vault.selfId);
    ben.link.startCrew(ben.c, false);
    expect(ben.pass(0).told()).toEqual([old]);
    // 3000 of the 5000 ms had gone before the restart, so the farewell found in the record runs
    // for 2000 more. Its end also clears it from the record.
    ben.pass(2000);
    expect([ben.link.farewell, ben.crew.record.farewell]).toEqual([null, undefined]);
  });

  it("says no farewell to one that it was leaving, nor to the crew that it is in", () => {
    ben.join(ann);
    // Joining the same crew again replaces the replica without dropping a crew, so nobody is told
    // of a departure.
    ben.join(ann);
    expect([ben.link.farewell, ben.actions().includes("left")]).toEqual([null, false]);
    ben.link.leave(ben.c);
    // The crew being left has been told already, so the new record is made with a farewell of 0
    // ms.
    ben.link.mintCrew(ben.c, BOAT);
    expect([ben.link.farewell, ben.link.leaving]).toEqual([null, null]);
    expect(parseCrewHandoff(JSON.parse(ben.c.store.get(CREW_KV.crew) ?? "").farewell)).toBeNull();
  });

  it("stays where it is when the new crew cannot be stored, and says so", () => {
    ben.link.mintCrew(ben.c, null);
    const { crew } = ben;
    ben.c.storing = false;
    // Ann's store still works, so the hand-over succeeds and it is ben's side that fails. The last
    // entry is evaluated after both attempts and compares the object itself.
    expect([ben.join(ann), ben.link.mintCrew(ben.c, null), ben.crew === crew]).toEqual([false, false, true]);
    expect(ben.link.notices).toMatchObject([{ command: "crew.join" }, { command: "crew.start" }]);
  });
});

it("ends the crew for everybody, with her track, and the server hears of each key", () => {
  ben.join(ann);
  // Read before the rekey below, which makes another key the current one.
  const keys = [ann.crew.key, "A".repeat(43)];
  ann.crew.rekey(ann.c, "A".repeat(43), 1, 1000);
  // Starts 500 ms from now. Its end is the later of start and now, so the track ends at its own
  // start and not before it.
  const track = { id: "t1", start: ann.c.t + 500, by: ann.vault.selfId };
  ann.crew.update(ann.c, { t: "track", track });
  ann.link.disband(ann.c);
  const { members, track: ended } = ann.crew.doc;
  expect(Object.values(members).map(({ status }) => status.v)).toEqual(["left", "removed"]);
  expect(ended?.v).toMatchObject({ end: track.start, endBy: ann.vault.selfId });
  // One token for each key the crew has had, sorted on both sides because their order does not
  // matter.
  expect(ann.ended.toSorted()).toEqual(keys.map(crewEndToken).toSorted());
  expect(ann.link.notices).toMatchObject([{ kind: "disbanded", by: null, boat: BOAT.name }]);
  expect([crewOf(ann.link), ann.c.store.has(CREW_KV.crew)]).toEqual([null, false]);
});

it("tells the user who ended the crew, and that the anchor went with it", () => {
  ben.join(ann);
  const anchor = { lat: 1, lon: 2, radiusM: 30, setAt: ben.c.t };
  ben.crew.update(ben.c, { t: "anchor", anchor: anchor as never });
  ben.link.disbanded(ben.c, null, false);
  // The first call has dropped the replica, so this one returns at once and there is still a
  // single notice.
  ben.link.disbanded(ben.c, null, false);
  expect(ben.link.notices).toMatchObject([{ kind: "disbanded", by: "A crew device", boat: BOAT.name, anchor: true }]);
  // No token was handed on, because `tell` was false.
  expect([ben.link.replica, ben.ended]).toEqual([null, []]);
});

describe("the account", () => {
  const rename = (device: Device) => device.vault.update(device.c, { name: "Ann", nameAsked: true });
  // Sets the session on the transport too, since a crew that starts later reads it there. The
  // third value is undefined once the device is out of its crew.
  const keep = (device: Device, account: string | null, signedOut = false) => {
    device.session = account === null ? null : signedIn(account);
    device.link.keepAccount(device.c, device.session, signedOut);
    const { name, nameFor } = device.vault.self;
    return [name, nameFor, crewOf(device.link)?.account];
  };

  it("adopts the name that was given before, and keeps it while the sign-in is lost", () => {
    rename(ann);
    expect(keep(ann, "A")).toEqual(["Ann", "A", "A"]);
    // Without a session the account is empty and nothing is changed. The account is not sure, as
    // it was added to a crew that had begun without one.
    expect([keep(ann, null), ann.crew.accountSure]).toEqual([["Ann", "A", "A"], false]);
  });

  it("takes this device out of the crew when another one signs in, or the user signs out", () => {
    rename(ann);
    keep(ann, "A");
    expect(keep(ann, "B")).toEqual(["", "B", undefined]);
    expect(ann.actions().at(-1)).toBe("account-left");
    // Lets the parting run out, so the old crew is dropped before a new one is made.
    ann.pass(5000);
    rename(ann);
    ann.link.mintCrew(ann.c, null);
    // This crew was made while signed in, so its account is sure from the start.
    expect([ann.crew.account, ann.crew.accountSure]).toEqual(["B", true]);
    expect(keep(ann, null, true)).toEqual(["", "", undefined]);
    expect(ann.vault.self).toMatchObject({ nameAsked: false, contacts: NO_CONTACTS });
  });

  it("leaves together with its other devices, and with nobody else's", () => {
    ben.join(ann);
    // Puts both members under one account, which is what makes ben go along when ann disembarks.
    for (const id of [ann, ben].map(({ vault }) => vault.selfId))
      ann.crew.update(ann.c, { t: "member", id, account: "A" });
    ann.link.disembark(ann.c);
    const [own, other] = [ann, ben].map(({ vault }) => ann.crew.doc.members[vault.selfId]?.status.v);
    expect([own, other, crewOf(ann.link)]).toEqual(["left", "removed", null]);
    // Only ben's removal goes to the server, under the crew's one key; ann writes herself as left.
    expect(ann.ended).toEqual([crewRemovedToken(ann.crew.key, ben.vault.selfId)]);
  });
});
