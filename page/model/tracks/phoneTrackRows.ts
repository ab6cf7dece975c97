// Takes over what a phone recorded of the track while no page was there.
import { asText, isRecord, parseJson, recordOf } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { readFixLine } from "../../../src/track/hostFixLine.ts";
import type { ObservationSeries } from "../../../src/track/observationSeries.ts";
import type { ObservationRow } from "../../../src/track/observations/hostObservations.ts";
import type { RawFix } from "../../../src/track/trackFix.ts";
import { readTrackTag } from "../../../src/watch/trackState.ts";
import { inTime, type NativeHost } from "../../platform/nativeHost.ts";
import type { TextCell } from "./trackUploader.ts";

/** A read that never ended would keep every later one from beginning. */
const ANSWER_MS = 30_000;

export interface PhoneTrackHost {
  readonly host: Pick<NativeHost, "call">;
  /** Adds positions of this device. Answers whether they stand. */
  readonly keep: (fixes: readonly RawFix[]) => Promise<boolean>;
  readonly observed: (series: ObservationSeries) => void;
  /** Up to where the phone's rows were taken over. */
  readonly mark: TextCell;
}

export class PhoneTrackRows {
  private readonly host: PhoneTrackHost;
  private isReading = false;

  constructor(host: PhoneTrackHost) {
    this.host = host;
  }

  /** What does not stand here stays with the phone for the next time. */
  async read(): Promise<void> {
    if (this.isReading) return;
    this.isReading = true;
    try {
      while (await this.readPart()) {
        // There is more.
      }
    } catch (error) {
      console.warn("the phone's track:", error);
    } finally {
      this.isReading = false;
    }
  }

  private async readPart(): Promise<boolean> {
    const { host, keep, observed, mark } = this.host;
    const before = mark.get();
    const answer = recordOf(await inTime(host.call("track.rows", { mark: before }), ANSWER_MS));
    const lines = Array.isArray(answer.lines) ? answer.lines.filter((line) => typeof line === "string") : [];
    const next = asText(answer.mark);
    if (next === null || next === before) return false;
    const fixes = lines.flatMap((line) => fixOf(line) ?? []);
    if (fixes.length > 0 && !(await keep(fixes))) return false;
    const rows = lines.map(parseJson).filter(isObservation);
    observed({
      frames: rows.flatMap((row) => (row.kind === "frame" ? row.frame : [])),
      depths: rows.flatMap((row) => (row.kind === "depth" ? row.depth : [])),
      events: rows.flatMap((row) => (row.kind === "event" ? row.event : [])),
    });
    mark.set(next);
    return answer.more === true;
  }
}

function fixOf(line: string): RawFix | undefined {
  const read = readFixLine(line);
  if (read === undefined) return undefined;
  const { tag, ...fix } = read;
  return { ...fix, ...readTrackTag(tag) };
}

/** Its own part is a record with a time; the store checks and rounds the rest. */
function isObservation(row: unknown): row is ObservationRow {
  if (!isRecord(row) || typeof row.kind !== "string") return false;
  const part = row[row.kind];
  return isRecord(part) && isFiniteNumber(part.t);
}
