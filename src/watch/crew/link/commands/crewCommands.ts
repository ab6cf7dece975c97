// What each command of the crew does. One that cannot be carried out is answered in words.
import { stableStringify } from "../../../../canonicalText.ts";
import { t } from "../../../../i18n/index.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { CrewCommand, CrewCommandType } from "../../crewCommand.ts";
import { mayDisband, mayRemove } from "../../document/crewRights.ts";
import { crewVessel, memberName } from "../../document/crewRoles.ts";
import { historyTextFits } from "../../history/historyRelay.ts";
import type { SelfRecord } from "../../identity/selfRecord.ts";
import { CREW_KV } from "../../storeKeys.ts";
import { guard } from "../guard.ts";
import { crewOf, type Link, others } from "../linkState.ts";
import { refuse } from "../notices.ts";
import { captainSettings, editVessel, makeCaptain } from "./captainCommands.ts";
import { goOnWithTrack, moveStart, switchTrack } from "./trackCommands.ts";

/**
 * Ties a handler to the fields of its own command, so that one reading a field its command lacks
 * does not compile.
 */
type Does<Type extends CrewCommandType> = (link: Link, c: CrewStepContext, command: CrewCommand<Type>) => void;

/**
 * The type asks for an entry for each command type, so a new command without a handler fails the
 * type check and cannot be passed over at run time.
 */
const DOES: { readonly [Type in CrewCommandType]: Does<Type> } = {
  "crew.person-name": (link, c, { name }) => changeSelf(link, c, { name, nameAsked: true }),
  "crew.device-name": (link, c, { name }) => changeSelf(link, c, { label: name }),
  "crew.name-asked": (link, c) => changeSelf(link, c, { nameAsked: true }),
  "crew.contacts": (link, c, { contacts }) => changeSelf(link, c, { contacts }),
  "crew.device": (link, c, { kind }) => changeSelf(link, c, { kind }),
  "crew.track-share": (link, c, { on }) => changeSelf(link, c, { trackShare: on }),
  "crew.from-bow": (link, c, { fromBow }) => changeSelf(link, c, { fromBow }),

  "crew.backend": ({ transport }, c, { url, anonKey }) => {
    // Nothing is checked here: the address and key are stored and used as they come, so the
    // command reader has to turn down bad ones.
    c.kvPut(CREW_KV.backend, JSON.stringify({ url, anonKey }));
    transport.setBackend(c, { url, anonKey });
  },
  "crew.session": changeSession,
  "crew.refresh-session": ({ transport }, c) => transport.refreshSession(c),

  "crew.hello": (link, c) => {
    link.sendDigest(c, { urgent: true });
    link.pairing.ready(c);
    link.transport.retry(c);
  },
  // Two people wait for each other now: the internet may have come back since the last try.
  "crew.invite": (link, c) => {
    // In no crew there is nobody to invite to, and the command ends without words. Joining has no
    // such check, as it can be asked for without a crew.
    if (!crewOf(link)) return;
    link.pairing.createInvite(c);
    link.transport.retry(c);
  },
  "crew.join": ({ pairing, transport }, c, { code }) => {
    pairing.join(c, code);
    transport.retry(c);
  },
  "crew.cancel-pairing": ({ pairing }) => pairing.cancel(),
  "crew.replace-refused": ({ pairing }, _, { id }) => pairing.replaceRefused(id),
  "crew.start": (link, c, { vesselId, name }) => {
    link.pairing.cancel();
    // Without a vesselId the crew is minted with no vessel, and the name that came along is
    // dropped.
    link.mintCrew(c, vesselId === null ? null : { id: vesselId, name });
  },
  "crew.leave": (link, c) => {
    link.pairing.cancel();
    link.disembark(c);
  },
  "crew.remove": remove,
  "crew.disband": disband,
  "crew.make-captain": makeCaptain,
  "crew.captain-settings": captainSettings,
  "crew.vessel": editVessel,

  "crew.raise": (link, c) => link.pressRaise(c),
  "crew.silence": (link, c, { silence }) => link.pressSilence(c, silence),

  "crew.track": switchTrack,
  "crew.track-start": moveStart,
  "crew.track-restart": goOnWithTrack,
  "crew.history": (link, c, { to, b }) => {
    guard(c, "crew-history-error", () => {
      // The budget is asked last, only for a text that fits and has a crew to go to. A text that
      // fails any of the three is dropped without a refusal.
      if (historyTextFits(b) && crewOf(link) && link.hist.mayAfford(c.m)) link.send(c, "hist", { b }, { only: to });
    });
  },
  "crew.history-seen": ({ hist, startId }, c, { startId: seenId, fixes, msgs }) => {
    // Counts that were made under another startId do not belong to this history, so they are left
    // out.
    if (seenId === startId) guard(c, "crew-history-error", () => hist.seen(c, fixes, msgs));
  },

  "crew.camera-share": (link, c, { on }) => {
    // The new choice is set before the sync, which gets the other members, or null in no crew.
    // Then this device's own record is written.
    link.camera.setShare(c, on);
    link.camera.sync(c, crewOf(link) && others(link));
    link.writeOwn(c);
  },
  "crew.camera-watch": (link, c, { type, to, id, camera, offer }) => {
    // Watching someone who has left is answered in words, since the user waits for a picture.
    // Unwatching them below just does nothing.
    if (isAboard(link, to)) link.camera.watch(c, to, id, camera, offer);
    else refuse(link, c, type, t("crewCore.refuse.cameraGone", { device: deviceOf(link, to) }));
  },
  "crew.camera-unwatch": (link, c, { to, id }) => {
    if (isAboard(link, to)) link.camera.unwatch(c, to, id);
  },
  "crew.signals-seen": (link, _, { n }) => {
    // Only signals up to the number seen are dropped, so one that arrived in the meantime is kept.
    link.signals = link.signals.filter((signal) => signal.n > n);
  },

  "crew.call-start": (link, c, { members }) => link.callStart(c, members),
  "crew.call-answer": (link, c, { id }) => link.callAnswer(c, id),
  "crew.call-decline": (link, c, { id }) => link.callDecline(c, id),
  "crew.call-hangup": (link, c, { id }) => link.callHangup(c, id),
  "crew.call-media": (link, c, { id, to, media }) => link.callMedia(c, id, to, media),
  "crew.call-media-seen": (link, _, { ids }) => link.callMediaSeen(ids),
  "crew.ring-seen": (link, c, { id }) => link.ringSeen(c, id),
};

export function intent<Type extends CrewCommandType>(link: Link, c: CrewStepContext, command: CrewCommand<Type>): void {
  // The type checker cannot link the looked-up handler to this command by itself, so the cast does
  // it. It holds because the handler is picked by the command's own type.
  const does: Does<Type> = DOES[command.type as Type];
  does(link, c, command);
}

/** The crew hears what changed. */
function changeSelf(link: Link, c: CrewStepContext, changes: Partial<SelfRecord>): void {
  // The update tells whether anything changed, so sending the same name twice does not trouble the
  // crew a second time.
  if (link.vault.update(c, changes)) link.writeOwn(c);
}

function changeSession(link: Link, c: CrewStepContext, command: CrewCommand<"crew.session">): void {
  const { session } = command;
  // A null session alone may just be lost, and the flag next to a real session is no sign-out
  // either. Only both together make the news.
  const signedOut = command.signedOut && session === null;
  if (signedOut) c.crewNews({ kind: "signed-out" });
  // This stands before the comparison, so the account is kept also when the session is the one the
  // transport already has.
  link.keepAccount(c, session, signedOut);
  // Compared by a stable text, so that a fresh copy of the same session is not taken for a change.
  // It has to read the transport's session before the next line hands over the new one.
  if (stableStringify(session) === stableStringify(link.transport.server.session)) return;
  link.transport.setSession(c, session);
  link.writeOwn(c);
}

function remove(link: Link, c: CrewStepContext, { type, id }: CrewCommand<"crew.remove">): void {
  const { selfId } = link.vault;
  // Asked before the rights, so that a device can take itself out even where it may not remove
  // others.
  if (id === selfId) {
    link.pairing.cancel();
    link.leave(c);
    return;
  }
  const doc = crewOf(link)?.doc;
  // Without a crew there are no rights to weigh, and the link is called all the same. The words
  // below can therefore count on a document.
  if (!doc || mayRemove(doc, selfId, id)) {
    link.removeMembers(c, [id]);
    return;
  }
  const device = deviceOf(link, id);
  const vessel = crewVessel(doc)?.edit.name;
  // A vessel that is missing or has an empty name gets the wording that does not mention one.
  const why = vessel
    ? t("crewCore.refuse.ownersDevice", { device, vessel })
    : t("crewCore.refuse.ownersDeviceNoVessel", { device });
  refuse(link, c, type, why);
}

function disband(link: Link, c: CrewStepContext, { type }: CrewCommand<"crew.disband">): void {
  const doc = crewOf(link)?.doc;
  // As with a removal, being in no crew is not refused: the pairing is cancelled and the link is
  // still told to disband.
  if (!doc || mayDisband(doc, link.vault.selfId)) {
    link.pairing.cancel();
    link.disband(c);
    return;
  }
  const vessel = crewVessel(doc)?.edit.name;
  refuse(link, c, type, vessel ? t("crewCore.refuse.disband", { vessel }) : t("crewCore.refuse.disbandNoVessel"));
}

/** Another member, and still one. */
const isAboard = (link: Link, member: string): boolean => crewOf(link) !== null && others(link).includes(member);

/**
 * Falls back to a general wording when there is no crew, or when the member has no name that can
 * be shown.
 */
const deviceOf = (link: Link, member: string): string => {
  const doc = crewOf(link)?.doc;
  return (doc && memberName(doc, member)) || t("crewCore.thatDevice");
};
