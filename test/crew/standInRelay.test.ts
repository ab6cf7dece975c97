/*
 * Runs two cores with real timers, HTTP and sockets against a made backend, so that whatever one
 * learns of the other has gone over the relay. Requests that a core hands out go to a performer,
 * whose answers come back through receive. Since all of this takes real time, the test polls the
 * state of the cores instead of moving a clock. The module with the device is loaded afresh before
 * each test, once the relay's address is known.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NodeTimers } from "../../node/nodeTimers.ts";
import { nodeHttpClient, nodeSocketOpener } from "../../node/nodeWebClients.ts";
import { WebRequestPerformer } from "../../src/coreHost/webRequestPerformer.ts";
import type { CrewView } from "../../src/watch/crew/crewView.ts";
import type { HostClock } from "../../src/watch/host/shell/hostClock.ts";
import { type MadeBackend, type MadePerson, madeBackend } from "../made/madeBackend.ts";
import type { MadeDevice } from "../made/madeDevice.ts";
import { SeededRandom } from "../made/seededRandom.ts";

let made: MadeBackend;
let timers: NodeTimers;
let Device: typeof MadeDevice;

/** The relay's address is part of a build. */
beforeEach(async () => {
  made = await madeBackend();
  timers = new NodeTimers();
  // Has to be set before the import below, which evaluates the modules anew with this address.
  // Only the first "http" is replaced, so an https origin would become wss.
  vi.stubGlobal("__QM_RELAY_URL__", `${made.backend.origin.replace("http", "ws")}/v1`);
  vi.resetModules();
  ({ MadeDevice: Device } = await import("../made/madeDevice.ts"));
}, 60_000);

afterEach(() => {
  timers.close();
  vi.unstubAllGlobals();
});

/** A core with real time and sockets, in a browser without a local line. */
function device(seed: number, { token }: MadePerson): MadeDevice {
  const clock: HostClock = { now: Date.now, mono: () => performance.now() };
  const random = new SeededRandom(seed);
  const performer = new WebRequestPerformer({
    ...{ http: nodeHttpClient, openSocket: nodeSocketOpener, timers, warn: () => {} },
  });
  const core: MadeDevice = new Device(
    Object.assign(clock, { set: timers.set.bind(timers), clear: timers.clear.bind(timers) }) as never,
    null,
    new Map(),
    {
      random: (count) => random.bytes(count),
      // core is read only when an answer arrives, by which time the constant has been assigned.
      perform: (request) => performer.perform([request], (input) => core.receive(input)),
    },
  );
  core.command("crew.backend", { url: made.backend.origin, anonKey: made.backend.accounts.key });
  const session = { accessToken: token, refreshToken: "r", expiresAt: Date.now() + 3600_000 };
  core.command("crew.session", { session, signedOut: false });
  return core;
}

const viewOf = ({ state }: MadeDevice) => state?.crew as CrewView;

test("two accounts become one crew over the stand-in relay alone, and find each other again after it broke", async () => {
  const [ann, ben] = [device(1, made.ann), device(2, made.ben)];
  ann.command("crew.start", { vessel: { id: "v1", name: "Wild Duck" } });
  ann.command("crew.invite");
  ben.command("crew.join", { code: viewOf(ann).pairing.code });
  const paths = () => [ann, ben].map((core) => viewOf(core).members.map(({ path, live }) => [path, live]));
  await expect.poll(paths, { timeout: 10_000 }).toEqual([[["relay", true]], [["relay", true]]]);
  made.backend.relay.turn(false);
  // Waiting for false first matters: otherwise the next poll could pass on the old connection,
  // before the break was noticed.
  await expect.poll(() => viewOf(ann).internet.relaying).toBe(false);
  made.backend.relay.turn(true);
  await expect.poll(() => viewOf(ann).internet.relaying, { timeout: 10_000 }).toBe(true);
  // Dropped only after the relay is back, so that Ben's drag alarm shows that the new connection
  // carries changes, and not just that it is open.
  ann.command("anchor.drop", { lat: 43.5, lon: 16.25, radius: 30 });
  await expect.poll(() => ben.state?.drag, { timeout: 10_000 }).toMatchObject({ radius: 30 });
  expect([ann, ben].flatMap(({ log }) => log.filter(({ kind }) => /-(error|refused)$/.test(kind)))).toEqual([]);
}, 40_000);
