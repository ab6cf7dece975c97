// Keeps the session in cookies: browsers drop a page's storage sooner than its cookies.
// A long value is spread over several. A mark tells that the session was removed here, so that no older copy revives it.
import { b64url, fromB64url, fromUtf8, utf8 } from "../../src/bytes.ts";
import { type DeviceTexts, deviceTexts } from "../platform/deviceTexts.ts";

/** Browsers take 4096 bytes for a cookie with its name and attributes. */
const CHUNK = 3200;
const KEPT_S = 400 * 24 * 3600;
/** Tells a whole value from one of which the last cookies are missing. */
const END = ".";

/** What is used of the document. */
export interface CookieJar {
  cookie: string;
}

export interface SessionCookieOptions {
  /** Keeps a copy in the page's storage as well. */
  readonly mirror?: boolean;
  readonly jar?: CookieJar;
  readonly store?: DeviceTexts;
  readonly secure?: boolean;
}

export class CookieSessionStorage {
  private readonly mirror: boolean;
  private readonly jar: CookieJar;
  private readonly store: DeviceTexts;
  private readonly attributes: string;

  constructor({
    mirror = false,
    jar = document,
    store = deviceTexts,
    secure = location.protocol === "https:",
  }: SessionCookieOptions = {}) {
    this.mirror = mirror;
    this.jar = jar;
    this.store = store;
    this.attributes = `; path=/; samesite=lax${secure ? "; secure" : ""}`;
  }

  getItem(key: string): string | null {
    const chunks = this.chunksOf(key);
    const value = decoded(chunks.join(""));
    if (!this.mirror) this.store.removeItem(key);
    if (value !== null) return value;
    this.deleteChunks(key, 0);
    if (this.cookies().has(removedMark(key))) {
      this.store.removeItem(key);
      return null;
    }
    const copy = this.mirror ? this.store.getItem(key) : null;
    if (copy !== null) this.setItem(key, copy);
    return copy;
  }

  setItem(key: string, value: string): void {
    const text = b64url(utf8(value)) + END;
    const count = Math.ceil(text.length / CHUNK);
    for (let i = 0; i < count; i++) this.write(chunkName(key, i), text.slice(i * CHUNK, (i + 1) * CHUNK));
    this.deleteChunks(key, count);
    if (this.cookies().has(removedMark(key))) this.erase(removedMark(key));
    if (this.mirror) this.store.setItem(key, value);
    else this.store.removeItem(key);
  }

  removeItem(key: string): void {
    this.deleteChunks(key, 0);
    this.write(removedMark(key), "1");
    this.store.removeItem(key);
  }

  private chunksOf(key: string): string[] {
    const cookies = this.cookies();
    const chunks: string[] = [];
    for (let chunk = cookies.get(chunkName(key, 0)); chunk !== undefined; ) {
      chunks.push(chunk);
      chunk = cookies.get(chunkName(key, chunks.length));
    }
    return chunks;
  }

  /** All from this one on, also behind a gap. */
  private deleteChunks(key: string, from: number): void {
    const prefix = chunkName(key, "");
    for (const name of this.cookies().keys()) {
      if (name.startsWith(prefix) && Number(name.slice(prefix.length)) >= from) this.erase(name);
    }
  }

  private cookies(): Map<string, string> {
    const pairs = this.jar.cookie.split("; ").filter((pair) => pair !== "");
    return new Map(
      pairs.map((pair) => {
        const at = pair.indexOf("=");
        return [pair.slice(0, at), pair.slice(at + 1)];
      }),
    );
  }

  private write(name: string, value: string): void {
    this.jar.cookie = `${name}=${value}; max-age=${KEPT_S}${this.attributes}`;
  }

  private erase(name: string): void {
    this.jar.cookie = `${name}=; max-age=0${this.attributes}`;
  }
}

const baseName = (key: string): string => key.replace(/[^\w-]/g, "-");
const chunkName = (key: string, index: number | ""): string => `${baseName(key)}.${index}`;
const removedMark = (key: string): string => `${baseName(key)}-removed`;

function decoded(text: string): string | null {
  if (!text.endsWith(END)) return null;
  try {
    return fromUtf8(fromB64url(text.slice(0, -END.length)));
  } catch {
    return null;
  }
}
