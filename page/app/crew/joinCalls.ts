// Joins calls: their ring, their screen, and the signals that the watch core carries for them.

import type { CoreHandle } from "../../core/coreHandle.ts";
import type { PageWatch } from "../../core/openWatch.ts";
import { profileCards } from "../../model/account/profileCards.ts";
import { CallActions } from "../../model/calls/callActions.ts";
import { callAgain } from "../../model/calls/callAgain.ts";
import type { CallController } from "../../model/calls/callController.ts";
import { nativeHost } from "../../platform/nativeHost.ts";
import { CallScreen } from "../../screens/calls/callScreen.ts";
import type { PageParts } from "../pageParts.ts";

/**
 * Gives undefined while there is no watch state, no crew, or no member of that id, so the callers
 * below each bring their own fallback.
 */
const memberOf = (core: CoreHandle, id: string) => core.watchState?.crew?.members.find((member) => member.id === id);

export function joinCalls({ boats, calls, crewActions, flotillas, layout, watch }: PageParts): void {
  const { controller, accounts, channels } = calls;
  const { core } = watch;
  const members = () => core.watchState?.crew?.members ?? [];
  crewActions.call = (devices) => void controller.startCall(devices);
  flotillas.subscribe((list) => channels.sync(list));
  // Syncs once with the list as it stands, so flotillas known before this join do not wait for the
  // next change to get their channels.
  channels.sync(flotillas.list);
  new CallScreen(controller, layout.parts.modalHost, {
    contactsOf: (id) => memberOf(core, id)?.contacts.methods ?? [],
    photoOf(id) {
      // Someone who calls from outside the crew has no member entry, so the account is then looked
      // up by the id of the current call.
      const account = memberOf(core, id)?.account ?? accounts.accountOf(controller.current.callId);
      return (account && profileCards.card(account)?.photos[0]) || null;
    },
    followPhotos: (changed) => profileCards.onChange(changed),
    endedNote: (callId) => accounts.endedNote(callId),
    callAgain: (id) => callAgain({ controller, accounts, channels, members, boats: () => boats.list }, id),
  });
  // A page hidden with `persisted` true may come back from the browser's back/forward cache with
  // its call, so the call is left just when the page goes for good.
  addEventListener("pagehide", ({ persisted }) => persisted || controller.leavePage());
  const actions = new CallActions(controller);
  if (nativeHost) actions.listen(nativeHost);
  ringHere(controller, watch);
  let call: unknown;
  let outside: unknown;
  core.onWatchState(({ crew, calls: now }) => {
    // Watch states arrive for many reasons, so the call is compared by identity and synced when it
    // is another object. A state without a crew is passed over and leaves the last call as it was.
    if (crew && crew.call !== call) {
      call = crew.call;
      controller.syncCoreCall(crew.call);
    }
    if (now && now !== outside) {
      outside = now;
      accounts.sync(now);
    }
  });
}

/** An alarm is heard over ring and call, wherever it sounds; a phone's host rings by itself. */
function ringHere(controller: CallController, { core, audio }: PageWatch): void {
  let endRing: (() => void) | null = null;
  let isAlarm = false;
  const sync = () => {
    const isRinging = controller.current.phase === "ringing" && !isAlarm && nativeHost === null;
    // `??=` keeps the ring that already sounds: news that come while it rings start no second one,
    // whose end function would replace the first and leave that one without a stop.
    if (isRinging) endRing ??= audio.playRing();
    else {
      endRing?.();
      endRing = null;
    }
  };
  controller.onNews(sync);
  core.onHost(({ sound }) => {
    // Just the change between silence and sound counts. When one alarm follows another, `sound`
    // differs but stays non-null, so the call is not held a second time.
    if ((sound !== null) === isAlarm) return;
    isAlarm = sound !== null;
    controller.hold(isAlarm);
    sync();
  });
}
