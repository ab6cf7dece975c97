// A plotter that sends its sentences to whoever connects, and as datagrams to one port of this computer.
import { createSocket } from "node:dgram";
import { createServer, type Socket } from "node:net";
import { HERE, listen } from "../localServer.ts";

export interface SentenceServerOptions {
  readonly port?: number | undefined;
  /** Where datagrams go; none without it. */
  readonly udpPort?: number;
}

/** A client that reads nothing for so long is dropped. */
const UNREAD_MAX_BYTES = 256 * 1024;

export class SentenceServer {
  port = 0;
  readonly udpPort: number | undefined;
  private readonly server = createServer((socket) => this.take(socket));
  private readonly clients = new Set<Socket>();
  private readonly datagrams = createSocket("udp4").unref();

  constructor({ udpPort }: SentenceServerOptions) {
    this.udpPort = udpPort;
    // Nobody listens on that port now; perhaps later.
    this.datagrams.on("error", () => {});
  }

  static async start(options: SentenceServerOptions = {}): Promise<SentenceServer> {
    const made = new SentenceServer(options);
    made.port = await listen(made.server, options.port);
    return made;
  }

  get clientCount(): number {
    return this.clients.size;
  }

  send(sentences: readonly string[]): void {
    const text = sentences.map((sentence) => `${sentence}\r\n`).join("");
    for (const client of this.clients) {
      if (client.writableLength > UNREAD_MAX_BYTES) client.destroy();
      else client.write(text);
    }
    if (this.udpPort !== undefined) this.datagrams.send(text, this.udpPort, HERE);
  }

  async close(): Promise<void> {
    this.datagrams.close();
    for (const client of this.clients) client.destroy();
    await new Promise((resolve) => this.server.close(resolve));
  }

  private take(socket: Socket): void {
    this.clients.add(socket);
    socket.on("error", () => {}).on("close", () => this.clients.delete(socket));
    // What a client says is nothing to a plotter, but has to be read for its end to be noticed.
    socket.resume();
  }
}
