// Serves a folder of built files on this computer alone.
import { readFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import { extname, join, normalize } from "node:path";
import { closeServer, HERE, listen } from "../../standin/localServer.ts";

/**
 * Answers requests with files read from one folder, giving each a content type by its ending and a
 * caching rule by its path. The port of the first start is kept, so a stop and a new start leave
 * the address as it was.
 */
const TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript",
  ".css": "text/css",
  ".svg": "image/svg+xml",
  ".json": "application/json",
};

export class ServedFolder {
  private server: Server | undefined;
  private readonly folder: string;
  private port = 0;

  constructor(folder: string) {
    this.folder = folder;
  }

  get address(): string {
    return `http://${HERE}:${this.port}/`;
  }

  /** Answers on the same port each time. */
  async start(): Promise<void> {
    const server = createServer(async ({ url }, response) => {
      const { pathname } = new URL(url ?? "/", this.address);
      // A path that ends in a slash means the index page there: "/" becomes "/index.html".
      const file = join(this.folder, normalize(pathname.endsWith("/") ? `${pathname}index.html` : pathname));
      try {
        const body = await readFile(file);
        const type = TYPES[extname(file)] ?? "application/octet-stream";
        // Built files have their contents in their names.
        const keeps = pathname.startsWith("/assets/") ? "max-age=86400, immutable" : "no-cache";
        // The head is written only after the file has been read, so a failed read can still be
        // answered with 404.
        response.writeHead(200, { "content-type": type, "cache-control": keeps }).end(body);
      } catch {
        response.writeHead(404).end();
      }
    });
    this.server = server;
    // The first time the port is 0, which lets the system pick a free one; later starts ask for
    // that same port.
    this.port = await listen(server, this.port);
  }

  async stop(): Promise<void> {
    const { server } = this;
    // Cleared before the wait, so a second stop finds nothing to close.
    this.server = undefined;
    if (server) await closeServer(server);
  }
}
