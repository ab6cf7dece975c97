// One person as others see them.
import { asText, isRecord, listOf } from "../json.ts";

export interface ProfileCard {
  readonly id: string;
  readonly name: string | null;
  readonly about: string | null;
  /** Ids of photos; the first one is the face. */
  readonly photos: readonly string[];
  /** The boat that the person is aboard; its name is empty when it has none. */
  readonly aboard: { readonly vesselId: string; readonly name: string } | null;
  /** Whether the user may call this person. */
  readonly canCall: boolean;
}

/** Nothing unless it is somebody. */
export function parseProfileCard(value: unknown): ProfileCard | null {
  if (!isRecord(value) || typeof value.id !== "string") return null;
  const { id, name, about, photos, aboard, can_call } = value;
  const vesselId = isRecord(aboard) ? asText(aboard.vessel_id) : null;
  return {
    id,
    name: asText(name),
    about: asText(about),
    photos: listOf(photos).filter((photo) => typeof photo === "string"),
    aboard: isRecord(aboard) && vesselId !== null ? { vesselId, name: asText(aboard.name) ?? "" } : null,
    canCall: can_call === true,
  };
}
