/*
 * Feeds commands through the real reader and the dispatcher, then checks what reached the link,
 * its document, its notices and its log. The link is a made one: its writes go to a real replica,
 * its other calls are recorded in calls, and its transport, pairing, camera and history note
 * theirs in asked. All of this state is built anew before each test, with no crew, so a test that
 * needs one mints it first. Time stands still unless a test passes it, which lets the track tests
 * compare exact moments.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import { madeServer } from "../../../../../test/made/madeServer.ts";
import type { CrewCommand, CrewCommandType } from "../../crewCommand.ts";
import { readCrewCommand } from "../../crewCommand.ts";
import type { BoatTrack } from "../../document/boatTrack.ts";
import { Replica } from "../../document/replica.ts";
import { Vault } from "../../identity/vault.ts";
import { CREW_KV } from "../../storeKeys.ts";
import { crewOf, type Link } from "../linkState.ts";
import { intent } from "./crewCommands.ts";

const BEN = "0b0b0b0b0b0b";

let c: MadeStep;
let vault: Vault;
let link: Link;
let calls: ReturnType<typeof madeLink>["calls"];
let transport: ReturnType<typeof madeServer>;
let asked: string[];

/** Notes what it is asked. */
const noting = (name: string, more: object = {}) =>
  new Proxy(more, {
    // A member that was handed in wins, such as the made server on the transport. Any other name
    // that is read gives a function that notes the call and returns undefined, so a caller that
    // uses the result needs a real member, as mayAfford is here.
    get: (known, op) => Reflect.get(known, op) ?? (() => void asked.push(`${name}.${String(op)}`)),
  }) as never;

beforeEach(() => {
  c = new MadeStep();
  vault = new Vault(c);
  asked = [];
  transport = madeServer(c.t);
  ({ link, calls } = madeLink({
    ...{ vault, transport: noting("transport", transport), pairing: noting("pairing") },
    ...{ camera: noting("camera"), hist: noting("hist", { mayAfford: () => true }) },
    // In no crew the optional call gives undefined, so the write answers false, just as it does
    // when the replica answers with null.
    write: (step, patch, ends) => crewOf(link)?.update(step, patch, ends) != null,
  }));
});

/**
 * What the reader turns down never gets to intent, so a test can tell a command that was
 * unreadable (no effect at all) from one that was refused (a notice).
 */
const command = (type: CrewCommandType, fields: object = {}) => {
  const read = readCrewCommand({ type, ...fields });
  if (read) intent(link, c, read as CrewCommand);
  return read;
};
const refusals = () => link.notices.flatMap((notice) => (notice.kind === "refused" ? notice.why : []));
const doc = () => {
  if (!link.replica) throw new Error("in no crew");
  return link.replica.doc;
};
/** A crew with Ben, of this device's making. */
const aboard = () => {
  link.replica = Replica.mint(c, vault.self, vault.devicePub, {
    ...{ from: null, farewellMs: 0, vessel: { id: "v1", name: "Wild Duck" } },
  });
  // The patch is a function here: the value that update hands it becomes Ben's joinedAt.
  link.replica?.update(c, (joinedAt) => ({ t: "member", id: BEN, joinedAt, name: "Ben" }));
};
/** Ben's account owns the vessel, and he is captain. */
const bensBoat = () => {
  // This device minted the crew, so Ben has to be aboard before he can be given the vessel and
  // then the captaincy. Afterwards this device is a plain mate, which the refusals below rely on.
  aboard();
  link.replica?.update(c, { t: "member", id: BEN, account: "ben", owner: { vessel: "v1", account: "ben" } });
  link.replica?.update(c, { t: "captain", id: BEN });
};

// Three commands give two writes. The first name is stored with its spaces trimmed and squeezed,
// so the second one equals it and changes nothing; the kind of device is the second change.
it("keeps what this device is, and tells the crew only of changes", () => {
  command("crew.person-name", { name: "  Ann   Sailor " });
  command("crew.person-name", { name: "Ann Sailor" });
  command("crew.device", { kind: "iPad" });
  expect(vault.self).toMatchObject({ name: "Ann Sailor", nameAsked: true, kind: "iPad" });
  expect(calls).toEqual([["writeOwn"], ["writeOwn"]]);
});

// The handler itself stores whatever it is given, so the http address has to be stopped in the
// reader. That is why neither the store nor the transport sees it.
it("takes a backend over https alone", () => {
  command("crew.backend", { url: "http://backend.example", anonKey: "key" });
  expect([asked, c.store.has(CREW_KV.backend)]).toEqual([[], false]);
  command("crew.backend", { url: "https://backend.example", anonKey: "key" });
  expect([asked, JSON.parse(c.store.get(CREW_KV.backend) ?? "")]).toEqual([
    ["transport.setBackend"],
    { url: "https://backend.example", anonKey: "key" },
  ]);
});

describe("the sign-in", () => {
  it("is given on when it changed; the user's own sign-out is news", () => {
    const { session } = transport.server;
    // A copy with the same content counts as unchanged, as sessions are compared by their text.
    // The account is still kept, but the transport is not told and nothing is written.
    command("crew.session", { session: { ...session } });
    expect([calls, asked]).toEqual([[["keepAccount", session, false]], []]);
    // A session whose token is not a string is read as null, and together with signedOut that
    // makes a sign-out of the user's own.
    command("crew.session", { session: { accessToken: 1 }, signedOut: true });
    expect(calls.slice(1)).toEqual([["keepAccount", null, true], ["writeOwn"]]);
    expect([asked, c.news]).toEqual([["transport.setSession"], [{ kind: "signed-out" }]]);
  });

  // A sign-out needs both the flag and a null session. The first command lacks the flag, and the
  // second brings another session along with it, so keepAccount gets false twice and there is no
  // news.
  it("that is lost, or another one, is no sign-out", () => {
    command("crew.session", { session: null });
    command("crew.session", { session: { ...transport.server.session, accessToken: "b" }, signedOut: true });
    expect([calls.filter(([op]) => op === "keepAccount").map(([, , signedOut]) => signedOut), c.news]).toEqual([
      [false, false],
      [],
    ]);
  });
});

describe("refuses in words", () => {
  const anchorsBoat = { id: "v1", name: "Goose", values: {} };
  // Each row names the crew to set up, the command with its fields, and a piece of the expected
  // words. A null stands for a command that goes through without a refusal.
  it.each<[what: string, crew: () => void, type: CrewCommandType, fields: object, why: string | null]>([
    [
      "a removal by others than the owner",
      bensBoat,
      "crew.remove",
      { id: BEN },
      "Ben is a device of Wild Duck’s owner",
    ],
    ["the crew's end by others", bensBoat, "crew.disband", {}, "Only the owner of Wild Duck disbands"],
    ["another captain, by a mate", bensBoat, "crew.make-captain", { id: BEN }, "Ben is captain now"],
    ["settings by a mate", bensBoat, "crew.captain-settings", { values: {} }, "Ben is captain now"],
    ["the owner's vessel", bensBoat, "crew.vessel", anchorsBoat, "owner"],
    ["a captain without a crew", () => {}, "crew.make-captain", { id: BEN }, "in no crew"],
    ["a captain who is gone", aboard, "crew.make-captain", { id: "0c0c0c0c0c0c" }, "That device is no longer"],
    ["another vessel", aboard, "crew.vessel", { ...anchorsBoat, id: "v2" }, "vessel changed"],
    ["a vessel without a crew", () => {}, "crew.vessel", anchorsBoat, "in no crew"],
    ["a camera that is gone", aboard, "crew.camera-watch", { to: "x", id: "", camera: "", offer: "" }, "That device"],
    ["a start for a track that was replaced", aboard, "crew.track-start", { id: "t0", start: 1 }, "changed meanwhile"],
    ["a track without a crew", () => {}, "crew.track-restart", { id: "t0", from: 1 }, "in no crew"],
    ["nothing of the captain's own", aboard, "crew.vessel", anchorsBoat, null],
    ["no end without a crew", () => {}, "crew.disband", {}, null],
  ])("%s", (_, crew, type, fields, why) => {
    // The crew is set up before the command is sent, since the rights are read from the document
    // as it stands at that moment.
    crew();
    command(type, fields);
    expect(refusals()).toEqual(why === null ? [] : [expect.stringContaining(why)]);
    // A refusal is both shown and logged, once each.
    expect(c.logs.filter(({ kind }) => kind === "crew-refused")).toHaveLength(why === null ? 0 : 1);
  });
});

// This device's own id is handled before any rights are asked, so a mate can leave the owner's
// crew. Once this device carries the owner's account too, it may remove Ben, who was protected in
// the table above.
it("lets this device go whatever the owner's rights, and others by them", () => {
  bensBoat();
  command("crew.remove", { id: vault.selfId });
  expect([calls, asked]).toEqual([[["leave"]], ["pairing.cancel"]]);
  link.replica?.update(c, { t: "member", id: vault.selfId, account: "ben" });
  command("crew.remove", { id: BEN });
  expect(calls.at(-1)).toEqual(["removeMembers", [BEN]]);
});

it("tries the internet at once when two devices begin to meet", () => {
  aboard();
  command("crew.invite");
  command("crew.join", { code: "ANY" });
  // The order matters in this list: the pairing is set up first, and the transport tries again
  // after it.
  expect(asked).toEqual(["pairing.createInvite", "transport.retry", "pairing.join", "transport.retry"]);
});

// Ben still owns the vessel, but the captaincy alone is enough. The edit lands in this device's
// own member entry with all its fields, and without the command's type.
it("writes the vessel of a captain, also when another owns her", () => {
  bensBoat();
  link.replica?.update(c, { t: "captain", id: vault.selfId });
  command("crew.vessel", { id: "v1", name: "Goose", values: { draft: 2 }, at: "2025" });
  expect([refusals(), doc().members[vault.selfId]?.vessel?.v]).toEqual([
    [],
    { id: "v1", name: "Goose", values: { draft: 2 }, at: "2025" },
  ]);
});

describe("the boat's track", () => {
  const MINUTE = 60_000;
  const track = () => doc().track?.v as BoatTrack;
  const begun = () => {
    aboard();
    command("crew.track", { on: true, start: c.t });
    return track();
  };

  // A start may only move back. One later than the present start writes nothing, and one five
  // earlier is written as asked. With the sale at ten before the first start, asking for twenty
  // before gives ten before.
  it("begins at a given time, only ever earlier, and ends now", () => {
    const { id, start } = begun();
    expect(track()).toMatchObject({ by: vault.selfId, vessel: "v1", start: c.t });
    command("crew.track-start", { id, start: start + 1 });
    expect(doc().trackStart).toBeUndefined();
    command("crew.track-start", { id, start: start - 5 });
    expect(doc().trackStart?.v).toEqual({ id, start: start - 5 });
    // What her seller sailed is not shown to her buyer.
    link.boatSoldAt = () => start - 10;
    command("crew.track-start", { id, start: start - 20 });
    expect(doc().trackStart?.v).toEqual({ id, start: start - 10 });
    c.pass(MINUTE);
    // The end is taken from the step's clock, a minute after the begin, along with the device that
    // ended it.
    command("crew.track", { on: false });
    expect(track()).toMatchObject({ id, end: c.t, endBy: vault.selfId });
  });

  // Each round ends the track and takes it up again under the same id, which adds one gap. After
  // three gaps the next restart of an ended track begins a new one, with a new id and its start at
  // the given moment.
  it("goes on after a gap, three times, and then anew", () => {
    const { id } = begun();
    for (const gaps of [1, 2, 3]) {
      c.pass(MINUTE);
      command("crew.track", { on: false });
      c.pass(MINUTE);
      command("crew.track-restart", { id, from: c.t, saved: null });
      expect([track().id, track().end, track().gaps?.length]).toEqual([id, undefined, gaps]);
      // Pressed again, it takes nothing from what was sailed since.
      const on = track();
      command("crew.track-restart", { id, from: c.pass(MINUTE).t, saved: null });
      expect(track()).toEqual(on);
    }
    // The limit of three does not touch a track that is still running: pressing restart here
    // changes nothing, though all its gaps are used up.
    const before = track();
    command("crew.track-restart", { id, from: c.t, saved: null });
    expect(track()).toEqual(before);
    c.pass(MINUTE);
    command("crew.track", { on: false });
    command("crew.track-restart", { id, from: c.t, saved: null });
    expect([track().id === id, track().start]).toEqual([false, c.t]);
  });

  it("goes on with the page's copy of this vessel's track, in the place of the open one", () => {
    const open = begun();
    const saved = { start: 5, end: 10, vessel: "v1" };
    c.pass(3 * MINUTE);
    // The saved copy is of v2 while the crew sails v1, so it is refused and the open track stays
    // as it was.
    command("crew.track-restart", { id: "old", from: 20, saved: { ...saved, vessel: "v2" } });
    expect([refusals().length, track().id]).toEqual([1, open.id]);
    command("crew.track-restart", { id: "old", from: 20, saved });
    // The saved track ended at 10 and goes on from 20, so the stretch between becomes its gap and
    // its end is gone. The track that was open is closed at the present moment and moves to the
    // list.
    expect(track()).toEqual({ id: "old", start: 5, by: vault.selfId, gaps: [[10, 20]], vessel: "v1" });
    expect(doc().trackList).toMatchObject([{ id: open.id, end: c.t }]);
  });
});

// Seen up to 5, the signals 4 and 5 go and 6 stays. Of the two history notes, only the one that
// carries the link's own startId reaches the history.
it("passes over what belongs to an earlier start of the link, and drops seen signals", () => {
  link.signals = [4, 5, 6].map((n) => ({ n, from: BEN, signal: { t: "cam-close", id: "s", why: "gone" } }));
  command("crew.signals-seen", { n: 5 });
  command("crew.history-seen", { startId: "earlier", fixes: 1, msgs: 1 });
  command("crew.history-seen", { startId: "start", fixes: 1, msgs: 1 });
  expect([link.signals.map(({ n }) => n), asked]).toEqual([[6], ["hist.seen"]]);
});

it("sends the history's texts to one member, none that is too long", () => {
  aboard();
  // The made history can afford everything and there is a crew, so the length alone decides that
  // the second text is not sent.
  for (const b of ["text", "x".repeat(20_000)]) command("crew.history", { to: BEN, b });
  expect(calls).toEqual([["send", "hist", { b: "text" }, { only: BEN }]]);
});
