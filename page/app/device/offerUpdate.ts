// A newer build of the page that waits: a tab that stays in sight is offered it, a hidden one takes it by itself.
import { t } from "../../../src/i18n/index.ts";
import { type CoreHandle, isWatching } from "../../core/coreHandle.ts";
import type { PageWatch } from "../../core/openWatch.ts";
import type { StatusStack } from "../../layout/statusStack.ts";
import type { AppUpdater } from "../../platform/appUpdater.ts";

type Offered = Pick<AppUpdater, "onUpdate" | "waiting" | "apply">;

/** Whether a hidden page loses nothing by being loaded anew: it neither watches nor says depths. */
export const isIdle = ({ core, speaker }: Pick<PageWatch, "core" | "speaker">): boolean =>
  core.where === "page" && !isWatching(core) && !speaker.saysDepths;

/** Not while a watch is set in this page, which would be interrupted. */
export function offerUpdate(updater: Offered, core: CoreHandle, status: Pick<StatusStack, "show">): void {
  const show = () => {
    const isOffered = updater.waiting !== undefined && !(core.where === "page" && isWatching(core));
    const press = { title: t("chrome.update.load"), run: () => void updater.apply() };
    status.show("update", isOffered ? t("chrome.update.ready") : null, "warn", press);
  };
  updater.onUpdate(show);
  core.onWatchState(show);
}
