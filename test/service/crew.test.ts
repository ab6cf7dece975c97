// Built background services on one computer, as one crew over real sockets, doing what is typed in `npm run crew`.
import "../made/pageGlobals.ts";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { CrewJoinRequest, type CrewJoinState } from "../../page/model/crew/joining/crewJoinRequest.ts";
import type { CrewDevice } from "../../scripts/crewDevice.ts";
import { LocalCrew } from "../../scripts/localCrew.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { until } from "./runningService.ts";

/**
 * All tests share these devices and the folder they live in, so whatever a test changes on a
 * device lasts until something changes it back.
 */
const folder = madeFolder();
const NAMES = ["ada", "ben", "cleo", "dan"] as const;
type Name = (typeof NAMES)[number];

let crew: LocalCrew;

beforeAll(async () => {
  crew = await LocalCrew.start({ folder, names: NAMES });
}, 120_000);

afterAll(async () => {
  // The output is read before the close, so words printed while closing don't count. The
  // expectation comes last, so that the crew is closed even when a device has printed something.
  const outputs = [...crew.devices.values()].map(({ output }) => output);
  await crew.close();
  expect(outputs.join("")).toBe("");
});

/** Each test begins with every way open, and ada alone in a crew. */
beforeEach(async () => {
  await type("relay on", "lan on", "ada start Wild Duck");
  await until(() => of("ada").crew?.crew?.vessel?.name === "Wild Duck", "a crew");
  // Vitest runs the returned function after the test, also after a failed one. It waits until no
  // device has a crew, since the next test lets ada start a new one.
  return async () => {
    await type("ada end");
    await until(() => NAMES.every((name) => !of(name).crew?.crew), "the end of the crew");
  };
}, 30_000);

/**
 * The cast holds because the crew is started with exactly these names.
 */
const of = (name: Name) => crew.devices.get(name) as CrewDevice;
const dragOf = (name: Name) => of(name).state?.drag;
/**
 * A device without any state or anchor counts as quiet too.
 */
const isSounding = (name: Name) => dragOf(name)?.dragging === true;
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function type(...lines: readonly string[]): Promise<void> {
  for (const line of lines) await crew.type(line);
}

/** Whom a device hears, and how. */
const heardBy = (name: Name) =>
  of(name).crew?.members.flatMap(({ name: other, live, path }) => (live ? [`${other} ${path}`] : []));

async function join(...names: readonly Name[]): Promise<void> {
  for (const name of names) {
    // A code from an earlier invitation may still be there. In join("ben", "cleo") the second
    // round must not hand ben's code to cleo, so it waits for an attempt other than the last.
    const last = of("ada").crew?.pairing.attempt;
    await type("ada invite");
    const pairing = () => of("ada").crew?.pairing;
    await until(() => pairing()?.code != null && pairing()?.attempt !== last, "a code");
    await type(`${name} join ${pairing()?.code}`);
    await until(() => heardBy(name)?.some((other) => other.startsWith("Ada")) === true, `${name} is aboard`);
  }
}

/** Sets the anchor on one device, and waits until others have it. */
async function drop(by: Name, radius: number, ...others: readonly Name[]): Promise<void> {
  // Every call in these tests names a radius of its own, 30 to 35, because a circle of the same
  // size from before would end the wait at once.
  await type(`${by} drop ${radius}`);
  await until(() => others.every((name) => dragOf(name)?.radius === radius), `the circle of ${radius} m`, 2000);
}

test("both sirens sound, Silence on one ends both, and Raise ends the watch everywhere", async () => {
  await join("ben");
  await drop("ada", 30, "ben");
  await type("ben alarm on", "drag 6");
  await until(() => isSounding("ada") && isSounding("ben"), "both sirens", 40_000);
  // Pressed at once, it would not count for a siren that began a moment later.
  await sleep(1000);
  await type("ben silence");
  await until(() => !isSounding("ada") && !isSounding("ben"), "quiet everywhere", 2000);
  const { depth, apparentWind } = of("ben").state?.instrumentSources ?? {};
  expect([depth?.name, apparentWind?.name]).toEqual(["Laptop", "Laptop"]);
  await type("ben raise", "anchor");
  await until(() => !dragOf("ada")?.anchor && !dragOf("ben")?.anchor, "no anchor", 2000);
}, 90_000);

test.each(["relay", "lan"])(
  "they pair and go on without the %s, and with it alone",
  async (way) => {
    await type(`${way} off`);
    await join("ben");
    await drop("ada", 31, "ben");
    const other = way === "lan" ? "relay" : "lan";
    // The closed way opens before the other one closes. In the "relay" case they pair and share
    // circle 31 over the LAN, then circle 32 must go from ben to ada over the relay.
    await type(`${way} on`, `${other} off`);
    // A drop has only two seconds to arrive, so the change of way gets its time beforehand.
    await sleep(10_000);
    await drop("ben", 32, "ada");
  },
  60_000,
);

test("a device on the network alone and one on the relay alone hear each other through a third", async () => {
  await join("ben", "cleo");
  // This leaves cleo the relay alone and, without a session, ben the LAN alone. Only ada has both,
  // so circles 33 and 34 must pass through her, one in each direction.
  await type("cleo lan off", 'ben {"type":"crew.session","session":null,"signedOut":false}');
  await until(() => of("ben").crew?.internet.relaying === false, "ben is off the relay");
  await sleep(10_000);
  await drop("cleo", 33, "ada", "ben");
  await drop("ben", 34, "ada", "cleo");
  // The opening steps before each test switch the ways on but sign nobody in, so ben must get his
  // session back here.
  await of("ben").signIn();
}, 60_000);

test("who was away while one was removed and another came has key, anchor and positions again", async () => {
  await join("ben", "cleo");
  await type("ben off", "ada remove cleo");
  await join("dan");
  await drop("ada", 35, "dan");
  await type("ben on");
  const key = (name: Name) => of(name).crew?.crew?.boatProof;
  const seesDan = () => of("ben").crew?.members.some(({ name, fix }) => name === "Dan" && fix !== null) === true;
  // Circle 35 was dropped while ben was off, so he can only have learnt it after his return. All
  // three conditions must hold in the same poll.
  await until(() => key("ben") === key("ada") && dragOf("ben")?.radius === 35 && seesDan(), "ben is back", 60_000);
}, 120_000);

test("the crew lets in another device of its account, which asks over the backend", async () => {
  const { accounts, db, origin } = crew.backend;
  const { vessel } = of("ada").crew?.crew ?? {};
  if (!vessel) throw new Error("no vessel");
  const hasSeat = () => db.get("SELECT 1 FROM seats WHERE vessel = :id", { id: vessel.id }) !== undefined;
  // The request goes to the backend, so the vessel's seat must be in its database first.
  await until(hasSeat, "a seat for ada", 30_000);
  const headers = {
    ...{ apikey: accounts.key, "content-type": "application/json" },
    authorization: `Bearer ${of("ada").crew?.session?.accessToken}`,
  };
  // The request carries ada's access token but a device id of its own: the same account on another
  // device.
  const request = new CrewJoinRequest({
    deviceId: () => "0e0e0e0e0e0e",
    ask: async (name, args) => {
      const url = `${origin}/rest/v1/rpc/${name}`;
      const answer = await fetch(url, { method: "POST", headers, body: JSON.stringify(args) });
      return { data: await answer.json(), error: null };
    },
  });
  let last: CrewJoinState | undefined;
  request.ask(vessel.id, (state) => {
    last = state;
  });
  // A failure ends the wait as well, so that the expectation shows it without a minute's delay.
  await until(() => last?.state === "answered" || last?.state === "failed", "an answer", 60_000);
  // No invitation is typed in this test, yet the answer must carry the code that ada's pairing
  // holds.
  expect(last).toEqual({ state: "answered", code: of("ada").crew?.pairing.code });
}, 120_000);
