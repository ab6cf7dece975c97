// Updates from a feed. Only what carries a valid signature for the built-in key is ever installed.
import { createHash, createPublicKey, type KeyObject, verify } from "node:crypto";
import { EventEmitter } from "node:events";
import { mkdir, open, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { isRecord, parseJson } from "../../src/json.ts";
import type { UpdateFacility } from "./desktopShell.ts";

export interface SignedUpdatesOptions {
  /** Its answer: an offer as JSON, and on the line below it the offer's Ed25519 signature in Base64. */
  readonly feed: string;
  /** The Ed25519 public key, in Base64 of its DER form. */
  readonly key: string;
  readonly version: string;
  /** Where a package waits until it is installed. */
  readonly dir: string;
  /** Starts the installer of a checked package. It goes on when this process has ended. */
  readonly install: (file: string, restart: boolean) => void;
}

interface Offer {
  readonly version: string;
  readonly url: string;
  readonly bytes: number;
  readonly sha256: string;
}

const FEED_MAX_BYTES = 64 * 1024;
const PACKAGE_MAX_BYTES = 1024 ** 3;
const FEED_TIMEOUT_MS = 30_000;
const PACKAGE_TIMEOUT_MS = 3_600_000;

/** The shell's own part in it. */
export interface SignedUpdates extends UpdateFacility {
  /** How the application is ended. */
  onQuit(quit: () => void): void;
  /** The application ends now. */
  atQuit(): void;
}

export function signedUpdates(options: SignedUpdatesOptions): SignedUpdates {
  const { feed, dir, version, install } = options;
  const key = createPublicKey({ key: Buffer.from(options.key, "base64"), format: "der", type: "spki" });
  const events = new EventEmitter();
  let offered: Offer | undefined;
  let ready: string | undefined;
  let installsAtQuit = false;
  let quit = () => {};

  async function check(): Promise<void> {
    const response = await fetch(feed, { signal: AbortSignal.timeout(FEED_TIMEOUT_MS) });
    if (!response.ok) throw new Error(`the feed answered ${response.status}`);
    const chunks: Uint8Array[] = [];
    await read(response, FEED_MAX_BYTES, async (chunk) => void chunks.push(chunk));
    const offer = parseOffer(Buffer.concat(chunks).toString("utf8"), key);
    if (!isNewer(offer.version, version)) return;
    offered = offer;
    events.emit("available", offer.version);
  }

  async function download(): Promise<void> {
    if (!offered) return;
    const { url, bytes, sha256, version: name } = offered;
    // Packages of earlier runs. One that still runs as an installer cannot be removed on every system.
    await rm(dir, { recursive: true, force: true }).catch(() => {});
    await mkdir(dir, { recursive: true, mode: 0o700 });
    const file = join(dir, `quillomarn-${name}`);
    const partial = `${file}.part`;
    const response = await fetch(url, { signal: AbortSignal.timeout(PACKAGE_TIMEOUT_MS) });
    if (!response.ok) throw new Error(`the package's server answered ${response.status}`);
    const hash = createHash("sha256");
    const handle = await open(partial, "w", 0o700);
    try {
      const got = await read(response, Math.min(bytes, PACKAGE_MAX_BYTES), async (chunk) => {
        hash.update(chunk);
        await handle.writeFile(chunk);
      });
      if (got !== bytes || hash.digest("hex") !== sha256) throw new Error("the package is not the one that was signed");
      await handle.close();
      await rename(partial, file);
    } catch (error) {
      await handle.close();
      await rm(partial, { force: true });
      throw error;
    }
    ready = file;
    events.emit("downloaded", name);
  }

  const installed = (restart: boolean) => {
    const file = ready;
    ready = undefined;
    if (file !== undefined) install(file, restart);
  };
  return {
    check,
    download,
    installAtQuit: (on) => {
      installsAtQuit = on;
    },
    quitAndInstall: () => {
      installed(true);
      quit();
    },
    onQuit: (given) => {
      quit = given;
    },
    atQuit: () => {
      if (installsAtQuit) installed(false);
    },
    on: (event: string, handler: (value: never) => void) => void events.on(event, handler as (value: unknown) => void),
  };
}

async function read(response: Response, max: number, take: (chunk: Uint8Array) => Promise<void>): Promise<number> {
  let length = 0;
  for await (const chunk of response.body ?? []) {
    length += chunk.length;
    if (length > max) throw new Error("the answer is longer than it may be");
    await take(chunk);
  }
  return length;
}

/** Throws unless the key's owner signed it. */
function parseOffer(text: string, key: KeyObject): Offer {
  const [signed = "", signature = ""] = text.split("\n");
  if (!verify(null, Buffer.from(signed), key, Buffer.from(signature, "base64"))) {
    throw new Error("the feed is not signed by this application's makers");
  }
  const offers = parseJson(signed);
  const offer = isRecord(offers) ? offers[`${process.platform}-${process.arch}`] : undefined;
  if (!isRecord(offer)) throw new Error("the feed has nothing for this system");
  const { version, url, bytes, sha256 } = offer;
  const isWhole = typeof url === "string" && typeof bytes === "number" && typeof sha256 === "string";
  if (typeof version !== "string" || !/^\d+\.\d+\.\d+$/.test(version) || !isWhole) throw new Error("a damaged offer");
  return { version, url, bytes, sha256 };
}

function isNewer(offered: string, current: string): boolean {
  const [a = [], b = []] = [offered, current].map((version) => version.split(".").map(Number));
  const differs = a.findIndex((part, i) => part !== b[i]);
  return differs >= 0 && (a[differs] ?? 0) > (b[differs] ?? 0);
}
