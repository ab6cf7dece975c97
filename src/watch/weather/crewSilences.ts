// Silences of single warnings, pressed here or by the crew: the same warning sounds on no device again while it goes on.
import { asText, isRecord, listOf } from "../../json.ts";
import { WATCH_WEATHER_THRESHOLDS as LIMITS } from "./thresholds.ts";

/** In text order. */
const STAGES = ["audible", "near", "soon"] as const;
export type WarningStage = (typeof STAGES)[number];
/** One to three, each once, in text order. */
export type StageList = readonly WarningStage[];
/** The stage of a warning that sounded. */
export const AUDIBLE_STAGE: StageList = ["audible"];

export const CELL = /^[A-Za-z0-9_.:-]{1,64}$/;
const SILENCES_MAX = 32;
const LAPSE_MS = LIMITS.warningClearMin * 60_000;

/** The silence of one warning, as commands and the crew carry it. */
export interface WeatherSilence {
  readonly k: "warning";
  /** The id of the warning's squall edge. */
  readonly cell: string;
  readonly stage: StageList;
}

interface KeptSilence {
  readonly cell: string;
  readonly stage: StageList;
  /** "here", or the id of the crew member who pressed it. */
  readonly by: string;
  /** When it was last pressed, or its warning last seen. Wall ms. */
  readonly seenMs: number;
}

export function parseStage(value: unknown): StageList | null {
  if (!Array.isArray(value) || value.length < 1 || value.length > STAGES.length) return null;
  const stages = STAGES.filter((stage) => value.includes(stage));
  return value.every((word) => stages.some((stage) => stage === word)) ? stages : null;
}

const sameStage = (a: StageList, b: StageList): boolean =>
  a.length === b.length && a.every((stage, i) => stage === b[i]);

export const warningEvent = (cell: string, stage: StageList): WeatherSilence => ({
  k: "warning",
  cell,
  stage: STAGES.filter((word) => stage.includes(word)),
});

export class CrewSilences {
  /** The one taken first comes first. */
  private kept: readonly KeptSilence[] = [];

  /** Takes what is well-formed of a list of silences. Answers how many were. */
  take(events: unknown, by: string, wall: number): number {
    let taken = 0;
    for (const event of listOf(events)) {
      if (!isRecord(event) || event.k !== "warning") continue;
      const cell = asText(event.cell);
      const stage = parseStage(event.stage);
      if (cell === null || !CELL.test(cell) || stage === null) continue;
      this.keep(cell, stage, by, wall);
      taken += 1;
    }
    return taken;
  }

  private keep(cell: string, stage: StageList, by: string, wall: number): void {
    this.lapse(wall);
    const isHeld = (silence: KeptSilence) => silence.cell === cell && sameStage(silence.stage, stage);
    if (this.kept.some(isHeld)) this.refresh(isHeld, wall);
    else this.kept = [...this.kept.slice(1 - SILENCES_MAX), { cell, stage, by, seenMs: wall }];
  }

  /** Who silenced that warning in all of these stages. */
  covers(cell: string, stage: StageList, wall: number): string | null {
    this.lapse(wall);
    const isCovering = (silence: KeptSilence) =>
      silence.cell === cell && stage.every((word) => silence.stage.includes(word));
    return this.kept.find(isCovering)?.by ?? null;
  }

  /** The warning of that cell goes on, and so do its silences. */
  warned(cell: string | null, wall: number): void {
    this.refresh((silence) => silence.cell === cell, wall);
  }

  private refresh(isMeant: (silence: KeptSilence) => boolean, wall: number): void {
    this.kept = this.kept.map((silence) =>
      isMeant(silence) ? { ...silence, seenMs: Math.max(silence.seenMs, wall) } : silence,
    );
  }

  private lapse(wall: number): void {
    this.kept = this.kept.filter(({ seenMs }) => wall - seenMs < LAPSE_MS);
  }
}
