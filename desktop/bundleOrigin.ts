// Answers the page's private origin from the bundle directory.
import { stat } from "node:fs/promises";
import { extname, posix, resolve, sep } from "node:path";
import type { OriginAnswer, OriginRequest } from "./shell/desktopShell.ts";

const SCRIPT = "text/javascript; charset=utf-8";

export const MIME: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": SCRIPT,
  ".mjs": SCRIPT,
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".webmanifest": "application/manifest+json",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".svg": "image/svg+xml",
  ".ico": "image/x-icon",
  ".wasm": "application/wasm",
  ".pmtiles": "application/octet-stream",
  ".bin": "application/octet-stream",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".txt": "text/plain; charset=utf-8",
  ".map": "application/json",
  ".pbf": "application/x-protobuf",
  ".mp4": "video/mp4",
};

/** The file that a URL's path names. A path without an extension is one of the page's own routes. */
export async function resolveFile(root: string, pathname: string): Promise<string | undefined> {
  let path: string;
  try {
    path = decodeURIComponent(pathname);
  } catch {
    return undefined;
  }
  if (path.includes("\0")) return undefined;
  const file = resolve(root, `.${posix.normalize(`/${path}`)}`);
  if (file !== root && !file.startsWith(root + sep)) return undefined;
  if ((await sizeOf(file)) !== undefined) return file;
  return posix.extname(path) === "" ? resolve(root, "index.html") : undefined;
}

export async function bundleResponse(root: string, { method, url, headers }: OriginRequest): Promise<OriginAnswer> {
  if (method !== "GET" && method !== "HEAD") return { status: 405, headers: {}, body: null };
  const file = await resolveFile(root, new URL(url).pathname);
  const size = file === undefined ? undefined : await sizeOf(file);
  if (file === undefined || size === undefined) {
    return { status: 404, headers: {}, body: method === "HEAD" ? null : new TextEncoder().encode("Not found") };
  }
  const range = rangeOf(headers.range, size);
  if (range === "unsatisfiable") return { status: 416, headers: { "Content-Range": `bytes */${size}` }, body: null };
  const { start, end } = range ?? { start: 0, end: size - 1 };
  return {
    status: range ? 206 : 200,
    headers: {
      "Content-Type": MIME[extname(file).toLowerCase()] ?? "application/octet-stream",
      "Accept-Ranges": "bytes",
      // A new version of the application is a new bundle: nothing of the old one may be held back.
      "Cache-Control": "no-cache",
      "Content-Length": String(end - start + 1),
      ...(range && { "Content-Range": `bytes ${start}-${end}/${size}` }),
    },
    body: method === "HEAD" || size === 0 ? null : { file, start, end },
  };
}

/** Nothing for a missing one, and for what is no regular file. */
async function sizeOf(file: string): Promise<number | undefined> {
  try {
    const facts = await stat(file);
    return facts.isFile() ? facts.size : undefined;
  } catch {
    return undefined;
  }
}

/** Nothing when there is none that is honoured: the whole file is the answer. */
function rangeOf(
  header: string | undefined,
  size: number,
): { start: number; end: number } | "unsatisfiable" | undefined {
  const [, first = "", last = ""] = /^bytes=(\d*)-(\d*)$/.exec(header ?? "") ?? [];
  if (first === "" && last === "") return undefined;
  const start = first === "" ? Math.max(0, size - Number(last)) : Number(first);
  const end = first === "" || last === "" ? size - 1 : Math.min(Number(last), size - 1);
  return start > end || start >= size ? "unsatisfiable" : { start, end };
}
