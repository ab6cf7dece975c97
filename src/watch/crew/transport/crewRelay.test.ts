/*
 * Drives CrewRelay through a made clock, host and relay, so that waits of up to an hour pass at
 * once. A Device's step passes time, ticks, and then carries requests and inputs back and forth
 * until neither is left. Both devices hang on one relay, so what one sends waits in the other's
 * host until that one steps. Tests that need a moment between two messages skip step and tick by
 * hand.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { boatTicket } from "../../../../standin/backend/relay/boatTickets.ts";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { MadeRelay, type MadeRelayHost } from "../../../../test/made/madeRelay.ts";
import { b64url } from "../../../bytes.ts";
import { CrewRelay } from "./crewRelay.ts";

const BACKEND = { url: "https://backend.example", anonKey: "key" };
const CREW = { channel: "c".repeat(32), token: "t".repeat(43) };
const OTHER = { channel: "d".repeat(32), token: "u".repeat(43) };
const BOAT = { channel: "v1", token: "" };
const HOUR_MS = 3600_000;

/** A device's relay, in steps: each hears what came, does what is due, and lets the host perform it. */
class Device {
  readonly c = new MadeStep();
  readonly heard: unknown[] = [];
  readonly host: MadeRelayHost;
  session: { accessToken: string; refreshToken: string; expiresAt: number } | null;
  /**
   * A fixed beat: the first ping goes 25 s after the welcome, and one without an answer ends the
   * socket 25 s after it went.
   */
  readonly relay = new CrewRelay((m) => m + 25_000, {
    message: (_, channel, payload) => this.heard.push([channel, payload]),
    ready: (_, channel) => this.heard.push(["ready", channel]),
    topic: (_, family, event, payload) => this.heard.push([family, event, payload]),
  });
  /** How long a ticket of the backend lives. */
  ticketMs = HOUR_MS;
  tickets = 0;

  constructor(relay: MadeRelay, account: string) {
    this.host = relay.host();
    // tick does nothing more once this has expired, so a test that passes close to an hour puts a
    // new session in place.
    this.session = { accessToken: account, refreshToken: "r", expiresAt: this.c.t + HOUR_MS };
  }

  step(ms = 0): void {
    this.c.pass(ms);
    this.relay.tick(this.c, this.session, BACKEND);
    for (let rounds = 0; rounds < 9; rounds += 1) {
      // Picked out before the host gets the queue, because tickets are answered by giveTicket
      // below.
      const asked = this.c.requests.filter(({ kind }) => kind === "http");
      this.host.perform(this.c.requests);
      // Emptied here, so whatever is in the inputs after a step was delivered since.
      const inputs = this.host.inputs.splice(0);
      if (inputs.length + asked.length === 0) return;
      for (const input of inputs) this.relay.socket(this.c, input, this.session);
      for (const { id } of asked) this.giveTicket(id);
      // Needed in each round: a welcome only marks the socket as usable, and the topics speak in
      // the tick that follows.
      this.relay.tick(this.c, this.session, BACKEND);
    }
    throw new Error("the relay never comes to rest");
  }

  private giveTicket(id: unknown): void {
    this.tickets += 1;
    const ticket = boatTicket({ vessel: "v1", account: "ann", untilMs: this.c.t + this.ticketMs }, "secret");
    this.relay.fetched(this.c, { kind: "fetched", id, ok: true, status: 200, body: JSON.stringify(b64url(ticket)) });
  }

  /**
   * Rows without a `why`, such as that of an opened socket, flatten to nothing.
   */
  get reasons(): readonly unknown[] {
    return this.c.logs.flatMap(({ why }) => why ?? []);
  }
}

let relay: MadeRelay;
let ann: Device;
let ben: Device;

beforeEach(() => {
  relay = new MadeRelay();
  [ann, ben] = [new Device(relay, "ann"), new Device(relay, "ben")];
});

test("two devices of a crew hear each other, frames as bytes and messages as records", () => {
  for (const device of [ann, ben]) {
    device.relay.want(device.c, "crew", [CREW]);
    device.step();
  }
  expect(ann.relay.send(ann.c, "crew", CREW.channel, Uint8Array.of(2, 9))).toBe(true);
  ann.relay.sendAll(ann.c, "crew", { join: 1 });
  ann.step();
  ben.step();
  expect(ben.heard).toEqual([
    ["ready", CREW.channel],
    [CREW.channel, Uint8Array.of(2, 9)],
    [CREW.channel, { join: 1 }],
  ]);
});

test("no socket is opened for nothing, and the last topic closes it", () => {
  ann.step();
  // This step also ends in close, but without a socket that returns before it logs, hence the
  // single reason at the end of the test.
  expect([ann.relay.due(), ann.relay.open]).toEqual([null, false]);
  ann.relay.want(ann.c, "crew", [CREW]);
  ann.step();
  expect(ann.relay.open).toBe(true);
  ann.relay.want(ann.c, "crew", []);
  ann.step();
  expect([ann.relay.open, ann.relay.due(), ann.reasons]).toEqual([false, null, ["not needed"]]);
});

test("a channel with another token is another topic, and the old one is left", () => {
  ann.relay.want(ann.c, "crew", [CREW]);
  ann.step();
  const renamed = { ...CREW, token: OTHER.token };
  ann.relay.want(ann.c, "crew", [renamed, OTHER]);
  // Holds at once, before any tick: a new token for the same channel counts as not joined, and a
  // send is refused, not queued.
  expect(ann.relay.joined("crew")).toBe(false);
  expect(ann.relay.send(ann.c, "crew", CREW.channel, {})).toBe(false);
  ann.step();
  ben.relay.want(ben.c, "crew", [CREW]);
  ben.step();
  ben.relay.sendAll(ben.c, "crew", "old");
  ben.step();
  // ann has not stepped since ben sent, so a message delivered to her would still lie here. This
  // shows that the relay itself has let her go, not just that CrewRelay ignored the message.
  expect(ann.host.inputs).toEqual([]);
});

test("a join that is answered after its topic was dropped is taken back", () => {
  ann.relay.want(ann.c, "crew", [CREW]);
  ann.relay.tick(ann.c, ann.session, BACKEND);
  // Open and welcomed; the join is on its way.
  for (let i = 0; i < 2; i += 1) {
    ann.host.perform(ann.c.requests);
    for (const input of ann.host.inputs.splice(0)) ann.relay.socket(ann.c, input, ann.session);
  }
  ann.relay.tick(ann.c, ann.session, BACKEND);
  // Dropped while the join is still queued, so its answer reaches a device that no longer wants
  // the topic.
  ann.relay.want(ann.c, "crew", [OTHER]);
  ann.step();
  ben.relay.want(ben.c, "crew", [CREW]);
  ben.step();
  ben.relay.sendAll(ben.c, "crew", "late");
  ben.step();
  expect(ann.host.inputs).toEqual([]);
});

describe("a broken connection", () => {
  beforeEach(() => {
    ann.relay.want(ann.c, "crew", [CREW]);
    ann.step();
  });

  test("is tried again later each time, up to a minute, and at once when the network is back", () => {
    relay.isOn = false;
    ann.host.breaks();
    ann.step();
    const waits = [];
    for (let i = 0; i < 7; i += 1) {
      const waitMs = Number(ann.relay.due()) - ann.c.m;
      waits.push(waitMs / 1000);
      ann.step(waitMs);
    }
    // Each failed opening doubles the wait; the seventh would be 64 s and is cut to 60.
    expect(waits).toEqual([1, 2, 4, 8, 16, 32, 60]);
    relay.isOn = true;
    // One second of a 60 s wait: a relay that works again is not noticed until retry clears the
    // wait and the count of failures.
    ann.step(1000);
    expect(ann.relay.open).toBe(false);
    ann.relay.retry();
    ann.step();
    expect(ann.relay.joined("crew", CREW.channel)).toBe(true);
  });

  test("is noticed by a ping without an answer", () => {
    ann.step(25_000);
    expect(ann.relay.open).toBe(true);
    ann.c.pass(25_000);
    ann.relay.tick(ann.c, ann.session, BACKEND);
    // Throws the second ping away before the host sees it, so no pong can come. The first one, 25
    // s earlier, was answered.
    ann.c.requests.length = 0;
    ann.c.pass(24_999);
    ann.relay.tick(ann.c, ann.session, BACKEND);
    expect(ann.reasons).toEqual([]);
    // The ping went 24,999 ms ago, so the limit of 25,000 is one millisecond off.
    expect(ann.relay.due()).toBe(ann.c.m + 1);
    ann.c.pass(1);
    ann.relay.tick(ann.c, ann.session, BACKEND);
    expect(ann.reasons).toEqual(["heartbeat unanswered"]);
  });
});

test("an opening that nobody answers is given up after 20 s", () => {
  ann.relay.want(ann.c, "crew", [CREW]);
  ann.relay.tick(ann.c, ann.session, BACKEND);
  // The request to open is never performed, so neither an opening nor a welcome arrives.
  ann.relay.tick(ann.c.pass(19_999), ann.session, BACKEND);
  expect(ann.reasons).toEqual([]);
  ann.relay.tick(ann.c.pass(1), ann.session, BACKEND);
  expect(ann.reasons).toEqual(["open timed out"]);
});

test("the relay is told each new access token, and left without a sign-in", () => {
  const told: string[] = [];
  relay = new MadeRelay({
    caller: (token) => {
      told.push(token);
      return { account: "ann", untilMs: Number.POSITIVE_INFINITY };
    },
  });
  // The ann of beforeEach hangs on the earlier relay, which tells nobody its tokens.
  ann = new Device(relay, "first");
  ann.relay.want(ann.c, "crew", [CREW]);
  ann.step();
  ann.session = { accessToken: "second", refreshToken: "r", expiresAt: ann.c.t + HOUR_MS };
  ann.step();
  // A second step with the same token must not tell it again.
  ann.step();
  expect(told).toEqual(["first", "second"]);
  ann.session = null;
  ann.step();
  expect(ann.reasons).toEqual(["not usable"]);
});

describe("a boat's topic", () => {
  beforeEach(() => {
    ann.relay.want(ann.c, "boat", [BOAT]);
  });

  test("is joined with a ticket, which is renewed before it ends and serves again after a break", () => {
    ann.step();
    expect([ann.heard, ann.tickets]).toEqual([[["boat", null, null]], 1]);
    ann.host.breaks();
    ann.step();
    ann.step(1000);
    expect([ann.relay.joined("boat", "v1"), ann.tickets]).toEqual([true, 1]);
    // With the 1,000 ms above, the ticket is now 3,479,999 ms old; the next millisecond leaves it
    // exactly two minutes, and a new one is fetched.
    ann.step(HOUR_MS - 120_000 - 1001);
    expect(ann.tickets).toBe(1);
    // Only the expiry moves. The access token stays the same, so the relay is not told of it
    // again.
    ann.session = { accessToken: "ann", refreshToken: "r", expiresAt: ann.c.t + HOUR_MS };
    ann.step(1);
    expect([ann.tickets, ann.heard]).toEqual([
      2,
      [
        ["boat", null, null],
        ["boat", null, null],
      ],
    ]);
  });

  test("is not joined with a ticket that is about to end, or with something else", () => {
    ann.ticketMs = 60_000;
    ann.step();
    ann.c.requests.length = 0;
    ann.relay.tick(ann.c.pass(1000), ann.session, BACKEND);
    // The ticket is asked for again a second after the refusal. Its id is taken from the request,
    // so that the answer below matches it.
    const [{ id } = { id: "" }] = ann.c.requests;
    ann.relay.fetched(ann.c, { kind: "fetched", id, ok: true, status: 200, body: '{"ticket":1}' });
    // The status was fine both times: the first body held a ticket with 60 s left, the second an
    // object where a string belongs.
    expect(ann.reasons).toEqual(["ticket 200", "ticket 200"]);
    expect(ann.relay.joined("boat")).toBe(false);
  });

  test("shows what this device is, once for each change and to who comes later", () => {
    ann.relay.show(ann.c, { listening: true });
    ann.step();
    // Counting also empties the queue, so each count covers only what was asked since the one
    // before.
    const sent = () => ann.c.requests.splice(0).length;
    // A new object with the same content, so sending nothing means that values are compared and
    // not references.
    ann.relay.show(ann.c, { listening: true });
    expect(sent()).toBe(0);
    ann.relay.show(ann.c, null);
    expect(sent()).toBe(1);
  });
});
