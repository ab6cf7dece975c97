/*
 * Drives a `JoinAnswerer` step by step with a real `Pairing` and a made server, and checks which
 * join requests get an invite, what is sent to the backend and when the invite is taken back. Each
 * test builds rows with `request`, feeds them or a backend reply through `step`, and reads the
 * outcome from the returned calls, `pairing.view` and `c.logs`. State carries over between the
 * steps of one test, so their order matters; `beforeEach` makes everything new.
 */
import { beforeEach, expect, it } from "vitest";
import { madeCrewDoc, written } from "../../../../test/made/madeCrewDoc.ts";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { madeServer } from "../../../../test/made/madeServer.ts";
import { b64url } from "../../../bytes.ts";
import { openJoinAnswer } from "../../../crew/joinRequest.ts";
import { newEcKeyPair } from "../../../crypto.ts";
import { FLOOR_HLC } from "../document/hlc.ts";
import type { Replica } from "../document/replica.ts";
import { decodeCrewInvite } from "./inviteCode.ts";
import { JoinAnswerer } from "./joinAnswerer.ts";
import { Pairing } from "./pairing.ts";

const [ANN, BEN, EVE] = ["0a0a0a0a0a0a", "0b0b0b0b0b0b", "0e0e0e0e0e0e"];
const START_MS = 1_750_000_000_000;
const withBoat = written(madeCrewDoc(ANN), { t: "captain-settings", values: { vesselId: "v1" } }, 5, ANN);
/**
 * Eve's membership is written 1500 ms before the start. The cases below ask 2000 ms and 1000 ms
 * before it, so one request is older than her joining and the other is newer.
 */
const doc = written(withBoat, { t: "member", id: EVE, name: "Eve", status: "active" }, START_MS - 1500, ANN);
/**
 * The cast is enough because the answerer reads just `crewId` and `doc` of a replica.
 */
const crew = { crewId: "c1", doc } as Replica;

let c: MadeStep;
let transport: ReturnType<typeof madeServer>;
let pairing: Pairing;
let answerer: JoinAnswerer;
let key: ReturnType<typeof newEcKeyPair>;
beforeEach(() => {
  c = new MadeStep();
  key = newEcKeyPair(c.rand);
  transport = madeServer(c.t);
  const host = { selfId: ANN, selfName: "Ann", devicePub: "", crewFor: () => null, takeCrew: () => false };
  pairing = new Pairing({ ...host, deviceClock: () => FLOOR_HLC, post: () => {} });
  answerer = new JoinAnswerer(ANN, pairing, transport);
});

/**
 * Unchanged, this is a request that gets an answer; the cases below override the one field they
 * are about.
 */
const request = (more: object = {}) => ({
  ...{ user_id: "ann", device_id: BEN, join_key: b64url(key.pub), created_at: new Date(c.t - 1000).toISOString() },
  ...more,
});
/**
 * Empties `c.requests`, so a result holds just the calls made in this step, each with its id
 * beside its arguments.
 */
const step = (rows: readonly unknown[] | null = null, fetched: object | null = null) => {
  answerer.step(c, crew, fetched && { kind: "fetched", ...fetched }, rows);
  return c.requests.splice(0).map(({ id, body }) => ({ id: `${id}`, ...JSON.parse(`${body}`) }));
};

it("gives the requester a code that only he can read, and takes it back when he has joined or nobody waits", () => {
  const [call] = step([request()]);
  expect(call).toMatchObject({ p_vessel: "v1", p_device: ANN, p_for: BEN, p_from: "ann" });
  expect(decodeCrewInvite(openJoinAnswer(key.priv, call.p_answer) ?? "")).toMatchObject({ inviter: ANN, name: "Ann" });
  expect([pairing.view.phase, answerer.due()]).toEqual(["inviting", c.m + 20_000]);
  // The reply is trimmed before it is compared. It ends the call, and with it the deadline, but
  // the invite stays open for the requester.
  step(null, { id: call.id, ok: true, body: " true " });
  expect([pairing.view.phase, answerer.due()]).toEqual(["inviting", null]);
  pairing.cancel();

  // The cancelled invite is dropped at the start of the next step, so the same request is answered
  // anew there. After "false" its id is remembered, which keeps the last step silent although it
  // gets a new list.
  const rows = [request()];
  const [again] = step(rows);
  step(null, { id: again?.id, ok: true, body: "false" });
  expect([pairing.view.phase, step([...rows])]).toEqual(["idle", []]);
});

it("leaves the code on show when the backend cannot be told, and logs why", () => {
  const [call] = step([request()]);
  step(null, { id: call?.id, ok: false, status: 503 });
  expect([pairing.view.phase, c.logs.at(-1)]).toMatchObject(["inviting", { kind: "crew-join-failed", status: 503 }]);
});

/**
 * Measured from the fixed start. 299,999 ms is still young enough to be answered, 300,000 is not.
 */
const old = (ageMs: number) => ({ created_at: new Date(START_MS - ageMs).toISOString() });
it.each<[what: string, rows: readonly object[], forWhom: string | undefined]>([
  ["another account's", [{ user_id: "eve" }], undefined],
  ["the boat owner's", [{ user_id: "eve", from_owner: true }], BEN],
  ["this device's", [{ device_id: ANN }], undefined],
  ["a member's that asked before it joined", [{ device_id: EVE, ...old(2000) }], undefined],
  ["a member's that left unheard", [{ device_id: EVE }], EVE],
  ["one without a key", [{ join_key: "short" }], undefined],
  ["one of five minutes ago", [old(300_000)], undefined],
  ["the older of two", [old(10), { ...old(299_999), device_id: "0c0c0c0c0c0c" }], "0c0c0c0c0c0c"],
  ["a row that is none", [{ created_at: 7 }], undefined],
])("answers or not: %s", (_, rows, forWhom) => {
  expect(step(rows.map((row) => request(row)))[0]?.p_for).toBe(forWhom);
});

// The same array is passed each time. Being offline clears the memory of what was evaluated, so
// the rows count again afterwards. An `online` of null does not count as offline.
it("answers nobody while it pairs, is offline or signed out, and then looks again", () => {
  const rows = [request()];
  pairing.createInvite(c);
  expect(step(rows)).toEqual([]);
  pairing.cancel();
  transport.server.online = false;
  expect(step(rows)).toEqual([]);
  transport.server.online = null;
  expect(step(rows)).toHaveLength(1);
  expect(c.logs.map(({ reason }) => reason)).toEqual(["ready", "offline", "ready"]);
  // The invite was for that crew.
  answerer.step(c, null, null, null);
  expect(pairing.view.phase).toBe("idle");
});

// The key is long enough for the request to be read, so an invite is made first and taken back
// when sealing gives no box. The single log entry shows that the second step does not try again.
it("gives up a key that cannot be sealed to", () => {
  const rows = [request({ join_key: "A".repeat(87) })];
  expect([step(rows), pairing.view.phase, step([...rows])]).toEqual([[], "idle", []]);
  expect(c.logs.filter(({ kind }) => kind === "crew-join-failed")).toHaveLength(1);
});
