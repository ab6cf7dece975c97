/*
 * Checks how vessels and their settings travel between devices and accounts when values are
 * changed apart, a watch holds changes back, a vessel is removed or handed over, or the server
 * answers nonsense. Each made device joins a VesselStore, a BackendClient and a BoatSettingsSync,
 * and its state object stands for the network, the anchor watch and the count of boats left. The
 * devices meet only in the shared backend. Most of them do not send by themselves within a test,
 * so the order of the now calls decides who sends first and who fetches.
 */
import "../../../test/made/pageGlobals.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DEFAULT_NMEA } from "../../../src/nmea/connectionSettings.ts";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import { syncedParams } from "../../../src/settings/settingsRecord.ts";
import { VesselStore } from "../../../src/settings/vessels/vesselStore.ts";
import { madeBackend, madePerson } from "../../../test/made/madeBackend.ts";
import { madeTexts } from "../../../test/made/madeTexts.ts";
import { BackendClient } from "../../backend/backendClient.ts";
import { timeId } from "../../run/timeId.ts";
import { BoatSettingsSync } from "./boatSettingsSync.ts";

const { backend, ann, ben } = await madeBackend();
const DEVICE = "0a0a0a0a0a0a";
const PROOF = "a".repeat(64);

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
// The backend is shared, so a fault left in the map would reach the next test.
afterEach(() => {
  vi.restoreAllMocks();
  backend.faults.clear();
});

/**
 * The default delay of 1,000 seconds keeps a device from sending on its own during a test. Tests
 * that need it to react by itself pass 1 ms.
 */
async function madeDevice(owner = ann, pushDelayMs = 1_000_000) {
  const settings = { url: backend.origin, key: backend.accounts.key };
  const client = new BackendClient(settings, madeTexts(), (_, url, options) => fetch(url, options));
  await client.signIn(owner.email, "correct horse");
  const first = () => ({ settings: syncedParams(DEFAULT_PARAMS), nmea: DEFAULT_NMEA });
  const vessels = new VesselStore({ texts: madeTexts(), first, newId: timeId });
  // The callbacks below read this object at each call, so a test can cut the network or begin a
  // watch midway.
  const state = { mayChange: true, isOnline: true, left: 0 };
  vessels.followCrew(null, true);
  const sync = new BoatSettingsSync({
    ...{ vessels, client, pushDelayMs },
    online: () => state.isOnline,
    mayChangeActive: () => state.mayChange,
    boatLeft: () => {
      state.left += 1;
    },
    // Releases the vessel that is active at the time of the call, for the same DEVICE under which
    // the tests claim their seats.
    releaseSeats: async () => void (await client.rpc("release_boat", { p_vessel: active().id, p_device: DEVICE })),
  });
  const now = async () => {
    sync.setAccount(owner.id);
    await sync.syncNow();
  };
  const active = () => {
    const { id = "", name, settings: { draft } = {} } = vessels.active ?? {};
    return { id, name, draft };
  };
  return { client, vessels, sync, state, now, active };
}

test("a vessel is the same on both devices, but under a watch she changes only once it is over", async () => {
  const [phone, tablet] = [await madeDevice(), await madeDevice()];
  const { id } = phone.active();
  phone.vessels.update(id, { values: { name: "Curlew", draft: 1.6 } });
  await phone.now();
  await tablet.now();
  // The tablet started with a first vessel of its own and now uses the phone's, id included.
  expect(tablet.active()).toEqual({ id, name: "Curlew", draft: 1.6 });

  // Each changes another value, one of them without a network.
  tablet.state.isOnline = false;
  tablet.vessels.update(id, { values: { name: "Grey Curlew" } });
  phone.vessels.update(id, { values: { draft: 2.1 } });
  await phone.now();
  tablet.state.isOnline = true;
  tablet.state.mayChange = false;
  await tablet.now();
  // The watch keeps the phone's draft of 2.1 out, while the tablet's own new name stays. Once it
  // is over both values stand, because each side had changed a different one.
  expect(tablet.active()).toEqual({ id, name: "Grey Curlew", draft: 1.6 });
  tablet.state.mayChange = true;
  await tablet.now();
  await phone.now();
  const both = { id, name: "Grey Curlew", draft: 2.1 };
  expect([phone.active(), tablet.active()]).toEqual([both, both]);

  // Without a network and under a watch the removal is refused, each time with its own message,
  // and the vessel is still there for the attempt that succeeds.
  phone.state.isOnline = false;
  expect(await phone.sync.remove(id)).toMatchObject({
    ok: false,
    message: expect.stringContaining("needs the internet"),
  });
  phone.state.isOnline = true;
  phone.state.mayChange = false;
  expect(await phone.sync.remove(id)).toMatchObject({ ok: false, message: expect.stringContaining("anchor watch") });
  phone.state.mayChange = true;
  // It was aboard until a moment ago.
  const seat = { p_vessel: id, p_device: DEVICE, p_name: "Grey Curlew", p_proof: PROOF, p_captain: true };
  // The claim is made for the DEVICE that releaseSeats gives up, so the removal starts with a seat
  // still held.
  expect(await phone.client.rpc("claim_boat", seat)).toMatchObject({ data: true });
  expect(await phone.sync.remove(id)).toEqual({ ok: true });
  expect(phone.vessels.get(id)).toBeUndefined();
  // In use there: she goes when she no longer is.
  await tablet.now();
  expect(tablet.active().id).toBe(id);
  tablet.vessels.stopUsing(id);
  await tablet.now();
  expect(tablet.vessels.get(id)).toBeUndefined();
});

test("nonsense from the server neither gives back old settings nor takes a vessel off the device", async () => {
  const [phone, tablet] = [await madeDevice(), await madeDevice()];
  const { id } = phone.active();
  phone.vessels.update(id, { values: { name: "Avocet", draft: 1.6 } });
  await phone.now();
  await tablet.now();
  tablet.vessels.update(id, { values: { draft: 2.1 } });
  await tablet.now();
  // The phone still has 1.6 here and the tablet has sent 2.1, so 2.1 on both at the end shows that
  // the older draft did not win.
  backend.faults.set("my_boat_settings", { kind: "nonsense" });
  await phone.now();
  await phone.now();
  await tablet.now();
  expect([phone.active().draft, tablet.active().draft]).toEqual([2.1, 2.1]);
  // An answer that makes no sense has to count as a failed hand-over, and the vessel stays in use
  // on the phone.
  backend.faults.set("vessel_hand_over", { kind: "nonsense" });
  expect(await phone.sync.handOver(id, ben.email)).toMatchObject({ ok: false });
  expect(phone.active().id).toBe(id);
});

test("a vessel that is handed over leaves one account's devices, and comes to the other's with her settings", async () => {
  const [hers, his] = [await madeDevice(), await madeDevice(ben)];
  const { id } = hers.active();
  hers.vessels.update(id, { values: { name: "Dunlin", draft: 1.4 } });
  await hers.now();
  await his.now();
  // An address without an account is refused and leaves everything as it was: she keeps her name,
  // and boatLeft is not called.
  expect(await hers.sync.handOver(id, "nobody@boats.example")).toMatchObject({ ok: false });
  expect([hers.vessels.get(id)?.name, hers.state.left]).toEqual(["Dunlin", 0]);
  // The hand-over that succeeds calls boatLeft once. His device learns of her, with name and
  // draft, on its next sync.
  expect(await hers.sync.handOver(id, ben.email)).toEqual({ ok: true });
  expect(hers.state.left).toBe(1);
  await his.now();
  expect([hers.vessels.get(id), his.vessels.get(id)?.name, his.vessels.get(id)?.settings.draft]).toEqual([
    undefined,
    "Dunlin",
    1.4,
  ]);
  // The vessel is Ben's by now, so the same call from the former owner is refused.
  expect(await hers.sync.handOver(id, ben.email)).toMatchObject({
    ok: false,
    message: expect.stringContaining("owner"),
  });
});

test("a boat that was sold and comes back to a device aboard her is soon in use on the account's others too", async () => {
  // Only the phone sends by itself, 1 ms after a change; the laptop syncs when the test tells it
  // to.
  const [phone, laptop] = [await madeDevice(ann, 1), await madeDevice()];
  const { id } = phone.active();
  phone.vessels.update(id, { values: { name: "Sanderling" } });
  await phone.now();
  await laptop.now();
  const { name, settings } = phone.vessels.get(id) ?? { name: "", settings: syncedParams(DEFAULT_PARAMS) };
  const own = { crewId: "c", captain: "Ann", isCaptain: true, mayEdit: true, owned: true, at: null, edit: "" };
  // Puts the phone aboard as captain and owner, with the settings the vessel already has.
  phone.vessels.followCrew({ ...own, name, vesselId: id, vessel: settings }, true);
  await phone.sync.syncNow();
  for (const [seller, buyer] of [
    [ann, ben],
    [ben, ann],
  ] as const) {
    // She is sold and comes back through the backend alone, without a sync of either device in
    // between.
    expect((await seller.rpc("vessel_hand_over", { p_vessel: id, p_to: buyer.id })).status).toBe(200);
  }
  await laptop.now();
  expect(laptop.vessels.get(id)?.archived).toBe(true);
  // Only the phone, which is aboard, is told. The laptop then syncs again and again until the
  // vessel is no longer put away in the account.
  phone.sync.heard();
  await vi.waitFor(async () => {
    await laptop.now();
    expect(laptop.vessels.get(id)?.archived).toBeUndefined();
  });
});

test.each([
  ["a guest", { mayEdit: false, isCaptain: false }],
  ["her owner, whose anchor watch keeps the settings as they are,", { mayEdit: true, isCaptain: true }],
])("%s aboard a boat that the account has put away asks it no more than once", async (_, role) => {
  // With a delay of 1 ms, a sync that kept starting itself would run many times within the 200 ms
  // below.
  const phone = await madeDevice(ann, 1);
  const id = phone.vessels.add("Turnstone");
  phone.vessels.use(id, true);
  phone.vessels.setArchived(id, true);
  await phone.now();
  phone.state.mayChange = false;
  // The crew's settings are stamped a minute later than the row that puts her away, so the crew
  // and the account disagree about her.
  const [putAwayAt, crewsAt = null] = [0, 60_000].map((ms) => new Date(Date.now() + ms).toISOString());
  const settings = { ...syncedParams(DEFAULT_PARAMS), draft: 2.4 };
  const crew = { crewId: "c", captain: "Cara", owned: true, at: crewsAt, edit: "", name: "Turnstone", ...role };
  phone.vessels.followCrew({ ...crew, vesselId: id, vessel: settings }, false);
  await ann.insert("vessels", { id, archived: true, removed: false, updated_at: putAwayAt });
  // Watched only from here on, so the reads of the preparation do not count.
  const reads = vi.spyOn(phone.client, "select");
  phone.sync.heard();
  await new Promise((resolve) => setTimeout(resolve, 200));
  // Fewer than five leaves room for the reads of an ordinary sync, but not for a loop.
  expect(reads.mock.calls.length).toBeLessThan(5);
});

test("a vessel that another account left on this device can be removed from it, and comes back with that account", async () => {
  const { client, vessels, sync, now, active } = await madeDevice();
  const { id } = active();
  vessels.update(id, { values: { name: "Plover", draft: 1.2 } });
  await now();
  // The client signs in before the sync changes account, so the requests of that sync already go
  // out as Ben.
  await client.signIn(ben.email, "correct horse");
  sync.setAccount(ben.id);
  await sync.syncNow();
  // This takes her off the device only: Ann's account still has her, and the last sync brings her
  // back with name and draft.
  expect(await sync.remove(id)).toEqual({ ok: true });
  expect(vessels.get(id)).toBeUndefined();
  await client.signIn(ann.email, "correct horse");
  await now();
  expect(vessels.get(id)).toMatchObject({ name: "Plover", settings: { draft: 1.2 } });
});

test("a vessel that went with its account and goes on with another is listed once on each device, and no other one is taken for her", async () => {
  // These two are made for this test because Cara's account gets deleted, while the other tests
  // share Ann and Ben.
  const [cara, dora] = [await madePerson(backend, "Cara"), await madePerson(backend, "Dora")];
  const [phone, tablet] = [await madeDevice(cara), await madeDevice(cara)];
  const { id } = phone.active();
  phone.vessels.update(id, { values: { name: "Petrel", draft: 1.4 } });
  // Of the same name, and a smaller one.
  const other = phone.vessels.add("Petrel");
  await phone.now();
  await tablet.now();
  const goAboard = async (who: typeof cara, vessel: string) => {
    const seat = { p_vessel: vessel, p_device: DEVICE, p_name: "Petrel", p_proof: PROOF, p_captain: true };
    return (await who.rpc("claim_boat", seat)).body;
  };
  for (const vessel of [other, id]) expect(await goAboard(cara, vessel)).toBe(true);
  await cara.rpc("delete_my_account");
  const become = async ({ client, sync }: typeof phone) => {
    await client.signIn(dora.email, "correct horse");
    sync.setAccount(dora.id);
    await sync.syncNow();
  };
  await become(phone);
  // Her old id can no longer be claimed after the account is deleted, so renew lets her go on
  // under a new one.
  expect(await goAboard(dora, id)).toBe("gone");
  const next = phone.vessels.renew(id)?.id ?? "";
  await phone.sync.syncNow();
  // Under a watch the tablet keeps the old id in use. The first sync after it takes over the
  // renewed vessel in her place.
  tablet.state.mayChange = false;
  await become(tablet);
  expect(tablet.active().id).toBe(id);
  tablet.state.mayChange = true;
  await tablet.sync.syncNow();
  expect(tablet.active()).toEqual({ id: next, name: "Petrel", draft: 1.4 });
  // The other Petrel shares the name and still has to remain herself, while the old id is gone.
  // Sets are compared because the order does not matter.
  expect(new Set(tablet.vessels.vessels.map((vessel) => vessel.id))).toEqual(new Set([next, other]));
});
