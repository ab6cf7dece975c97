// A page with the watch core, the offline worker and what it uses of the device, and no screen.
import type { CoreHandle } from "../../../page/core/coreHandle.ts";
import { openWatch } from "../../../page/core/openWatch.ts";
import { WebRingCapture } from "../../../page/model/dropAudio/ringCapture/webRingCapture.ts";
import type { AlarmAudio } from "../../../page/platform/alarmAudio.ts";
import { AppUpdater, registerServiceWorker } from "../../../page/platform/appUpdater.ts";
import { BrowserPositionWatcher, type DeviceFix } from "../../../page/platform/browserPosition.ts";

/**
 * What the tests reach from outside through page.evaluate and waitForFunction.
 */
declare global {
  interface Window {
    core: CoreHandle;
    updater: AppUpdater;
    audio: AlarmAudio;
    position: BrowserPositionWatcher;
    fixes: DeviceFix[];
    blocks: boolean[];
    WebRingCapture: typeof WebRingCapture;
  }
}

const { core, audio } = openWatch();
window.WebRingCapture = WebRingCapture;
window.core = core;
window.audio = audio;
window.updater = new AppUpdater();
// Both lists stand before the watcher is made, since its callbacks push into them.
window.fixes = [];
window.blocks = [];
// The watcher is not started here: a test calls start() when its permissions are as it wants them.
// Each failure adds an entry, true only for a block, so tests look for a true and not for a
// length.
window.position = new BrowserPositionWatcher(
  (fix) => window.fixes.push(fix),
  (_message, isBlock) => window.blocks.push(isBlock),
);
registerServiceWorker(window.updater);
