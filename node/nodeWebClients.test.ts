/*
 * Tries the HTTP and WebSocket clients against one real local server, whose paths choose how it
 * behaves: it redirects, writes without end, dribbles, falls silent after the head, or echoes. The
 * WebSocket server shares its port and sends each message back in kind. The address is known only
 * once beforeAll has listened, so the tests put their URLs together when they run.
 */
import { createServer, type IncomingMessage } from "node:http";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { afterAll, beforeAll, expect, test } from "vitest";
import { WebSocketServer } from "ws";
import { closeServer, freePort, HERE, listen } from "../standin/localServer.ts";
import { nodeHttpClient, nodeSocketOpener } from "./nodeWebClients.ts";

const server = createServer((request, response) => {
  if (request.url === "/moved") response.writeHead(302, { location: "/echo" }).end();
  else if (request.url === "/endless") {
    const more = () => {
      // A write that returns false stops the loop until drain calls it again; once the client
      // hangs up, the response is destroyed and the loop ends.
      while (!response.destroyed && response.write(Buffer.alloc(65_536))) {}
    };
    response.on("drain", more);
    more();
  } else if (request.url === "/slow") {
    const words = [..."depths"];
    // Six letters, 150 ms apart, take about 900 ms. That is past the 500 ms the test allows,
    // though no single gap is.
    const next = () => {
      const word = words.shift();
      if (word === undefined) response.end();
      else response.write(word, () => setTimeout(next, 150));
    };
    next();
  } else if (request.url === "/silent") response.writeHead(200).flushHeaders();
  else {
    response.statusCode = 201;
    request.pipe(response);
  }
});
const sockets = new WebSocketServer({
  server,
  // On false, ws refuses the upgrade with a 401.
  verifyClient: ({ req }: { req: IncomingMessage }) => req.url !== "/refused",
});
sockets.on("connection", (socket) => socket.on("message", (data, isBinary) => socket.send(data, { binary: isBinary })));
let address = "";

beforeAll(async () => {
  address = `${HERE}:${await listen(server)}`;
});
afterAll(async () => {
  // A server has finished closing only when its connections have ended, and upgraded sockets do
  // not end by themselves.
  for (const socket of sockets.clients) socket.terminate();
  await closeServer(server);
});

/** A time limit must not hang on an object that nobody else holds. */
setFlagsFromString("--expose-gc");
/**
 * The flag shows in contexts made after it was set, hence a new one.
 */
const collectGarbage: () => void = runInNewContext("gc");

const exchange = (path: string, timeoutMs = 5000) =>
  nodeHttpClient({
    url: `http://${address}${path}`,
    method: "POST",
    headers: {},
    body: "héllo",
    timeoutMs,
    maxBytes: 10,
  });

test("an exchange answers the body, counts a long one and ends an endless or silent one", async () => {
  const { status, body, bytes } = await exchange("/echo");
  expect([status, new TextDecoder().decode(body), bytes]).toEqual([201, "héllo", 6]);
  await expect(exchange("/moved")).rejects.toThrow("redirect");
  // Collects several times within each 300 ms limit, so a deadline held too weakly would be lost
  // before it fires.
  const sweeper = setInterval(collectGarbage, 50);
  for (const path of ["/endless", "/silent"]) await expect(exchange(path, 300)).rejects.toThrow("timeout");
  clearInterval(sweeper);
  const nobody = { url: `http://${HERE}:${await freePort()}/`, headers: {}, timeoutMs: 1000, maxBytes: 10 };
  await expect(nodeHttpClient(nobody)).rejects.toThrow("ECONNREFUSED");
});

test("a slow exchange goes on as long as bytes come", async () => {
  expect(new TextDecoder().decode((await exchange("/slow", 500)).body)).toBe("depths");
});

test("a socket carries text and bytes both ways, and one that cannot open closes", async () => {
  const heard: unknown[] = [];
  await new Promise<void>((closed) => {
    const line = nodeSocketOpener(`ws://${address}`, {
      open: () => {
        // These are 140,000 bytes in UTF-8 but 70,000 characters, so a wrong decoding would change
        // the length that is heard.
        line.send("é".repeat(70_000));
        line.send(Uint8Array.of(1, 2, 255));
      },
      message: (data) => {
        heard.push(typeof data === "string" ? data.length : [...data]);
        if (heard.length === 2) line.close();
      },
      closed: () => closed(),
    });
  });
  expect(heard).toEqual([70_000, [1, 2, 255]]);
  const whyClosed = (url: string) =>
    new Promise<string | undefined>((closed) => {
      nodeSocketOpener(url, { open: () => {}, message: () => {}, closed });
    });
  expect(await whyClosed("ws://127.0.0.1:1")).toMatch("ECONNREFUSED");
  expect(await whyClosed(`ws://${address}/refused`)).toMatch(/\b401\b/);
  expect(() => nodeSocketOpener("http//no", { open: () => {}, message: () => {}, closed: () => {} })).toThrow();
});
