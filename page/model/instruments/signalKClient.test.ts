// The way to a Signal K server's stream, against servers that really answer.
import { createServer, type IncomingMessage, type Server } from "node:http";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { SampleBoat } from "../../../standin/boat/sampleBoat.ts";
import type { AccessPolicy } from "../../../standin/boat/signalkApprovals.ts";
import { closeServer, HERE, listen } from "../../../standin/localServer.ts";
import type { ConnectionState } from "./connectionState.ts";
import { ACCESS_DENIED, ACCESS_WAITS } from "./linkMarkers.ts";
import { absoluteStream, SignalKClient, type SignalKStream } from "./signalKClient.ts";

/** A client whose page keeps its texts here. */
function madeClient(texts = new Map<string, string>()) {
  // Each client has texts of its own unless a map is passed in; passing another client's map
  // stands for the same page opened again.
  const states: ConnectionState[] = [];
  const streams: SignalKStream[] = [];
  const client = new SignalKClient({
    accessPollMs: 20,
    client: () => "Quillomarn on a test",
    texts: { getItem: (key) => texts.get(key) ?? null, setItem: (key, text) => void texts.set(key, text) },
    onState: (state) => states.push(state),
    onStream: async (stream) => streams.push(stream),
  });
  onTestFinished(() => client.stop(false));
  return { client, states, streams, texts, said: () => states.map(({ state, message }) => [state, message]) };
}

async function boatWith(access: AccessPolicy): Promise<SampleBoat> {
  const boat = await SampleBoat.start({ signalK: { access } });
  onTestFinished(() => boat.close());
  return boat;
}

interface Answer {
  readonly status?: number;
  readonly body?: unknown;
}

/** A server that answers each path as it is told; the last answer stays. */
async function madeServer(
  answers: Readonly<Record<string, readonly Answer[]>>,
): Promise<{ port: number; asked: string[]; clients: string[] }> {
  const asked: string[] = [];
  /** Who asked for access. */
  const clients: string[] = [];
  // Copies the lists, since answering takes items out of them.
  const given = new Map(Object.entries(answers).map(([path, list]) => [path, [...list]]));
  const server: Server = createServer((request: IncomingMessage, response) => {
    const what = `${request.method} ${request.url}`;
    asked.push(what);
    // A POST's small body is expected in one piece. A GET has none, so this does not run for it.
    request.on("data", (text) => clients.push(JSON.parse(String(text)).clientId));
    const list = given.get(what) ?? [];
    // With the answers 401 and {} the first request gets 401 and each later one {}. A path that is
    // not listed gets 404.
    const { status = 200, body = "" } = (list.length > 1 ? list.shift() : list[0]) ?? { status: 404 };
    response.writeHead(status).end(typeof body === "string" ? body : JSON.stringify(body));
  });
  const port = await listen(server);
  onTestFinished(() => closeServer(server));
  return { port, asked, clients };
}

// Runs after a failed test too, so the fake timers of one never reach another.
afterEach(() => vi.useRealTimers());

test("an open server gives its stream and names the boat", async () => {
  const boat = await boatWith({ isOpen: true });
  const { port } = boat.signalK;
  const { client, streams, said } = madeClient();
  // The blanks around the host must be gone from both the state and the address.
  client.start(` ${HERE} `, port);
  await vi.waitFor(() => expect(streams).toHaveLength(1));
  const url = `ws://${HERE}:${port}/signalk/v1/stream`;
  expect(streams[0]).toEqual({ url, isNamed: true, selfContext: expect.stringMatching(/^vessels\.urn:/) });
  expect(said()).toEqual([["connecting", `${HERE}:${port}`]]);
});

test("access is asked for once, waits for the skipper, and is kept until the server forgets it", async () => {
  const boat = await boatWith({ isOpen: false });
  const { port, access } = boat.signalK;
  const first = madeClient();
  first.client.start(HERE, port);
  await vi.waitFor(() => expect(first.said()).toContainEqual(["connecting", ACCESS_WAITS]));
  access.decide("APPROVED");
  await vi.waitFor(() => expect(first.streams[0]?.token).toBeDefined());

  // The first client's texts hold the token, so this one gets the same stream without asking the
  // skipper.
  const second = madeClient(first.texts);
  second.client.start(HERE, port);
  await vi.waitFor(() => expect(second.streams).toEqual(first.streams));
  expect(second.said()).not.toContainEqual(["connecting", ACCESS_WAITS]);

  // The server no longer takes the stored token. The client has to notice, ask again and end with
  // a new one.
  access.forget();
  const third = madeClient(first.texts);
  third.client.start(HERE, port);
  await vi.waitFor(() => expect(third.said()).toContainEqual(["connecting", ACCESS_WAITS]));
  access.decide("APPROVED");
  await vi.waitFor(() => expect(third.streams[0]?.token).toBeDefined());
  expect(third.streams[0]?.token).not.toBe(first.streams[0]?.token);
});

test("a page that is opened again goes on waiting for the request that it made", async () => {
  // The first 401 is for the client that is stopped, the second for its successor, which has no
  // token yet; the {} comes after the approval. A second POST would get /r/2, which is answered
  // with 404, so the wait for t1 would fail.
  const { port, asked } = await madeServer({
    "GET /signalk": [{ body: {} }],
    "GET /signalk/v1/api/": [{ status: 401 }, { status: 401 }, { body: {} }],
    "POST /signalk/v1/access/requests": [{ body: { href: "/r/1" } }, { body: { href: "/r/2" } }],
    "GET /r/1": [PENDING, PENDING, PENDING, approved("t1")],
  });
  const before = madeClient();
  before.client.start(HERE, port);
  await vi.waitFor(() => expect(asked).toContain("GET /r/1"));
  before.client.stop();
  const { client, streams } = madeClient(before.texts);
  client.start(HERE, port);
  await vi.waitFor(() => expect(streams).toMatchObject([{ token: "t1" }]));
  expect(asked.filter((what) => what.startsWith("POST"))).toHaveLength(1);
});

test("a denial is said and not tried again", async () => {
  const boat = await boatWith({ isOpen: false, answer: { permission: "DENIED", afterMs: 0 } });
  const { client, states, streams, said } = madeClient();
  client.start(HERE, boat.signalK.port);
  await vi.waitFor(() => expect(said().at(-1)).toEqual(["error", ACCESS_DENIED]));
  const count = states.length;
  await new Promise((resolve) => setTimeout(resolve, 1300));
  expect([states.length, streams.length]).toEqual([count, 0]);
});

const PENDING = { body: { state: "PENDING" } };
/**
 * decisionIn approves only with these four together: COMPLETED, 200, APPROVED and a token that is
 * not empty.
 */
const approved = (token: string) => ({
  body: { state: "COMPLETED", statusCode: 200, accessRequest: { permission: "APPROVED", token } },
});

test.each([
  ["says that there is no such request", [{ status: 404 }]],
  ["fails at it twice, as after its restart", [{ status: 500 }, { status: 500 }]],
])("a new request is made when the server %s", async (_, lost) => {
  // After one PENDING the request is lost. A 404 drops its path at once; a 500 has to come twice
  // in a row, which is LOST_AFTER. The next round finds no path, posts again and gets /r/2.
  const { port, asked } = await madeServer({
    "GET /signalk": [{ body: {} }],
    "GET /signalk/v1/api/": [{ status: 401 }, { body: { self: "vessels.self" } }],
    "POST /signalk/v1/access/requests": [{ status: 202, body: { href: "/r/1" } }, { body: { href: "/r/2" } }],
    "GET /r/1": [PENDING, ...lost],
    "GET /r/2": [approved("t2")],
  });
  const { client, streams } = madeClient();
  client.start(HERE, port);
  await vi.waitFor(() => expect(streams).toMatchObject([{ token: "t2", selfContext: "vessels.self" }]));
  expect(asked.filter((what) => what.startsWith("POST"))).toHaveLength(2);
});

test("a server that holds a request whose path is lost is asked under another name", async () => {
  const message = "A device with clientId 'x' has already requested access";
  // The refusal also carries a path, but ask tests the message first: it takes a new clientId and
  // stores no path. The next round then posts under the new name.
  const { port, clients } = await madeServer({
    "GET /signalk": [{ body: {} }],
    "GET /signalk/v1/api/": [{ status: 401 }, { body: {} }],
    "POST /signalk/v1/access/requests": [
      { body: { state: "COMPLETED", statusCode: 400, href: "/r/1", message } },
      { body: { href: "/r/2" } },
    ],
    "GET /r/2": [approved("t2")],
  });
  const { client, streams } = madeClient();
  client.start(HERE, port);
  await vi.waitFor(() => expect(streams).toMatchObject([{ token: "t2" }]));
  expect(new Set(clients).size).toBe(2);
});

test("one failure while waiting changes nothing, and requests are never posted without a pause", async () => {
  // The count of failures goes 1, 0, 1, 0, as each PENDING resets it, so two failures that are
  // apart do not reach LOST_AFTER. The 404 then ends the request; since it stays the last answer,
  // each new request is lost as well.
  const { port, asked } = await madeServer({
    "GET /signalk": [{ body: {} }],
    "GET /signalk/v1/api/": [{ status: 403 }],
    "POST /signalk/v1/access/requests": [{ body: { href: "/r/1" } }],
    "GET /r/1": [{ status: 500 }, PENDING, { status: 500 }, PENDING, { status: 404 }],
  });
  const { client } = madeClient();
  client.start(HERE, port);
  const isPost = (what: string) => what.startsWith("POST");
  await vi.waitFor(() => expect(asked.filter((what) => what === "GET /r/1").length).toBeGreaterThan(5));
  // Takes in the first five polls, up to and including the 404.
  const untilLost = asked.slice(0, asked.indexOf("GET /r/1") + 5);
  expect(untilLost.filter(isPost)).toHaveLength(1);
  const before = asked.filter(isPost).length;
  await new Promise((resolve) => setTimeout(resolve, 200));
  // Each round posts once and then pauses 20 ms, so 200 ms hold about ten; without the pause there
  // would be far more.
  expect(asked.filter(isPost).length - before).toBeLessThan(12);
});

test.each([
  ["no discovery", {}, "ws", "/signalk/v1/stream"],
  ["a text", { "signalk-ws": "wss://10.0.0.9:3443/s?x=1" }, "wss", "/s"],
  ["a record", { "signalk-ws": { href: "ws://10.0.0.9:3443/s" } }, "ws", "/s"],
])("the stream's address stands in %s", async (_, v1, scheme, path) => {
  const { port } = await madeServer({
    "GET /signalk": [{ body: { endpoints: { v1 } } }],
    "GET /signalk/v1/api/": [{ body: {} }],
  });
  const { client, streams } = madeClient();
  client.start(HERE, port);
  await vi.waitFor(() => expect(streams).toHaveLength(1));
  // A discovered address keeps its port, 3443, but its host is replaced by the one that the client
  // was given.
  const at = "signalk-ws" in v1 ? 3443 : port;
  expect(streams[0]?.url).toBe(`${scheme}://${HERE}:${at}${path}`);
});

// The scheme becomes that of a WebSocket, the host the configured one. The port stays, even 443,
// which a URL would leave out for wss; a bare path takes the port given.
test.each([
  ["https://10.0.0.9:3443/a/b?token=t", "wss://boat:3443/a/b?token=t"],
  ["wss://boat.local:443/a", "wss://boat:443/a"],
  ["/a", "ws://boat:3000/a"],
])("%s is reached as %s", (endpoint, address) => expect(absoluteStream(endpoint, "boat", 3000)).toBe(address));

test("no other kind of address is taken", () => {
  expect(() => absoluteStream("ftp://boat/a", "boat", 3000)).toThrow("unsupported stream URL");
});

test("without a host there is nothing to connect to; a failed attempt is repeated ever more rarely", async () => {
  const { client, said, states } = madeClient();
  client.start(" ", 0);
  expect(said()).toEqual([["error", "Signal K host is empty."]]);
  vi.useFakeTimers();
  states.length = 0;
  const at: number[] = [];
  const begin = Date.now();
  // The port -1 cannot be used; the state shows 3000 instead.
  client.start("no/host", -1);
  for (let s = 0; s < 100; s += 1) {
    // Goes on second by second and lets promises settle in between, so each attempt is dated to
    // the second in which it shows.
    await vi.advanceTimersByTimeAsync(1000);
    while (at.length < states.filter(({ state }) => state === "connecting").length) at.push(Date.now() - begin);
  }
  expect(states[0]).toMatchObject({ port: 3000 });
  // The waits double from 2 s; after 16 would come 32, but they end at 30. Together they take 60
  // s, well within the 100 s that are run.
  expect(at.map((ms, i) => (i === 0 ? 0 : ms - (at[i - 1] ?? 0)) / 1000).slice(2, 7)).toEqual([2, 4, 8, 16, 30]);
});
