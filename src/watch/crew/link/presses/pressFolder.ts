// The link's folder for presses: Raise, Silence, and the removal of members.
import type { Link, LinkFolder, PressOps } from "../linkState.ts";
import { keepSilence, lateSilencesDue, newLateFields, silencesMayDiffer, takeLateSilences } from "./lateSilences.ts";
import { removeMembers } from "./memberRemoval.ts";
import { isAnySilence, newPressFields, press, sendBursts, takePress } from "./presses.ts";

export function pressFolder(link: Link): LinkFolder<PressOps> {
  // `Object.assign` answers the same link, so `own` and `link` share all state, and a replica set
  // or dropped later is seen here at once.
  const own = Object.assign(link, newPressFields(), newLateFields());
  return {
    ops: {
      pressRaise: (c) => {
        if (own.replica) press(own, c, { ends: own.raiseAnchors(c) });
      },
      pressSilence: (c, silence) => {
        // The id is null for an empty Silence or without a crew. Otherwise the record is kept
        // under the id that the frames carry, so that a receiver can match the two.
        const id = isAnySilence(silence) ? press(own, c, { silence }) : null;
        if (id !== null) keepSilence(own, c, id, silence);
      },
      takePress: (c, item, lateMs) => takePress(own, c, item, lateMs),
      pressStep: (c) => {
        sendBursts(own, c);
        takeLateSilences(own, c);
      },
      silencesMayDiffer: (c) => silencesMayDiffer(own, c),
      removeMembers: (c, ids) => removeMembers(own, c, ids),
    },
    due: () => [...own.bursts.map(({ atM }) => atM), lateSilencesDue(own)],
    // Only the late fields start anew; the presses already seen stay, and a joining device notes
    // its moment of joining.
    crewStarted: (c, joined) => {
      Object.assign(own, newLateFields(joined ? { t: c.t, m: c.m } : null));
    },
    // Unsent copies must not go out to a later crew.
    crewDropped: () => {
      own.bursts = [];
    },
  };
}
