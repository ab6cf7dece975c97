// The boat's stream against a real server: what it reads, and that it comes back by itself.
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import WebSocket from "ws";
import type { InstrumentSnapshot } from "../../src/nmea/reading.ts";
import { BoatSignalK, parseBoatLink } from "../../src/nmea/signalk/boatStream.ts";
import type { SignalKTarget } from "../../src/nmea/signalk/target.ts";
import type { CoreRequest } from "../../src/watch/request.ts";
import { freePort, installServer, SignalKServer } from "./signalkServer.ts";

/** A host that performs what the stream asks for, and steps it by the real clock. */
class StreamHost {
  readonly boat: BoatSignalK;
  snapshot: InstrumentSnapshot = {};
  readonly targets = new Map<number, SignalKTarget>();
  #socket: WebSocket | undefined;
  readonly #timer = setInterval(
    () => this.#perform((requests) => this.boat.tick(performance.now(), true, requests)),
    50,
  );

  constructor(port: number) {
    this.boat = new BoatSignalK(parseBoatLink({ url: `ws://127.0.0.1:${port}/signalk/v1/stream` }));
  }

  close(): void {
    clearInterval(this.#timer);
    this.#socket?.terminate();
  }

  #perform(step: (requests: CoreRequest[]) => void): void {
    const requests: CoreRequest[] = [];
    step(requests);
    for (const { op, url, data } of requests) {
      if (op === "send") this.#socket?.send(`${data}`);
      else this.#socket?.terminate();
      if (op === "open") this.#open(`${url}`);
    }
  }

  #open(url: string): void {
    const socket = new WebSocket(url);
    this.#socket = socket;
    const told = (event: string, more = {}) => {
      if (this.#socket === socket) this.#hear({ kind: "socket", event, ...more });
    };
    socket.on("open", () => told("open"));
    socket.on("message", (data) => told("message", { data: `${data}` }));
    socket.on("error", () => {});
    socket.on("close", () => told("closed"));
  }

  #hear(input: { kind: string; event: string }): void {
    this.#perform((requests) => {
      const news = this.boat.socket(performance.now(), Date.now(), input, requests);
      if (!news) return;
      this.snapshot = news.snapshot;
      for (const target of news.ais) this.targets.set(target.mmsi, { ...this.targets.get(target.mmsi), ...target });
    });
  }
}

let server: SignalKServer | undefined;
let host: StreamHost | undefined;
beforeAll(installServer, 300_000);
afterAll(async () => {
  host?.close();
  await server?.kill();
});

/** Off Helsinki, in the server's recorded data. */
const RECORDED = { lat: expect.closeTo(59.7, 0), lon: expect.closeTo(24.7, 0) };

test("the position comes, and after a crash of the server it comes back by itself", { timeout: 120_000 }, async () => {
  const port = await freePort();
  server = new SignalKServer(port);
  host = new StreamHost(port);
  const { boat } = host;
  const positionAfter = (start: number) =>
    vi.waitFor(() => {
      const { position } = host?.snapshot ?? {};
      expect(position).toMatchObject(RECORDED);
      expect(position?.time).toBeGreaterThan(start);
    }, 50_000);

  await positionAfter(Date.now());
  expect(boat.state).toBe("connected");
  // The recording's stamps are years old, yet its values count as read now.
  expect(Math.abs((host.snapshot.position?.time ?? 0) - Date.now())).toBeLessThan(5000);
  await vi.waitFor(() => {
    const named = [...(host?.targets.values() ?? [])].filter(({ name, type, lat }) => name && type && lat);
    expect(named.length).toBeGreaterThan(0);
  }, 20_000);

  await server.kill();
  await vi.waitFor(() => expect([boat.state, boat.linkProblem]).toEqual(["disconnected", "unreachable"]), 5000);
  server = new SignalKServer(port);
  await positionAfter(Date.now());
  expect([boat.state, boat.linkProblem]).toEqual(["connected", null]);
});
