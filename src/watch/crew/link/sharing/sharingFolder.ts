// What this device sends of its own: its position, the boat's readings, the AIS that it hears, and chat's items.
import type { AisObservation } from "../../../../data/ais/aisTarget.ts";
import type { InstrumentSnapshot } from "../../../../nmea/reading.ts";
import type { CrewStepContext } from "../../../context.ts";
import type { CoreInput } from "../../../input.ts";
import { crewOf, type Link, type LinkFolder, type SharingOps } from "../linkState.ts";
import { type AisFields, hearAis, newAisFields, shareAis } from "./aisSharing.ts";
import { type ChatFields, chatFacts, newChatFields, sendItems, takeChat } from "./chatCarrier.ts";
import { emitFix, type FixFields, gridFix, newFixFields, ownFix } from "./fixSharing.ts";
import { newReadingFields, type ReadingFields, shareBoatToQuiet, shareReadings } from "./instrumentSharing.ts";
import { type DecisionFields, decide, newDecisionFields } from "./relayDecision.ts";

type SharingFields = FixFields & AisFields & ReadingFields & DecisionFields & ChatFields;
type SharingLink = Link & SharingFields;

/** How often the relay is decided and readings are sent. */
const EVERY_MS = 250;
/** New readings may come a little early. */
const EARLY_MS = 100;
const NOW = Number.NEGATIVE_INFINITY;

const newSharing = (ownReadings: InstrumentSnapshot): SharingFields => ({
  ...newFixFields(),
  ...newAisFields(),
  ...newReadingFields(),
  ...newDecisionFields(ownReadings),
  ...newChatFields(),
});

export function sharingFolder(link: Link): LinkFolder<SharingOps> {
  const own: SharingLink = Object.assign(link, newSharing({}));
  return {
    ops: {
      ownFix: (c, input) => ownFix(own, c, input),
      takeInstruments: (c, input) => takeInstruments(own, c, input),
      shareStep: (c) => shareStep(own, c),
      decideSoon: () => {
        own.decideM = NOW;
      },
      screenChanged: () => {
        Object.assign(own, { fixSentM: NOW, slowFixSentM: NOW, owesReadings: true });
      },
      wantsChanged: (c, fix) => {
        if (fix && own.lastOwnFix) {
          own.fixSentM = NOW;
          emitFix(own, c, own.lastOwnFix);
        }
        shareAis(own, c);
      },
      gridFix: (c, takers) => gridFix(own, c, takers),
      shareBoatToQuiet: (c, tick) => shareBoatToQuiet(own, c, tick),
      chatFacts: (c) => chatFacts(own, c),
      sendItems: (c, items, to) => sendItems(own, c, items, to),
      takeChat: (c, item) => takeChat(own, c, item),
    },
    due: () => (crewOf(own) ? [own.decideM, own.owesReadings ? own.readingsSentM + EVERY_MS : null] : []),
    crewDropped: () => {
      // The ships that were heard lately are there in the next crew as well.
      Object.assign(own, newSharing(own.ownReadings), { aisShare: own.aisShare, relayNow: null });
    },
  };
}

/** The input as the instruments' own part left it: all readings as they stand now, and the AIS that is new. */
function takeInstruments(link: SharingLink, c: CrewStepContext, { snapshot, ais }: CoreInput): void {
  link.ownReadings = snapshot as InstrumentSnapshot;
  link.owesReadings = true;
  if (!crewOf(link)) return;
  hearAis(link, c, ais as readonly AisObservation[]);
  shareAis(link, c);
  if (c.m - link.readingsSentM >= EVERY_MS - EARLY_MS) shareReadings(link, c);
}

function shareStep(link: SharingLink, c: CrewStepContext): void {
  const isDecisionDue = link.decideM !== null && c.m >= link.decideM;
  if (isDecisionDue || c.m - link.decidedM >= EVERY_MS) decide(link, c);
  shareAis(link, c);
  if (link.owesReadings && c.m - link.readingsSentM >= EVERY_MS) shareReadings(link, c);
}
