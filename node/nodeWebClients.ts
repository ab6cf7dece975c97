// The background service's HTTP and WebSocket clients.
import type { ReadableStreamDefaultReader } from "node:stream/web";
import { WebSocket } from "ws";
import { ExchangeDeadline } from "../src/coreHost/exchangeDeadline.ts";
import { type HttpClient, readBody, type SocketOpener } from "../src/coreHost/webRequestPerformer.ts";
import { NodeTimers } from "./nodeTimers.ts";
import { type IsBehind, pacedReading } from "./pacedReading.ts";

/** Far above what the core takes, so that it hears of a message that is too large; the end of an endless one. */
const WIRE_MAX_BYTES = 16 * 1024 * 1024;

/** Node's own client has no cache. */
export const nodeHttpClient: HttpClient = async ({ url, timeoutMs, maxBytes, ...request }) => {
  const late = new AbortController();
  const { signal } = late;
  let reader: ReadableStreamDefaultReader<Uint8Array> | undefined;
  const deadline = new ExchangeDeadline(new NodeTimers(), timeoutMs, () => {
    late.abort(new Error("timeout"));
    // Once the head has come, the client may have forgotten the signal.
    reader?.cancel().catch(() => {});
  });
  try {
    const response = await fetch(url, { ...request, signal, redirect: "error" });
    reader = response.body?.getReader();
    deadline.heard();
    const body = await readBody(reader, maxBytes, () => deadline.heard());
    signal.throwIfAborted();
    return { status: response.status, ...body };
  } catch (error) {
    // What went wrong stands in the cause of a bare "fetch failed".
    throw error instanceof TypeError && error.cause instanceof Error ? error.cause : error;
  } finally {
    deadline.clear();
  }
};

/** Its sockets are read no faster than what they say is worked off. */
export const pacedSocketOpener =
  (isBehind: IsBehind): SocketOpener =>
  (url, events) => {
    const socket = new WebSocket(url, { maxPayload: WIRE_MAX_BYTES });
    const pace = pacedReading(socket, isBehind);
    socket.on("open", events.open);
    socket.on("message", (data, isBinary) => {
      const bytes =
        data instanceof ArrayBuffer ? new Uint8Array(data) : Array.isArray(data) ? Buffer.concat(data) : data;
      events.message(isBinary ? bytes : Buffer.from(bytes).toString());
      pace();
    });
    // Its close follows each error, also when it never opened. A server that refuses this device says so in the error.
    let problem: string | undefined;
    socket.on("error", ({ message }) => {
      problem = message;
    });
    socket.on("close", () => events.closed(problem));
    return {
      send: (data) => socket.send(data),
      close: () => socket.close(),
    };
  };

export const nodeSocketOpener = pacedSocketOpener(() => false);
