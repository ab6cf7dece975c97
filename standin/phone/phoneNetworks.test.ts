import { expect, test } from "vitest";
import { type JsonRecord, recordOf } from "../../src/json.ts";
import { createInternetPolicy } from "../../src/watch/host/internet.ts";
import { MadeClock } from "../../test/made/madeClock.ts";
import { PhoneNetworks } from "./phoneNetworks.ts";

test("the internet goes over the cellular network while the boat's Wi-Fi has none, and comes back", () => {
  const clock = new MadeClock(0);
  const policy = createInternetPolicy();
  const told: unknown[] = [];
  const rows: unknown[] = [];
  const networks = new PhoneNetworks({
    policy: (fact) => recordOf(policy(fact as unknown as Parameters<typeof policy>[0])),
    ...{ clock, timers: clock },
    receive: (raw) =>
      told.push((({ internetPath, localWifiOffline }: JsonRecord) => [internetPath, localWifiOffline])({ ...raw })),
    row: ({ kind, reason }) => rows.push(kind === "internet-path-request" ? reason : kind),
  });
  networks.wifi("on");
  told.length = 0;
  networks.demand(true);
  networks.wifi("offline");
  clock.pass(1000);
  expect(told.splice(0)).toEqual([
    ["none", true],
    ["cellular", true],
  ]);
  networks.wifi("on");
  clock.pass(60_000);
  expect(told).toEqual([["wifi", false]]);
  expect(rows).toEqual(expect.arrayContaining(["start", "release"]));
  expect(clock.waiting).toBe(0);
});
