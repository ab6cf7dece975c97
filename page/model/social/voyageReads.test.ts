/*
 * Checks what `VoyageReads` keeps on the device and for whom, with a made store and calls that are
 * answered or fail at will. The closures read `account` and `isOnline` anew at each use, so a test
 * changes the situation by assigning them.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { madeKv } from "../../../test/made/madeKv.ts";
import { BackendError } from "../../backend/backendError.ts";
import { VoyageReads } from "./voyageReads.ts";

test("what an account was told of somebody shows without a connection, to that account alone", async () => {
  const kv = madeKv();
  let [account, isOnline] = ["ann", true];
  const answers: Record<string, unknown> = {
    person_boats: [{ vessel: "v", name: "Solveig", from_ms: 1, to_ms: null }],
    person_trips: { trips: [], boats: {} },
  };
  const call = async (name: string) =>
    isOnline ? { data: answers[name], problem: null } : { data: null, problem: new BackendError("offline") };
  // A new reader each time starts with nothing in memory, so what shows offline can only come from
  // `kv`.
  const readBy = async (who: string) => {
    account = who;
    const reads = new VoyageReads({ call, kv, account: () => account });
    await reads.read("ben");
    const { value, failure } = reads.of("ben");
    return [value === null ? "hidden" : value?.boats.map(({ name }) => name), failure !== undefined];
  };
  expect(await readBy("ann")).toEqual([["Solveig"], false]);
  isOnline = false;
  // Both fail to read, but only ann has a record: the key begins with the account, so cara finds
  // nothing.
  expect([await readBy("ann"), await readBy("cara")]).toEqual([
    [["Solveig"], true],
    [undefined, true],
  ]);
  isOnline = true;
  // Voyages that are no longer shown also delete the kept record, which is why the last read gives
  // undefined and not the old boats.
  answers.person_trips = null;
  expect(await readBy("ann")).toEqual(["hidden", false]);
  isOnline = false;
  expect(await readBy("ann")).toEqual([undefined, true]);
});

test("an answer that comes after another account signed in is dropped", async () => {
  let account = "ann";
  const kv = madeKv();
  const call = async (name: string) => {
    // Switches while the read is under way: it began for ann, so `counts` fails once both answers
    // are in, and it throws before anything is stored.
    account = "cara";
    return { data: name === "person_boats" ? [] : {}, problem: null };
  };
  const reads = new VoyageReads({ call, kv, account: () => account });
  await reads.read("ben");
  expect([reads.of("ben").value, await kv.keys()]).toEqual([undefined, []]);
});
