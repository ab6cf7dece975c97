// Servers that only this computer reaches.
import { once } from "node:events";
import type { Server as HttpServer, IncomingMessage } from "node:http";
import { type AddressInfo, createServer, type Server } from "node:net";

export const HERE = "127.0.0.1";

/** Listens on the port, or on any free one when none is given or it is taken. Answers which. */
export async function listen(server: Server, port = 0): Promise<number> {
  try {
    server.listen(port, HERE);
    await once(server, "listening");
  } catch (error) {
    if (port === 0 || (error as NodeJS.ErrnoException).code !== "EADDRINUSE") throw error;
    return listen(server);
  }
  return (server.address() as AddressInfo).port;
}

/** One on which nobody listens now. */
export async function freePort(): Promise<number> {
  const probe = createServer();
  const port = await listen(probe);
  probe.close();
  await once(probe, "close");
  return port;
}

export function closeServer(server: HttpServer): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });
}

/** What a request asks for; the root where that is no address. */
export function addressOf({ url = "/" }: IncomingMessage): URL {
  const base = `http://${HERE}`;
  return new URL(URL.canParse(url, base) ? url : "/", base);
}

/** Empty without one. */
export const bearerOf = ({ headers }: IncomingMessage): string => headers.authorization?.replace(/^Bearer /, "") ?? "";
