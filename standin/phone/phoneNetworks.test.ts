/*
 * Drives PhoneNetworks with the policy from createInternetPolicy on a clock that moves only by
 * hand. Wi-Fi changes and needs go in as facts, and the policy's actions come back out as states,
 * words and log rows. The same clock serves as the timers, so each delay runs off inside `pass`.
 */
import { expect, test } from "vitest";
import { type JsonRecord, recordOf } from "../../src/json.ts";
import { createInternetPolicy } from "../../src/watch/host/internet.ts";
import { MadeClock } from "../../test/made/madeClock.ts";
import { PhoneNetworks } from "./phoneNetworks.ts";

test("the internet goes over the cellular network while the boat's Wi-Fi has none, and comes back", async () => {
  const clock = new MadeClock(0);
  const policy = createInternetPolicy();
  const told: unknown[] = [];
  const rows: unknown[] = [];
  const said: string[] = [];
  const networks = new PhoneNetworks({
    policy: (fact) => recordOf(policy(fact as unknown as Parameters<typeof policy>[0])),
    ...{ clock, timers: clock },
    receive: (raw) =>
      told.push((({ internetPath, localWifiOffline }: JsonRecord) => [internetPath, localWifiOffline])({ ...raw })),
    say: (words) => said.push(words),
    row: ({ kind, reason }) => rows.push(kind === "internet-path-request" ? reason : kind),
  });
  networks.wifi("on");
  told.length = 0;
  networks.wifi("offline");
  expect(told.splice(0)).toEqual([["none", true]]);
  const reached = networks.internet("a page's request");
  // The cellular network comes 300 ms after it is asked for, so the clock has to move before the
  // await, which would otherwise hang.
  clock.pass(1000);
  await reached;
  networks.done("a page's request");
  expect(told.at(-1)).toEqual(["cellular", true]);
  // `done` withdraws the need only after 20 s, and 30 s is past that.
  clock.pass(30_000);
  expect(told.at(-1)).toEqual(["none", true]);
  networks.wifi("on");
  networks.demand(true);
  told.length = 0;
  networks.wifi("offline");
  clock.pass(1000);
  expect(told.splice(0)).toEqual([
    ["none", true],
    ["cellular", true],
  ]);
  networks.wifi("on");
  clock.pass(60_000);
  expect(told).toEqual([["wifi", false]]);
  expect(said.slice(-3)).toEqual(["internet: none", "internet: cellular", "internet: wifi"]);
  expect(rows).toEqual(expect.arrayContaining(["start", "release"]));
  // The core's need still stands here, yet no timer may be left.
  expect(clock.waiting).toBe(0);
});
