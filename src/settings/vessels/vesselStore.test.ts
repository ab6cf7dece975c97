/*
 * Runs VesselStore through its public methods, with a Map as the kept texts and a clock that
 * stands still at T0. Called without a Map, made() gives a store whose first vessel is v1, with a
 * draft of 2 and instruments at "plotter"; a second made() on the same Map plays a restart. boat,
 * crewOf and accepted build what the account and the crew say, while hears hands in sync rows
 * through transact. The flag given to followCrew, mergeBoats and use tells whether the active
 * vessel may change, so false plays an anchor that is down. Where rows and boats both come in, the
 * rows go first: they say which vessels there are, and mergeBoats brings the settings.
 */
import { expect, test } from "vitest";
import { DEFAULT_NMEA } from "../../nmea/connectionSettings.ts";
import { DEFAULT_PARAMS } from "../boatParams.ts";
import { syncedParams } from "../settingsRecord.ts";
import type { BoatAnswer } from "./accountBoats.ts";
import type { AccountBoat, EditValues } from "./vessel.ts";
import { VesselStore } from "./vesselStore.ts";
import type { CrewEdit, CrewFacts } from "./vesselsState.ts";

const ME = "account";
const SETTINGS = syncedParams(DEFAULT_PARAMS);
const T0 = Date.parse("2030-06-01T12:00:00Z");
/**
 * Times are minutes after T0, so which of two is newer can be read off the numbers: iso(5) is
 * 2030-06-01T12:05:00.000Z.
 */
const iso = (minutes: number) => new Date(T0 + minutes * 60_000).toISOString();

/**
 * The ids count on from the number of kept texts. An empty Map gives v1 first; once the store has
 * written its list and its sync record there are two texts, so a store made on them would give v3
 * next.
 */
function made(kept = new Map<string, string>()) {
  const crewEdits: CrewEdit[] = [];
  let ids = kept.size;
  const store = new VesselStore({
    texts: { getItem: (key) => kept.get(key) ?? null, setItem: (key, text) => kept.set(key, text) },
    // The draft of 2 and the host "plotter" mark what came from the made vessel, so that a test
    // can tell it from what the account or the crew sent.
    first: () => ({ settings: { ...SETTINGS, draft: 2 }, nmea: { ...DEFAULT_NMEA, enabled: true, host: "plotter" } }),
    newId: () => `v${++ids}`,
    // A fixed clock makes times that the store works out exact, such as the T0 + 1 expected of a
    // boat that is aboard and put away by the account.
    now: () => T0,
    crewEdit: (edit) => crewEdits.push(edit),
  });
  return { store, kept, crewEdits };
}

const boat = (id: string, minutes: number, more: Partial<AccountBoat> = {}): AccountBoat => ({
  id,
  name: "Wren",
  settings: SETTINGS,
  at: iso(minutes),
  editable: true,
  ...more,
});

/**
 * Without changes this is a member aboard somebody else's boat who may not edit her. The draft of
 * 3 differs from the 2 of v1, which shows whose settings are in use.
 */
const crewOf = (more: Partial<CrewFacts> = {}): CrewFacts => ({
  crewId: "c1",
  name: "Heron",
  captain: "Ada",
  isCaptain: false,
  mayEdit: false,
  owned: true,
  vesselId: "boat-1",
  vessel: { ...SETTINGS, draft: 3 },
  at: iso(0),
  edit: "e1",
  ...more,
});

/** Which vessels the account has. */
function hears(store: VesselStore, ids: readonly string[], archived = false) {
  // A row that is not dirty and has ME as owner is one the account already knows. The literal
  // types are needed because VesselRow allows nothing but 0 for createdAt and false for deleted.
  const row = { createdAt: 0, updatedAt: T0, archived, removed: false, deleted: false, dirty: false } as const;
  return store.transact(() => ({ put: ids.map((id) => ({ id, ...row, owner: ME, base: T0 })), result: undefined }));
}

const accepted = (name: string, draft: number, more: Partial<BoatAnswer> = {}): BoatAnswer =>
  ({
    status: "accepted",
    name,
    settings: { ...SETTINGS, draft },
    at: iso(5),
    moved: false,
    was: {},
    ...more,
  }) as BoatAnswer;

test("the first vessel comes from what older builds kept, and everything survives a reload", () => {
  const { store, kept } = made();
  expect(store.active).toMatchObject({ id: "v1", settings: { draft: 2 }, nmea: { host: "plotter" } });
  // The name is kept without its outer spaces, and a draft of 99 comes back as 6 below.
  store.update("v1", { values: { name: " Wren ", draft: 99 } });
  store.add("Dinghy");
  expect(made(kept).store.vessels).toEqual(store.vessels);
  expect(store.active).toMatchObject({ name: "Wren", settings: { draft: 6 } });
  // Neither entry can be read as a vessel, and "x" is not the empty active id of a list left empty
  // on purpose, so readList answers false and the store makes a first vessel. One text was kept,
  // so her id is v2.
  expect(made(new Map([["quillomarn:vessels", `{"vessels":[{"id":"x"},7],"active":"x"}`]])).store.active?.id).toBe(
    "v2",
  );
});

// The draft goes from 2 to 2.5 and back to 2, where it began, so the name alone is left to send.
// The base is null as the account has not yet answered for her.
test("an edit undone before it is sent is not sent", () => {
  const { store } = made();
  store.update("v1", { values: { name: "Wren", draft: 2.5 } });
  store.update("v1", { values: { draft: 2 } });
  expect(store.boatEditsToSend(ME)).toEqual([{ id: "v1", base: null, values: { name: "Wren" } }]);
});

test("an answered edit leaves what was edited meanwhile, and shows what somebody else had changed", () => {
  const { store } = made();
  store.update("v1", { values: { name: "Wren", draft: 2.5 } });
  const [edit] = store.boatEditsToSend(ME);
  // Typed after the edit was taken for sending: the answer to 2.5 may settle that value, but not
  // this 2.8.
  store.update("v1", { values: { draft: 2.8 } });
  if (!edit) throw new Error("nothing to send");
  store.boatEditAnswered(ME, edit, accepted("Wren", 2.5, { moved: true, was: { draft: 1.1 } } as object), true);
  // The account had 1.1 from somebody else before it took the 2.5, so that pair is shown as
  // replaced. The vessel herself keeps the 2.8 typed since.
  expect(store.active).toMatchObject({ settings: { draft: 2.8 }, replaced: [{ key: "draft", from: 1.1, to: 2.5 }] });
  // The name is settled and drops out. What is left builds on the time of the answer, iso(5).
  expect(store.boatEditsToSend(ME)).toEqual([{ id: "v1", base: iso(5), values: { draft: 2.8 } }]);
  store.boatEditAnswered(ME, edit, { status: "refused" }, true);
  expect(store.locked("v1")).toBe(true);
  expect(store.update("v1", { values: { draft: 1 } }).changed).toBe(false);
});

test("the account's newer values wait while the active vessel may not change", () => {
  const { store } = made();
  store.followCrew(null, true);
  store.update("v1", { values: { name: "Wren" } });
  const [edit] = store.boatEditsToSend(ME);
  if (!edit) throw new Error("nothing to send");
  store.boatEditAnswered(ME, edit, accepted("Wren", 2), true);
  const newer = boat("v1", 9, { settings: { ...SETTINGS, draft: 4 } });
  store.mergeBoats(ME, [newer], false);
  // The draft of 4 is known but held back, as the flag was false. It has to outlive the next
  // merge, which brings an older record of minute 6.
  expect(store.active?.settings.draft).toBe(2);
  // An older answer, read before, does not bring back what was current then.
  expect(store.mergeBoats(ME, [boat("v1", 6)], true)).toMatchObject({ changed: true, settings: true, active: false });
  expect(store.active?.settings.draft).toBe(4);
});

test("a vessel that the account removed goes once she is no longer in use, and her tracks keep her name", async () => {
  const { store, kept } = made();
  store.update("v1", { values: { name: "Wren" } });
  const other = store.add("Dinghy");
  const removed = () =>
    store.transact((rows) => {
      // The row handed back is the store's own, marked as removed and not dirty: a removal that
      // comes from the account, not one made here. Both vessels have rows, since adding a second
      // one after v1 was named ends her being a mere stand-by, hence the 2.
      const row = rows.get("v1");
      return { put: row ? [{ ...row, removed: true, dirty: false, owner: ME }] : [], result: rows.size };
    });
  expect(await removed()).toBe(2);
  // She is active, so applyRow notes the removal as held in her row and leaves her in the list.
  expect(store.get("v1")).toBeDefined();
  store.use(other, true);
  store.mergeBoats(ME, [], true);
  expect(store.vessels.map(({ id }) => id)).toEqual([other]);
  expect(store.keptRows().get("v1")).toMatchObject({ removed: true, dirty: false });
  // The name is read from her row after a restart, as the list no longer has her. An id without
  // vessel or row answers null.
  expect([made(kept).store.nameOf("v1"), store.nameOf("v9")]).toEqual(["Wren", null]);
});

test("a member takes the crew's vessel, with the instruments connected so far, and may not edit her", () => {
  const { store } = made();
  // This edit matters: a vessel with something typed for her waits for the user's anchor, while an
  // untouched one gives way to the crew's at once, as a later test shows.
  store.update("v1", { values: { draft: 2.2 } });
  expect(store.followCrew(crewOf(), false).changed).toBe(false);
  expect(store.crewWaits).toBe("join");
  expect(store.followCrew(crewOf(), true)).toMatchObject({ active: true, settings: true });
  // Crew facts carry no instruments, so the connection to "plotter" is taken over from v1.
  expect(store.active).toMatchObject({
    id: "boat-1",
    name: "Heron",
    settings: { draft: 3 },
    nmea: { host: "plotter" },
  });
  expect(store.locked("boat-1")).toBe(true);
  expect(store.setArchived("boat-1", true)).toBe(false);
  const changed = crewOf({ vessel: { ...SETTINGS, draft: 3.3 }, edit: "e2" });
  store.followCrew(changed, false);
  expect([store.crewWaits, store.active?.settings.draft]).toEqual(["change", 3]);
  store.followCrew(changed, true);
  expect([store.crewWaits, store.active?.settings.draft]).toEqual([null, 3.3]);
  // With the crew gone she stays in use, but as another's boat: readOnly now keeps her locked in
  // place of the crew.
  store.followCrew(null, true);
  expect(store.active).toMatchObject({ readOnly: true });
  expect(store.active?.crew).toBeUndefined();
});

test("another's boat is known as hers when the crew was left, also by its captain and while no page was open, until she is bought or nobody's", () => {
  const { store, kept } = made();
  store.setAccount(ME);
  store.followCrew(crewOf(), true);
  store.followCrew(crewOf({ isCaptain: true }), true);
  const later = made(kept).store;
  later.setAccount(ME);
  later.followCrew(null, true);
  expect([later.isOthers("boat-1"), later.isOthers("v1")]).toEqual([true, false]);
  // With the settings that she had as she was this account's before.
  for (const editable of [true, false, true]) {
    // The time stays iso(1) in each round, so whether she is editable has to be taken over even
    // when the record is no newer.
    later.mergeBoats(ME, [boat("boat-1", 1, { editable })], true);
    expect(later.isOthers("boat-1")).toBe(!editable);
  }
  for (const owned of [true, false]) {
    // The same boat is another's while an account owns her, and nobody's when owned is false, even
    // with the crew still followed.
    store.followCrew(crewOf({ owned }), true);
    expect(store.isOthers("boat-1")).toBe(owned);
  }
});

test("in place of a vessel that goes, an own one comes into use before another's", () => {
  const { store } = made();
  store.followCrew(crewOf(), true);
  store.followCrew(null, true);
  const own = [store.add("Wren"), store.add("Tern")];
  store.use(own[1] ?? "", true);
  // With v1 put away, the choice is between boat-1, who came into the list earlier but is
  // another's, and Wren.
  store.setArchived("v1", true);
  store.stopUsing(own[1] ?? "");
  expect(store.active?.id).toBe(own[0]);
});

test.each([true, false])(
  "a boat that this device is aboard counts as in use, whatever the account says; captain: %s",
  async (isCaptain) => {
    const { store, kept } = made();
    const bought = crewOf({ isCaptain, mayEdit: true });
    store.followCrew(crewOf(), true);
    store.followCrew(bought, true);
    await hears(store, ["boat-1"], true);
    expect(store.get("boat-1")?.archived).toBeUndefined();
    // The account put her away at T0, so inUseSince answers the later of now, T0, and T0 + 1.
    // Being dirty, the row goes out to tell the other devices that she is in use.
    expect(store.keptRows().get("boat-1")).toMatchObject({ archived: false, dirty: true, updatedAt: T0 + 1 });
    // Before the crew is heard after a restart.
    store.followCrew(null, true);
    const later = made(kept).store;
    // This store has not heard of the crew and the kept vessel no longer carries it, so applyRow
    // takes the account's word and puts her away. Hearing the crew brings her back and makes her
    // row dirty again.
    await hears(later, ["boat-1"], true);
    expect(later.get("boat-1")?.archived).toBe(true);
    later.followCrew(bought, true);
    expect(later.get("boat-1")?.archived).toBeUndefined();
    expect(later.keptRows().get("boat-1")).toMatchObject({ archived: false, dirty: true });
  },
);

test.each([
  [true, ["boat-1"]],
  [false, ["v1", "boat-1"]],
])("asked once whether a vessel of the same name is the crew's boat: %s", (yes, ids) => {
  const { store } = made();
  store.update("v1", { values: { name: "heron" } });
  store.followCrew(crewOf(), true);
  // "heron" and "Heron" count as the same name, though the difference is still listed among the
  // changes.
  expect(store.sameBoat).toMatchObject({ mine: "v1", changes: [{ key: "name" }, { key: "draft", from: 2, to: 3 }] });
  store.answerSameBoat(yes);
  store.followCrew(crewOf(), true);
  // Another edit of the crew's must not bring the question up again.
  store.followCrew(crewOf({ edit: "e2" }), true);
  expect(store.sameBoat).toBeNull();
  expect(store.vessels.map(({ id }) => id)).toEqual(ids);
  expect(store.active?.id).toBe("boat-1");
});

test("an edit of the crew's vessel carries what was edited, over the crew's newest values", () => {
  const { store, crewEdits } = made();
  const facts = crewOf({ mayEdit: true, vessel: { ...SETTINGS, draft: 3, loa: 14 } });
  store.followCrew(facts, true);
  // The crew's edit is still "e1", yet its new length of 15 has to reach what is sent. Sending the
  // 14 would undo somebody's change.
  store.followCrew({ ...facts, vessel: { ...SETTINGS, draft: 3, loa: 15 } }, true);
  store.update("boat-1", { values: { draft: 3.5 } });
  expect(crewEdits).toMatchObject([{ id: "boat-1", name: "Heron", settings: { draft: 3.5, loa: 15 } }]);
});

test("a captain whose crew knows nothing of its boat offers hers once", () => {
  const { store, crewEdits } = made();
  // Taking vessel out leaves facts without that key, which is how a crew that knows nothing of its
  // boat looks.
  const { vessel: _, ...bare } = crewOf({ isCaptain: true, mayEdit: true, vesselId: "v1" });
  store.followCrew(bare, true);
  store.followCrew(bare, true);
  expect(crewEdits).toMatchObject([{ id: "v1", settings: { draft: 2 } }]);
});

test("a vessel made for want of any gives way to the account's, and leaves her the instruments", async () => {
  const { store } = made();
  store.followCrew(null, true);
  await hears(store, ["a1"]);
  store.mergeBoats(ME, [boat("a1", 1)], true, true);
  // The list holds a1 alone: v1 is gone, and her instruments went over.
  expect(store.vessels).toMatchObject([{ id: "a1", name: "Wren", nmea: { host: "plotter" } }]);
  expect(store.active?.id).toBe("a1");
});

test("a vessel made for want of any gives way to the crew's also under an anchor", () => {
  const { store } = made();
  store.followCrew(crewOf(), false);
  expect([store.active?.id, store.crewWaits]).toEqual(["boat-1", null]);
});

test.each([
  ["the only one of the account's at once", ["boat-1"], "boat-1"],
  ["none of several, of which it may be any", ["boat-1", "boat-2"], "v1"],
])("under an anchor a vessel made for want of any gives way to %s", async (_, ids, active) => {
  const { store } = made();
  store.setAccount(ME);
  store.followCrew(null, false);
  await hears(store, ids);
  // A draft of 2.4 tells the account's boats from v1 with her 2.
  const boats = ids.map((id) => boat(id, 1, { settings: { ...SETTINGS, draft: 2.4 } }));
  store.mergeBoats(ME, boats, false, true);
  expect(store.active?.id).toBe(active);
  store.mergeBoats(ME, boats, true, true);
  expect([store.active?.settings.draft, store.vessels.map(({ id }) => id)]).toEqual([2.4, ids]);
});

// The columns are what was typed for v1, what the account's vessel has set, and which of her
// values win. In the last row her 2.4 stands against the typed 2.1, while the length of 11 goes
// over as she had none.
test.each<[string, EditValues, EditValues, EditValues]>([
  ["how her alarms are set goes with it", { groundAlarmMode: "both", swingBuffer: 7 }, { swingBuffer: 9 }, {}],
  ["a size that nobody had told of her too", { draft: 2.1, loa: 11 }, {}, {}],
  ["her own size stays", { draft: 2.1, loa: 11 }, { draft: 2.4 }, { draft: 2.4 }],
])(
  "what was typed before the account's only vessel came keeps no made one in use: %s",
  async (_, typed, hers, stays) => {
    const { store, kept } = made();
    store.setAccount(ME);
    store.update("v1", { values: typed });
    // A restart in between shows that what was typed is known as such from the kept texts too.
    const again = made(kept).store;
    again.setAccount(ME);
    again.followCrew(null, false);
    await hears(again, ["boat-1"]);
    again.mergeBoats(ME, [boat("boat-1", 1, { settings: { ...SETTINGS, ...hers } as typeof SETTINGS })], false, true);
    expect(again.vessels).toMatchObject([{ id: "boat-1", name: "Wren", settings: { ...typed, ...stays } }]);
    expect([again.active?.id, [...again.keptRows().keys()]]).toEqual(["boat-1", ["boat-1"]]);
    // Values that she kept are no edits. In the last row that leaves the length of 11 alone to
    // send.
    const sent = Object.fromEntries(Object.entries(typed).filter(([key]) => !(key in stays)));
    expect(again.boatEditsToSend(ME)).toEqual([{ id: "boat-1", base: iso(1), values: sent }]);
  },
);

test("what was typed for a vessel without a name is another's only by the user's choice, and hers where she is the only one", async () => {
  const { store } = made();
  store.setAccount(ME);
  store.followCrew(null, true);
  store.update("v1", { values: { loa: 11 } });
  const boats = ["boat-1", "boat-2"];
  await hears(store, boats);
  const answer = boats.map((id) => boat(id, 1));
  store.mergeBoats(ME, answer, true, true);
  expect([store.active?.id, store.boatEditsToSend(ME)]).toEqual(["v1", []]);
  // The flag is false, yet this goes through because v1 is still assumed. replaceGenerated then
  // hands the typed 11 to the vessel that the user chose.
  store.use("boat-2", false);
  expect(store.vessels.map(({ id, settings: { loa } }) => [id, loa])).toEqual([
    ["boat-1", null],
    ["boat-2", 11],
  ]);

  const alone = made().store;
  alone.followCrew(null, true);
  alone.update("v1", { values: { loa: 11 } });
  let told = 0;
  alone.onAccountChange(() => {
    told += 1;
  });
  alone.mergeBoats(ME, [], true, true);
  // The account has no vessel, so v1 becomes a real one with a row. change tells the hearers once,
  // although both the end of her being assumed and her new row call for it.
  expect([alone.isAssumed, told, [...alone.keptRows().keys()]]).toEqual([false, 1, ["v1"]]);
  expect(alone.boatEditsToSend(ME)).toMatchObject([{ id: "v1", values: { loa: 11, draft: 2 } }]);

  const two = made().store;
  two.update("v1", { values: { loa: 11 } });
  // add sees that something was typed for v1 and ends her being assumed, so use does not replace
  // her: both stay, the first without a name.
  two.use(two.add("Dinghy"), true);
  expect(two.vessels.map(({ name }) => name)).toEqual(["", "Dinghy"]);
});

test("under an anchor the user says which vessel takes the place of one made for want of any", () => {
  const { store } = made();
  const [wren, heron] = [store.add("Wren"), store.add("Heron")];
  store.use(heron, false);
  expect([store.active?.id, store.vessels.map(({ id }) => id)]).toEqual([heron, [wren, heron]]);
  // She is no guess.
  store.use(wren, false);
  expect(store.active?.id).toBe(heron);
});

test("vessels that the account knows nothing of are offered to it whole", () => {
  const { store } = made();
  store.update("v1", { values: { name: "Wren" } });
  store.mergeBoats(ME, [], true, true);
  // The name alone was typed, yet all 18 values go, since the account has nothing to build on.
  expect(Object.keys(store.boatEditsToSend(ME)[0]?.values ?? {})).toHaveLength(18);
});

test("what was never set, set and set back is still told to the account", () => {
  const { store } = made();
  store.update("v1", { values: { name: "Wren", loa: 11 } });
  store.update("v1", { values: { loa: 12 } });
  // 11 was typed before but is not where she began: her length was unset. Unlike a draft put back
  // to its first value, it still has to be sent.
  store.update("v1", { values: { loa: 11 } });
  expect(store.boatEditsToSend(ME)).toMatchObject([{ values: { loa: 11 } }]);
});

test("a captain's boat is never the account's, also before the crew is heard again", () => {
  const { store, kept } = made();
  let told = 0;
  store.onAccountChange(() => {
    told += 1;
  });
  store.followCrew(crewOf({ at: iso(365 * 24 * 60) }), true);
  // The new store has not heard the crew. The kept lockId alone makes keptRows leave the boat out.
  expect([...made(kept).store.keptRows().keys()]).not.toContain("boat-1");
  store.followCrew(null, true);
  expect(told).toBeGreaterThan(0);
});

test("a crew whose clock is a year ahead does not hide the account's changes", () => {
  const { store } = made();
  store.update("v1", { values: { name: "Wren" } });
  const [edit] = store.boatEditsToSend(ME);
  if (!edit) throw new Error("nothing to send");
  store.boatEditAnswered(ME, edit, accepted("Wren", 2), true);
  const own = { isCaptain: true, mayEdit: true, vesselId: "v1", name: "Wren", vessel: { ...SETTINGS, draft: 2 } };
  store.followCrew(crewOf({ ...own, at: iso(365 * 24 * 60) }), true);
  store.followCrew(null, true);
  // Minute 60 is later than the account's last answer at minute 5, but far before the crew's
  // 525,600. Measured against the crew's time, the 2.2 would seem old and be passed over.
  store.mergeBoats(ME, [boat("v1", 60, { settings: { ...SETTINGS, draft: 2.2 } })], true);
  expect(store.active?.settings.draft).toBe(2.2);
});

test("a vessel whose id is never given out again goes on under another, as hers who has her now, on the crew's other devices too", () => {
  const { store } = made();
  store.setAccount(ME);
  store.followCrew(crewOf(), true);
  store.followCrew(null, true);
  expect(store.get("boat-1")).toMatchObject({ name: "Heron", readOnly: true });
  const renewed = store.renew("boat-1");
  expect(renewed).toMatchObject({ name: "Heron", settings: { draft: 3 } });
  expect([store.active, store.locked(renewed?.id ?? ""), store.get("boat-1")]).toEqual([renewed, false, undefined]);
  // Under her new id she is this account's own and still to be told to it, so the row is dirty.
  expect(store.keptRows().get(renewed?.id ?? "")).toMatchObject({ owner: ME, dirty: true, removed: false });

  const mate = made().store;
  mate.followCrew(crewOf(), true);
  // The crew names another id with the same values, so boat-2 takes the place of boat-1 at once,
  // even though the active vessel may not change.
  mate.followCrew(crewOf({ vesselId: "boat-2" }), false);
  expect([mate.vessels.map(({ id }) => id), mate.active?.id, mate.crewWaits]).toEqual([
    ["v1", "boat-2"],
    "boat-2",
    null,
  ]);
});
