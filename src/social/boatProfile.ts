// What a boat tells of herself to whoever sees her.
import { t } from "../i18n/index.ts";
import { asText, isRecord, listOf, recordsOf } from "../json.ts";

export interface BoatPerson {
  readonly id: string;
  readonly name: string | null;
  /** The face's id. */
  readonly photo: string | null;
}

export interface BoatOwner extends BoatPerson {
  /** The boat that the owner is aboard now. */
  readonly aboard: { readonly vesselId: string; readonly name: string } | null;
}

export interface BoatProfile {
  readonly name: string;
  readonly about: string | null;
  /** Ids; the first one is her picture. */
  readonly photos: readonly string[];
  readonly people: readonly BoatPerson[];
  /** Whether she shows where she has been. */
  readonly journey: boolean;
  readonly owner: BoatOwner | null;
}

const personOf = (value: unknown): BoatPerson | null =>
  isRecord(value) && typeof value.id === "string"
    ? { id: value.id, name: asText(value.name), photo: asText(value.photo) }
    : null;

function ownerOf(value: unknown): BoatOwner | null {
  const person = personOf(value);
  if (!person || !isRecord(value)) return null;
  const { aboard } = value;
  const vesselId = isRecord(aboard) ? asText(aboard.vessel_id) : null;
  const name = isRecord(aboard) ? asText(aboard.name) : null;
  return { ...person, aboard: vesselId === null ? null : { vesselId, name: name?.trim() || t("social.boat.unnamed") } };
}

/** Nothing for a boat that shows the user nothing. */
export function parseBoatProfile(value: unknown): BoatProfile | null {
  if (!isRecord(value)) return null;
  const about = asText(value.about);
  return {
    name: asText(value.name)?.trim() || t("social.boat.unnamed"),
    about: about?.trim() ? about : null,
    photos: listOf(value.photos).filter((photo) => typeof photo === "string"),
    people: recordsOf(value.people).flatMap((person) => personOf(person) ?? []),
    journey: value.journey === true,
    owner: ownerOf(value.owner),
  };
}
