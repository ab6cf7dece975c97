/*
 * Checks what `closed` is told when a socket never opened. The stubbed WebSocket only closes,
 * while a real local server answers the plain request that browserSocketOpener then sends: 401 and
 * 403 are passed on, 426 is not.
 */
import { createServer } from "node:http";
import { afterEach, expect, test, vi } from "vitest";
import { closeServer, listen } from "../../standin/localServer.ts";
import { browserSocketOpener } from "./browserSocket.ts";

afterEach(() => vi.unstubAllGlobals());

test.each([
  [401, "401"],
  [403, "403"],
  [426, undefined],
])("a socket that a server answers with %i closes with %s", async (status, expected) => {
  class FailingSocket {
    onclose = () => {};
    constructor() {
      // Deferred, as the opener sets its onclose only after the constructor returns.
      queueMicrotask(() => this.onclose());
    }
  }
  vi.stubGlobal("WebSocket", FailingSocket);
  const server = createServer((_, response) => response.writeHead(status).end());
  const port = await listen(server);
  const error = await new Promise((resolve) => {
    browserSocketOpener(`ws://127.0.0.1:${port}/stream?token=x`, { open() {}, message() {}, closed: resolve });
  });
  await closeServer(server);
  expect(error).toBe(expected);
});
