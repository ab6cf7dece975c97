// What this device's judges hear of its crew: the others' positions, and their Raises and Silences.
import { asText, isRecord } from "../../json.ts";
import { finiteOrNull, isFiniteNumber } from "../../numbers.ts";
import { type CrewSilence, parseCrewSilence } from "./document/silenceRecords.ts";

export type CrewFact = CrewFixFact | CrewRaiseFact | CrewSilenceFact;

/** A position that a member gave, young enough to be judged. */
export interface CrewFixFact {
  readonly kind: "crew-fix";
  /** The member's id. */
  readonly from: string;
  /** The member's own GPS, or the boat's that it relays. */
  readonly source: "device" | "boat";
  readonly lat: number;
  readonly lon: number;
  readonly acc: number | null;
  readonly sog: number | null;
  readonly cog: number | null;
  readonly hdg: number | null;
  /** GPS time; null where nobody knows it. */
  readonly observedAt: number | null;
  readonly ageMs: number;
}

interface Press {
  readonly from: string;
  /** The member's name as said to a person. */
  readonly name: string;
  /** When it was pressed, on this device's wall clock. */
  readonly at: number;
}

export interface CrewRaiseFact extends Press {
  readonly kind: "crew-raise";
  /** The names of the anchors that it ends. Absent: of all that were set before it. */
  readonly ends?: readonly string[];
}

export interface CrewSilenceFact extends Press {
  readonly kind: "crew-silence";
  readonly silence: CrewSilence;
  /** It was read in the crew's record long after it was pressed. */
  readonly late?: boolean;
}

/** A fact that a debugging page gives, or null for what is none. */
export function readCrewFact(value: unknown): CrewFact | null {
  if (!isRecord(value)) return null;
  const { kind, at, lat, lon, ageMs } = value;
  const from = asText(value.from) ?? "";
  if (kind === "crew-fix") {
    if (!isFiniteNumber(lat) || !isFiniteNumber(lon) || !isFiniteNumber(ageMs)) return null;
    const measures = { acc: finiteOrNull(value.acc), sog: finiteOrNull(value.sog), cog: finiteOrNull(value.cog) };
    const source = value.source === "boat" ? "boat" : "device";
    const observedAt = finiteOrNull(value.observedAt);
    return { kind, from, source, lat, lon, ...measures, hdg: finiteOrNull(value.hdg), observedAt, ageMs };
  }
  if (!isFiniteNumber(at)) return null;
  const press = { from, name: asText(value.name) ?? "", at };
  if (kind === "crew-raise") return { kind, ...press };
  const silence = kind === "crew-silence" ? parseCrewSilence(value.silence) : null;
  if (silence === null) return null;
  return { kind: "crew-silence", ...press, silence, ...(value.late === true && { late: true }) };
}
