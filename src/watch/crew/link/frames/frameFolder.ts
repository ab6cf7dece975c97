// The link's folder for frames: every item of the crew goes out and comes in here.
import { WireWants } from "../../wire/wireWants.ts";
import type { FrameOps, Link, LinkFolder } from "../linkState.ts";
import { askClock, clockDue, clockStep, newClockFields } from "./clockExchange.ts";
import { FrameLateness } from "./frameLateness.ts";
import { type IncomingLink, received, wantedBy } from "./incoming.ts";
import { flushDue, inGridFrame, newOutgoing, sealOut, send } from "./outgoing.ts";
import { forgetMembers, peer } from "./peerRecord.ts";
import { type HeldFrame, tableStep } from "./tableExchange.ts";

/**
 * Object.assign writes the folder's state onto the link itself: `own` and `link` are one object,
 * and the second name only gives it the fuller type. The functions of this folder share their
 * state through it, and the operations below merely bind it.
 */
export function frameFolder(link: Link): LinkFolder<FrameOps> {
  const own: IncomingLink = Object.assign(link, {
    ...newOutgoing(),
    ...newClockFields(),
    tableWants: new WireWants<HeldFrame>(),
    releasedFrames: [],
    tablesSaid: "[]",
    lateness: new FrameLateness(),
    nextSignal: 1,
  });
  return {
    ops: {
      send: (c, kind, body, how) => send(own, c, kind, body, how),
      sealOut: (c, stamp, items, how) => sealOut(own, c, stamp, items, how),
      inGridFrame: (c, run) => inGridFrame(own, c, run),
      received: (c, channel, message, path, address) => received(own, c, channel, message, path, address),
      wantedBy: (member, kinds) => wantedBy(own, member, kinds),
      peer: (member) => peer(own, member),
      forgetMembers: (member) => forgetMembers(own, member),
      askClock: (c, how) => askClock(own, c, how),
      askClockSoon: () => {
        // Only a mark: the next clockStep asks all others, even within the 10 s. With nobody to
        // ask, the mark stays until there is somebody.
        own.askAllNow = true;
      },
      clockStep: (c) => clockStep(own, c),
      tableStep: (c) => tableStep(own, c),
      otherFormats: (m) => own.tableWants.said(m),
      flushDue: (c) => flushDue(own, c),
    },
    // Moments on the monotonic clock: one for each open batch, those of the wanted tables, and the
    // next clock question, which is null when no member needs asking.
    due: () => [...[...own.batches.values()].map(({ dueM }) => dueM), ...own.tableWants.due(), clockDue(own)],
    crewDropped: () => {
      // What was still batched is given up unsent.
      own.batches.clear();
      own.lastToGrid.clear();
      own.tableWants.clear();
    },
  };
}
