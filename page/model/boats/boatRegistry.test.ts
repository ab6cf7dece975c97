/*
 * Runs BoatRegistry with a real SocialCache and a spied backendClient, so that the calls which
 * reach the backend can be compared. One test looks at which tracks are selected and how nameless
 * boats are listed, the other at the order of seat claims and a block. Both stop the registry at
 * the end, as its timer would go on ticking.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { setLang } from "../../../src/i18n/index.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { blockComing, blockPerson } from "../account/blockedPeople.ts";
import { BoatRegistry, type BoatsHost } from "./boatRegistry.ts";
import { SocialCache } from "./socialCache.ts";

test("the ways of others' boats are read, not that of the boat that this device is aboard; one without a name has the language's word", async () => {
  const row = (id: string) => ({ vessel_id: id, lon: -30, lat: 46.8, fixed_at: 1, track_at: 2 });
  const social = new SocialCache(async () => ({ data: { shared: [row("own"), row("tern")] }, problem: null }));
  vi.spyOn(backendClient, "rpc").mockResolvedValue({ data: null, error: null, status: 200 });
  const select = vi.spyOn(backendClient, "select").mockResolvedValue({ data: [], error: null, status: 200 });
  // With an empty device id the claim has no owner, so no seat is asked for and nothing is
  // published; coreRun and trail can therefore be left out.
  const host = {
    ...{ account: () => "ann", deviceId: () => "", crewId: () => null, trackStart: () => null, publish() {} },
    identity: () => ({ vesselId: "own", crewId: "c", name: "Gannet", proof: "", captain: true }),
  } as unknown as BoatsHost;
  const boats = new BoatRegistry(host, social);
  social.start(() => "", "run");
  boats.start();
  await expect.poll(() => boats.list).toHaveLength(2);
  setLang("de", { "social.boat.unnamed": "Boot" });
  boats.apply();
  expect(boats.list.map(({ name }) => name)).toEqual(["Boot", "Boot"]);
  boats.stop();
  expect(select.mock.calls.map(([, { where }]) => where)).toEqual([[["vessel_id", "in", ["tern"]]]]);
});

test("the seat on the boat that this device is aboard is renewed before somebody is blocked", async () => {
  const calls: string[] = [];
  vi.spyOn(backendClient, "rpc").mockImplementation(async (name) => {
    await new Promise((resolve) => setTimeout(resolve, 1));
    // A name is noted only after the delay, just before its answer, and social_sync is skipped
    // because its timing doesn't matter here.
    if (name !== "social_sync") calls.push(name);
    return { data: true, error: null, status: 200 };
  });
  const host = {
    ...{
      account: () => "ann",
      deviceId: () => "d",
      crewId: () => null,
      coreRun: () => "",
      trackStart: () => null,
      publish() {},
    },
    identity: () => ({ vesselId: "own", crewId: "c", name: "Gannet", proof: "p", captain: true }),
  } as unknown as BoatsHost;
  const boats = new BoatRegistry(host, new SocialCache(async () => ({ data: {}, problem: null })));
  boats.start();
  await boats.sync();
  // renewSeat() makes the held seat count as expired; without that, a claim younger than ten
  // minutes would not be sent again.
  const release = blockComing.add((wait) => wait(boats.renewSeat()));
  await blockPerson("eve");
  release();
  boats.stop();
  // The first claim comes from start(), the second from the renewal. The other syncs find a fresh
  // seat and ask nothing.
  expect(calls).toEqual(["claim_boat", "claim_boat", "block_person"]);
});
