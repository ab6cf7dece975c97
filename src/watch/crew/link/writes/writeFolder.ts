// The link's folder for the crew's document: writes changes, tells them, and acts on those of others.
import { finiteOrNull } from "../../../../numbers.ts";
import { crewCaptainId } from "../../document/crewRoles.ts";
import { crewOf, type Link, type LinkFolder, type WriteOps } from "../linkState.ts";
import { type AnchorFields, raiseAnchors, syncAnchor } from "./anchorSync.ts";
import { type BoatFields, keepBoat, keepBoatTrack } from "./boatTrackKeeping.ts";
import { hearBoat, type OwnerFields } from "./boatWord.ts";
import { type KeyFields, newKeyFields, nextKeyStep } from "./crewKey.ts";
import { type ChangeFields, docChanged, newChangeFields } from "./docChanged.ts";
import {
  announce,
  digestDue,
  digestStep,
  docFrame,
  type ExchangeFields,
  greet,
  gridDigest,
  leadFrame,
  newExchangeFields,
  sayGone,
  sendDigest,
} from "./docExchange.ts";
import { newOwnFields, type OwnFields, write, writeOwn } from "./docWrites.ts";
import { keyToPass } from "./passedKey.ts";

/**
 * `Object.assign` in `writeFolder` replaces only the keys that `newWriteFields` returns, so a
 * field missing there would carry its value from one crew into the next.
 */
type WriteFields = ExchangeFields & ChangeFields & KeyFields & OwnFields & OwnerFields & BoatFields & AnchorFields;

/**
 * Builds new objects on each call, so no crew shares state with an earlier one. Every finite time
 * is later than the negative infinity in `lastBoatFix`.
 */
const newWriteFields = (startM: number | null): WriteFields => ({
  ...newExchangeFields(startM),
  ...newChangeFields(),
  ...newKeyFields(),
  ...newOwnFields(),
  lastBoatFix: Number.NEGATIVE_INFINITY,
  refusedEnds: null,
  ...{ boatWord: null, boatWordM: null, takeOverM: null },
});

export function writeFolder(link: Link): LinkFolder<WriteOps> {
  // Adds the fields to `link` itself and returns that same object, so whoever holds the link sees
  // these fields change.
  const own: Link & WriteFields = Object.assign(link, newWriteFields(null));
  return {
    ops: {
      write: (c, patch, endReplacedTrack) => write(own, c, patch, endReplacedTrack),
      writeOwn: (c, watches) => writeOwn(own, c, watches),
      docChanged: (c) => docChanged(own, c),
      docFrame: (c, item) => docFrame(own, c, item),
      leadFrame: (c, item) => leadFrame(own, c, item),
      announce: (c, to) => announce(own, c, to),
      sayGone: (c) => sayGone(own, c),
      sendDigest: (c, how) => sendDigest(own, c, how),
      // One call drives three jobs in turn: the digest, the crew key, and the save, which is
      // skipped when `crewOf` gives no crew.
      digestStep: (c) => {
        digestStep(own, c);
        nextKeyStep(own, c);
        crewOf(own)?.saveStep(c);
      },
      gridDigest: (c) => gridDigest(own, c),
      greet: (c, member, channel, quietMs) => greet(own, c, member, channel, quietMs),
      hearBoat: (c, to, word) => hearBoat(own, c, to, word),
      boatSoldAt: () => finiteOrNull(own.boatWord?.sold_at),
      boatHeardM: () => own.boatWordM,
      keyToPass: () => keyToPass(own),
      syncAnchor: (c, held) => syncAnchor(own, c, held),
      raiseAnchors: (c) => raiseAnchors(own, c).ends,
      keepBoatTrack: (c, position) => keepBoatTrack(own, c, position),
      keepBoat: (c, from, position, ageMs) => keepBoat(own, c, from, position, ageMs),
    },
    // The times of the three jobs that `digestStep` runs, in the same order. Without a crew the
    // last is null.
    due: () => [digestDue(own), own.nextKeyM, crewOf(own)?.saveDue ?? null],
    crewStarted: (c) => {
      Object.assign(own, newWriteFields(c.m));
      // Set after the reset, so that no starting value can replace it. Without a replica no
      // captain is looked up.
      own.lastCaptain = own.replica && crewCaptainId(own.replica.doc);
    },
    // Resets the fields in place, since the closures in `ops` keep using this same object.
    crewDropped: () => {
      Object.assign(own, newWriteFields(null));
    },
  };
}
