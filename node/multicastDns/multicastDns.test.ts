/*
 * Runs Mdns and discoverOnce against bonjour-service, a separate implementation, over real sockets
 * on the loopback address. Each test makes up a type with a random ending, so that services of
 * other tests or runs do not mix in. The other side is made before each test and destroyed after
 * it, and most checks poll because answers take time to arrive.
 */
import { Bonjour } from "bonjour-service";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { Peer } from "./mdnsBrowser.ts";
import { discoverOnce, Mdns } from "./multicastDns.ts";

const HERE = "127.0.0.1";
const interfaces = () => [HERE];
const unique = (name: string) => `${name}-${Math.random().toString(36).slice(2, 10)}`;

let other: Bonjour;
beforeEach(() => {
  other = new Bonjour({ interface: HERE, bind: "0.0.0.0" } as object);
});
afterEach(async () => {
  await new Promise((done) => other.destroy(() => done(undefined)));
});

it("finds what another program announces, and hears it leave", async () => {
  const type = unique("plot");
  const events: unknown[] = [];
  const mdns = new Mdns({
    browse: [type],
    interfaces,
    up: ({ name, port }) => events.push(["up", name, port]),
    down: (name, gone) => events.push(["down", name, gone]),
  });
  // The comma and the blanks must arrive unchanged as part of the name.
  const service = other.publish({ name: "Saloon, Plotter 2", type, port: 4321, disableIPv6: true });
  await vi.waitFor(() => expect(events).toEqual([["up", "Saloon, Plotter 2", 4321]]), 5000);
  service.stop?.();
  await vi.waitFor(() => expect(events[1]).toEqual(["down", "Saloon, Plotter 2", type]), 5000);
  mdns.stop();
});

it("is found by another program, and withdraws when it stops", async () => {
  const type = unique("crew");
  const seen: unknown[] = [];
  const browser = other.find({ type });
  browser.on("up", ({ name, port, addresses }) => seen.push([name, port, addresses]));
  browser.on("down", ({ name }) => seen.push(name));
  // With nothing to browse, this side sends no questions of its own; it announces and replies.
  const mdns = new Mdns({ browse: [], publish: { name: "quillomarn-0011", type, port: 1234 }, interfaces });
  await vi.waitFor(() => expect(seen).toEqual([["quillomarn-0011", 1234, [HERE]]]), 5000);
  mdns.stop();
  // Stopping sends the records once more with a ttl of 0, which tells the other side to forget
  // them.
  await vi.waitFor(() => expect(seen[1]).toBe("quillomarn-0011"), 5000);
});

it("looks once, on links that cannot speak too, and answers each service once", async () => {
  const type = unique("once");
  other.publish({ name: "a", type, port: 1 });
  // The second address is from a range kept for documentation, so a failure on it must not disturb
  // the loopback link. The call waits the full 2500 ms even when an answer comes early.
  const found: readonly Peer[] = await discoverOnce([type], 2500, () => [HERE, "203.0.113.1"]);
  expect(found.map(({ name, port }) => [name, port])).toEqual([["a", 1]]);
});
