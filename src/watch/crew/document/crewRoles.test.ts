/*
 * Checks how the captain, the vessel, her owner and a person's contacts are worked out from cells
 * that several members wrote. Each test starts from the same three members and layers stamped
 * writes on it, leaving earlier documents intact for comparison. The later stamp wins, but only
 * among the cells whose writers count.
 */
import { expect, test } from "vitest";
import { madeCrewDoc, stampAt, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import {
  activeMembers,
  crewCaptainId,
  crewVessel,
  crewVesselOwner,
  personContacts,
  vesselEditor,
} from "./crewRoles.ts";

const doc = madeCrewDoc("a", "b", "c");
const settings = { vesselId: "v1", vesselName: "Old Duck", draft: 1.5 };
const edit = (name: string) => ({ vessel: { id: "v1", name, values: { draft: 2 } } });

test("the captain is who was named; when that one has gone, who joined first", () => {
  const named = written(doc, { t: "captain", id: "c" }, 10);
  expect(crewCaptainId(named)).toBe("c");
  const gone = wrote(named, "c", { status: "left" }, 11);
  expect([crewCaptainId(gone), activeMembers(gone).map(({ id }) => id)]).toEqual(["a", ["a", "b"]]);
  // Both calls must give the same array, since the list is cached by the document's `members`
  // object.
  expect(activeMembers(gone)).toBe(activeMembers(gone));
  // With nobody active there is no first to fall back on, so the named captain is given although c
  // has left.
  const empty = ["a", "b"].reduce((left, id) => wrote(left, id, { status: "removed" }, 12), gone);
  expect(crewCaptainId(empty)).toBe("c");
});

test("a vessel is edited by her owner's devices, and by the captain while nobody owns her", () => {
  const editors = (of: typeof doc) => ["a", "b", "c"].filter((id) => vesselEditor(of, "v1", id));
  // Undefined means that no device has reported an owner, null further down that one reported
  // none; either way the captain edits.
  expect([crewVesselOwner(doc, "v1"), editors(doc)]).toEqual([undefined, ["a"]]);
  const owned = wrote(doc, "c", { account: "acc", owner: { vessel: "v1", account: "acc" } }, 10);
  expect([crewVesselOwner(owned, "v1"), editors(owned)]).toEqual(["acc", ["c"]]);
  const released = wrote(owned, "b", { owner: { vessel: "v1", account: null } }, 11);
  expect([crewVesselOwner(released, "v1"), editors(released)]).toEqual([null, ["a"]]);
});

test("the crew's vessel goes by the latest edit that counts, and anybody may name her until there is one", () => {
  expect(crewVessel(doc)).toBeNull();
  const set = written(doc, { t: "captain-settings", values: settings }, 10);
  expect(crewVessel(set)).toEqual({
    edit: { id: "v1", name: "Old Duck", values: { draft: 1.5 } },
    by: "a",
    at: stampAt(10),
  });
  // B is neither captain nor owner, so only the name is taken from its edit: the draft stays at
  // the captain's 1.5, not 2.
  const named = wrote(set, "b", edit("Duck"), 11);
  expect(crewVessel(named)?.edit).toEqual({ id: "v1", name: "Duck", values: { draft: 1.5 } });
  // Once the captain's own edit at 12 exists, b's later one at 13 no longer counts, not even for
  // the name.
  const edited = wrote(wrote(named, "a", edit("Wild Duck"), 12), "b", edit("Lame Duck"), 13);
  expect(crewVessel(edited)).toEqual({ edit: edit("Wild Duck").vessel, by: "a", at: stampAt(12) });
  expect(crewVessel(written(set, { t: "captain-settings", values: { ...settings, vesselId: "" } }, 14))).toBeNull();
});

test("a person with two devices has the contact details written last on either", () => {
  const contacts = (value: string) => ({ methods: [{ kind: "vhf", value, label: "" } as const], emergency: null });
  const alone = wrote(wrote(doc, "a", { contacts: contacts("A1") }, 10), "b", { contacts: contacts("B1") }, 11);
  expect(personContacts(alone, "a")).toEqual(contacts("A1"));
  // Sharing an account makes a and b one person, and b's details from 11 are newer than a's from
  // 10.
  const person = wrote(wrote(alone, "a", { account: "acc" }, 12), "b", { account: "acc" }, 13);
  expect(personContacts(person, "a")).toEqual(contacts("B1"));
  expect([personContacts(person, "c"), personContacts(person, "x")]).toEqual([null, null]);
});
