// Who sees a boat: her owner's choice, and what it means now, as the backend counts it.
import { asText, isRecord, recordsOf } from "../json.ts";
import type { ReadState } from "../latestRead.ts";
import { finiteOrNull } from "../numbers.ts";
import { timeOf } from "./liveBoat.ts";
import { SHARES, type Share } from "./sharingRules.ts";

export interface SharingPerson {
  readonly id: string;
  readonly name: string | null;
}

export interface AudienceFlotilla {
  readonly id: string;
  readonly name: string;
  /** Of others. */
  readonly boats: number;
}

export interface SharingStatus {
  readonly share: Share;
  /** Who sees her now. */
  readonly audience: {
    /** Others of her crew, and the name where it is one alone. */
    readonly crew: number;
    readonly crewName: string | null;
    readonly friends: number;
    readonly flotillas: readonly AudienceFlotilla[];
  };
  readonly owner: SharingPerson | null;
  /** The accounts aboard, the own one among them. */
  readonly by: readonly SharingPerson[];
  /** From other sailors, after reports. */
  readonly hidden: boolean;
  readonly live: boolean;
  /** When she was last seen, and until when she stays on others' charts, wall ms. */
  readonly seenAt: number | null;
  readonly until: number | null;
  /** The user may choose. */
  readonly editor: boolean;
}

/** Counts may come as texts. */
const countOf = (value: unknown): number => finiteOrNull(Number(value ?? 0)) ?? 0;

const personOf = (value: unknown): readonly SharingPerson[] =>
  isRecord(value) && typeof value.id === "string" ? [{ id: value.id, name: asText(value.name)?.trim() || null }] : [];

/** Null: she has none. */
export function parseSharingStatus(value: unknown): SharingStatus | null {
  if (!isRecord(value)) return null;
  const audience = isRecord(value.audience) ? value.audience : {};
  return {
    share: SHARES.find((share) => share === value.share) ?? "friends",
    audience: {
      crew: countOf(audience.crew),
      crewName: asText(audience.crew_name),
      friends: countOf(audience.friends),
      flotillas: recordsOf(audience.flotillas).flatMap(({ id, name, boats }) =>
        typeof id === "string" ? [{ id, name: asText(name) ?? "", boats: countOf(boats) }] : [],
      ),
    },
    owner: personOf(value.owner)[0] ?? null,
    by: recordsOf(value.by).flatMap(personOf),
    hidden: value.hidden === true,
    live: value.live === true,
    seenAt: timeOf(value.seen_at),
    until: timeOf(value.until),
    editor: value.editor === true,
  };
}

/** What one line says of a boat's sharing: `boatShareLine` words it. */
export type ShareLine =
  | { readonly k: "checking" | "failed" | "otherCrew" }
  | {
      readonly k: "shown";
      readonly to: Share;
      readonly hidden: boolean;
      readonly live: boolean;
      readonly seenAt: number | null;
      /** Somebody else chooses. */
      readonly owner: boolean;
      /** When that was, wall ms, where it could not be read again; null: it is so now. */
      readonly readAt: number | null;
    };

/** A boat that the backend does not know yet begins as shown to boats nearby. */
export function shareLineOf(state: ReadState, status: SharingStatus | null, readAt: number | null = null): ShareLine {
  if (state !== "ready") return { k: state === "failed" ? "failed" : "checking" };
  const { share = "nearby", hidden = false, live = false, seenAt = null, editor = true } = status ?? {};
  return { k: "shown", to: share, hidden, live, seenAt, owner: !editor, readAt };
}
