// What the core itself reads of an input, whatever part the input is for.
import { listOf } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import type { StepClock } from "../context.ts";
import { type CrewFact, readCrewFact } from "../crew/crewFacts.ts";
import type { CoreCommand, CoreInput } from "../input.ts";
import type { CoreLogRow } from "../request.ts";

export const inputKind = (input: CoreInput): string => (typeof input.kind === "string" ? input.kind : "unknown");

/** The step's clock, or null when the input lacks one of its times: then nothing that owns time runs. */
export function clockOf({ t, m, z }: CoreInput): StepClock | null {
  if (!isFiniteNumber(t) || !isFiniteNumber(m)) return null;
  return isFiniteNumber(z) ? { t, m, z } : { t, m };
}

/**
 * The input as of the moment it is stepped: one that waited in the host's queue is judged at the time it runs, while a
 * sentence keeps the time at which it was received.
 */
export function caughtUp(input: CoreInput): CoreInput {
  const lagMs = Math.max(0, input.host?.coreLagMs ?? 0);
  if (lagMs === 0) return input;
  const { t, m, kind, receivedAt = t } = input;
  return {
    ...input,
    ...(t !== undefined && { t: t + lagMs }),
    ...(m !== undefined && { m: m + lagMs }),
    ...(kind === "nmea" && receivedAt !== undefined && { receivedAt }),
  };
}

/** The input's command if it is of that type. */
export function commandOf(input: CoreInput, type: string): CoreCommand | null {
  if (input.kind !== "command") return null;
  const { cmd } = input;
  return cmd?.type === type ? cmd : null;
}

/** What the host reports goes into the log as it stands. */
export function hostLogRows({ kind, host, power: _, ...fields }: CoreInput): CoreLogRow[] {
  if (kind !== "host") return [];
  const event = typeof fields.event === "string" ? fields.event : "event";
  return [{ ...fields, ...(host && { host }), kind: `host-${event}` }];
}

/** The wake that a debugging page asked for. */
export function wakeFromCommand(input: CoreInput): number | null {
  const wakeAt = commandOf(input, "watch-core.debug-wake")?.wakeAt;
  return isFiniteNumber(wakeAt) ? wakeAt : null;
}

/** Facts that a debugging page gives as if the crew had sent them. */
export const debugCrew = (input: CoreInput): CrewFact[] =>
  listOf(commandOf(input, "watch-core.debug-crew")?.requests)
    .map(readCrewFact)
    .filter((fact) => fact !== null);
