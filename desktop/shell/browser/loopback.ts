// Lends the browser what is too much for the DevTools pipe: large files, and the page's port to the service.
import { randomBytes } from "node:crypto";
import { createReadStream } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import type { OriginAnswer } from "../desktopShell.ts";

type Respond = (request: IncomingMessage, response: ServerResponse) => void;

/** An address that is never asked for is forgotten. */
const UNUSED_MS = 60_000;
/**
 * The limit for one message from the page. The ws library closes a socket that exceeds it.
 */
const MESSAGE_MAX_BYTES = 64 * 1024 * 1024;

/** Each address is secret, and good for one request. */
export class Loopback {
  private readonly answers = new Map<string, Respond>();
  private readonly sockets = new Map<string, (socket: WebSocket) => void>();
  /**
   * It listens on no port of its own: the HTTP server below hands it the connections that ask for
   * an upgrade.
   */
  private readonly webSockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    maxPayload: MESSAGE_MAX_BYTES,
  });
  private readonly server = createServer((request, response) => {
    // The address is removed before the answer begins, so a second request for it gets a 404, even
    // while the first is still being served.
    const respond = taken(this.answers, request.url);
    if (respond) respond(request, response);
    else response.writeHead(404).end();
  });

  constructor() {
    this.server.on("upgrade", (request, socket, head) => {
      const connected = taken(this.sockets, request.url);
      if (connected) this.webSockets.handleUpgrade(request, socket, head, connected);
      else socket.destroy();
    });
  }

  /** Where one request finds the answer, whose body is a part of a file. */
  file({ status, headers }: OriginAnswer, { file, start, end }: FilePart): Promise<string> {
    return this.offer(this.answers, "http", (request, response) => {
      response.writeHead(status, headers);
      if (request.method === "HEAD") response.end();
      else pipeline(createReadStream(file, { start, end }), response, () => {});
    });
  }

  socket(connected: (socket: WebSocket) => void): Promise<string> {
    return this.offer(this.sockets, "ws", connected);
  }

  close(): void {
    // closeAllConnections() leaves out sockets that were upgraded, so these are ended one by one.
    for (const socket of this.webSockets.clients) socket.terminate();
    this.server.close();
    this.server.closeAllConnections();
  }

  private async offer<Answer>(offered: Map<string, Answer>, scheme: string, answer: Answer): Promise<string> {
    const path = `/${randomBytes(32).toString("hex")}`;
    const { port } = await this.listening();
    // Offered only once the port is known, and before the caller learns the address, so no request
    // can come too early. The minute counts from here, and its timer does not keep the process
    // alive.
    offered.set(path, answer);
    setTimeout(() => offered.delete(path), UNUSED_MS).unref();
    return `${scheme}://127.0.0.1:${port}${path}`;
  }

  /**
   * The promise is kept, not the port, so that two offers made at once share one call of listen().
   */
  private listened: Promise<AddressInfo> | undefined;

  private listening(): Promise<AddressInfo> {
    this.listened ??= new Promise((resolve, reject) => {
      this.server.on("error", reject);
      // Port 0 lets the system choose a free one. The server starts with the first offer, and only
      // programs on this computer can reach it.
      this.server.listen(0, "127.0.0.1", () => resolve(this.server.address() as AddressInfo));
    });
    return this.listened;
  }
}

/**
 * Both ends are included, as createReadStream counts them: start 0 and end 99 are 100 bytes.
 */
export interface FilePart {
  readonly file: string;
  readonly start: number;
  readonly end: number;
}

function taken<Answer>(offered: Map<string, Answer>, path: string | undefined): Answer | undefined {
  const answer = offered.get(path ?? "");
  offered.delete(path ?? "");
  return answer;
}
