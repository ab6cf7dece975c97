/*
 * Drives a `Relay` without a network: calls go in, and what it asks for or logs is read from the
 * made step `c`. Before each test the crew's channel is routed and `openAll` answers the socket
 * requests, so tests begin with both connections open and no requests left. The helpers `closed`
 * and `tickets` empty the list they read, so a later call sees only what came after.
 */
import { beforeEach, expect, test } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { b64url, utf8 } from "../../../bytes.ts";
import { earliest } from "../../../numbers.ts";
import { Relay } from "./relay.ts";

const CREW = { channel: "c".repeat(32), token: "t".repeat(43) };
const BACKEND = { url: "https://backend.example", anonKey: "key" };
const HASH = "0a".repeat(32);

let c: MadeStep;
let relay: Relay;
/** The grid's next tick. */
let gridM: number;

const sessionOf = (account: string) => ({
  accessToken: `head.${b64url(utf8(JSON.stringify({ sub: account, session_id: account })))}.seal`,
  refreshToken: account,
  expiresAt: c.t + 3600_000,
});

beforeEach(() => {
  c = new MadeStep();
  gridM = 7000;
  const account = { session: sessionOf("ann"), backend: BACKEND, pending: null, refreshes: true };
  const nothing = () => {};
  // `gridTickAfter` reads `gridM` at each call, so a test can move the grid after the relay is
  // built.
  relay = new Relay(account, { message: nothing, ready: nothing, server: nothing, gridTickAfter: () => gridM });
  relay.route(c, [CREW], false);
  openAll();
});

/** The host's part: opens the sockets that were asked for, and the relay welcomes. */
function openAll(): void {
  // `splice` empties the list first; what the relay requests while it is being answered lands
  // there again and is dropped at the end.
  for (const { kind, op, id } of c.requests.splice(0)) {
    if (kind !== "socket" || op !== "open") continue;
    relay.socket(c, { kind: "socket", id, event: "open" });
    if (`${id}`.startsWith("crew-")) {
      relay.socket(c, { kind: "socket", id, event: "message", bin: b64url(Uint8Array.of(129, 1, 1, 1, 0)) });
    }
  }
  c.requests.length = 0;
}

const dueM = () => earliest(...relay.due());
const closed = () => c.logs.splice(0).flatMap(({ action, to, why }) => (action === "socket-close" ? [[to, why]] : []));
const tickets = () => c.requests.splice(0).filter(({ id }) => `${id}`.startsWith("relay-ticket-")).length;

test("at rest the crew is still reached, and nothing else of the account", () => {
  relay.wantBoat(c, "v1");
  expect(tickets()).toBe(1);
  relay.route(c, [CREW], true);
  expect([relay.open, closed()]).toEqual([true, [["account", "not needed"]]]);
  // While resting, the vessel is remembered but no boat topic is wanted, hence no ticket.
  relay.wantBoat(c, "v2");
  expect(tickets()).toBe(0);
});

// The changes are functions because `c` and `relay` do not exist yet when the table is built.
test.each([
  ["another account", () => relay.setSession(c, sessionOf("ben")), [["relay", "account changed"]]],
  ["a refreshed sign-in", () => relay.setSession(c, { ...sessionOf("ann"), refreshToken: "2" }), []],
  ["the same backend", () => relay.setBackend(c, { ...BACKEND }), []],
])("%s closes what rests on the old one", (_, change, expected) => {
  change();
  expect(closed()).toEqual(expected);
});

// The first column is also the reason that must be logged, for the relay first and then the
// account.
test.each([
  ["signed out", () => relay.setSession(c, null)],
  ["backend changed", () => relay.setBackend(c, { ...BACKEND, anonKey: "other" })],
])("%s: both connections close", (why, change) => {
  change();
  expect(closed()).toEqual([
    ["relay", why],
    ["account", why],
  ]);
});

test("only hashes of links are followed, and the same ones change nothing", () => {
  relay.wantLive(c, [HASH, "no hash"]);
  expect(c.requests.splice(0)).toHaveLength(1);
  // Duplicates collapse before the comparison, so the list equals the kept one and no tick runs.
  relay.wantLive(c, [HASH, HASH]);
  expect(c.requests).toHaveLength(0);
});

test("both connections beat with the crew's grid, and at least every 25 s", () => {
  expect(dueM()).toBe(7000);
  // The grid must move before the beat, which asks for the next tick: 90,000 is too far, so 7000 +
  // 25,000 wins.
  gridM = 90_000;
  relay.route(c.pass(7000), [CREW], false);
  expect(c.requests.filter(({ op }) => op === "send").length).toBeGreaterThanOrEqual(2);
  expect(dueM()).toBe(7000 + 25_000);
});

test("the host is told whether the internet is needed", () => {
  const asked = () => c.requests.splice(0).flatMap(({ kind, needed }) => (kind === "internet" ? [needed] : []));
  relay.route(c, [], true);
  // `route` asks the host only on a change. Without topics, the sign-in that has to be refreshed
  // still needs the internet, unless the relay rests.
  expect([asked(), relay.isNeeded]).toEqual([[false], false]);
  relay.route(c, [], false);
  expect([asked(), relay.isNeeded]).toEqual([[true], true]);
});
