// The core worker's HTTP and WebSocket clients.
import { type HttpClient, readBody, type SocketOpener } from "../../src/coreHost/webRequestPerformer.ts";

export const fetchHttpClient: HttpClient = async ({ url, timeoutMs, maxBytes, ...request }) => {
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(new Error("timeout")), timeoutMs);
  try {
    const response = await fetch(url, { ...request, signal: late.signal, cache: "no-store", redirect: "error" });
    return { status: response.status, ...(await readBody(response.body?.getReader(), maxBytes)) };
  } finally {
    clearTimeout(timer);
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
  socket.onclose = events.closed;
  return {
    send: (data) => {
      if (socket.readyState !== WebSocket.OPEN) throw new Error("not open");
      socket.send(data);
    },
    close: () => socket.close(),
  };
};
