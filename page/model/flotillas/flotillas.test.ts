/*
 * Checks the flotilla parser, the tree and the service against answers made in memory. One raw row
 * feeds them: the tree test parses it directly, while the service tests hand it out as the
 * backend's answer. Each service gets a function in place of the backend call, and the tests
 * change the variables it closes over between steps to lose an answer, refuse a call or alter the
 * list.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, it } from "vitest";
import { parseLiveBoatRow } from "../../../src/social/liveBoat.ts";
import { BackendError } from "../../backend/backendError.ts";
import { type Flotilla, parseFlotilla, parseFlotillaCrew } from "./flotilla.ts";
import { FlotillaService } from "./flotillaService.ts";
import { flotillaTree } from "./flotillaTree.ts";

const NOW = Date.parse("2026-05-01T12:00:00Z");
const device = { name: "", kind: "iPad", aboard: true };
/**
 * Each boat covers another branch of the parser: v2 has an account with a blank name, v3 only an
 * unsigned device, and v1 no crew. The last has no vessel_id, so it is dropped and three boats
 * remain.
 */
const row = {
  ...{ id: "f", name: "Summer", owner_id: "ann", key: "k" },
  boats: [
    {
      ...{ vessel_id: "v2", name: "Gannet", captain_id: "ben", captain_name: "Ben" },
      crew: { accounts: [{ user_id: "ben", name: "  ", devices: [device, { ...device, name: " Big  one " }] }] },
    },
    { vessel_id: "v3", name: "Gannet", crew: { unsigned: [{ ...device, aboard: "yes" }] } },
    { vessel_id: "v1", name: "Zephyr", crew: null },
    { name: "nobody" },
  ],
};

// The last case is a record and fails one level deeper, where neither field is a list.
it.each([["text"], [null], [[1]], [{ accounts: {}, unsigned: "x" }]])("finds nobody aboard in %o", (crew) => {
  expect(parseFlotillaCrew(crew)).toEqual({ accounts: [], unsigned: [] });
});

it("shows the own boat first, each boat as it is known now, and its people with their devices", () => {
  const flotilla = parseFlotilla(row) as Flotilla;
  const known = (id: string) =>
    parseLiveBoatRow({ vessel_id: id, name: "", lon: 1, lat: 1, fixed_at: NOW, call_token: "ring" }, NOW);
  // v3 is left out on purpose, so the tree has to build her from the flotilla's own row.
  const boats = ["v1", "v2"].flatMap((id) => known(id) ?? []);
  const [own, second, third] = flotillaTree(flotilla, boats, "v1", NOW).boats;
  // The own boat has a ring token too, but the tree withholds it. Ben's blank name is read as
  // null, so he is called after his first device with a usable name: the first is empty, the
  // second is cleaned to "Big one".
  expect([own, second]).toMatchObject([
    { boatId: "v1", isOwn: true, live: true, callToken: null },
    {
      ...{ boatId: "v2", live: true, line: "Live", callToken: "ring" },
      people: [{ userId: "ben", name: "Big one", devices: [{ label: "Tablet", where: "aboard" }, {}] }],
    },
  ]);
  // With no live boat behind her, `where` is null whatever the device said of being aboard.
  expect(third).toMatchObject({
    ...{ boatId: "v3", live: false, line: "Not seen yet", callToken: null },
    people: [{ userId: null, devices: [{ label: "Tablet", where: null }] }],
  });
});

it("keeps the list when a later read fails, and words what the backend refuses", async () => {
  let answer: { data: unknown; problem: BackendError | null } = { data: [row], problem: null };
  const service = new FlotillaService(async () => answer);
  expect(await service.create("Summer")).toEqual({ ok: false, message: "Sign in first." });
  service.start("ann");
  await service.refresh();
  // The hint in the last argument selects the words. This answer serves the list read too, so the
  // refresh inside `join` fails as well and must leave the row in place.
  answer = { data: null, problem: new BackendError("", 400, "P0001", "no_such_code") };
  await service.refresh();
  expect([service.list.length, service.state]).toEqual([1, "ready"]);
  expect(await service.join("abc")).toEqual({ ok: false, message: "No flotilla with that code." });
  // An answer without a problem can still count as not done, here because its `ok` is not a plain
  // yes.
  answer = { data: { ok: "maybe" }, problem: null };
  expect(await service.create("Summer")).toMatchObject({ ok: false });
});

it("founds one flotilla, also when the answer was lost", async () => {
  const founded = new Set<unknown>();
  let isLost = true;
  const service = new FlotillaService(async (name, args) => {
    const problem = isLost ? new BackendError("no answer") : null;
    // The list stays empty even when answers arrive, so the second attempt succeeds by its own
    // answer and not by finding the flotilla in the list.
    if (name === "my_flotillas") return { data: [], problem };
    founded.add((args as { readonly p_id: string }).p_id);
    return { data: null, problem };
  });
  service.start("ann");
  expect(await service.create("Summer")).toMatchObject({ ok: false });
  isLost = false;
  // The name is trimmed before it is compared with the one under way, so "Summer " reuses the
  // first id and the set still holds one.
  expect([await service.create("Summer "), founded.size]).toEqual([{ ok: true }, 1]);
  // Another one may have the same name.
  await service.create("Summer");
  expect(founded.size).toBe(2);
});

it("has passed a flotilla on once, also when the answer was lost", async () => {
  let [owner, isLost] = ["ann", true];
  const service = new FlotillaService(async (name) => {
    // Worked out before the owner changes: the first call passes the flotilla on and loses its
    // answer, the second is refused because ben owns it by then. The list read after that refusal
    // names ben, which makes it a success.
    const refused = name !== "my_flotillas" && owner !== "ann" ? "only_owner_passes" : "";
    if (name !== "my_flotillas") owner = "ben";
    const problem = isLost || refused ? new BackendError("", 400, "P0001", refused) : null;
    return { data: [{ ...row, owner_id: owner }], problem };
  });
  service.start("ann");
  expect(await service.transferOwnership("f", "ben")).toMatchObject({ ok: false });
  isLost = false;
  expect(await service.transferOwnership("f", "ben")).toEqual({ ok: true });
});

it("reads the list again when a boat has joined or left, and not for what it knows", async () => {
  let reads = 0;
  let data: readonly unknown[] = [];
  const service = new FlotillaService(async () => {
    reads += 1;
    return { data, problem: null };
  });
  service.start("ann");
  await service.refresh();
  // Counted from here, so reads made while starting do not matter.
  const before = reads;
  const gannet = { id: "v2", flotillaIds: ["f"] };
  data = [row];
  // The empty list brings no news, the first sight of v2 causes one read, and the repeat causes
  // none because she was seen before.
  for (const boats of [[], [gannet], [gannet]]) await service.boatsSeen(boats);
  expect([reads - before, service.list.length]).toEqual([1, 1]);
  // It was disbanded.
  data = [];
  // v2 without flotillas counts as gone while the list still has her, so it is read once more. By
  // the second step she is in neither.
  for (const boats of [[{ ...gannet, flotillaIds: [] }], []]) await service.boatsSeen(boats);
  expect([reads - before, service.list.length]).toEqual([2, 0]);
});
