// Writes changes of the crew's document, and keeps this device's entry as the device is.
import { stableStringify } from "../../../../canonicalText.ts";
import { NO_CONTACTS } from "../../../../contacts.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { OwnWatches } from "../../../core/crewContracts.ts";
import { batteryWorth } from "../../../power/battery.ts";
import type { SwingGrid } from "../../../swing/swingGrids.ts";
import { sessionAccount } from "../../account/session.ts";
import type { DocCell } from "../../document/cell.ts";
import { CREW_DOC_LIMITS, type CrewDoc, type CrewMember } from "../../document/crewDoc.ts";
import { activeMembers, memberOf } from "../../document/crewRoles.ts";
import type { AllCellValues, MemberCellName } from "../../document/memberCells.ts";
import type { PatchOrMake } from "../../document/replica.ts";
import { crewOf, type Link } from "../linkState.ts";

export interface OwnFields {
  /** The values that were found equal to their cells: nothing is compared again while both are the same objects. */
  readonly equal: Map<MemberCellName, { readonly value: unknown; readonly cell: DocCell<unknown> | undefined }>;
  /** The swings last written. They are not written again, since the document keeps those of a few members alone. */
  swingWritten: readonly SwingGrid[] | null;
}

export const newOwnFields = (): OwnFields => ({ equal: new Map(), swingWritten: null });

type WritingLink = Pick<Link, "replica" | "leaving" | "send" | "announce" | "docChanged">;
type OwnLink = Pick<Link, "replica" | "leaving" | "vault" | "transport" | "camera" | "write"> & OwnFields;

/** What every device of this build can do. */
const CAPS = ["call-core"] as const;
const SIGNED_IN_CAPS = [...CAPS, "chat"] as const;

/** What a cell counts as that was never written. */
const ABSENT: Partial<AllCellValues> = {
  ...{ label: "", contacts: NO_CONTACTS, trackShare: true, caps: [], account: null, watch: [], swing: [] },
};

export function write(link: WritingLink, c: CrewStepContext, patch: PatchOrMake, endReplacedTrack = false): boolean {
  const update = crewOf(link)?.update(c, patch, endReplacedTrack);
  if (!update) return false;
  // The track that was replaced may have been listed, which the change itself does not say.
  if (endReplacedTrack) link.announce(c);
  else link.send(c, "doc", { kind: "op", update });
  link.docChanged(c);
  return true;
}

export function writeOwn(link: OwnLink, c: CrewStepContext, watches?: OwnWatches): void {
  const doc = crewOf(link)?.doc;
  if (!doc) return;
  const { selfId } = link.vault;
  const own = memberOf(doc, selfId);
  // The document has no room for one more: written again and again, it would go to everybody in every step.
  if (!own && activeMembers(doc).length >= CREW_DOC_LIMITS.maxActiveMembers) return;
  const cells = { ...ownCells(link), ...(watches && watchCells(link, doc, own, watches)) };
  const changed = Object.entries(cells).filter(([name, value]) => differs(link, own, name as MemberCellName, value));
  if (changed.length > 0) link.write(c, { t: "member", id: selfId, ...Object.fromEntries(changed) });
}

/** What this device is. */
function ownCells({ vault, transport, camera }: OwnLink): Partial<AllCellValues> {
  const { name, nameFor, label, kind, contacts, trackShare, fromBow } = vault.self;
  return {
    ...{ name, label, contacts, key: vault.devicePub, status: "active", trackShare },
    // A sign-in that was merely lost leaves the person aboard.
    account: nameFor || null,
    caps: sessionAccount(transport.server.session) ? SIGNED_IN_CAPS : CAPS,
    ...(kind && { deviceKind: kind }),
    ...(fromBow && { fromBow }),
    ...(camera.cell !== undefined && { camera: camera.cell }),
  };
}

/** What its watches judged. */
function watchCells(
  link: OwnFields,
  doc: CrewDoc,
  own: CrewMember | undefined,
  { battery, swing, ...cells }: OwnWatches,
): Partial<AllCellValues> {
  const isWorth = battery !== null && batteryWorth(own?.battery?.v ?? null, battery);
  const isNew = swing !== link.swingWritten && swing.every(({ set }) => set === doc.anchor?.v?.setAt);
  if (isNew) link.swingWritten = swing;
  return { ...cells, ...(isWorth && { battery }), ...(isNew && { swing }) };
}

function differs({ equal }: OwnFields, own: CrewMember | undefined, name: MemberCellName, value: unknown): boolean {
  const cell: DocCell<unknown> | undefined = own?.[name];
  const known = equal.get(name);
  if (known && known.value === value && known.cell === cell) return false;
  const held = cell ? cell.v : ABSENT[name];
  // Two devices that took equal values for different ones would write for ever.
  if (held === undefined || stableStringify(held) !== stableStringify(value)) return true;
  equal.set(name, { value, cell });
  return false;
}
