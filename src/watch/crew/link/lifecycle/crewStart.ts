// How a crew begins on this device: kept from before, made here, or handed over by a member.
import { t } from "../../../../i18n/index.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { CrewHandoff } from "../../document/crewRecord.ts";
import { memberOf } from "../../document/crewRoles.ts";
import { withBoxFor } from "../../document/epochCell.ts";
import { isNearHlc } from "../../document/hlc.ts";
import { Replica } from "../../document/replica.ts";
import type { Joiner } from "../../joining/pairing.ts";
import { crewOf, type Link } from "../linkState.ts";
import { refuse } from "../notices.ts";
import { FAREWELL_MS, farewellTo } from "./farewell.ts";

/** `replica` is the new crew's. */
export function startCrew(link: Link, c: CrewStepContext, joined: boolean): void {
  const { replica } = link;
  if (!replica) return;
  link.channel.setEpochs(replica.epochKeys(c.t));
  const { farewell } = replica.record;
  if (farewell && farewell.until > c.t) {
    // A clock that was set back since does not make it longer.
    link.farewell = farewellTo(link, c, farewell.crew, Math.min(FAREWELL_MS, farewell.until - c.t));
  }
  for (const folder of link.folders) folder.crewStarted?.(c, joined);
  link.viewDirty = true;
  link.keepAccount(c, link.transport.server.session, false, joined);
  if (link.leaving) return;
  link.docChanged(c);
  if (link.replica !== replica) return;
  link.writeOwn(c);
  link.sendDigest(c);
}

export function mintCrew(
  link: Link,
  c: CrewStepContext,
  vessel: { readonly id: string; readonly name: string } | null,
): boolean {
  const { self, devicePub } = link.vault;
  const replica = Replica.mint(c, self, devicePub, { ...arrival(link), vessel });
  if (!replica) {
    refuse(link, c, "crew.start", t("crewCore.problem.saveCrew"));
    return false;
  }
  // Its record has replaced the old one already.
  if (link.replica) link.dropCrew(c, "left", false);
  link.replica = replica;
  c.log("crew-doc", { action: "created", crewId: replica.crewId });
  link.startCrew(c, true);
  return true;
}

/** The crew that this device leaves by coming into another. One that it is leaving already has been told. */
const arrival = ({ replica, leaving }: Link) => ({ from: replica, farewellMs: leaving ? 0 : FAREWELL_MS });

/** The inviter's side. */
export function crewFor(
  link: Link,
  c: CrewStepContext,
  { id, key, clock }: Joiner,
  replace: boolean,
): CrewHandoff | "refused" | null {
  const replica = crewOf(link);
  if (!replica) return null;
  const known = memberOf(replica.doc, id);
  const isOther = known?.status.v === "active" && known.key !== undefined && known.key.v !== key;
  if (isOther && !replace) return "refused";
  const { selfId } = link.vault;
  if (clock && isNearHlc(clock, c.t)) replica.observe(c, clock);
  const isWritten = link.write(c, (joinedAt) => {
    return { t: "member", id, joinedAt, invitedBy: selfId, key, status: "active" };
  });
  if (!isWritten || crewOf(link) !== replica) return null;
  // Who changes the crew's key next may not know the joiner yet, but whoever reads this cell does.
  const epoch = withBoxFor((count) => c.rand(count), replica.doc, id, { id: selfId, key: replica.key });
  if (epoch) link.write(c, { t: "epoch", ...epoch });
  c.log("crew-doc", { action: "hand-over", to: id });
  return replica.handoff();
}

/** The joiner's side. */
export function takeCrew(link: Link, c: CrewStepContext, crew: CrewHandoff, inviter: string): boolean {
  const { replica: before, leaving } = link;
  const replica = Replica.handed(c, link.vault.selfId, crew, arrival(link));
  if (!replica) {
    refuse(link, c, "crew.join", t("crewCore.problem.saveCrew"));
    return false;
  }
  if (before && (leaving || before.crewId !== crew.crewId)) link.dropCrew(c, "left", false);
  link.replica = replica;
  link.forgetMembers();
  c.log("crew-doc", { action: "handed", from: inviter, crewId: crew.crewId });
  link.startCrew(c, true);
  return true;
}
