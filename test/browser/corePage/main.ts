// A page with the watch core and the offline worker, and nothing else.
import type { CoreHandle } from "../../../page/core/coreHandle.ts";
import { openCore } from "../../../page/core/openCore.ts";
import { AppUpdater, registerServiceWorker } from "../../../page/platform/appUpdater.ts";

declare global {
  interface Window {
    core: CoreHandle;
    updater: AppUpdater;
  }
}

window.core = openCore().core;
window.updater = new AppUpdater();
registerServiceWorker(window.updater);
