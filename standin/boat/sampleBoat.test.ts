/*
 * These tests start real sample boats and talk to them over TCP, HTTP and WebSocket, as a program
 * aboard would. The first reads the sentences and the Signal K stream side by side, turns both
 * into snapshots with the application's own parser and mapper, and compares the two. The second
 * follows a device from refusal through its request to an approved token. The last types commands
 * and checks the answers. Every boat comes from the local start function, which remembers it for
 * closing after the test.
 */
import { once } from "node:events";
import { createRequire } from "node:module";
import { connect } from "node:net";
import { afterEach, expect, it, vi } from "vitest";
import { WebSocket } from "ws";
import { applyNmeaReading } from "../../src/nmea/applyReading.ts";
import type { InstrumentSnapshot, SentenceReading } from "../../src/nmea/reading.ts";
import { parseNmeaSentence } from "../../src/nmea/sentences/parseSentence.ts";
import { SignalKMapper } from "../../src/nmea/signalk/mapper.ts";
import { SampleBoat, type SampleBoatOptions } from "./sampleBoat.ts";
import { TRANSDUCER_M } from "./signalkData.ts";

/** The published definition of the protocol. */
const schema: {
  validateDelta(delta: object): { valid: boolean };
  validateFull(model: object): { valid: boolean };
} = createRequire(import.meta.url)("@signalk/signalk-schema");

/**
 * Boats started by the running test. A test that fails halfway still has its boats here, so their
 * ports and timers end with it.
 */
const open: SampleBoat[] = [];
async function start(options?: SampleBoatOptions): Promise<SampleBoat> {
  const boat = await SampleBoat.start(options);
  open.push(boat);
  return boat;
}
afterEach(async () => {
  // splice(0) empties the list while handing over its boats, so the next test doesn't close them a
  // second time.
  await Promise.all(open.splice(0).map((boat) => boat.close()));
});

/**
 * Folds the readings in their order into one snapshot, starting from an empty one.
 */
const snapshotOf = (readings: readonly SentenceReading[]) =>
  readings.reduce<InstrumentSnapshot>((snapshot, reading) => applyNmeaReading(snapshot, reading), {});
/**
 * A missing value becomes NaN, which is close to nothing, so the comparison fails instead of
 * passing by accident. The tolerance is half a unit of the last digit: 4 digits allow 0.00005, 0
 * allows 0.5, and -1 allows 5.
 */
const near = (value: number | undefined, digits: number) => expect.closeTo(value ?? Number.NaN, digits);

it("tells the same by sentences and by Signal K, and falls silent on demand", async () => {
  const boat = await start();
  const socket = connect(boat.sentences.port, "127.0.0.1");
  let text = "";
  socket.on("data", (bytes) => {
    text += bytes;
  });
  // With subscribe=none the server sends its hello and no values until the client names its paths.
  const stream = new WebSocket(`ws://${boat.addresses.signalK}/signalk/v1/stream?subscribe=none`);
  const messages: { updates?: unknown }[] = [];
  stream.on("message", (data) => messages.push(JSON.parse(data.toString())));
  await once(stream, "open");
  stream.send(
    JSON.stringify({ context: "vessels.self", subscribe: [{ path: "navigation.*" }, { path: "environment.*" }] }),
  );
  // The hello is messages[0], the immediate answer to the subscription messages[1], and the first
  // timed delta messages[2]. Text that ends in a line break holds no half sentence.
  await vi.waitFor(() => expect([text, messages[2]]).toEqual([expect.stringMatching(/\n$/), expect.anything()]), 5000);

  // What she hears of other vessels begins with "!".
  const lines = text.split("\r\n").filter((line) => line.startsWith("$"));
  // Lines the parser refuses drop out here, so the equal lengths below prove that it took all of
  // them.
  const bySentence = lines.flatMap((line) => {
    const result = parseNmeaSentence(line, Date.now());
    return result.ok ? [result.reading] : [];
  });
  expect(bySentence).toHaveLength(lines.length);
  const mapper = new SignalKMapper();
  const [hello, ...deltas] = messages;
  mapper.greet(hello ?? {}, Date.now());
  for (const delta of deltas) expect(schema.validateDelta(delta)).toMatchObject({ valid: true });
  const bySignalK = deltas.flatMap((delta) => mapper.accept(delta, Date.now()).readings);
  const [plotter, server] = [snapshotOf(bySentence), snapshotOf(bySignalK)];
  // -1 digits accept anything less than 5 hPa away from 1014.
  expect(plotter.pressure?.hpa).toBeCloseTo(1014, -1);
  expect(plotter).toMatchObject({
    position: { lat: near(server.position?.lat, 4), lon: near(server.position?.lon, 4) },
    heading: { trueDeg: near(server.heading?.trueDeg, 0) },
    // The server tells it from the surface.
    depth: { depthBelowTransducerM: near((server.depth?.depthBelowTransducerM ?? 0) - TRANSDUCER_M, 0) },
    apparentWind: { angleDeg: near(server.apparentWind?.angleDeg, -1) },
    trueWindDirection: { directionTrueDeg: near(server.trueWindDirection?.directionTrueDeg, -1) },
    waterTemperature: { celsius: near(server.waterTemperature?.celsius, 1) },
  });

  boat.command("silent");
  text = "";
  // Longer than the 1000 ms between two sends, so a boat that still talked would be heard. Both
  // clients must remain counted all the same.
  await new Promise((done) => setTimeout(done, 1200));
  expect([text, boat.sentences.clientCount, boat.signalK.clientCount]).toEqual(["", 1, 1]);
  stream.close();
  socket.destroy();
});

it("lets only those read whom the skipper allowed", async () => {
  // No automatic answer is given here, so the request stays PENDING until decide is called.
  const boat = await start({ signalK: { access: { isOpen: false } } });
  const origin = `http://${boat.addresses.signalK}`;
  const get = async (path: string, token = "") => {
    const answer = await fetch(origin + path, { headers: { authorization: `Bearer ${token}` } });
    return { status: answer.status, body: await answer.json() };
  };
  const { endpoints } = (await get("/signalk")).body;
  // No request holds the token "x", so the server answers the upgrade with 401, which the client
  // reports as an error.
  const refused = new WebSocket(`${endpoints.v1["signalk-ws"]}?token=x`);
  const [error] = await once(refused, "error");
  expect([error.message, (await get("/signalk/v1/api/")).status]).toEqual([expect.stringContaining("401"), 401]);

  const asked = await fetch(`${origin}/signalk/v1/access/requests`, { method: "POST", body: "{}" });
  const { href } = await asked.json();
  expect((await get(href)).body.state).toBe("PENDING");
  boat.signalK.access.decide("APPROVED");
  const { accessRequest } = (await get(href)).body;
  const model = await get("/signalk/v1/api/", accessRequest.token);
  expect(schema.validateFull(model.body)).toMatchObject({ valid: true });
  // The token that opened the full model as a bearer opens the stream as a query parameter.
  const allowed = new WebSocket(`${endpoints.v1["signalk-ws"]}?token=${accessRequest.token}`);
  await once(allowed, "open");
  allowed.close();
});

it.each([
  ["drag 1", /^dragging: /],
  ["sail 270 5", /^sailing: /],
  ["pier 1", /^she backs up to the pier$/],
  ["sail", /^anchor /],
  ["sail west", /^anchor /],
  ["where", /^anchored: 46\.8\d+, -29\.99\d+, /],
])("does what is typed: %s", async (line, answer) => {
  // "sail" without a course and "sail west" both get the list of commands, whose first line begins
  // with "anchor".
  expect((await start()).command(line)).toMatch(answer);
});
