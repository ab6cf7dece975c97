// Servers that only this computer reaches.
import { once } from "node:events";
import type { AddressInfo, Server } from "node:net";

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
