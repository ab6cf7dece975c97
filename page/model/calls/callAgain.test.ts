/*
 * Follows the id of whoever was called last through `callAgain` to the way it chooses: placed by
 * account, called by the controller, or neither. Both ways report to one mock, which tells them
 * apart by its first argument.
 */
import { expect, test, vi } from "vitest";
import { type CallAgainHost, callAgain } from "./callAgain.ts";

const started = vi.fn();
const calls = (account: string | null) =>
  ({
    controller: { current: { callId: "c" }, startCall: (ids: readonly string[]) => started("call", ...ids) },
    accounts: { accountOf: () => account, place: (to: string) => started("place", to) },
    channels: { reaches: (id: string) => id === "gannets phone" },
    members: () => [{ id: "ada" }],
    boats: () => [{ callToken: "gannet" }, { callToken: null }],
  }) as unknown as CallAgainHost;

test.each([
  ["a member of the crew", null, "ada", ["call", "ada"]],
  ["a live boat of a flotilla", null, "gannet", ["call", "gannet"]],
  ["the device of a flotilla's boat that rang here", null, "gannets phone", ["call", "gannets phone"]],
  ["somebody elsewhere", "ben", "device", ["place", "ben"]],
  ["a boat that is live no more", null, "duck", undefined],
])("%s: whether and how they are called again", (_, account, id, expected) => {
  started.mockClear();
  // For the boat that is gone `callAgain` gives null, so nothing starts and the first recorded
  // call is undefined, as its row expects.
  callAgain(calls(account), id)?.();
  expect(started.mock.calls[0]).toEqual(expected);
});
