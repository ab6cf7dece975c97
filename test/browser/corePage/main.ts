// A page with the watch core, the offline worker and what it uses of the device, and no screen.
import type { CoreHandle } from "../../../page/core/coreHandle.ts";
import { openCore } from "../../../page/core/openCore.ts";
import { AlarmAudio } from "../../../page/platform/alarmAudio.ts";
import { AppUpdater, registerServiceWorker } from "../../../page/platform/appUpdater.ts";
import { BrowserPositionWatcher, type DeviceFix } from "../../../page/platform/browserPosition.ts";
import { Speaker } from "../../../page/platform/speaker.ts";

declare global {
  interface Window {
    core: CoreHandle;
    updater: AppUpdater;
    audio: AlarmAudio;
    position: BrowserPositionWatcher;
    fixes: DeviceFix[];
    blocks: boolean[];
  }
}

window.core = openCore().core;
window.updater = new AppUpdater();
window.fixes = [];
window.blocks = [];
window.position = new BrowserPositionWatcher(
  (fix) => window.fixes.push(fix),
  (_message, isBlock) => window.blocks.push(isBlock),
);
window.audio = new AlarmAudio(new Speaker());
registerServiceWorker(window.updater);
