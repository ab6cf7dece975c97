// Answers as the data service does, without a network: static files of the sample, and weather and relief as they are
// asked for. Tests switch on what can go wrong.
import { utf8 } from "../../src/bytes.ts";
import type { ReleaseFiles } from "./release.ts";
import { RELIEF_ROOT, reliefTile } from "./relief.ts";
import { RELEASES, type ReleaseName, sampleData } from "./sampleData.ts";
import { MadeSquall, WEATHER_ROOT } from "./weather.ts";

/**
 * slow: the answer comes after `slowMs`. missing: 404. unavailable: 503. damaged: one byte is another. short: the last
 * byte is missing. endless: the answer goes on for ever. off: nobody answers.
 */
export type DataFault = "slow" | "missing" | "unavailable" | "damaged" | "short" | "endless" | "off";

export interface ServedAnswer {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array;
}

const MANIFEST = "blocks/v1/manifest.json";
/** Every build may still use the services. */
const VERSION = { path: "version.json", text: '{"minBuild":0}' };
const TYPES: Readonly<Record<string, string>> = { json: "application/json", png: "image/png", gz: "application/gzip" };
/** Names that tell the content: another content has another name. */
const FIXED = /-[0-9a-f]{12,16}\.(?:json|pmtiles|tsv\.gz)$/;
const NOTHING = new Uint8Array();

export class DataService {
  /** The one that is published now. */
  release: ReleaseName = "first";
  fault: DataFault | undefined;
  /** The fault concerns only paths that match. */
  faulty = /^/;
  slowMs = 3000;
  readonly #files: ReleaseFiles;
  readonly #weather: MadeSquall;

  constructor(startMs = Date.now(), files = sampleData()) {
    this.#files = files;
    this.#weather = new MadeSquall(startMs);
  }

  /** The fault that a path suffers from now. */
  faultOf(path: string): DataFault | undefined {
    return this.faulty.test(path) ? this.fault : undefined;
  }

  /** `path` is relative to the data root, `range` the header's value. Time passes only for whoever sends the answer. */
  answer(path: string, range?: string, nowMs = Date.now()): ServedAnswer {
    const fault = this.faultOf(path);
    if (fault === "unavailable") return plain(503);
    const found = fault === "missing" ? undefined : this.#find(path, nowMs);
    if (!found) return plain(404);
    const headers = {
      "accept-ranges": "bytes",
      "content-type": TYPES[path.slice(path.lastIndexOf(".") + 1)] ?? "application/octet-stream",
      "cache-control": FIXED.test(path) && !fault ? "public, max-age=31536000, immutable" : "no-store",
    };
    return cutOut({ status: 200, headers, body: spoilt(found, fault, FIXED.test(path)) }, range);
  }

  #find(path: string, nowMs: number): Uint8Array | undefined {
    if (path === MANIFEST) return this.#files.get(`blocks/v1/${RELEASES[this.release].manifest}`);
    if (path === VERSION.path) return utf8(VERSION.text);
    if (path.startsWith(`${WEATHER_ROOT}/`)) {
      const text = this.#weather.document(path.slice(WEATHER_ROOT.length + 1), nowMs);
      return text === undefined ? undefined : utf8(text);
    }
    const relief = /^(\d+)\/(\d+)\/(\d+)\.png$/.exec(
      path.startsWith(`${RELIEF_ROOT}/`) ? path.slice(RELIEF_ROOT.length + 1) : "",
    );
    if (relief) return reliefTile(Number(relief[1]), Number(relief[2]), Number(relief[3]));
    return this.#files.get(path);
  }
}

const plain = (status: number): ServedAnswer => ({ status, headers: { "cache-control": "no-store" }, body: NOTHING });

/** What no hash protects is damaged where every reader notices it: a letter in a name would be another name. */
function spoilt(bytes: Uint8Array, fault: DataFault | undefined, hasHash: boolean): Uint8Array {
  if (fault === "short") return bytes.subarray(0, -1);
  if (fault !== "damaged") return bytes;
  const copy = bytes.slice();
  const at = hasHash ? copy.length >> 1 : 0;
  copy[at] = (copy[at] ?? 0) ^ 1;
  return copy;
}

/** The part of an answer that a range asks for. Only one range at a time is understood, as by most servers of files. */
function cutOut(answer: ServedAnswer, range: string | undefined): ServedAnswer {
  const [, first = "", last = ""] = /^bytes=(\d*)-(\d*)$/.exec(range ?? "") ?? [];
  if (first === "" && last === "") return answer;
  const { length } = answer.body;
  const from = first === "" ? Math.max(0, length - Number(last)) : Number(first);
  const to = first === "" || last === "" ? length : Math.min(length, Number(last) + 1);
  const given = from < to ? `${from}-${to - 1}` : "*";
  const headers = { ...answer.headers, "content-range": `bytes ${given}/${length}` };
  return from < to
    ? { status: 206, headers, body: answer.body.subarray(from, to) }
    : { status: 416, headers, body: NOTHING };
}
