// Everything that is due in a step, in its fixed order.
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";
import { sessionAccount } from "../account/session.ts";
import type { CrewDoc } from "../document/crewDoc.ts";
import { accountOf, ownerOf } from "../document/crewRights.ts";
import { crewVessel, memberOf } from "../document/crewRoles.ts";
import { compareHlc } from "../document/hlc.ts";
import type { JoinAnswerer } from "../joining/joinAnswerer.ts";
import type { CrewPeopleTeller } from "../joining/peopleTeller.ts";
import type { CrewSeatReader } from "../joining/seatReader.ts";
import { crewOf, keyProofs, type Link, others } from "./linkState.ts";
import { notice } from "./notices.ts";

/** What only the tick asks and tells: whether somebody wants to join, whose boat it is, and who is of her crew. */
export interface ServerReaders {
  readonly answerer: JoinAnswerer;
  readonly seats: CrewSeatReader;
  readonly people: CrewPeopleTeller;
}

export type TickLink = Link & ServerReaders;

/** `fetched`: the answer to a request, when the step brought one. */
export function tick(link: TickLink, c: CrewStepContext, fetched: CoreInput | null): void {
  link.alignGrid(c);
  link.channel.tick(c);
  link.pairing.tick(c);
  link.tableStep(c);
  link.partingStep(c);
  link.answerer.step(c, crewOf(link), fetched, null);
  link.people.step(c, crewOf(link)?.doc ?? null, keyProofs(link)?.boatProof ?? "", fetched);
  readSeat(link, c, fetched);
  readEnd(link, c, fetched);
  if (crewOf(link)) {
    link.shareStep(c);
    link.clockStep(c);
    dropOldKeys(link, c);
    link.digestStep(c);
  }
  link.pressStep(c);
  link.callTick(c);
  link.camera.sync(c, crewOf(link) && others(link));
  link.transport.bridgeTick(c);
  route(link, c);
  if (crewOf(link)) {
    link.gridStep(c);
    link.beat(c);
  }
  link.flushDue(c);
}

/** The seat may be another account's, or nobody's for too long: then this device is no crew of hers. */
function readSeat(link: TickLink, c: CrewStepContext, fetched: CoreInput | null): void {
  const replica = crewOf(link);
  const vesselId = (replica && crewVessel(replica.doc)?.edit.id) ?? null;
  const proofs = keyProofs(link);
  const isAnchored = Boolean(replica?.doc.anchor?.v);
  const facts = replica &&
    proofs && {
      ...{ crewId: replica.crewId, vesselId, boatProof: proofs.boatProof, isAnchored },
      hearsOwner: () => hearsOwner(link, c, replica.doc),
    };
  const seat = link.seats.step(c, facts, fetched);
  if (!replica) return;
  const { account } = replica;
  if (seat && account !== null && !replica.accountSure && account === sessionAccount(link.transport.server.session)) {
    if (seat === "other") {
      c.log("crew-doc", { action: "account-left", signedOut: false, seat });
      link.leave(c);
      return;
    }
    replica.setAccount(c, account, true);
  }
  // While she lies at anchor, her watch is worth more than the seat.
  if (others(link).length > 0 && link.seats.unclaimed(c.m) && !isAnchored) {
    c.log("crew-doc", { action: "unclaimed", vessel: vesselId });
    link.leave(c);
    notice(link, c, { kind: "removed" });
  }
}

/** Her owner's device vouches for who never had a seat. Whoever the server told whose she is had one, and lost it since. */
function hearsOwner(link: TickLink, c: CrewStepContext, doc: CrewDoc): boolean {
  const own = memberOf(doc, link.vault.selfId);
  if (own?.owner && compareHlc(own.owner.at, own.status.at) > 0) return false;
  const owner = ownerOf(doc);
  if (owner === null || owner === accountOf(doc, link.vault.selfId)) return false;
  return others(link).some((id) => accountOf(doc, id) === owner && link.transport.heardNow(c, id));
}

function readEnd(link: TickLink, c: CrewStepContext, fetched: CoreInput | null): void {
  const end = link.ends.step(c, keyProofs(link), fetched);
  if (!end || !crewOf(link)) return;
  if (end === "ended") link.disbanded(c, null, false);
  else link.dropCrew(c, "removed");
}

function dropOldKeys({ replica, channel }: Link, c: CrewStepContext): void {
  if (replica?.dropPrevious(c)) channel.setEpochs(replica.epochKeys(c.t));
}

function route(link: Link, c: CrewStepContext): void {
  const { replica, leaving, farewell } = link;
  link.transport.route(c, {
    crew: [...(replica ? link.channel.open : []), ...(farewell?.channel.open ?? [])],
    pairing: link.pairing.channels,
    members: others(link),
    farewell: leaving !== null || farewell !== null,
    rest: isResting(link),
  });
}

/** In no crew, with nothing under way and the app closed: nothing is sent. */
export const isResting = ({ replica, farewell, pairing, appOpen }: Link): boolean =>
  !appOpen && replica === null && farewell === null && pairing.channels.length === 0;
