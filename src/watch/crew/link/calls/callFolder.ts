// The link's folder for the call with other devices of the crew.
import type { CallOps, Link, LinkFolder } from "../linkState.ts";
import { callDue, callTick } from "./callTick.ts";
import {
  callAnswer,
  callEndHere,
  callFrame,
  callMedia,
  callMediaSeen,
  callOn,
  callStart,
  callView,
  clearEnded,
  newCallFields,
  stopRing,
} from "./crewCall.ts";

/**
 * The call's fields are put on the link itself, so `own` and `link` are one object, and a second
 * folder on the same link would reset its call.
 */
export function callFolder(link: Link): LinkFolder<CallOps> {
  const own = Object.assign(link, newCallFields());
  return {
    ops: {
      callStart: (c, members) => callStart(own, c, members),
      callAnswer: (c, id) => callAnswer(own, c, id),
      callDecline: (c, id) => callEndHere(own, c, "decline", id),
      callHangup: (c, id) => {
        // Once the call has ended, hanging up dismisses it from view; `callEndHere` would do
        // nothing then.
        if (own.call?.phase === "ended") clearEnded(own, c, id);
        else callEndHere(own, c, "hangup", id);
      },
      callMedia: (c, id, to, media) => callMedia(own, c, id, to, media),
      callMediaSeen: (ids) => callMediaSeen(own, ids),
      ringSeen: (c, id) => {
        if (own.ring?.id === id) stopRing(own, c);
      },
      callFrame: (c, from, envelope) => callFrame(own, c, from, envelope),
      callTick: (c) => callTick(own, c),
      callView: () => callView(own),
      // True also for a call that `callView` still hides because its caller has not confirmed the
      // ring.
      inCall: () => own.ring !== null || callOn(own) !== null,
    },
    due: () => callDue(own),
    crewDropped: (c) => {
      stopRing(own, c);
      own.call = null;
      // Messages that tell of an end are dropped too, so the members hear nothing more from here.
      own.delivery.clear();
      own.callsEnded.clear();
    },
  };
}
