// Who is aboard, who is captain and which vessel it is, read off the crew's document.
import type { Contacts } from "../../../contacts.ts";
import { deviceName, personName } from "../../../deviceNames.ts";
import { asText } from "../../../json.ts";
import { type DocCell, newerOptionalCell } from "./cell.ts";
import type { CrewDoc, CrewMember, VesselEdit } from "./crewDoc.ts";
import { compareHlc, type Hlc } from "./hlc.ts";
import { isVesselId } from "./memberCells.ts";

interface Member {
  readonly id: string;
  readonly joinedAt: Hlc;
  readonly status: DocCell<"active" | "left" | "removed">;
}

/** A document never changes, so what is asked of it many times a step is worked out once. */
const activeOf = new WeakMap<object, readonly Member[]>();
const vesselOf = new WeakMap<CrewDoc, CrewVessel | null>();

/** In the order in which they joined. */
export function activeMembers<M extends Member>({
  members,
}: {
  readonly members: Readonly<Record<string, M>>;
}): readonly M[] {
  const known = activeOf.get(members) as readonly M[] | undefined;
  if (known) return known;
  const active = Object.values(members)
    .filter(({ status }) => status.v === "active")
    .sort((a, b) => compareHlc(a.joinedAt, b.joinedAt) || (a.id < b.id ? -1 : 1));
  activeOf.set(members, active);
  return active;
}

/** Also one that is gone. */
export const memberOf = ({ members }: Pick<CrewDoc, "members">, id: string): CrewMember | undefined =>
  Object.hasOwn(members, id) ? members[id] : undefined;

/** One that left by itself still repeats its last press; who was removed has no say any more. */
export const wasRemoved = (doc: Pick<CrewDoc, "members">, id: string): boolean =>
  memberOf(doc, id)?.status.v === "removed";

/** Who removed this member; null: nobody, or the same person from another device. */
export function removedBy(doc: Pick<CrewDoc, "members">, id: string): string | null {
  const own = memberOf(doc, id);
  if (own?.status.v !== "removed") return null;
  const { by } = own.status;
  const account = own.account?.v;
  return account && memberOf(doc, by)?.account?.v === account ? null : by;
}

/** As said to a person: the member's name, else its device's. Empty for nobody. */
export function memberName(doc: Pick<CrewDoc, "members">, id: string): string {
  const member = memberOf(doc, id);
  return member ? personName(member.name.v) || deviceName(member.label?.v, member.deviceKind?.v) : "";
}

/** By its own word; who has not said is aboard. */
export const isAshore = (doc: Pick<CrewDoc, "members">, id: string): boolean =>
  memberOf(doc, id)?.aboard?.v?.ashore === true;

/** Who was named, while it is aboard; else who joined first. */
export function crewCaptainId(doc: Pick<CrewDoc, "members" | "captainId">): string {
  const active = activeMembers(doc);
  const named = doc.captainId.v;
  return active.some(({ id }) => id === named) ? named : (active[0]?.id ?? named);
}

/**
 * When the anchor was raised, wall ms; null while one is set. Older builds stamp a Raise right after the anchor that it
 * ended; the alarm that its device gave up with the anchor has the time of its clock.
 */
export function anchorRaisedT({ anchor, members }: RaisedDocument): number | null {
  if (anchor?.v !== null) return null;
  const alarm = Object.hasOwn(members, anchor.by) ? members[anchor.by]?.alarm : undefined;
  return Math.max(anchor.at.wall, alarm?.v === null ? alarm.at.wall : 0);
}

interface RaisedDocument {
  readonly anchor?: DocCell<unknown>;
  readonly members: Readonly<Record<string, { readonly alarm?: DocCell<unknown> }>>;
}

// ---- the vessel

export interface CrewVessel {
  readonly edit: VesselEdit;
  /** The member that wrote it, and when. */
  readonly by: string;
  readonly at: Hlc;
}

/** By what the server told any device. Null: she belongs to no account; undefined: nobody has said. */
export function crewVesselOwner({ members }: Pick<CrewDoc, "members">, vesselId: string): string | null | undefined {
  const owners = Object.values(members).flatMap(({ owner }) => (owner?.v.vessel === vesselId ? owner : []));
  return latestCell(owners)?.v.account;
}

/**
 * Whose she was for this account, by what the crew was told last. That she is the account's own counts as its own devices
 * were told it: they see to what follows.
 */
export function knownOwner({ members }: Pick<CrewDoc, "members">, vesselId: string, account: string): string | null {
  const told = Object.values(members).flatMap(({ owner, account: teller }) => {
    return owner?.v.vessel === vesselId && (owner.v.account !== account || teller?.v === account) ? owner : [];
  });
  return latestCell(told)?.v.account ?? null;
}

/** The owner's devices may edit her; one that nobody owns is the captain's. */
export function vesselEditor(doc: CrewDoc, vesselId: string, member: string): boolean {
  const owner = crewVesselOwner(doc, vesselId);
  return owner ? memberOf(doc, member)?.account?.v === owner : crewCaptainId(doc) === member;
}

/** The crew's vessel, by the latest edit of someone who may make one. */
export function crewVessel(doc: CrewDoc): CrewVessel | null {
  const known = vesselOf.get(doc);
  if (known !== undefined) return known;
  const vessel = findVessel(doc);
  vesselOf.set(doc, vessel);
  return vessel;
}

function findVessel(doc: CrewDoc): CrewVessel | null {
  const { captain: settings } = doc.settings;
  const { vesselId: id, vesselName, ...values } = settings?.v ?? {};
  if (!settings || !isVesselId(id)) return null;
  const edits = Object.values(doc.members).filter(({ vessel }) => vessel?.v.id === id);
  const captain = crewCaptainId(doc);
  const allowed = edits.filter((member) => member.id === captain || vesselEditor(doc, id, member.id));
  const edit = latestCell(allowed.map(({ vessel }) => vessel));
  if (edit) return { edit: edit.v, by: edit.by, at: edit.at };
  // Anybody may have named her; her values are the captain's.
  const named = latestCell(edits.map(({ vessel }) => vessel));
  return { edit: { id, name: named?.v.name ?? asText(vesselName) ?? "", values }, by: settings.by, at: settings.at };
}

const latestCell = <T>(cells: readonly (DocCell<T> | undefined)[]): DocCell<T> | undefined =>
  cells.reduce(newerOptionalCell, undefined);

/** Of a person with several devices, the details written last on any that is aboard. */
export function personContacts(doc: Pick<CrewDoc, "members">, member: string): Contacts | null {
  const own = memberOf(doc, member);
  const account = own?.account?.v;
  if (!account) return own?.contacts?.v ?? null;
  const devices = activeMembers(doc).filter((device) => device.account?.v === account);
  return latestCell(devices.map(({ contacts }) => contacts))?.v ?? null;
}
