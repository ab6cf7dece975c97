// A host that serves a data release to readers of the core: its store, its network and its bulk wakes, on a made-up clock.

import { b64url } from "../../src/bytes.ts";
import { API_ROOT } from "../../src/data/bathymetry/dataRoots.ts";
import type { PartContext } from "../../src/watch/context.ts";
import { BULK_SLICE_BYTES, ReleaseRead } from "../../src/watch/coreBlocks/releaseRead.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreLogRow, CoreRequest, HttpRequest } from "../../src/watch/request.ts";

/** By path under the data root. */
export type ServedFiles = ReadonlyMap<string, Uint8Array>;
export type StepReader = (context: PartContext, input: CoreInput) => void;
type Answer = { readonly [field: string]: unknown };

const isHttp = (request: CoreRequest): request is HttpRequest => request.kind === "http";

export class MadeDataHost {
  t = 1_767_225_600_000;
  m = 1_000;
  readonly store: Map<string, string>;
  readonly log: CoreLogRow[] = [];
  /** Every address asked for. */
  readonly asked: string[] = [];
  /** On the wire. */
  requests: HttpRequest[] = [];
  files: ServedFiles;
  /** Says otherwise than the server would. */
  answer: (path: string) => Answer | undefined = () => undefined;
  /** The store refuses the value. */
  refuses: (key: string, value: string) => boolean = () => false;
  /** Writes of the last step. */
  puts: string[] = [];
  release = new ReleaseRead();
  reader: StepReader = () => undefined;

  constructor(files: ServedFiles, store = new Map<string, string>()) {
    this.files = files;
    this.store = store;
  }

  /** The engine dies; what was on the wire is lost. */
  restart(): void {
    this.release = new ReleaseRead();
    this.requests = [];
    this.m = 1_000;
  }

  get context(): PartContext {
    return {
      t: this.t,
      m: this.m,
      kvGet: (key) => this.store.get(key),
      kvPut: (key, value) => {
        this.puts.push(key);
        if (typeof value === "string" && this.refuses(key, value)) return false;
        if (typeof value === "string") this.store.set(key, value);
        else this.store.delete(key);
        return true;
      },
      request: (request) => {
        if (!isHttp(request)) throw new Error(`not a read: ${request.kind}`);
        this.requests.push(request);
        this.asked.push(pathOf(request));
      },
      log: (kind, fields) => this.log.push({ ...fields, kind }),
    };
  }

  step(input: CoreInput = { kind: "wake" }): void {
    this.puts = [];
    this.release.budget = input.bulk === true ? BULK_SLICE_BYTES : 0;
    const { context } = this;
    this.release.step(context, input);
    this.reader(context, input);
    this.release.send(context);
  }

  command(type: string, fields: object = {}): void {
    this.step({ kind: "command", cmd: { type, ...fields } });
  }

  /** Answers what is on the wire. */
  serve(): void {
    const { requests } = this;
    this.requests = [];
    for (const request of requests) {
      const path = pathOf(request);
      this.step({ kind: "fetched", id: request.id, ...(this.answer(path) ?? fileAnswer(this.files.get(path))) });
    }
  }

  pass(ms: number): void {
    this.t += ms;
    this.m += ms;
  }

  /** Lets a time pass, a second at a time: a step, every answer, and bulk wakes as they are asked for. */
  run(ms = 20_000): void {
    for (let left = ms; left > 0; left -= 1_000) {
      this.pass(1_000);
      this.step();
      this.serve();
      for (let i = 0; i < 20 && this.release.bulk; i += 1) this.step({ kind: "wake", bulk: true });
    }
  }
}

function pathOf({ url }: HttpRequest): string {
  if (!url.startsWith(`${API_ROOT}/`)) throw new Error(`not under the data root: ${url}`);
  return url.slice(API_ROOT.length + 1);
}

export function fileAnswer(bytes: Uint8Array | undefined): Answer {
  return bytes ? { ok: true, status: 200, bin: b64url(bytes) } : { ok: false, status: 404 };
}
