/*
 * Tries the two ways to join a crew from this device against made backends: asking a boat for an
 * invite, and being offered a boat that another device went aboard. The request tests share a
 * helper whose clock moves by waiting alone, so five minutes pass at once, and which gathers the
 * states until a final one. In the offer test two CrewJoinOffer objects share a store and a list
 * of seats, and its steps build on each other. The import for its effects comes first, so that
 * they are there before the tested modules load.
 */
import "../../../../test/made/pageGlobals.ts";
import { expect, it } from "vitest";
import { sealJoinAnswer } from "../../../../src/crew/joinRequest.ts";
import { FetchFailed } from "../../../../src/data/blocks/fetchFailed.ts";
import type { AccountChanges } from "../../../../src/watch/crew/account/accountInbox.ts";
import { BackendError } from "../../../backend/backendError.ts";
import { CrewJoinOffer } from "./crewJoinOffer.ts";
import { CrewJoinRequest, type CrewJoinState } from "./crewJoinRequest.ts";

const [SELF, OTHER, THIRD] = ["aaaaaaaaaaaa", "bbbbbbbbbbbb", "cccccccccccc"] as const;
const random = (count: number) => crypto.getRandomValues(new Uint8Array(count));

/** `status`: what each question about the request is answered with, by turns; the last one again and again. */
async function asked(sent: unknown, status: readonly ((key: string) => unknown)[]) {
  let [now, key] = [0, ""];
  const left = [...status];
  const calls: string[] = [];
  const request = new CrewJoinRequest({
    deviceId: () => SELF,
    now: () => now,
    wait: async (ms) => {
      now += ms;
    },
    ask: async (name, args) => {
      calls.push(name);
      if (name === "request_crew_join") {
        key = (args as { p_key: string }).p_key;
        return { data: sent, error: null };
      }
      if (name === "cancel_crew_join") return { data: null, error: null };
      const answer = (left.length > 1 ? left.shift() : left[0])?.(key);
      // A BackendError goes back as the answer's `error`, another Error is thrown: both failing
      // paths of `call` get used.
      if (answer instanceof BackendError) return { data: null, error: answer };
      if (answer instanceof Error) throw answer;
      return { data: answer, error: null };
    },
  });
  const states: CrewJoinState[] = [];
  await new Promise<void>((resolve) => {
    request.ask("v", (state) => {
      if (state.state !== "checking") states.push(state);
      if (state.state === "answered" || state.state === "failed") resolve();
    });
  });
  // The cancel is called before the final state is told, so it is already the last entry when the
  // promise resolves.
  return { states, isWithdrawn: calls.at(-1) === "cancel_crew_join" };
}

it("waits for a device aboard, says when none listens, and ends with the code that is sealed for it", async () => {
  const answered = (key: string) => ({ answer: sealJoinAnswer(random, key, "CODE") });
  const { states, isWithdrawn } = await asked("sent", [() => ({ listening: false }), () => ({}), answered]);
  expect(states.map(({ state }) => state)).toEqual(["sending", "asking", "offline", "asking", "answered"]);
  expect([states.at(-1), isWithdrawn]).toEqual([{ state: "answered", code: "CODE" }, true]);
});

// With `listening: true` again and again the clock runs to 303,000 ms, the first question past
// five minutes.
it.each<[string, unknown, (key: string) => unknown, string]>([
  ["the backend holds no such request any more", "sent", () => null, "expired"],
  ["nobody answers for five minutes", "offline", () => ({ listening: true }), "expired"],
  ["the answer is sealed for somebody else", "sent", () => ({ answer: { p: "", n: "", x: "" } }), "network"],
  ["the server stalls", "sent", () => new FetchFailed("timeout", "timed out"), "timeout"],
  ["the server has a fault", "sent", () => new BackendError("", 500), "network"],
  ["this device may not ask", "no", () => null, "refused"],
])("fails when %s", async (_, sent, status, why) => {
  expect((await asked(sent, [status])).states.at(-1)).toEqual({ state: "failed", why });
});

it("offers the boat on which another device has gone, but not those that were aboard before", async () => {
  const kept = new Map<string, string>();
  const seats: Record<"vessel" | "device" | "device_name", string>[] = [
    { vessel: "v1", device: OTHER, device_name: "iPad" },
  ];
  let on = "";
  const made = () => {
    const offer = new CrewJoinOffer({
      call: async () => ({ data: [...seats], problem: null }),
      texts: { getItem: (key) => kept.get(key) ?? null, setItem: (key, text) => void kept.set(key, text) },
      ...{ changed: () => {}, on: () => on, selfId: () => SELF },
      vesselName: (id) => (id === "strange" ? null : id.toUpperCase()),
    });
    offer.setAccount("ann");
    return offer;
  };
  let generation = 0;
  const hear = async (offer: CrewJoinOffer, ...frames: object[]) => {
    // A call without frames is a new link, which is enough to cause a read; with frames the
    // generation stays, so a new seat has to cause it.
    generation += frames.length > 0 ? 0 : 1;
    offer.inbox({ account: "ann", joined: true, generation, frames } satisfies AccountChanges);
    await new Promise((resolve) => setTimeout(resolve));
  };
  await hear(made());
  // Starts from what the first object kept, where v1 counts as seen; that is why nothing is
  // offered.
  const offer = made();
  await hear(offer);
  expect([offer.offer, offer.hasOthersOn("v1"), offer.hasOthersOn("v2")]).toEqual([null, true, false]);
  seats.push({ vessel: "v2", device: THIRD, device_name: "Phone" });
  await hear(offer, { family: "boat", stream: `v2:${THIRD}` });
  expect(offer.offer).toMatchObject({ vessel: "v2", vesselName: "V2", deviceName: "Phone" });
  on = "v2";
  offer.crewChanged();
  // Back to no vessel, since the getter hides an offer for the vessel this device is on: null now
  // proves that it was dropped.
  on = "";
  expect(offer.offer).toBeNull();
  seats.push({ vessel: "strange", device: THIRD, device_name: "Phone" });
  // The seat is new and becomes the offer, but a vessel without a name is not shown.
  await hear(offer, { family: "boat", stream: `strange:${THIRD}` });
  expect(offer.offer).toBeNull();
});
