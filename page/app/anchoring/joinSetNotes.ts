// Says at Set what the watch of this page needs: its tab in front, the screen that stays on, and a browser that may notify.

import type { Hindrance } from "../../../src/coreHost/hostMessages.ts";
import { t } from "../../../src/i18n/index.ts";
import { listOf } from "../../../src/json.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { isWatching } from "../../core/coreHandle.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { type PhoneSettings, phoneSettings } from "../../platform/phoneSettings.ts";
import type { WakeLockStatus } from "../../platform/wakeLockKeeper.ts";
import type { SetNotes } from "../../screens/watchNotes/setNotes.ts";
import type { PageParts } from "../pageParts.ts";

/** The set time of the anchor whose watch was the first that this phone could not go on with after a restart. */
const OFFERED_KEY = "quillomarn:location-offered";

/** It is offered in one watch alone. */
function needsLocationOffer({ drag, alarmSources }: Partial<WatchState>, phone: PhoneSettings): boolean {
  const restsOnPhone = alarmSources?.anchor.includes("gps") || alarmSources?.grounding.includes("gps");
  // Nobody whose boat drags wants to read of settings.
  if (!drag?.anchor || drag.dragging || drag.silenced || !restsOnPhone || !phone.isBlocking("restartLocation"))
    return false;
  const watch = String(drag.anchor.time);
  const offered = deviceTexts.getItem(OFFERED_KEY);
  if (offered === null) deviceTexts.setItem(OFFERED_KEY, watch);
  return offered === null || offered === watch;
}

const REFUSED: ReadonlySet<WakeLockStatus> = new Set(["denied", "unsupported"]);

/** What the computer may do in spite of the watch. Of those that go together the first one found is told: the gravest. */
const HINDRANCES = [["unheard", "muted", "quiet"], ["sleeps", "lid"], ["restarts"]] as const satisfies Hindrance[][];

function tellHindrances(setNotes: SetNotes, found: readonly unknown[]): void {
  for (const together of HINDRANCES) {
    const gravest = together.find((hindrance) => found.includes(hindrance));
    // Each is a note of its own: who noted a low volume has not read that the loudspeaker is gone.
    for (const one of together)
      setNotes.show(one, one === gravest ? { words: () => t(`anchorConsole.hindrance.${one}`) } : null);
  }
}

export function joinSetNotes({ layout, setNotes, wakeLock, notices, watch: { core, service } }: PageParts): void {
  const { question: notifyQuestion } = notices;
  layout.mount("alert", setNotes.root, "set-notes");
  wakeLock.onChange((status) => {
    setNotes.show("screen", REFUSED.has(status) ? { words: () => t("anchorConsole.screenMayGoDark") } : null);
  });
  service?.onEvent("hindrances", ({ found }) => tellHindrances(setNotes, listOf(found)));
  const ask = () => {
    const later = () => void notifyQuestion.answer("not-now");
    const allow = { words: () => t("menu.notify.ask.allow"), run: () => void notifyQuestion.answer("allow") };
    const question = { words: () => t("menu.notify.ask.watch"), answer: allow, later };
    setNotes.show("notify", notifyQuestion.isOpen ? question : null);
  };
  notifyQuestion.onChange(ask);
  ask();
  const askLocation = () => {
    const isAsked = phoneSettings !== null && needsLocationOffer(core.watchState ?? {}, phoneSettings);
    const allow = { words: () => t("native.allow"), run: () => void phoneSettings?.open("restartLocation") };
    setNotes.show("location", isAsked ? { words: () => t("native.restartLocation"), answer: allow } : null);
  };
  phoneSettings?.changed.add(askLocation);
  core.onWatchState(({ armed, drag }) => {
    askLocation();
    const isOwn = core.where === "page" && drag?.source.kind === "self";
    setNotes.show("tab", isOwn ? { words: () => t("native.core.keepInFront") } : null);
    // A service and a phone's host watch without the page.
    wakeLock.set("anchor-watch", core.where === "page" && isWatching(core));
    const isDragging = Boolean(drag?.dragging || drag?.silenced);
    setNotes.setAnchored(armed?.anchor === true, drag?.alarmOff !== true, isDragging);
  });
}
