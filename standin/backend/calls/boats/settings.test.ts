/*
 * Drives the boat settings calls as two accounts and checks what each may read, change and take
 * off. Each test makes its own backend, so order matters only within a test. Settings are first
 * written with no seat claimed; the removal needs the seat released before it.
 */
import { expect, it } from "vitest";
import { madeBackend } from "../../../../test/made/madeBackend.ts";

const seat = {
  p_vessel: "v1",
  p_device: "0a0a0a0a0a0a",
  p_name: "Wild Duck",
  p_proof: "1".repeat(64),
  p_captain: true,
};

it("keeps a boat's settings for her crew, and tells who changed them meanwhile", async () => {
  const { ann, ben } = await madeBackend();
  const set = async (who: typeof ann, p_base: string | null, p_values: object) =>
    (await who.rpc("set_boat_settings", { p_vessel: "v1", p_base, p_values })).body;
  // No settings exist yet, so `was` has the empty name, and `moved` stays false although the base
  // is null.
  const first = await set(ann, null, { name: "Wild Duck", draftM: 1.8 });
  expect(first).toMatchObject({
    status: "ok",
    name: "Wild Duck",
    settings: { draftM: 1.8 },
    was: { name: "" },
    moved: false,
  });
  expect(await set(ben, null, { draftM: 9 })).toEqual({ status: "refused" });
  const second = await set(ann, first.settings_at, { draftM: 2 });
  expect(second).toMatchObject({ was: { draftM: 1.8 }, moved: false });
  // ISO times of one format sort as text. A second write within the same millisecond still gets
  // the old time plus one.
  expect(second.settings_at > first.settings_at).toBe(true);
  // The base is now one write behind: `moved` says so, yet the changes are merged and draftM stays
  // 2.
  expect(await set(ann, first.settings_at, { lengthM: 11 })).toMatchObject({
    settings: { draftM: 2, lengthM: 11 },
    moved: true,
  });

  await ann.rpc("claim_boat", seat);
  await ben.rpc("claim_boat", { ...seat, p_device: "0b0b0b0b0b0b", p_captain: false });
  const read = async (who: typeof ann) => (await who.rpc("my_boat_settings", { p_vessels: ["v1", "v2"] })).body;
  expect([await read(ann), await read(ben)]).toMatchObject([
    [{ vessel_id: "v1", editable: true, settings: { draftM: 2 } }],
    [{ vessel_id: "v1", editable: false }],
  ]);
});

it("takes a boat off the account once no device of it is aboard", async () => {
  const { ann } = await madeBackend();
  await ann.rpc("claim_boat", seat);
  const remove = async () => (await ann.rpc("delete_account_vessel", { p_vessel: "v1" })).body;
  expect(await remove()).toEqual({ reason: "in-use" });
  await ann.rpc("release_boat", { p_vessel: "v1", p_device: seat.p_device });
  const { updated_at } = await remove();
  const { body } = await ann.select("vessels", { columns: ["id", "removed", "updated_at"] });
  expect(body).toEqual([{ id: "v1", removed: true, updated_at }]);
});
