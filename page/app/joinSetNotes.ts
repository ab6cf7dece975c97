// Says at Set what the watch of this page needs: its tab in front, the screen that stays on, and a browser that may notify.
import { t } from "../../src/i18n/index.ts";
import { isWatching } from "../core/coreHandle.ts";
import type { WakeLockStatus } from "../platform/wakeLockKeeper.ts";
import type { PageParts } from "./pageParts.ts";

const REFUSED: ReadonlySet<WakeLockStatus> = new Set(["denied", "unsupported"]);

export function joinSetNotes({ layout, setNotes, wakeLock, notices, watch: { core } }: PageParts): void {
  const { question: notifyQuestion } = notices;
  layout.mount("alert", setNotes.root, "set-notes");
  wakeLock.onChange((status) => {
    setNotes.show("screen", REFUSED.has(status) ? { words: t("anchorConsole.screenMayGoDark") } : null);
  });
  const ask = () => {
    const later = () => void notifyQuestion.answer("not-now");
    const allow = { words: t("menu.notify.ask.allow"), run: () => void notifyQuestion.answer("allow") };
    const question = { words: t("menu.notify.ask.watch"), answer: allow, later };
    setNotes.show("notify", notifyQuestion.isOpen ? question : null);
  };
  notifyQuestion.onChange(ask);
  ask();
  core.onWatchState(({ armed, drag }) => {
    const isOwn = core.where === "page" && drag?.source.kind === "self";
    setNotes.show("tab", isOwn ? { words: t("native.core.keepInFront") } : null);
    // A service and a phone's host watch without the page.
    wakeLock.set("anchor-watch", core.where === "page" && isWatching(core));
    setNotes.setAnchored(armed?.anchor === true);
  });
}
