// The core worker's timers, and its HTTP and WebSocket clients.
import { ExchangeDeadline } from "../../src/coreHost/exchangeDeadline.ts";
import { type HttpClient, readBody, type SocketOpener } from "../../src/coreHost/webRequestPerformer.ts";
import type { HostTimers } from "../../src/watch/host/shell/hostClock.ts";

export const workerTimers: HostTimers = {
  set: (run, delayMs) => setTimeout(run, delayMs),
  clear: (id) => clearTimeout(id),
};

export const fetchHttpClient: HttpClient = async ({ url, timeoutMs, maxBytes, ...request }) => {
  const late = new AbortController();
  const deadline = new ExchangeDeadline(workerTimers, timeoutMs, () => late.abort(new Error("timeout")));
  try {
    const response = await fetch(url, { ...request, signal: late.signal, cache: "no-store", redirect: "error" });
    deadline.heard();
    const body = await readBody(response.body?.getReader(), maxBytes, () => deadline.heard());
    return { status: response.status, ...body };
  } finally {
    deadline.clear();
  }
};

export const browserSocketOpener: SocketOpener = (url, events) => {
  const socket = new WebSocket(url);
  socket.binaryType = "arraybuffer";
  socket.onopen = events.open;
  socket.onmessage = ({ data }: MessageEvent<unknown>) => {
    if (typeof data === "string") events.message(data);
    else if (data instanceof ArrayBuffer) events.message(new Uint8Array(data));
  };
  // A close follows every error.
  socket.onclose = () => events.closed();
  return {
    send: (data) => {
      if (socket.readyState !== WebSocket.OPEN) throw new Error("not open");
      socket.send(data);
    },
    close: () => socket.close(),
  };
};
