/*
 * Feeds the policy a series of facts with made-up monotonic times and checks the actions it
 * answers with. Each test gets a new policy, since one remembers its networks, demands and backoff
 * between calls. The last test follows wakeAt from decision to decision, as a host's timer would.
 */
import { beforeEach, expect, it } from "vitest";
import { createInternetPolicy, type InternetDecision, type InternetFact, type NetworkRecord } from "./internet.ts";

/**
 * Wi-Fi that claims internet but is not validated, so the policy does not count it as usable.
 */
const BOAT: NetworkRecord = {
  id: "boat",
  internet: true,
  validated: false,
  cellular: false,
  wifi: true,
  ethernet: false,
  description: "INTERNET&NOT_METERED",
};
const HOME = { ...BOAT, id: "home", validated: true };
const CELL = { ...HOME, id: "cell", wifi: false, cellular: true, description: "INTERNET" };

let policy: (fact: InternetFact) => InternetDecision;
/** Each action in short. */
const ask = (fact: InternetFact) =>
  policy(fact).actions.map((action) => {
    if (action.op === "state") return `state ${action.path}${action.wifiOffline ? " without wifi" : ""}`;
    if (action.op === "log") return `log ${action.kind} ${action.data.reason ?? ""}`.trim();
    if (action.op === "answer") return `answer ${action.id} ${action.network ?? action.error}`;
    return `${action.op} ${action.token}`;
  });

beforeEach(() => {
  policy = createInternetPolicy();
});

it("takes the phone's own choice while that has internet", () => {
  const { actions } = policy({ op: "default", m: 0, network: HOME });
  // The observer is asked for first. The three logs are the internet row, the network row and the
  // change of path, which comes just before its state.
  expect(actions.map(({ op }) => op)).toEqual(["observe", "log", "log", "log", "state"]);
  expect(actions[1]).toMatchObject({ kind: "internet", data: { up: true, net: "wifi", start: true } });
  expect(actions[4]).toMatchObject({ path: "wifi", online: true, metered: false });
  expect(ask({ op: "await", m: 1, id: "upload" })).toEqual(["answer upload home"]);
});

it("goes over a cellular network while the boat's Wi-Fi has no internet, and back", () => {
  ask({ op: "default", m: 0, network: BOAT });
  ask({ op: "transports", m: 0, cellular: true });
  expect(ask({ op: "demand", m: 0, id: "crew", reason: "crew link" })).toContain("cell 1");
  expect(ask({ op: "path", m: 900, network: CELL, token: 1 })).toContain("state cellular without wifi");
  expect(ask({ op: "default", m: 5000, network: HOME })).toEqual(expect.arrayContaining(["release 1", "state wifi"]));
  // Token 1 was released when the Wi-Fi came back, so the late loss is ignored and changes
  // nothing.
  expect(ask({ op: "lost", m: 6000, id: "cell", token: 1 })).toEqual([]);
});

it("asks ever more seldom for a cellular network that does not come, and answers who waits", () => {
  ask({ op: "default", m: 0, network: BOAT });
  ask({ op: "transports", m: 0, cellular: true });
  let decision = policy({ op: "demand", m: 0, id: "crew", reason: "crew link" });
  expect(ask({ op: "await", m: 0, id: "upload" })).toEqual([]);
  const asked: number[] = [];
  const others: string[] = [];
  // Jumps straight to each time the policy asks for. The request made at 0 belongs to the demand
  // above and is not counted.
  while (asked.length < 3) {
    const m = decision.wakeAt ?? Number.NaN;
    decision = policy({ op: "wake", m });
    for (const action of decision.actions) {
      if (action.op === "cell") asked.push(m / 1000);
      else if (action.op === "answer") others.push(action.error ?? "");
      else if (action.op === "log" && action.kind === "internet-path-failed") others.push(`${action.data.reason}`);
    }
  }
  // Each request fails after 20 seconds, then waits 30, 60 and 120: 0+20+30 is 50, 50+20+60 is
  // 130, and 130+20+120 is 270.
  expect(asked).toEqual([50, 130, 270]);
  // One failure row only: the timeout of the upload follows in the same call, after a failure has
  // already been logged.
  expect(others).toEqual(["cellular request unavailable", "No validated internet path"]);
});
