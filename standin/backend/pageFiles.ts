// The built page as files to serve.
import { readdirSync, readFileSync, statSync } from "node:fs";
import { extname, join } from "node:path";

const TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".webmanifest": "application/manifest+json",
  ".map": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".wasm": "application/wasm",
  ".woff2": "font/woff2",
  ".wav": "audio/wav",
};

export interface PageFile {
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Buffer;
}

/**
 * The folder is listed once, when this is made, but a file's content is read anew at each `find`.
 * A file added later is therefore not found, and one that was listed and then removed makes `find`
 * throw.
 */
export class PageFiles {
  private readonly folder: string;
  /** Only what was built is served: a request never becomes a path. */
  private readonly names: ReadonlyMap<string, string>;

  constructor(folder: string) {
    this.folder = folder;
    const names = readdirSync(folder, { recursive: true, encoding: "utf8" });
    // A recursive listing names folders too, and those cannot be read as files.
    const files = names.filter((name) => statSync(join(folder, name)).isFile());
    // The key is the path as a URL has it, the value the name as the disk has it: "assets\a.js" is
    // found as "/assets/a.js".
    this.names = new Map(files.map((name) => [`/${name.replaceAll("\\", "/")}`, name]));
  }

  find(path: string): PageFile | null {
    // "/" becomes "/index.html" and "/help/" becomes "/help/index.html", but "/help" is looked up
    // as it stands.
    const name = this.names.get(path.endsWith("/") ? `${path}index.html` : path);
    if (name === undefined) return null;
    // The names of assets tell their content.
    const cacheControl = path.startsWith("/assets/") ? "public, max-age=31536000, immutable" : "no-cache";
    const type = TYPES[extname(name)] ?? "application/octet-stream";
    return {
      headers: { "content-type": type, "cache-control": cacheControl },
      body: readFileSync(join(this.folder, name)),
    };
  }
}
