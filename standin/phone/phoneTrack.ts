// What a phone records of the track while no page is there: positions and instrument rows, for the page to take over.
import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { type JsonRecord, listOf } from "../../src/json.ts";
import type { TrackRows } from "../../src/native/phone/phoneMessages.ts";
import { LOG_LIMITS } from "../../src/watch/host/log/logLimits.ts";

/** The most that the page takes at a time. */
const PART_CHARS = 256 * 1024;

export interface PhoneTrackOptions {
  /** The log policy. */
  readonly ask: (request: JsonRecord) => unknown;
  readonly folder: string;
  readonly now: () => number;
}

export class PhoneTrack {
  private readonly options: PhoneTrackOptions;
  private day = "";

  constructor(options: PhoneTrackOptions) {
    this.options = options;
    mkdirSync(options.folder, { recursive: true, mode: 0o700 });
  }

  /** `fix`: as the core has it. `tag`: what the core says of the track. */
  position(fix: object, tag: string | null): void {
    this.append([String(this.options.ask({ op: "track.row", fix, tag }))]);
  }

  /** `input`: the instruments of a new watch state, or that they begin anew. */
  instruments(input: JsonRecord): void {
    const rows = listOf(this.options.ask({ op: "observations", input }));
    this.append(rows.map((row) => JSON.stringify(row)));
  }

  /** What was written behind a mark, which an earlier answer gave. */
  rows(mark: string | null): TrackRows {
    const [markedDay = "", at = "0"] = mark?.split(" ") ?? [];
    const days = this.days().filter((day) => day >= markedDay);
    const [day = markedDay] = days;
    const from = day === markedDay ? Number(at) : 0;
    const text = days.length === 0 ? "" : readFileSync(join(this.options.folder, day), "utf8");
    const cut = text.lastIndexOf("\n", from + PART_CHARS) + 1;
    const end = Math.max(from, cut);
    const lines = text.slice(from, end).split("\n").slice(0, -1);
    const isDone = end >= text.length && days.length <= 1;
    // The next day's file begins at its beginning.
    const next = end >= text.length ? days[1] : undefined;
    return { lines, mark: next === undefined ? `${day} ${end}` : `${next} 0`, more: !isDone };
  }

  private append(lines: readonly string[]): void {
    if (lines.length === 0) return;
    const { folder, now } = this.options;
    const day = new Date(now()).toISOString().slice(0, 10);
    if (day !== this.day) this.forgetOld();
    this.day = day;
    appendFileSync(join(folder, day), `${lines.join("\n")}\n`, { mode: 0o600 });
  }

  private forgetOld(): void {
    const oldest = new Date(this.options.now() - LOG_LIMITS.keepMs).toISOString().slice(0, 10);
    for (const day of this.days()) if (day < oldest) rmSync(join(this.options.folder, day));
  }

  private days(): string[] {
    return readdirSync(this.options.folder).sort();
  }
}
