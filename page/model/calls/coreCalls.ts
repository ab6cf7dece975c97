// The crew's call, asked of the watch core.
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { CoreCallPort } from "./callSnapshot.ts";

export function coreCalls(core: Pick<CoreHandle, "command" | "watchState">): CoreCallPort {
  return {
    start(members) {
      const { crew } = core.watchState ?? {};
      // What the core would refuse may still go another way.
      const isFree = !crew?.call || crew.call.phase === "ended";
      // One id of a crew member is enough, and the whole list then goes to the core as it is. With
      // a crew of a and b, a start for [b, x] gives the command with both ids, while [x] alone
      // answers false.
      if (!crew?.crew || !isFree || !crew.members.some(({ id }) => members.includes(id))) return false;
      core.command({ type: "crew.call-start", members });
      // True says only that the command was given; what it returned is not looked at.
      return true;
    },
    answer: (id) => core.command({ type: "crew.call-answer", id }),
    decline: (id) => core.command({ type: "crew.call-decline", id }),
    hangup: (id) => core.command({ type: "crew.call-hangup", id }),
    media: (id, to, media) => core.command({ type: "crew.call-media", id, to, media }),
    mediaSeen: (ids) => core.command({ type: "crew.call-media-seen", ids }),
  };
}
