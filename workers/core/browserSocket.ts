// The core worker's WebSocket client, which also finds out whether a server refuses this device.
import type { SocketOpener } from "../../src/coreHost/webRequestPerformer.ts";

const REFUSAL_MS = 3000;

/** A browser hides why a socket did not open. A server that refuses this device says so to a plain request too. */
async function refusalOf(url: string): Promise<string | undefined> {
  try {
    const signal = AbortSignal.timeout(REFUSAL_MS);
    const answer = await fetch(url.replace(/^ws/, "http"), { signal, cache: "no-store", redirect: "manual" });
    void answer.body?.cancel();
    return answer.status === 401 || answer.status === 403 ? `${answer.status}` : undefined;
  } catch {
    return undefined;
  }
}

export const browserSocketOpener: SocketOpener = (url, events) => {
  const socket = new WebSocket(url);
  let hasOpened = false;
  socket.binaryType = "arraybuffer";
  socket.onopen = () => {
    hasOpened = true;
    events.open();
  };
  socket.onmessage = ({ data }: MessageEvent<unknown>) => {
    if (typeof data === "string") events.message(data);
    else if (data instanceof ArrayBuffer) events.message(new Uint8Array(data));
  };
  // A close follows every error.
  socket.onclose = () => {
    if (hasOpened) events.closed();
    else void refusalOf(url).then((status) => events.closed(status));
  };
  return {
    send: (data) => {
      if (socket.readyState !== WebSocket.OPEN) throw new Error("not open");
      socket.send(data);
    },
    close: () => socket.close(),
  };
};
