import { beforeEach, describe, expect, test } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { MadeRelay, type MadeRelayHost } from "../../../../test/made/madeRelay.ts";
import { b64url, utf8 } from "../../../bytes.ts";
import { lineText } from "./lanLine.ts";
import type { BridgedFrame, FrameRoute, HeardBy, OpenRoutes, TransportOwner } from "./routes.ts";
import { Transport } from "./transport.ts";

const CREW = { channel: "c".repeat(32), token: "t".repeat(43) };
const FRAME = Uint8Array.of(2, 1, 2, 3);
const LAN: HeardBy = { path: "lan", bridged: false, address: "10.0.0.2" };
const RELAY: HeardBy = { path: "relay", bridged: false, address: null };
const HOUR_MS = 3600_000;
/**
 * With a single crew key and no farewell, it is the members that keep the ways open; without them
 * nothing is wanted.
 */
const ROUTES: OpenRoutes = { crew: [CREW], pairing: [], members: ["b", "c"], farewell: false, rest: false };

/**
 * Only the middle part is real: base64url JSON whose `sub` names the account.
 */
const tokenOf = (account: string) => `head.${b64url(utf8(JSON.stringify({ sub: account })))}.seal`;

/** Device "a", or another, with both ways open. What it sends is in `sent`. */
class Device {
  readonly c = new MadeStep();
  /**
   * Messages are kept as [channel, message, path], a ready call as the bare channel, which is null
   * when more devices appeared on the local network.
   */
  readonly told: unknown[] = [];
  readonly transport: Transport;
  readonly host: MadeRelayHost;
  routes = ROUTES;
  unwanted: readonly string[] = [];
  /**
   * What the owner answers to a message; false leaves a line untaken, so the same line is offered
   * again.
   */
  takes = true;

  constructor(selfId = "a", relay: MadeRelay | null = new MadeRelay()) {
    const owner: TransportOwner = {
      selfId,
      message: (_, channel, message, path) => {
        this.told.push([channel, message, path]);
        return this.takes;
      },
      ready: (_, channel) => this.told.push(channel),
      server: () => {},
      // Two bytes longer than the inner frame, since a carried frame grows.
      wrap: (_, channel, inner, lagMs) => ({ channel, sealed: Uint8Array.of(9, lagMs / 1000, ...inner) }),
      wanted: (member) => !this.unwanted.includes(member),
      gridTickAfter: (m) => m + 25_000,
    };
    const session = { accessToken: tokenOf("ann"), refreshToken: "r", expiresAt: this.c.t + HOUR_MS };
    const backend = { url: "https://backend.example", anonKey: "key" };
    // A null relay also takes the session away, so the device is not signed in and never joins;
    // the host is still made, because step() needs one.
    this.transport = new Transport(owner, { session: relay && session, backend, pending: null, refreshes: false });
    this.host = (relay ?? new MadeRelay()).host();
    this.step();
    this.transport.input(this.c, { kind: "lan", event: "state", running: true });
    this.transport.input(this.c, { kind: "lan", event: "peers", count: 2, addresses: ["10.0.0.2", "10.0.0.3"] });
    // Connecting takes several rounds: the answers fed back in one step lead to the requests of
    // the next.
    for (let i = 0; i < 3; i += 1) this.step();
    // Drops the ready calls of the setup, so that a test sees only what it caused itself.
    this.told.length = 0;
  }

  step(ms = 0): void {
    this.transport.route(this.c.pass(ms), this.routes);
    this.host.perform(this.c.requests);
    for (const input of this.host.inputs.splice(0)) this.transport.input(this.c, input);
  }

  /**
   * Turns the clock back, records the member as heard, and returns to the present: with 3900 the
   * member was last heard 3.9 s ago.
   */
  hears(member: string, by: HeardBy, agoMs = 0): void {
    this.c.pass(-agoMs);
    this.transport.heard(this.c, member, by);
    this.c.pass(agoMs);
  }

  /** By which ways a frame goes: "lan", "lan 10.0.0.2", "relay". */
  ways(route: FrameRoute): readonly string[] {
    this.transport.put(this.c, CREW.channel, FRAME, route);
    return this.sent;
  }

  /**
   * Reading it empties the request list, so a second read shows only what was sent since. Every
   * request that is not for the socket reads as "lan".
   */
  get sent(): readonly string[] {
    return this.c.requests.splice(0).map(({ kind, to }) => {
      return kind === "socket" ? "relay" : Array.isArray(to) ? `lan ${to.join()}` : "lan";
    });
  }
}

let device: Device;
beforeEach(() => {
  device = new Device();
});

describe("a frame goes", () => {
  const near = (member: string, agoMs: number) => (d: Device) => d.hears(member, LAN, agoMs);
  const far = (member: string, agoMs: number) => (d: Device) => d.hears(member, RELAY, agoMs);
  const quiet = (d: Device) => d.transport.setQuiet(new Set(["b"]), false);
  const TO_B: FrameRoute = { to: ["b"] };
  const BEAT: FrameRoute = { urgent: true, beat: true };

  // The first two rows enclose the limit for near by: 3.9 s after it was heard, b gets the frame
  // at its address; after 4.1 s the relay is used instead. A member never heard is tried on both
  // ways. The quiet setting must come before the hearing in these lists only for reading's sake,
  // but it changes the beat: b, silent for 30 s, still counts as near by when quiet, and the relay
  // is spared.
  test.each<[string, ((d: Device) => void)[], FrameRoute, string[]]>([
    ["to one just heard near by", [near("b", 3900)], TO_B, ["lan 10.0.0.2"]],
    ["to one that was near by", [near("b", 4100)], TO_B, ["relay"]],
    ["to one never heard", [], TO_B, ["lan", "relay"]],
    ["to one that is far away", [far("b", 1000)], TO_B, ["relay"]],
    ["to one that sleeps near by", [quiet, near("b", 30_000)], TO_B, ["lan", "relay"]],
    ["to two, one of them far away", [near("b", 0), far("c", 0)], { to: ["b", "c"] }, ["lan 10.0.0.2", "relay"]],
    ["to all, all near by", [near("b", 0), near("c", 0)], {}, ["lan"]],
    ["to all, one far away", [near("b", 0), far("c", 0)], {}, ["lan", "relay"]],
    ["as an alarm", [near("b", 0), near("c", 0)], { urgent: true }, ["lan", "relay"]],
    ["as a beat, all near by", [quiet, near("b", 30_000), near("c", 0)], BEAT, ["lan"]],
    ["as a beat, one not near by", [near("b", 30_000), near("c", 0)], BEAT, ["lan", "relay"]],
  ])("%s", (_, before, route, ways) => {
    for (const act of before) act(device);
    expect(device.ways(route)).toEqual(ways);
  });

  // b is never heard here, so its silence runs from the start of the device. An urgent frame still
  // takes the relay, because it does not depend on who was heard.
  test("to no relay for members that have been silent for two minutes, but as an alarm", () => {
    device.routes = { ...ROUTES, members: ["b"] };
    device.step(120_000);
    device.c.requests.length = 0;
    expect(device.ways({})).toEqual(["lan"]);
    expect(device.ways({ urgent: true })).toEqual(["lan", "relay"]);
  });

  // b was just heard and would get the frame at its address if the relay were joined; without that
  // second way the frame goes to the whole network.
  test("to the whole network while the relay is not joined", () => {
    const offline = new Device("a", null);
    offline.hears("b", LAN);
    expect(offline.ways(TO_B)).toEqual(["lan"]);
    expect(offline.transport.problem).toBe("Not signed in: the crew is reached only on this Wi-Fi.");
  });

  test("to the whole network when the host has lost the member's address", () => {
    device.hears("b", LAN);
    device.transport.input(device.c, { kind: "lan", event: "peers", count: 1, addresses: ["10.0.0.9"] });
    expect(device.ways(TO_B)).toEqual(["lan"]);
  });
});

// Calls route() directly, so the requests can be read before the host performs them. The socket
// must send before it closes, as nothing can go out afterwards.
test("a device without others opens nothing, and closes what it had", () => {
  device.routes = { ...ROUTES, members: [] };
  device.transport.route(device.c, device.routes);
  expect(device.c.requests.map(({ kind, op }) => [kind, op])).toEqual([
    ["lan", "stop"],
    ["socket", "send"],
    ["socket", "close"],
  ]);
  expect(device.transport.reachable).toBe(false);
});

test("a relay that waits for a new sign-in hides no other deadline", () => {
  device.hears("b", LAN);
  // Moves the wall clock alone, past the session's end after one hour; monotonic deadlines stay
  // where they were.
  device.c.t += 2 * HOUR_MS;
  device.host.breaks();
  device.step();
  device.step(2000);
  // b was heard 2 s ago and its near-by limit is 4 s, so 2 s remain.
  expect(device.transport.due()).toBe(device.c.m + 2000);
});

// The refused line is told again when it comes back. Once taken, the third copy is dropped before
// it reaches the owner, and the sender's address is kept just once.
test("a line counts as heard, and its sender as crew, only when it was taken", () => {
  const line = { kind: "lan", event: "line", line: lineText(device.c, CREW.channel, FRAME), from: "10.0.0.2" };
  device.takes = false;
  device.transport.input(device.c, line);
  device.takes = true;
  device.transport.input(device.c, line);
  device.transport.input(device.c, line);
  expect(device.told).toEqual([
    [CREW.channel, FRAME, "lan"],
    [CREW.channel, FRAME, "lan"],
  ]);
  expect(device.c.requests).toEqual([{ kind: "lan-keep", from: "10.0.0.2" }]);
});

// The count falls from 2 to 1, which tells nobody anything; only the rise back to 2 calls ready
// with null.
test("devices that appear on the network hear from this one at once", () => {
  device.transport.input(device.c, { kind: "lan", event: "peers", count: 1, addresses: [] });
  device.transport.input(device.c, { kind: "lan", event: "peers", count: 2, addresses: [] });
  expect(device.told).toEqual([null]);
});

describe("a frame is carried", () => {
  const frame = (more: Partial<BridgedFrame> = {}): BridgedFrame => ({
    ...{ channel: CREW.channel, sealed: FRAME, path: "lan", sender: "b", key: "b.1", kinds: ["pos"], heldMs: 0 },
    ...more,
  });
  const offer = (d: Device, more?: Partial<BridgedFrame>) => {
    d.transport.bridgeOffer(d.c, frame(more));
    return d.sent;
  };

  // b is heard only near by and c only over the relay, so this device is the link between them.
  beforeEach(() => {
    device.hears("b", LAN);
    device.hears("c", RELAY);
  });

  test("to a member that only this device reaches, once", () => {
    expect(offer(device)).toEqual(["relay"]);
    expect(offer(device)).toEqual([]);
    device.transport.bridgeTick(device.c);
    expect(device.sent).toEqual([]);
    expect(offer(device, { key: "c.1", sender: "c", path: "relay" })).toEqual(["lan"]);
  });

  // Each row changes one thing about the case that is carried, and that alone must stop it.
  test.each<[string, (d: Device) => void, Partial<BridgedFrame>]>([
    ["is for somebody else", () => {}, { to: "b" }],
    ["has no use for it", (d) => Object.assign(d, { unwanted: ["c"] }), {}],
    ["hears the sender itself", (d) => d.hears("b", RELAY), {}],
    ["hears it on the local network too", (d) => d.hears("c", LAN), {}],
  ])("not to one that %s", (_, before, more) => {
    before(device);
    expect(offer(device, more)).toEqual([]);
  });

  // Both devices hear every member on both ways and could carry the frame; "a" sorts before "d",
  // so d leaves it to a.
  test("by one device alone: the first by its id", () => {
    const ways = ["a", "d"].map((selfId) => {
      const carrier = new Device(selfId);
      const other = selfId === "a" ? "d" : "a";
      carrier.routes = { ...ROUTES, members: ["b", "c", other] };
      carrier.step();
      carrier.hears("b", LAN);
      carrier.hears("c", RELAY);
      carrier.hears(other, LAN);
      carrier.hears(other, RELAY);
      return offer(carrier);
    });
    expect(ways).toEqual([["relay"], []]);
  });

  // The frame was held for 1 s and waits 5 s more, so it is still within its ten seconds when c is
  // heard, and the next tick carries it. The tick after that sends nothing.
  test("for ten seconds when an alarm is in it, to whoever comes back", () => {
    const later = new Device();
    later.hears("b", LAN);
    expect(offer(later, { kinds: ["raise"], heldMs: 1000 })).toEqual([]);
    const tick = (ms: number) => {
      later.transport.bridgeTick(later.c.pass(ms));
      return later.sent;
    };
    expect(tick(5000)).toEqual([]);
    later.hears("c", RELAY);
    // Read before the tick that sends the frame, while it is still waiting.
    const carried = later.transport.due();
    expect(tick(0)).toEqual(["relay"]);
    expect(tick(0)).toEqual([]);
    expect(carried).toBeLessThanOrEqual(later.c.m + 5000);
  });

  // In base64, 11,300 bytes need about 15,067 characters, over the limit of 15,000. 11,000 bytes
  // need about 14,667, which leaves room for the rest of the line.
  test("not when it is too long for a line", () => {
    const long = { key: "c.1", sender: "c", path: "relay" } as const;
    expect(offer(device, { ...long, sealed: new Uint8Array(11_300) })).toEqual([]);
    expect(offer(device, { ...long, key: "c.2", sealed: new Uint8Array(11_000) })).toEqual(["lan"]);
  });
});

describe("how a member is heard", () => {
  const link = (strict = false) => device.transport.link(device.c, "b", strict);

  // The relay hears b at 10 s, yet the local network is still shown; at 16 s it has been silent
  // for more than 15 s and the relay takes its place.
  test("the local network is shown as long as it lives", () => {
    expect(link()).toEqual({ path: null, quietMs: null, live: false });
    expect(device.transport.heard(device.c, "b", LAN)).toBe(Number.POSITIVE_INFINITY);
    device.c.pass(10_000);
    expect(device.transport.heard(device.c, "b", RELAY)).toBe(10_000);
    expect(link()).toEqual({ path: "lan", quietMs: 0, live: true });
    device.c.pass(6000);
    device.transport.heard(device.c, "b", RELAY);
    expect(link().path).toBe("relay");
  });

  test("a member that speaks seldom is live for longer", () => {
    device.hears("b", LAN, 30_000);
    expect([link().live, device.transport.heardNow(device.c, "b")]).toEqual([false, false]);
    device.transport.setQuiet(new Set(["b"]), false);
    // The strict link ignores the quiet setting, so b's 30 s of silence are too long there.
    expect([link().live, link(true).live, device.transport.heardNow(device.c, "b")]).toEqual([true, false, true]);
  });

  // reach() counts only ways on which this device hears a member itself, so the bridged frame adds
  // nothing until credit() records a direct one. After forget(), members never heard may still be
  // there.
  test("a carried frame proves the member alive, not the way to it", () => {
    device.hears("b", { ...RELAY, bridged: true });
    expect([link().live, device.transport.reach(device.c, ["b", "c"])]).toEqual([true, 0]);
    device.transport.credit(device.c, "b", RELAY);
    expect(device.transport.reach(device.c, ["b", "c"])).toBe(1);
    device.transport.forget("b");
    expect([link().path, device.transport.anyoneThere(device.c.m)]).toEqual([null, true]);
  });

  test("who comes and goes is logged once", () => {
    device.hears("b", LAN);
    device.c.logs.length = 0;
    // The steps reach 14,999 ms, then exactly 15,000, where b is logged as gone; the last 5 s add
    // no row, and put b's last frame 20 s back.
    for (const ms of [0, 0, 14_999, 1, 5000]) device.step(ms);
    const rows = device.c.logs.filter(({ kind }) => kind === "crew-peer");
    expect(rows).toEqual([
      { kind: "crew-peer", peer: "b", via: "lan", up: true },
      { kind: "crew-peer", peer: "b", via: "lan", up: false, lastT: device.c.t - 20_000, quietMs: 15_000 },
    ]);
  });
});
