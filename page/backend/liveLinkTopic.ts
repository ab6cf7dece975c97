// Hears where a boat is from the boat herself, for who has her live link. It needs no account.
import { nextWaitMs } from "../../src/backoff.ts";
import { utf8 } from "../../src/bytes.ts";
import { sha256 } from "../../src/crypto.ts";
import { fromBody, hello, join, KIND, PING, serverFrame } from "../../src/watch/crew/transport/relayMessages.ts";
import { RELAY_URL } from "../../src/watch/host/net.ts";

const PING_MS = 25_000;
const RETRY = { firstMs: 5000, capMs: 120_000 } as const;

/** `hear` gets each message of the boat as it came. Answers how to end it. */
export function hearLiveLink(token: string, hear: (message: unknown) => void): () => void {
  const topic = sha256(utf8(token));
  let isOver = false;
  let retryMs: number | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let socket: WebSocket;
  const open = () => {
    socket = new WebSocket(RELAY_URL);
    socket.binaryType = "arraybuffer";
    const say = (bytes: Uint8Array) => socket.readyState === WebSocket.OPEN && socket.send(new Uint8Array(bytes));
    const pings = setInterval(() => say(PING), PING_MS);
    socket.onopen = () => {
      say(hello(""));
      say(join(1, KIND.PUBLIC, topic));
    };
    socket.onmessage = ({ data }) => {
      const frame = data instanceof ArrayBuffer ? serverFrame(new Uint8Array(data)) : null;
      if (frame?.type === "joined") retryMs = undefined;
      if (frame?.type === "data") hear(fromBody(frame.payload));
    };
    socket.onclose = () => {
      clearInterval(pings);
      if (isOver) return;
      retryMs = nextWaitMs(retryMs, RETRY);
      timer = setTimeout(open, retryMs);
    };
  };
  open();
  return () => {
    isOver = true;
    clearTimeout(timer);
    socket.close();
  };
}
