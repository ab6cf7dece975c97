// The TCP server of the crew's line, and every socket that carries its records.
import { once } from "node:events";
import { createServer, type Server, type Socket } from "node:net";
import { LIMITS } from "../src/watch/crew/lanRuntime/lanRecord.ts";
import { LanSessions, type LanSessionsOptions } from "../src/watch/crew/lanRuntime/lanSessions.ts";
import { webMono } from "./webMono.ts";

/** A device that takes in nothing while more than this waits for it is given up. */
const UNSENT_MAX_BYTES = 64 * LIMITS.maxRecord;

export class DuplexLineServer {
  readonly sessions: LanSessions;
  private server: Server | undefined;
  private closed = false;
  private readonly sockets = new Map<string, Socket>();
  private lastId = 0;

  constructor(sink: LanSessionsOptions["sink"], now: () => number = webMono) {
    this.sessions = new LanSessions({
      socket: { write: (cid, bytes) => this.write(cid, bytes), close: (cid) => this.end(cid) },
      sink,
      now,
    });
  }

  /** Listens on any free port and answers it. */
  async start(): Promise<number> {
    const server = createServer((socket) => this.adopt(socket));
    this.server = server;
    server.listen(0, "0.0.0.0");
    await once(server, "listening");
    server.on("error", () => {});
    return this.port;
  }

  /** 0 while it does not listen. */
  get port(): number {
    const address = this.server?.address();
    return typeof address === "object" && address !== null ? address.port : 0;
  }

  isClosed(): boolean {
    return this.closed;
  }

  close(): void {
    this.closed = true;
    this.server?.close();
    this.server = undefined;
    this.sessions.closeAll();
    for (const cid of [...this.sockets.keys()]) this.end(cid);
  }

  adopt(socket: Socket): void {
    const cid = this.attach(socket);
    if (cid !== undefined) this.sessions.admit(cid, socket.remoteAddress);
  }

  /** Takes in what a socket reads once its id is admitted to the sessions. Answers nothing when it was refused. */
  attach(socket: Socket): string | undefined {
    socket.on("error", () => {});
    try {
      if (this.closed) throw new Error("closed");
      socket.setNoDelay(true);
      socket.setKeepAlive(true);
    } catch {
      socket.destroy();
      return undefined;
    }
    this.lastId += 1;
    const cid = `n${this.lastId}`;
    this.sockets.set(cid, socket);
    // The socket's own time-out counts what is written too, and so never notices a device that has gone.
    const idle = setTimeout(() => this.end(cid), LIMITS.readIdleMs).unref();
    socket.on("data", (bytes) => {
      idle.refresh();
      this.sessions.feed(cid, bytes);
    });
    socket.on("close", () => {
      clearTimeout(idle);
      this.end(cid);
    });
    return cid;
  }

  /** The socket of that id is done. */
  end(cid: string): void {
    const socket = this.sockets.get(cid);
    if (socket === undefined) return;
    this.sockets.delete(cid);
    this.sessions.ended(cid);
    socket.destroy();
  }

  private write(cid: string, bytes: Uint8Array): void {
    const socket = this.sockets.get(cid);
    if (socket === undefined) return;
    if (socket.writableLength > UNSENT_MAX_BYTES) this.end(cid);
    else socket.write(bytes);
  }
}
