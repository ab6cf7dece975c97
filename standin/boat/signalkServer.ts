// The boat's Signal K server: how to reach it, who may read, all values at once, and their stream.
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { WebSocket, WebSocketServer } from "ws";
import { parseJson } from "../../src/json.ts";
import { addressOf, bearerOf, closeServer, HERE, listen } from "../localServer.ts";
import { type AccessPolicy, SignalKApprovals } from "./signalkApprovals.ts";
import { deltaOf, fullModelOf, SELF_CONTEXT, Subscription, valuesOf } from "./signalkData.ts";
import type { BoatNow } from "./simulatedBoat.ts";

export interface SignalKServerOptions {
  readonly port?: number | undefined;
  /** Open to all unless given. */
  readonly access?: AccessPolicy;
}

const NAME = "quillomarn-sample-boat";
const VERSION = "1.0.0";
/**
 * Checked on each upgrade and announced by discovery, so both follow a change here.
 */
const STREAM = "/signalk/v1/stream";
const MESSAGE_MAX_BYTES = 64 * 1024;

/** Pages of any origin read it, also from a network that is not private. */
const OPEN_TO_ALL = {
  "access-control-allow-origin": "*",
  "access-control-allow-headers": "authorization, content-type",
  "access-control-allow-methods": "GET, POST, OPTIONS",
  "access-control-allow-private-network": "true",
  "cache-control": "no-store",
};

/**
 * A client with 4 × 65536 = 262144 bytes or more still unsent is passed over, not dropped; it gets
 * news again once it has read enough.
 */
const isReading = ({ readyState, bufferedAmount }: WebSocket): boolean =>
  readyState === WebSocket.OPEN && bufferedAmount < 4 * MESSAGE_MAX_BYTES;

/**
 * Holds the latest state of the boat and serves it in two ways: the whole model on request, and
 * deltas to the clients of the stream. One set of approvals guards both.
 */
export class SignalKServer {
  port = 0;
  readonly access: SignalKApprovals;
  private readonly server = createServer((request, response) => this.answer(request, response));
  /**
   * Has no port of its own, because the upgrade handler has to check path and token before a
   * socket is accepted.
   */
  private readonly sockets = new WebSocketServer({ noServer: true, maxPayload: MESSAGE_MAX_BYTES });
  private readonly clients = new Map<WebSocket, Subscription>();
  /**
   * The state last sent. While the instruments are silent no newer one comes, and requests are
   * answered from this one.
   */
  private boat: BoatNow;

  constructor(boat: BoatNow, { access = { isOpen: true } }: SignalKServerOptions) {
    this.boat = boat;
    this.access = new SignalKApprovals(access);
    this.server.on("upgrade", (request, socket, head) => {
      const { pathname, searchParams } = addressOf(request);
      // The token in the address goes before the one in the header, even when it is empty, since
      // only a missing one is null. A wrong path gets 404 whatever the token.
      if (pathname !== STREAM || !this.access.allows(searchParams.get("token") ?? bearerOf(request))) {
        socket.end(
          `HTTP/1.1 ${pathname === STREAM ? "401 Unauthorized" : "404 Not Found"}\r\nconnection: close\r\n\r\n`,
        );
        return;
      }
      this.sockets.handleUpgrade(request, socket, head, (client) => this.take(client, searchParams.get("subscribe")));
    });
  }

  static async start(boat: BoatNow, options: SignalKServerOptions = {}): Promise<SignalKServer> {
    const made = new SignalKServer(boat, options);
    // With port 0 the system picks the port, so discovery can name it only after this.
    made.port = await listen(made.server, options.port);
    return made;
  }

  get clientCount(): number {
    return this.clients.size;
  }

  /** News of the boat, and what her receiver hears of other vessels. */
  send(boat: BoatNow, others: readonly object[] = []): void {
    // Stored before the loop, because tell reads the state from here.
    this.boat = boat;
    for (const [client, subscription] of this.clients) {
      this.tell(client);
      // Asked again after tell, whose message may just have filled the client's buffer.
      if (!subscription.hasOthers || !isReading(client)) continue;
      for (const delta of others) client.send(JSON.stringify(delta));
    }
  }

  async close(): Promise<void> {
    // Cuts the streams without waiting for the clients to answer a closing handshake.
    for (const client of this.clients.keys()) client.terminate();
    await closeServer(this.server);
  }

  /**
   * The client has to be in the map before tell, which looks up its subscription there. The hello
   * goes out ahead of any values.
   */
  private take(client: WebSocket, subscribe: string | null): void {
    const subscription = new Subscription();
    // Whatever else the address says, or if it says nothing, the client gets everything, other
    // vessels included.
    if (subscribe !== "none") subscription.take({ context: "*", subscribe: [{ path: "*" }] });
    this.clients.set(client, subscription);
    client.on("error", () => {}).on("close", () => this.clients.delete(client));
    client.on("message", (data) => {
      subscription.take(parseJson(data.toString()));
      // Each message is answered at once with the chosen values, so a new subscriber needn't wait
      // for the next send.
      this.tell(client);
    });
    const timestamp = new Date().toISOString();
    client.send(JSON.stringify({ name: NAME, version: VERSION, self: SELF_CONTEXT, roles: ["main"], timestamp }));
    this.tell(client);
  }

  /**
   * Sends nothing when no value matches, so a client without paths gets no empty deltas.
   */
  private tell(client: WebSocket): void {
    const values = this.clients.get(client)?.of(valuesOf(this.boat)) ?? [];
    if (isReading(client) && values.length > 0) client.send(JSON.stringify(deltaOf(this.boat, values)));
  }

  /**
   * The answer is settled from method, path and token alone; a 204 goes out without a body.
   */
  private answer(request: IncomingMessage, response: ServerResponse): void {
    const { pathname } = addressOf(request);
    const [status, body] = this.bodyOf(request.method ?? "", pathname, bearerOf(request));
    // What a request brings is nothing that the answer depends on.
    request.resume();
    response.writeHead(status, { ...OPEN_TO_ALL, "content-type": "application/json" });
    response.end(body === undefined ? undefined : JSON.stringify(body));
  }

  /**
   * The order matters. OPTIONS comes first because browsers ask it without a token. Discovery and
   * access requests come before the token check, as a device has no token until it is approved. A
   * path that is no known request falls through to the model, which is the only answer here that
   * needs a token.
   */
  private bodyOf(method: string, path: string, token: string): [status: number, body?: object] {
    if (method === "OPTIONS") return [204];
    if (path === "/signalk") return [200, this.discovery()];
    if (path === "/signalk/v1/access/requests" && method === "POST") return [202, this.access.ask()];
    const request = this.access.state(path);
    if (request !== undefined) return [200, request];
    if (!/^\/signalk\/v1\/api\/?$/.test(path)) return [404, { message: "Not found" }];
    return this.access.allows(token) ? [200, fullModelOf(this.boat)] : [401, { message: "Unauthorized" }];
  }

  private discovery(): object {
    const host = `${HERE}:${this.port}`;
    const v1 = {
      version: VERSION,
      "signalk-http": `http://${host}/signalk/v1/api/`,
      "signalk-ws": `ws://${host}${STREAM}`,
    };
    return { endpoints: { v1 }, server: { id: NAME, version: VERSION } };
  }
}
