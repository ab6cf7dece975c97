/*
 * Checks the classifier against a table of expected kind, class and coalesce key, then checks
 * which messages a page may pass to its host. Both parts call plain functions on literal inputs,
 * with no queue or clock.
 */
import { expect, test } from "vitest";
import type { CoreInput } from "../../input.ts";
import { classifyHostInput } from "./inputClass.ts";
import { hostHolds, pageInput } from "./pageInput.ts";

const command = (type: string, fields = {}): CoreInput => ({ kind: "command", cmd: { type, ...fields } });

// The order of the classifier's checks matters: crew.call-media-seen also matches the safety
// prefix crew.call-, and is low because the low commands are looked up first.
test.each<[CoreInput, string, string, string?]>([
  [{ kind: "wake" }, "wake", "low", "wake"],
  [{ kind: "wake", bulk: true }, "wake.bulk", "bulk", "wake.bulk"],
  [command("blocks.give", { ask: "7" }), "blocks.give", "bulk", "blocks.give:7"],
  [command("blocks.give"), "blocks.give", "bulk"],
  [{ kind: "n2k-bytes" }, "n2k-bytes", "reading"],
  [{ kind: "tide" }, "tide", "normal", "tide"],
  [{ kind: "lan", event: "peers" }, "lan.peers", "low", "lan.peers"],
  [{ kind: "lan", event: "line" }, "lan.line", "normal"],
  [{ kind: "socket" }, "socket.event", "normal"],
  [command("crew.call-media-seen"), "crew.call-media-seen", "low", "crew.call-media-seen"],
  [command("crew.call-answer"), "crew.call-answer", "safety"],
  [command("anchor.drop"), "anchor.drop", "safety"],
  [command("crew.raise"), "crew.raise", "safety"],
  [command("crew.join"), "crew.join", "normal"],
  [{ kind: "watch", op: "start" }, "watch.start", "safety"],
  [{ kind: "fetched" }, "fetched", "normal"],
  [command("no name <b>"), "command", "normal"],
])("%j queues as %s, %s", (input, kind, inputClass, coalesceKey) => {
  // A row without a fourth element expects no coalesceKey, so a newer input of that sort does not
  // replace the waiting one.
  expect(classifyHostInput(input)).toEqual({ kind, inputClass, ...(coalesceKey && { coalesceKey }) });
});

test("a host that holds a watch takes no position from its page, and never the page's clocks", () => {
  expect(hostHolds({ anchor: null, front: true })).toBe(false);
  expect(hostHolds({ tracking: true })).toBe(true);
  const fix = { kind: "fix", lat: 1, t: 5, m: 6 };
  expect(pageInput(fix, false)).toEqual({ kind: "fix", lat: 1 });
  expect(pageInput(fix, true)).toBeUndefined();
  expect(pageInput(command("anchor.drop"), true)).toEqual(command("anchor.drop"));
  // The flag is false here, so these are refused for their kind or form, not because a watch is
  // held.
  for (const refused of [{ kind: "power" }, { kind: "command" }, [], null, "fix"]) {
    expect(pageInput(refused, false)).toBeUndefined();
  }
});
