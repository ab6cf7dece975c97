// The anchor watch of this device and the crew's anchor agree after every step.
import { t } from "../../../../i18n/index.ts";
import type { SharedAnchor } from "../../../anchor/sharedAnchor.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { AgreedAnchor, HeldAnchor } from "../../../core/crewContracts.ts";
import { anchorEnd, newAnchorName, standingAnchors } from "../../document/crewAnchors.ts";
import type { CrewDoc } from "../../document/crewDoc.ts";
import { anchorRaisedT, memberName } from "../../document/crewRoles.ts";
import { compareHlc } from "../../document/hlc.ts";
import { crewOf, type Link } from "../linkState.ts";

export interface AnchorFields {
  /** The anchors that a Raise or a drop ends which the store refused: those that this device had then. */
  refusedEnds: readonly string[] | null;
}

type AnchorLink = Pick<Link, "replica" | "leaving" | "write" | "docChanged" | "announce"> & AnchorFields;

/** Null in no crew. */
export function syncAnchor(link: AnchorLink, c: CrewStepContext, held: HeldAnchor): AgreedAnchor | null {
  const replica = crewOf(link);
  if (!replica) return null;
  const { anchor, isChanged, alarmOn } = held;
  const name = isChanged && anchor ? writeAnchor(link, c, anchor, held.name) : held.name;
  const accepted = !isChanged || (anchor ? name !== null : raiseAnchors(link, c).isWritten);
  const isOffered = !isChanged && anchor !== null && isSeed(anchor, alarmOn, replica.doc.anchor !== undefined);
  if (isOffered && replica.seedAnchor(c, anchor)) {
    link.docChanged(c);
    link.announce(c);
  }
  // Either may have ended the crew.
  return crewOf(link) === replica ? { accepted, ...agreedAnchor(replica.doc, name, c.t) } : null;
}

/** Ends the anchors that this device has, and no others. */
export function raiseAnchors(link: AnchorLink, c: CrewStepContext) {
  const ends = endedHere(link);
  const isWritten = ends.length === 0 || link.write(c, { t: "anchor", anchor: null, ends });
  link.refusedEnds = isWritten ? null : ends;
  return { ends, isWritten };
}

/** A drop ends them likewise; a change of an anchor that the crew has ends none. Answers its name, or null when refused. */
function writeAnchor(link: AnchorLink, c: CrewStepContext, anchor: SharedAnchor, known: string | null): string | null {
  const name = known ?? newAnchorName(c, anchor);
  const ends = known === null ? endedHere(link) : [];
  const isWritten = link.write(c, { t: "anchor", anchor, name, ends });
  if (known === null) link.refusedEnds = isWritten ? null : ends;
  return isWritten ? name : null;
}

const endedHere = (link: AnchorLink): readonly string[] =>
  link.refusedEnds ?? standingAnchors(crewOf(link)?.doc ?? {}).map(({ name }) => name);

/** `name`: of the anchor that this device watches. */
function agreedAnchor(doc: CrewDoc, name: string | null, now: number): Omit<AgreedAnchor, "accepted"> {
  const [standing] = standingAnchors(doc);
  const end = name === null ? undefined : anchorEnd(doc, name);
  const isLast = end === undefined || doc.anchor === undefined || compareHlc(end.at, doc.anchor.at) === 0;
  const last = isLast ? doc.anchor : end;
  return {
    anchor: doc.anchor?.v ?? null,
    name: standing?.name ?? null,
    goesOn: name !== null && (end === undefined || end.v === "raised"),
    changedAt: (isLast ? anchorRaisedT(doc) : null) ?? last?.at.wall ?? now,
    by: (last && memberName(doc, last.by)) || t("core.anotherCrewDevice"),
  };
}

/** The crew may take over this device's own anchor. */
const isSeed = ({ migrated }: SharedAnchor, alarmOn: boolean, hasAnchor: boolean): boolean =>
  migrated ? alarmOn : !hasAnchor;
