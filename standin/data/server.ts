// Serves the sample data on this machine, to pages of any origin.
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import { closeServer, HERE, listen } from "../localServer.ts";
import { DataService } from "./service.ts";

export interface DataServer {
  /** The data root: what a build is told as its data service. */
  readonly origin: string;
  /** What it answers, and the switches for what can go wrong. */
  readonly service: DataService;
  close(): Promise<void>;
}

export interface DataServerOptions {
  /** Any free one when it is taken or none is given. */
  readonly port?: number | undefined;
  readonly service?: DataService;
  /** Is told of every request. */
  readonly heard?: (path: string) => void;
}

const OPEN_TO_ALL = {
  "access-control-allow-origin": "*",
  "access-control-allow-headers": "*, range",
  "access-control-expose-headers": "accept-ranges, content-length, content-range",
  "access-control-max-age": "600",
  "cross-origin-resource-policy": "cross-origin",
};
const CHUNK = new Uint8Array(65536).fill(0x20);

export async function serveData({
  port,
  service = new DataService(),
  heard,
}: DataServerOptions = {}): Promise<DataServer> {
  const server = createServer((request, response) => {
    const path = (request.url ?? "").replace(/\?.*$/s, "").slice(1);
    heard?.(path);
    respond(service, path, request, response).catch((error: unknown) =>
      response.destroy(error instanceof Error ? error : undefined),
    );
  });
  // Closing an idle connection may cross the next request on it, which then fails.
  server.keepAliveTimeout = 0;
  const origin = `http://${HERE}:${await listen(server, port)}`;
  return { origin, service, close: () => closeServer(server) };
}

async function respond(
  service: DataService,
  path: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const fault = service.faultOf(path);
  if (fault === "off") {
    request.socket.destroy();
    return;
  }
  if (request.method === "OPTIONS") {
    response.writeHead(204, OPEN_TO_ALL).end();
    return;
  }
  if (request.method !== "GET" && request.method !== "HEAD") {
    response.writeHead(405, { ...OPEN_TO_ALL, allow: "GET, HEAD, OPTIONS" }).end();
    return;
  }
  if (fault === "slow") await sleep(service.slowMs);
  const { status, headers, body } = service.answer(path, request.headers.range);
  if (fault === "endless") {
    response.writeHead(status, { ...OPEN_TO_ALL, ...headers }).write(body);
    while (!response.destroyed) if (!response.write(CHUNK)) await drained(response);
    return;
  }
  response.writeHead(status, { ...OPEN_TO_ALL, ...headers, "content-length": `${body.length}` });
  response.end(request.method === "HEAD" ? undefined : body);
}

/** Ready for more, or gone. */
function drained(response: ServerResponse): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      response.off("drain", done).off("close", done);
      resolve();
    };
    response.on("drain", done).on("close", done);
  });
}
