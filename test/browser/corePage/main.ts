// A page with the watch core, the offline worker and the sounds, and nothing else.
import type { CoreHandle } from "../../../page/core/coreHandle.ts";
import { openCore } from "../../../page/core/openCore.ts";
import { AlarmAudio } from "../../../page/platform/alarmAudio.ts";
import { AppUpdater, registerServiceWorker } from "../../../page/platform/appUpdater.ts";
import { Speaker } from "../../../page/platform/speaker.ts";

declare global {
  interface Window {
    core: CoreHandle;
    updater: AppUpdater;
    audio: AlarmAudio;
  }
}

window.core = openCore().core;
window.updater = new AppUpdater();
window.audio = new AlarmAudio(new Speaker());
registerServiceWorker(window.updater);
