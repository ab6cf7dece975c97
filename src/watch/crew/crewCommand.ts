// The commands whose type begins "crew.": what each brings, and how it is checked before anything happens.
import { type Contacts, parseContacts } from "../../contacts.ts";
import { cleanName } from "../../deviceNames.ts";
import { asText, isRecord, type JsonRecord, listOf } from "../../json.ts";
import { finiteOrNull } from "../../numbers.ts";
import { isSecureAddress } from "../host/secureAddress.ts";
import { type Backend, isSession, type Session } from "./account/session.ts";
import type { MediaSignal } from "./crewView.ts";
import { isTrackTime, parseTrackSpan, type TrackSpan } from "./document/boatTrack.ts";
import type { FromBow, VesselEdit } from "./document/crewDoc.ts";
import { isVesselEdit, parseFromBow } from "./document/memberCells.ts";
import { type CrewSilence, parseCrewSilence } from "./document/silenceRecords.ts";
import { cleanKind } from "./identity/selfRecord.ts";

/** Members, calls and streams go by their ids. One that names nobody is refused in words by who carries it out. */
interface CrewCommandFields {
  // This device and its person
  readonly "crew.person-name": { readonly name: string };
  readonly "crew.device-name": { readonly name: string };
  /** The page asked for the person's name. */
  readonly "crew.name-asked": NoFields;
  readonly "crew.contacts": { readonly contacts: Contacts };
  readonly "crew.device": { readonly kind: string };
  readonly "crew.track-share": { readonly on: boolean };
  readonly "crew.from-bow": { readonly fromBow: FromBow };

  // The account
  readonly "crew.backend": Backend;
  /** `signedOut`: by the user. A session that was lost ends no crew. */
  readonly "crew.session": { readonly session: Session | null; readonly signedOut: boolean };
  /** The page needs a fresh session soon. */
  readonly "crew.refresh-session": NoFields;

  // Who is of the crew
  /** The page came up: everything that waits for a way is tried now. */
  readonly "crew.hello": NoFields;
  readonly "crew.invite": NoFields;
  readonly "crew.join": { readonly code: string };
  readonly "crew.cancel-pairing": NoFields;
  /** The member that was refused may join as another device. */
  readonly "crew.replace-refused": { readonly id: string };
  /** A new crew of this device alone; without an id it has no vessel. */
  readonly "crew.start": { readonly vesselId: string | null; readonly name: string };
  readonly "crew.leave": NoFields;
  readonly "crew.remove": { readonly id: string };
  readonly "crew.disband": NoFields;
  readonly "crew.make-captain": { readonly id: string };
  readonly "crew.captain-settings": { readonly values: JsonRecord };
  readonly "crew.vessel": VesselEdit;

  // The anchor
  readonly "crew.raise": NoFields;
  readonly "crew.silence": { readonly silence: CrewSilence };

  // The boat's track; times are wall ms
  /** Switched on with a start, a new track begins there. */
  readonly "crew.track": { readonly on: boolean; readonly start?: number };
  /** The track began earlier. */
  readonly "crew.track-start": { readonly id: string; readonly start: number };
  /** The track goes on from now; nobody recorded it until `from`. `saved`: the page's copy of one long past. */
  readonly "crew.track-restart": { readonly id: string; readonly from: number; readonly saved: TrackSpan | null };
  /** A text for another page's history. */
  readonly "crew.history": { readonly to: string; readonly b: string };
  /** The page has all positions and texts up to these numbers. */
  readonly "crew.history-seen": { readonly startId: string; readonly fixes: number; readonly msgs: number };

  // Cameras
  readonly "crew.camera-share": { readonly on: boolean };
  /** `id`: of the stream. `offer`: the page's media offer. */
  readonly "crew.camera-watch": {
    readonly to: string;
    readonly id: string;
    readonly camera: string;
    readonly offer: string;
  };
  readonly "crew.camera-unwatch": { readonly to: string; readonly id: string };
  readonly "crew.signals-seen": { readonly n: number };

  // Calls; without an id the one in hand is meant
  readonly "crew.call-start": { readonly members: readonly string[] };
  readonly "crew.call-answer": { readonly id: string };
  readonly "crew.call-decline": { readonly id: string | null };
  readonly "crew.call-hangup": { readonly id: string | null };
  readonly "crew.call-media": { readonly id: string; readonly to: string; readonly media: MediaSignal };
  readonly "crew.call-media-seen": { readonly ids: readonly string[] };
  readonly "crew.ring-seen": { readonly id: string; readonly answered: boolean };
}

type NoFields = Readonly<Record<never, never>>;

export type CrewCommandType = keyof CrewCommandFields;

export type CrewCommand<Type extends CrewCommandType = CrewCommandType> = {
  readonly [T in Type]: { readonly type: T } & CrewCommandFields[T];
}[Type];

/** Reads the fields of each command; null for one that is malformed, which is dropped. */
export const CREW_COMMANDS: {
  readonly [Type in CrewCommandType]: (command: JsonRecord) => CrewCommandFields[Type] | null;
} = {
  "crew.person-name": ({ name }) => ({ name: cleanName(name) }),
  "crew.device-name": ({ name }) => ({ name: cleanName(name) }),
  "crew.name-asked": noFields,
  "crew.contacts": ({ contacts }) => ({ contacts: parseContacts(contacts) }),
  "crew.device": ({ kind }) => ({ kind: cleanKind(kind) }),
  "crew.track-share": switched,
  "crew.from-bow": (command) => {
    const fromBow = parseFromBow(command.fromBow);
    return fromBow && { fromBow };
  },

  "crew.backend": (command) => {
    const backend = texts(command, "url", "anonKey");
    return backend && isSecureAddress(backend.url) ? backend : null;
  },
  "crew.session": ({ session, signedOut }) => ({
    session: isSession(session) ? session : null,
    signedOut: signedOut === true,
  }),
  "crew.refresh-session": noFields,

  "crew.hello": noFields,
  "crew.invite": noFields,
  "crew.join": (command) => texts(command, "code"),
  "crew.cancel-pairing": noFields,
  "crew.replace-refused": named,
  "crew.start": ({ vesselId, name }) => ({ vesselId: asText(vesselId) || null, name: asText(name) ?? "" }),
  "crew.leave": noFields,
  "crew.remove": named,
  "crew.disband": noFields,
  "crew.make-captain": named,
  "crew.captain-settings": ({ values }) =>
    isRecord(values) || Array.isArray(values) ? { values: { ...values } } : null,
  "crew.vessel": ({ id, name, values, at }) => {
    const edit = {
      id,
      name: cleanName(name),
      values: isRecord(values) ? { ...values } : {},
      ...(typeof at === "string" && { at }),
    };
    return isVesselEdit(edit) ? edit : null;
  },

  "crew.raise": noFields,
  "crew.silence": (command) => {
    const silence = parseCrewSilence(command.silence);
    return silence && (silence.drag || silence.weather.length > 0) ? { silence } : null;
  },

  "crew.track": ({ on, start }) => ({ on: on === true, ...(isTrackTime(start) && { start }) }),
  "crew.track-start": ({ id, start }) => (isTrackTime(start) ? { id: asText(id) ?? "", start } : null),
  "crew.track-restart": ({ id, from, saved }) =>
    isTrackTime(from) ? { id: asText(id) ?? "", from, saved: parseTrackSpan(saved) } : null,
  "crew.history": (command) => texts(command, "to", "b"),
  "crew.history-seen": ({ startId, fixes, msgs }) =>
    typeof startId === "string" ? { startId, fixes: finiteOrNull(fixes) ?? 0, msgs: finiteOrNull(msgs) ?? 0 } : null,

  "crew.camera-share": switched,
  "crew.camera-watch": (command) => texts(command, "to", "id", "camera", "offer"),
  "crew.camera-unwatch": (command) => texts(command, "to", "id"),
  "crew.signals-seen": ({ n }) => ({ n: finiteOrNull(n) ?? 0 }),

  "crew.call-start": ({ members }) => ({ members: textsOf(members) }),
  "crew.call-answer": named,
  "crew.call-decline": ({ id }) => ({ id: asText(id) }),
  "crew.call-hangup": ({ id }) => ({ id: asText(id) }),
  "crew.call-media": (command) => {
    const call = texts(command, "id", "to");
    return call && isCallMedia(command.media) ? { ...call, media: command.media } : null;
  },
  "crew.call-media-seen": ({ ids }) => ({ ids: textsOf(ids) }),
  "crew.ring-seen": ({ id, answered }) => ({ id: asText(id) ?? "", answered: answered === true }),
};

/** Null for a command that is malformed, or none of the crew's. */
export function readCrewCommand(command: JsonRecord): CrewCommand | null {
  const { type } = command;
  if (!isCrewCommandType(type)) return null;
  const fields = CREW_COMMANDS[type](command);
  // The table gives each type its own fields; the compiler loses that pairing here.
  return fields && ({ type, ...fields } as CrewCommand);
}

const isCrewCommandType = (type: unknown): type is CrewCommandType =>
  typeof type === "string" && Object.hasOwn(CREW_COMMANDS, type);

function noFields(): NoFields {
  return {};
}

function switched({ on }: JsonRecord): { on: boolean } | null {
  return typeof on === "boolean" ? { on } : null;
}

function named({ id }: JsonRecord): { id: string } {
  return { id: asText(id) ?? "" };
}

/** These fields, when all of them are texts. */
function texts<Field extends string>(command: JsonRecord, ...fields: readonly Field[]): Record<Field, string> | null {
  if (!fields.every((field) => typeof command[field] === "string")) return null;
  return Object.fromEntries(fields.map((field) => [field, command[field]])) as Record<Field, string>;
}

const textsOf = (value: unknown): string[] => listOf(value).filter((item) => typeof item === "string");

export const isCallMedia = (value: unknown): value is MediaSignal => isRecord(value) && typeof value.t === "string";
