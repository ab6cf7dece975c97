// What a phone records of the track while no page is there: positions and instrument rows, for the page to take over.
import { mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../src/errorMessage.ts";
import { type JsonRecord, listOf } from "../../src/json.ts";
import type { TrackRows } from "../../src/phone/phoneMessages.ts";
import { LOG_LIMITS } from "../../src/watch/host/log/logLimits.ts";
import { appendWhole } from "./appendWhole.ts";

/** The most that the page takes at a time. */
const PART_CHARS = 256 * 1024;
/** One for each day. They are counted, not aged: a clock that was wrong for a moment must not make them old. */
const FILES_MAX = LOG_LIMITS.keepMs / 86_400_000 + 1;

export interface PhoneTrackOptions {
  /** The log policy. */
  readonly ask: (request: JsonRecord) => unknown;
  readonly folder: string;
  readonly now: () => number;
  readonly warn: (words: string) => void;
}

export class PhoneTrack {
  private readonly options: PhoneTrackOptions;
  /** The one that is written, or the empty text. */
  private file = "";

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
    const [marked = "", at = "0"] = mark?.split(" ") ?? [];
    const all = this.files();
    // Of a file that is gone, all others are newer.
    const found = all.indexOf(marked);
    const [file, next] = all.slice(Math.max(0, found));
    if (file === undefined) return { lines: [], mark: "", more: false };
    const from = found < 0 ? 0 : Number(at);
    const text = readFileSync(join(this.options.folder, file), "utf8");
    const cut = text.lastIndexOf("\n", from + PART_CHARS) + 1;
    const end = Math.max(from, cut);
    const lines = text.slice(from, end).split("\n").slice(0, -1);
    const isRead = end >= text.length;
    const isNext = isRead && next !== undefined;
    return { lines, mark: isNext ? `${next} 0` : `${file} ${end}`, more: isNext || !isRead };
  }

  /** A track that cannot be written never stops the watch. */
  private append(lines: readonly string[]): void {
    if (lines.length === 0) return;
    const { folder, warn } = this.options;
    try {
      appendWhole(join(folder, this.fileOfToday()), `${lines.join("\n")}\n`);
    } catch (error) {
      warn(`the track was not written: ${errorMessage(error)}`);
    }
  }

  /** Always the newest one, also after the clock was set back: the page has read the others. */
  private fileOfToday(): string {
    const day = new Date(this.options.now()).toISOString().slice(0, 10);
    if (this.file.endsWith(`-${day}`)) return this.file;
    const files = this.files();
    const last = files.at(-1) ?? "";
    const number = Number.parseInt(last, 10) || 0;
    this.file = last.endsWith(`-${day}`) ? last : `${String(number + 1).padStart(6, "0")}-${day}`;
    for (const old of files.slice(0, -FILES_MAX)) rmSync(join(this.options.folder, old));
    return this.file;
  }

  private files(): string[] {
    return readdirSync(this.options.folder).sort();
  }
}
