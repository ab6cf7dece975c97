// Carries the instrument streams of a hub over this computer's sockets.
import { createSocket } from "node:dgram";
import { connect } from "node:net";
import { asText } from "../src/json.ts";
import type { StreamEvent, StreamRequest } from "../src/streams/streamMessages.ts";
import { type IsBehind, pacedReading } from "./pacedReading.ts";

/**
 * Keyed by the error codes of Node; several codes share one text.
 */
const WORDS = new Map([
  ["ECONNREFUSED", "Connection refused"],
  ["ETIMEDOUT", "Connection timed out"],
  ["EHOSTUNREACH", "No route to host"],
  ["ENETUNREACH", "No route to host"],
  ["EHOSTDOWN", "No route to host"],
  ["ENOTFOUND", "Unable to resolve host"],
  ["EAI_AGAIN", "Unable to resolve host"],
  ["EADDRINUSE", "Address already in use"],
  ["EACCES", "Permission denied"],
  ["EPERM", "Permission denied"],
]);

/** Why a socket failed, in few words. */
export function messageFor(error: unknown): string {
  // Object() turns null and undefined into an empty object, so a thrown value of any kind can be
  // read here.
  const { code, message }: { readonly code?: unknown; readonly message?: unknown } = Object(error);
  const codeText = asText(code) ?? "";
  // An empty text is passed over too, which ?? would not do. A code missing from the table is
  // shown only when the error has no usable message.
  return WORDS.get(codeText) || asText(message) || codeText || "Error";
}

/**
 * Each stream is kept in `live` under its sid, and its events pass only while it is there. Whoever
 * removes the entry decides the ending: close does so silently, end with a closed event.
 */
export class NodeStreams {
  private readonly emit: (event: StreamEvent) => void;
  private readonly isBehind: IsBehind;
  /** How each live stream is closed. */
  private readonly live = new Map<string, () => void>();

  constructor(emit: (event: StreamEvent) => void, isBehind: IsBehind) {
    this.emit = emit;
    this.isBehind = isBehind;
  }

  perform(request: StreamRequest): void {
    const { sid } = request;
    if (request.op === "close") {
      this.close(sid);
      return;
    }
    try {
      if (request.op === "open" && request.transport === "tcp") this.openTcp(request);
      else if (request.op === "open" && request.transport === "udp") this.openUdp(request);
      else this.emit({ sid, op: "closed", message: "Unsupported stream operation" });
    } catch (error) {
      // A port out of range is refused at once.
      this.close(sid);
      // Emitted directly, because the sid is no longer in `live` and end would stay silent.
      this.emit({ sid, op: "closed", message: messageFor(error) });
    }
  }

  closeAll(): void {
    // Walks a copy of the keys, since close deletes from the map. None of these streams gets a
    // closed event.
    for (const sid of [...this.live.keys()]) this.close(sid);
  }

  private openTcp({ sid, host, port, connectMs }: Extract<StreamRequest, { transport: "tcp" }>): void {
    const socket = connect({ host, port, keepAlive: true });
    // The timer, an error, the socket's close event and close(sid) all lead here, and more than
    // one may come for the same stream.
    const end = (message?: string) => {
      clearTimeout(timer);
      socket.destroy();
      this.end(sid, message);
    };
    // Limits the connecting alone. It is cleared once connected, so a stream that stays quiet
    // later is not ended by it.
    const timer = setTimeout(() => end("Connection timed out"), connectMs);
    this.live.set(sid, end);
    socket.on("connect", () => {
      clearTimeout(timer);
      this.tell(sid, { sid, op: "opened" });
    });
    const pace = pacedReading(socket, this.isBehind);
    socket.on("data", (bytes) => {
      this.tell(sid, { sid, op: "bytes", b64: bytes.toString("base64url") });
      pace();
    });
    // Node emits error before close, so the reason is told and not lost to an ending without a
    // message.
    socket.on("error", (error) => end(messageFor(error)));
    socket.on("close", () => end());
  }

  /** One socket takes what is sent to this computer and what gateways broadcast. */
  private openUdp({ sid, port }: Extract<StreamRequest, { transport: "udp" }>): void {
    const socket = createSocket({ type: "udp4", reuseAddr: true });
    let isClosed = false;
    const end = (message?: string) => {
      // Closing a datagram socket twice throws, so the flag lets a repeated end pass.
      if (!isClosed) socket.close();
      isClosed = true;
      this.end(sid, message);
    };
    this.live.set(sid, end);
    socket.on("message", (bytes, { address, port: from }) =>
      this.tell(sid, { sid, op: "bytes", b64: bytes.toString("base64url"), from: `${address}:${from}` }),
    );
    socket.on("error", (error) => end(messageFor(error)));
    socket.bind(port, () => {
      try {
        socket.setBroadcast(true);
      } catch {
        // Broadcasts are received all the same.
      }
      // Told once the port is bound, even if broadcasting was refused.
      this.tell(sid, { sid, op: "opened" });
    });
  }

  /** The hub hears nothing of a stream that it closed itself. */
  private close(sid: string): void {
    const end = this.live.get(sid);
    // Removed before its end runs, so that the delete in end finds nothing and no event goes out.
    // An unknown sid is ignored.
    this.live.delete(sid);
    end?.();
  }

  private end(sid: string, message: string | undefined): void {
    // delete answers true just for the call that removes the sid, so a stream with several endings
    // is reported once.
    if (this.live.delete(sid)) this.emit({ sid, op: "closed", ...(message !== undefined && { message }) });
  }

  private tell(sid: string, event: StreamEvent): void {
    // Drops what a socket still delivers after its stream was closed.
    if (this.live.has(sid)) this.emit(event);
  }
}
