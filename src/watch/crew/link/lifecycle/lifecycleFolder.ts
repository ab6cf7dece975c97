// How a crew begins and ends on this device.
import type { LifecycleOps, Link, LinkFolder } from "../linkState.ts";
import { keepAccount } from "./accountRule.ts";
import { disband, disbanded, disembark, dropCrew, forgetAgain, leave } from "./crewLeave.ts";
import { crewFor, mintCrew, startCrew, takeCrew } from "./crewStart.ts";
import { deviceClock } from "./deviceClock.ts";
import { farewellReady, partingDue, partingStep } from "./farewell.ts";

/**
 * The keys of `ops` are the names by which the other folders call in: `joinFolders` copies them
 * onto the link itself, so a key that another folder also uses would replace one of the two. Each
 * entry only binds `link`.
 */
export function lifecycleFolder(link: Link): LinkFolder<LifecycleOps> {
  return {
    ops: {
      startCrew: (c, joined) => startCrew(link, c, joined),
      mintCrew: (c, vessel) => mintCrew(link, c, vessel),
      deviceClock: (c) => deviceClock(link, c),
      crewFor: (c, joiner, replace) => crewFor(link, c, joiner, replace),
      takeCrew: (c, crew, inviter) => takeCrew(link, c, crew, inviter),
      leave: (c) => leave(link, c),
      disembark: (c) => disembark(link, c),
      disband: (c) => disband(link, c),
      disbanded: (c, by, tell) => disbanded(link, c, by, tell),
      dropCrew: (c, why, forget) => dropCrew(link, c, why, forget),
      keepAccount: (c, session, signedOut, joined) => keepAccount(link, c, session, signedOut, joined),
      farewellReady: (c, channel) => farewellReady(link, c, channel),
      // One op for two steps: what `partingStep` changes on the link is already there when
      // `forgetAgain` runs.
      partingStep: (c) => {
        partingStep(link, c);
        forgetAgain(link, c);
      },
    },
    // With parting times [500] and `forgetAtM` 900 this gives [500, 900]; `linkDue` takes 500, and
    // 900 once `lastM` has reached 500.
    due: () => [...partingDue(link), ...(link.forgetAtM === null ? [] : [link.forgetAtM])],
  };
}
