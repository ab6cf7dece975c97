/*
 * Checks who can open the crew's key, who gets a box for it later and which device has to make the
 * next one. Members first publish public keys in the document; a key cell then holds boxes for
 * them, which the tests open with the private keys. Membership changes before or after the key is
 * written give the cases. Questions such as whether a new key is needed are put for each device,
 * since two devices may get different answers from the same document.
 */
import { expect, test } from "vitest";
import { madeCrewDoc, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import { SeededRandom } from "../../../../test/made/seededRandom.ts";
import { b64url } from "../../../bytes.ts";
import { newEcKeyPair } from "../../../crypto.ts";
import type { CrewDoc } from "./crewDoc.ts";
import { keyIn, letInByRemoved, needsNextKey, nextKeyCell, wasInvitedAgain, withBoxFor } from "./epochCell.ts";

const random = new SeededRandom(3);
const bytes = (count: number) => random.bytes(count);
const pairs = { a: newEcKeyPair(bytes), b: newEcKeyPair(bytes), c: newEcKeyPair(bytes), d: newEcKeyPair(bytes) };
type Device = keyof typeof pairs;

/**
 * `pair` differs from `id` where a member has moved to another device and publishes that one's
 * key.
 */
const withKey = (doc: CrewDoc, id: Device, wall = 10, pair: Device = id) =>
  wrote(doc, id, { key: b64url(pairs[pair].pub) }, wall);
const crew = (["a", "b", "c"] as const).reduce((doc, id) => withKey(doc, id), madeCrewDoc("a", "b", "c"));
/**
 * Undefined when that private key opens no box of the member, so one helper serves for both
 * success and refusal.
 */
const given = (doc: CrewDoc, id: Device, pair: Device = id) => keyIn(doc, id, pairs[pair].priv)?.key;

test("a new key is for all that are aboard but who leaves; nobody opens another's box", () => {
  const removed = wrote(crew, "c", { status: "removed" }, 20);
  // The last number is 4, so the new key is number 5.
  const { key, cell } = nextKeyCell(bytes, removed, 4);
  const doc = written(removed, { t: "epoch", ...cell }, 21);
  expect(keyIn(doc, "b", pairs.b.priv)).toEqual({ key, epoch: 5 });
  // c was removed and has no box, and b's private key does not open the box made for a.
  expect([given(doc, "a"), given(doc, "c"), given(doc, "a", "b")]).toEqual([key, undefined, undefined]);
  const left = wrote(removed, "a", { status: "left" }, 22);
  expect(Object.keys(nextKeyCell(bytes, left, 4).cell.keys)).toEqual(["b"]);
  // A crew without a key cell gives null, not an error.
  expect(keyIn(crew, "a", pairs.a.priv)).toBeNull();
});

test("a joiner whom the key's writer did not know gets a box from whoever has the key", () => {
  const { key, cell } = nextKeyCell(bytes, crew, 0);
  const joined = withKey(written(crew, { t: "member", id: "d", name: "Di" }, 30), "d", 31);
  const doc = written(joined, { t: "epoch", ...cell }, 40);
  const more = withBoxFor(bytes, doc, "d", { id: "a", key });
  expect(more?.n).toBe(1);
  // The cell is replaced as a whole by the later stamp, 41 over 40, so it must carry the earlier
  // boxes too; that b still opens its own shows this.
  const boxed = more ? written(doc, { t: "epoch", ...more }, 41) : doc;
  expect([given(boxed, "d"), given(boxed, "b")]).toEqual([key, key]);
  // Nothing is made where the member already has a box that fits its key, nor where the document
  // holds no key cell.
  expect(withBoxFor(bytes, boxed, "d", { id: "a", key })).toBeNull();
  expect(withBoxFor(bytes, doc, "a", { id: "d", key })).toBeNull();
  expect(withBoxFor(bytes, crew, "b", { id: "a", key })).toBeNull();
  // The same member, on another device.
  const changed = withKey(boxed, "d", 50, "c");
  const again = withBoxFor(bytes, changed, "d", { id: "a", key });
  expect(given(again ? written(changed, { t: "epoch", ...again }, 51) : changed, "d", "c")).toBe(key);
});

test("a device for which the next key was not made goes on with the one before, which whoever is gone has", () => {
  const removed = wrote(crew, "c", { status: "removed" }, 20);
  // The maker believes that a has left, while the document that receives the key still has a
  // aboard. So only b gets a box, and the two devices answer differently below.
  const { cell } = nextKeyCell(bytes, wrote(removed, "a", { status: "left" }, 21), 0);
  const doc = written(removed, { t: "epoch", ...cell }, 22, "b");
  const nobody = () => false;
  expect(["a", "b"].map((id) => needsNextKey(doc, id, nobody))).toEqual([true, false]);
  expect(["a", "b"].map((id) => wasInvitedAgain(doc, "c", id))).toEqual([false, true]);
});

// The removal is stamped 20. d counts as let in by the removed member only if both the stamp and
// `since` are later, as with 30 and 30; with either of them at 15 it does not.
test.each([
  ["after it", 30, 30, ["d"]],
  ["before it", 15, 15, []],
  ["before it, by a clock that was ahead", 30, 15, []],
  ["before it, by GPS that was wrong", 15, 30, []],
])("whom somebody who is removed let in %s", (_, wall, since, gone) => {
  const joined = written(crew, { t: "member", id: "d", name: "Di", status: "active", since }, wall, "c");
  const doc = written(joined, { t: "member", id: "c", status: "removed" }, 20);
  // d itself is asked too, and its answer is empty in every case.
  expect(["a", "d"].map((id) => letInByRemoved(doc, id))).toEqual([gone, []]);
});

test.each(["removed", "left"] as const)(
  "when somebody who is %s has the key, the first that is there makes the next",
  (status) => {
    const keyed = written(crew, { t: "epoch", ...nextKeyCell(bytes, crew, 0).cell }, 30, "b");
    // Lists which of a and b would make a key when the members in `heard` can be reached; the ids
    // are single letters, so a text serves as the set.
    const makers = (doc: CrewDoc, heard: string) =>
      ["a", "b"].filter((self) => needsNextKey(doc, self, (member) => heard.includes(member)));
    expect(makers(keyed, "ab")).toEqual([]);
    const gone = wrote(keyed, "c", { status }, 31);
    // With both heard, b leaves it to a. With only b heard, b cannot count on a and makes one as
    // well, so two makers at once are possible.
    expect([makers(gone, "ab"), makers(gone, "b")]).toEqual([["a"], ["a", "b"]]);
    // Of the first key, which has no boxes, a removal brings the next.
    const first = makers(wrote(crew, "c", { status }, 31), "ab");
    expect([makers(crew, "ab"), first]).toEqual([[], status === "left" ? ["a"] : []]);
    // Whoever made it for others has it too.
    const next = written(gone, { t: "epoch", ...nextKeyCell(bytes, gone, 1).cell }, 32, "b");
    // The key written at 32 has no box for c, so nothing is due until b, its writer, goes at 33.
    expect([makers(next, "a"), makers(wrote(next, "b", { status }, 33), "a")]).toEqual([[], ["a"]]);
  },
);
