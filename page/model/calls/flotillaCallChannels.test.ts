/*
 * Tests the channels against topics kept in memory: `open` adds a listener to the set under the
 * topic's name, and sending passes a copy of the payload to the others in that set. What the
 * channels let through lands in `heard`, with the receiver first. The last payload is kept as it
 * was sent, still sealed, so that a test can play it into another topic.
 */
import { beforeEach, expect, test } from "vitest";
import type { CallSignal } from "./callSignal.ts";
import { type CalledFlotilla, FlotillaCallChannels } from "./flotillaCallChannels.ts";

const [ADA, BEN] = ["aaaaaaaaaaaa", "bbbbbbbbbbbb"] as const;
const TOKEN = "boat-call-token-123456";
const FIRST: CalledFlotilla = { id: "00000000-0000-0000-0000-000000000001", key: "A".repeat(43) };
/**
 * The key is the same as that of the first, so only the topic tells apart what was sealed for one
 * or the other.
 */
const SECOND: CalledFlotilla = { id: "00000000-0000-0000-0000-000000000002", key: "A".repeat(43) };
const BUSY: CallSignal = { t: "call-busy", v: 1, cid: `${ADA}-abcd1234-random12`, name: "Ada" };

/** Everybody on a topic, by its name. */
let topics: Map<string, Set<(event: string, payload: unknown) => void>>;
let lastPayload: unknown;
let heard: unknown[];

beforeEach(() => {
  topics = new Map();
  heard = [];
});

function channels(selfId: string, ringTokens: readonly string[] = []): FlotillaCallChannels {
  return new FlotillaCallChannels({
    selfId: () => selfId,
    ringTokens: () => ringTokens,
    onMessage: (from, { t, name }) => heard.push([selfId, from, t, name]),
    open: async (name, hear) => {
      const others = topics.get(name) ?? new Set();
      topics.set(name, others.add(hear));
      return {
        isReady: true,
        send(event, payload) {
          lastPayload = JSON.parse(JSON.stringify(payload));
          for (const other of others) if (other !== hear) other(event, lastPayload);
        },
        close: () => void others.delete(hear),
      };
    },
  });
}

async function joined(selfId: string, flotillas: readonly CalledFlotilla[], ringTokens?: readonly string[]) {
  const made = channels(selfId, ringTokens);
  made.sync(flotillas);
  // `sync` does not wait for the topics to open. A channel gets its `live` in a later microtask,
  // and sending before that would throw.
  await Promise.resolve();
  await Promise.resolve();
  return made;
}

test("a signal reaches the device or the boat that it is meant for, on each flotilla that both are in", async () => {
  const ada = await joined(ADA, [FIRST, SECOND]);
  const ben = await joined(BEN, [FIRST, SECOND], [TOKEN]);
  await joined("cccccccccccc", [FIRST]);
  await ada.send(TOKEN, BUSY);
  // One for each flotilla that both are in. The third device is on the first topic too, but is
  // neither the id nor the boat meant, so it adds nothing.
  expect(heard).toEqual([1, 2].map(() => [BEN, ADA, "call-busy", "Ada"]));
  // Only hearing from a device makes it reachable: Ada has sent, Ben has not.
  expect([ben.reaches(ADA), ada.reaches(BEN)]).toEqual([true, false]);
  // Who is called back keeps the name that the ring came with.
  expect(ben.nameOf(ADA)).toBe("Ada");
  await ada.send(BEN, BUSY);
  expect(heard).toHaveLength(4);
  // This token has a valid form and goes out, but no device here answers for it. The torn signal
  // below is dropped without an error.
  await ada.send("another-boats-token-1", BUSY);
  await ada.send(BEN, { ...BUSY, cid: "torn" });
  expect(heard).toHaveLength(4);
});

test("what is not sealed for its flotilla is not heard, nor what comes after leaving it", async () => {
  const ada = await joined(ADA, [FIRST]);
  const ben = await joined(BEN, [SECOND]);
  await ada.send(BEN, BUSY);
  const hear = [...(topics.get(`flotilla-${SECOND.id}`) ?? [])][0];
  // Sealed for the first flotilla's topic, so it does not open on the second, though the key fits.
  // The next one was never sealed.
  hear?.("call", lastPayload);
  hear?.("call", { v: 1, to: BEN, from: ADA, msg: BUSY });
  // A key of the wrong form counts as having left: the channel is closed, and Ben has none to send
  // on.
  ben.sync([{ ...SECOND, key: "torn" }]);
  expect([heard, topics.get(`flotilla-${SECOND.id}`)?.size]).toEqual([[], 0]);
  await expect(ben.send(ADA, BUSY)).rejects.toThrow("no flotilla");
});
