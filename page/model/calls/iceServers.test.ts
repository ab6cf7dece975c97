/*
 * Checks which servers of an unchecked list `normalizeIceServers` keeps, and when its fallback
 * takes their place.
 */
import { expect, test } from "vitest";
import { normalizeIceServers } from "./iceServers.ts";

test.each<[string, unknown, unknown]>([
  [
    "a relay needs a name and a credential",
    [{ urls: ["turn:a", "stun:a"], username: "u" }],
    [{ urls: "stun:a", username: "u" }],
  ],
  [
    "one with both is kept",
    [{ urls: "turns:a", username: "u", credential: "c" }],
    [{ urls: "turns:a", username: "u", credential: "c" }],
  ],
  [
    "a name that is too long is none",
    [{ urls: "turn:a", username: "u".repeat(257), credential: "c" }],
    [{ urls: "stun:own" }],
  ],
  ["what is no list", { urls: "stun:a" }, [{ urls: "stun:own" }]],
])("helping servers of a call: %s", (_, given, kept) => {
  // In the third case 257 letters are one over the limit, so the name counts as missing, the relay
  // goes with it, and the empty list gives way to the fallback.
  expect(normalizeIceServers(given, [{ urls: "stun:own" }])).toEqual(kept);
});
