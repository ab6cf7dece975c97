/*
 * Checks how a press travels between devices, as a short burst of frames and, for a Silence, as a
 * record in the document too, and how the removal of members changes the crew's key. Most tests
 * build a link around a plain object that holds a document, put the folder's operations on it, and
 * read the recorded calls and facts. A test brings in a record by swapping the document, then
 * calls `silencesMayDiffer` and `pressStep` in that order. The fake step carries wall time `t` and
 * monotonic time `m` separately, which lets a test imitate sleep by moving `t` alone. The removal
 * test uses a real replica and real vaults, since it has to open the keys.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { madeCrewDoc, written, wrote } from "../../../../../test/made/madeCrewDoc.ts";
import { MadeStep, madeLink } from "../../../../../test/made/madeLink.ts";
import { ObservationClock } from "../../../../time/observationClock.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import type { CrewHandoff } from "../../document/crewRecord.ts";
import { keyIn } from "../../document/epochCell.ts";
import { Replica } from "../../document/replica.ts";
import type { CrewSilence, SilenceRecord } from "../../document/silenceRecords.ts";
import { Vault } from "../../identity/vault.ts";
import { crewRemovedToken } from "../../sealing/crewKeys.ts";
import type { HeardItem } from "../../wire/crewItem.ts";
import type { Link } from "../linkState.ts";
import { pressFolder } from "./pressFolder.ts";

const SILENCE: CrewSilence = { drag: { d: 40 }, weather: [] };
const MINUTE = 60_000;
const [ME, BEN] = ["0a0a0a0a0a0a", "0b0b0b0b0b0b"] as const;

let c: MadeStep;
let clock: ObservationClock;
/** GPS time is the wall time. */
beforeEach(() => {
  // A new step and clock for each test, because the tests move time and leave facts behind.
  c = new MadeStep();
  clock = new ObservationClock();
  clock.discipline(c.t, c.m, 0);
});

/**
 * The replica is only an object with a `doc`, so a test can replace the document under a running
 * link. The folder's operations are copied onto the link, because the tests call them there.
 */
function pressing(given: CrewDoc = madeCrewDoc(ME, BEN)) {
  const replica = { doc: given };
  const { link, calls } = madeLink({ clock, replica: replica as Replica, vault: { selfId: ME } as Vault });
  const folder = pressFolder(link);
  Object.assign(link, folder.ops);
  const heard = (kind: string, body: object, lateMs = 0) => {
    const head = { sender: BEN, dev: "", seq: 1, hlc: c.t };
    link.takePress(c, { ...head, kind, body } satisfies HeardItem, lateMs);
    // Answers the facts of this one press and empties the list, so that a later check does not
    // count them again.
    return c.facts.splice(0);
  };
  return { link: link as Link, folder, calls, heard, replica };
}

describe("a press made here", () => {
  it("goes three times with its age, which runs on while the device sleeps, and a Silence stays in the document", () => {
    const { link, folder, calls } = pressing();
    link.pressSilence(c, SILENCE);
    // `set` is null here because this document has no anchor.
    const silenced = [{ id: expect.any(String), silence: SILENCE, set: null, observedAt: c.t, uncertaintyMs: 0 }];
    expect(calls.splice(0)).toEqual([["write", { t: "member", id: ME, silenced }]]);
    // Drains the calls and keeps only kind and age, since the press's id is random.
    const sent = () => calls.splice(0).map(([, kind, body]) => [kind, (body as { age: number }).age]);
    link.pressStep(c);
    // The first copy is due at once with age 0. The other two wait for 5000 and 10,000, and the
    // closing null says that no late Silence is waiting.
    expect([sent(), folder.due?.()]).toEqual([[["silence", 0]], [5000, 10_000, null]]);
    // Asleep for two seconds.
    c.t += 2000;
    // Wall time has now moved 2000 + 5000 = 7000 ms while the monotonic clock moved 5000. The
    // second copy is therefore due on time but gives its age as 7000, and the third gives 12,000.
    // The last step finds the burst empty.
    link.pressStep(c.pass(5000));
    link.pressStep(c.pass(5000));
    link.pressStep(c.pass(5000));
    expect(sent()).toEqual([
      ["silence", 7000],
      ["silence", 12_000],
    ]);
  });

  it("says nothing that silences nothing, and nothing at all without a crew", () => {
    const { link, folder, calls } = pressing();
    // Neither a drag nor a weather part, so no press is made and no record is written.
    link.pressSilence(c, { drag: null, weather: [] });
    link.replica = null;
    link.pressRaise(c);
    expect([calls, folder.due?.()]).toEqual([[], [null]]);
  });

  it("raises the anchors that this device has, and names them", () => {
    const { link, calls } = pressing();
    // Replaced after the folder was made, and still used, because the anchors are asked for at the
    // moment of the press.
    link.raiseAnchors = () => ["5:a"];
    link.pressRaise(c);
    link.pressStep(c);
    expect(calls).toMatchObject([["send", "raise", { age: 0, ends: ["5:a"] }]]);
  });
});

describe("a press of a member", () => {
  it("acts once, as of when it was pressed", () => {
    const { link, heard, calls } = pressing();
    // An age of 1000 with 500 of lateness, and an age of 1500 with none, both come to this moment.
    const at = c.t - 1500;
    const raise = { kind: "crew-raise", from: BEN, name: BEN, at };
    expect(heard("raise", { id: "p1", age: 1000 }, 500)).toEqual([raise]);
    // The 6 is no anchor name and is dropped. A Raise that carries no list, like the one before,
    // gives a fact without `ends`.
    expect(heard("raise", { id: "p3", age: 1500, ends: ["5:a", 6] })).toEqual([{ ...raise, ends: ["5:a"] }]);
    // One digest for each Raise, to its sender alone.
    expect(calls).toEqual(Array(2).fill(["sendDigest", { only: BEN }]));
    const silence = { kind: "crew-silence", from: BEN, name: BEN, at: c.t, silence: SILENCE };
    expect(heard("silence", { id: "p2", age: 0, silence: SILENCE })).toEqual([silence]);
    // Both ids were taken above, so their copies do nothing, even with a younger age.
    expect([heard("raise", { id: "p1", age: 0 }), heard("silence", { id: "p2", age: 0, silence: SILENCE })]).toEqual([
      ...[[], []],
    ]);
    expect(link.notices).toMatchObject([{ kind: "raised" }, { kind: "raised" }, { kind: "silenced" }]);
  });

  it("is not taken when it is old, however young it says it is, and a younger copy still is", () => {
    const { heard } = pressing();
    const body = { id: "p1", age: 1000, silence: SILENCE };
    // 1000 + 29,001 is 30,001 ms, one more than `PRESS_FRESH_MS` allows. The second is refused for
    // its empty id.
    expect([heard("silence", body, 29_001), heard("silence", { ...body, id: "" })]).toEqual([[], []]);
    // The refusal for age did not mark the id as seen; otherwise this copy would be lost too.
    expect(heard("silence", body)).toHaveLength(1);
  });
});

describe("a Silence in the document", () => {
  const anchor = { lat: 1, lon: 2, radiusM: 30, setAt: 5 };
  // The anchor is set at 5, which the records below repeat in `set` to say which anchor they were
  // pressed under.
  const anchored = written(madeCrewDoc(ME, BEN), { t: "anchor", anchor: anchor as never }, 5);
  // Reads `c.t` when called, so it must run inside a test, after the step was made. The table
  // below therefore holds ages and not finished records.
  const pressed = (agoMs: number, more: Partial<SilenceRecord> = {}): SilenceRecord => ({
    ...{ id: "p1", silence: SILENCE, set: 5, observedAt: c.t - agoMs, uncertaintyMs: 0 },
    ...more,
  });
  // Runs a record through a link and answers a pair of `late` and drag distance for each Silence
  // taken.
  const facts = (record: SilenceRecord, before: (made: ReturnType<typeof pressing>) => void = () => {}) => {
    const made = pressing(anchored);
    made.folder.crewStarted?.(c, false);
    // Lets the link meet the document without the record first, for what it finds on this first
    // look counts as handled.
    made.link.silencesMayDiffer(c);
    before(made);
    made.replica.doc = wrote(anchored, BEN, { silenced: [record] }, 9);
    // The second round shows that a record is not taken twice.
    for (const _ of [1, 2]) {
      made.link.silencesMayDiffer(c);
      made.link.pressStep(c);
    }
    return c.facts.splice(0).map((fact) => ("silence" in fact ? [fact.late ?? false, fact.silence.drag?.d] : []));
  };

  // The anchor was set at 5. A record of 20 seconds acts as a fresh press, one of ten minutes acts
  // with `late`, and one of thirty minutes not at all.
  it.each<[what: string, agoMs: number, more: Partial<SilenceRecord>, taken: unknown[]]>([
    ["is the press itself while it is young", 20_000, {}, [[false, 40]]],
    ["is taken late after that", 10 * MINUTE, {}, [[true, 40]]],
    ["is not, under another anchor", 10 * MINUTE, { set: 4 }, []],
    ["is not after half an hour", 30 * MINUTE, {}, []],
    ["waits while nobody can tell its age", 20_000, { observedAt: undefined as never }, []],
  ])("%s", (_, agoMs, more, taken) => {
    expect(facts(pressed(agoMs, more))).toEqual(taken);
  });

  it("is as old as it has been here, where a GPS time that was slow catches up with it", () => {
    const { link, replica } = pressing(anchored);
    link.silencesMayDiffer(c);
    const metAt = c.t;
    // By this device's time the press lies ten minutes ahead.
    replica.doc = wrote(anchored, BEN, { silenced: [pressed(-10 * MINUTE)] }, 9);
    // The first round takes nothing. Ten minutes later the record's own time gives an age of zero,
    // but it has been here for ten minutes, so it is taken as late and dated to when it was met.
    for (const ms of [0, 10 * MINUTE]) {
      c.pass(ms);
      link.silencesMayDiffer(c);
      link.pressStep(c);
    }
    expect(c.facts).toMatchObject([{ kind: "crew-silence", at: metAt, late: true }]);
  });

  it("leaves it to the press itself to say how old it is, and tells the user once", () => {
    const made = pressing(anchored);
    made.link.silencesMayDiffer(c);
    // By this device's GPS time the alarm that sounds began after the press.
    made.replica.doc = wrote(anchored, BEN, { silenced: [pressed(20_000)] }, 9);
    made.link.silencesMayDiffer(c);
    made.link.pressStep(c);
    // From the record alone the press is dated 20 seconds back.
    expect(c.facts.splice(0)).toMatchObject([{ kind: "crew-silence", at: c.t - 20_000 }]);
    const press = { id: "p1", age: 0, silence: SILENCE };
    // The frame still acts and gives a second fact with the age it states itself, because having
    // told the user and having taken the press are remembered apart.
    expect(made.heard("silence", press)).toMatchObject([{ kind: "crew-silence", at: c.t }]);
    // A further copy of the frame does nothing, and the two facts left a single notice.
    expect([made.heard("silence", press), made.link.notices]).toMatchObject([[], [{ kind: "silenced" }]]);
  });

  it("counts as handled when it was there at the start, came as a press, or was pressed before this device joined", () => {
    // The frame comes first, and `heard` has already drained its fact. The empty answer thus means
    // that the record added nothing.
    expect(facts(pressed(0), ({ heard }) => heard("silence", { id: "p1", age: 0, silence: SILENCE }))).toEqual([]);
    // Here the record is in the document from the link's first look.
    const started = pressing(wrote(anchored, BEN, { silenced: [pressed(0)] }, 9));
    for (const _ of [1, 2]) started.link.silencesMayDiffer(c);
    started.link.pressStep(c);
    expect(c.facts).toEqual([]);
    const joined = (made: ReturnType<typeof pressing>) => made.folder.crewStarted?.(c, true);
    const join = (record: SilenceRecord) => facts(record, (made) => [joined(made), made.link.silencesMayDiffer(c)]);
    // The join is at `c.t`: a press of one second before it is left alone, and one of the same
    // moment is taken.
    expect([join(pressed(1000)), join(pressed(0))]).toEqual([[], [[false, 40]]]);
    // It slept for a minute since, and hears on waking what was pressed meanwhile.
    const slept = (made: ReturnType<typeof pressing>) => {
      joined(made);
      made.link.silencesMayDiffer(c);
      // Only wall time moves, as in sleep; the clock is then set again so that GPS time is known.
      c.t += MINUTE;
      clock.discipline(c.t, c.m, 0);
    };
    // The record is made before the sleep, 40 seconds ahead. After 60 seconds asleep its age is 20
    // seconds, so it is not late.
    expect(facts(pressed(-40_000), slept)).toEqual([[false, 40]]);
  });
});

it("takes a Silence of the document in a step's tick, where the judges still hear of it, and once GPS time is known", () => {
  const { link, folder, replica } = pressing();
  link.silencesMayDiffer(c);
  const record = { id: "p1", silence: SILENCE, set: null, observedAt: c.t, uncertaintyMs: 0 };
  replica.doc = wrote(replica.doc, BEN, { silenced: [record] }, 9);
  // The device woke from sleep.
  clock.step(c);
  // Wall time jumps a minute while `m` stands still, and the clock no longer vouches for GPS time.
  // The record then has to wait, with nothing due.
  clock.step({ t: c.t + MINUTE, m: c.m });
  link.silencesMayDiffer(c);
  link.pressStep(c);
  expect([c.facts, folder.due?.()]).toEqual([[], [null]]);
  clock.discipline(c.t, c.m, 0);
  // Knowing the time again makes the record due at the next tick, but does not take it. That is
  // left to `pressStep`.
  expect([c.facts, folder.due?.()]).toEqual([[], [link.lastM + 1]]);
  link.pressStep(c);
  expect([c.facts, folder.due?.()]).toMatchObject([[{ kind: "crew-silence", from: BEN }], [null]]);
});

it("removes members and gives the others a new key in the same document", () => {
  const vaults = [1, 2, 3].map((salt) => {
    const own = new MadeStep();
    // Each draws a different count of random numbers first, so that the vaults made next differ.
    own.rand(salt);
    return new Vault(own);
  });
  const [me, ben, cy] = vaults as [Vault, Vault, Vault];
  const replica = Replica.mint(c, me.self, me.devicePub, { from: null, farewellMs: 0, vessel: null });
  if (!replica) throw new Error("not stored");
  for (const { selfId, devicePub } of [ben, cy]) {
    replica.update(c, (joinedAt) => ({ t: "member", id: selfId, joinedAt, key: devicePub, status: "active" }));
  }
  const tokens: string[] = [];
  // Collects the tokens in place of the real `ends`.
  const ends = { ended: (_: unknown, told: readonly string[]) => tokens.push(...told) };
  const told: CrewHandoff["doc"][] = [];
  const { link, calls } = madeLink({
    ...{ replica, vault: me, ends: ends as never },
    // Keeps the document as it is at the moment of the announcement, which proves that the removal
    // and the new key were both in it by then.
    announce: () => told.push(replica.doc),
  });
  Object.assign(link, pressFolder(link).ops);
  const before = replica.key;
  // This device itself and an unknown id are passed over, and only the third is removed.
  link.removeMembers(c, [me.selfId, "none", cy.selfId]);
  const [doc] = told;
  if (!doc) throw new Error("not told");
  expect(doc.members[cy.selfId]?.status.v).toBe("removed");
  const keys = vaults.map(({ selfId, devicePriv }) => keyIn(doc, selfId, devicePriv)?.key);
  // Those who stay open the same key, it is not the old one, and the removed member finds none.
  expect([keys[0] === keys[1], keys[0] === before, keys[2]]).toEqual([true, false, undefined]);
  // Made from the key of before.
  expect(tokens).toEqual([crewRemovedToken(before, cy.selfId)]);
  expect(calls).toEqual([["forgetMembers", cy.selfId], ["docChanged"]]);
  told.length = 0;
  // Nothing is removed this time, so nothing is announced.
  link.removeMembers(c, [me.selfId, "none"]);
  expect(told).toEqual([]);
});
