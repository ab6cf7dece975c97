// The page's worker that hosts the watch core where there is no other host.

import type { CoreToPage, LeftWatch, PageToCore } from "../../src/coreHost/hostMessages.ts";
import { WATCH_PULSE } from "../../src/coreHost/watchPulse.ts";
import { onSkippedRow } from "../../src/data/skippedRows.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import { onNetworkChange } from "../run/networkChange.ts";
import { BrowserCore } from "./browserCore.ts";
import { NoPrivateFiles, openPrivateSlots, type PrivateSlots } from "./privateFiles.ts";

onSkippedRow((line) => console.warn(line));

let slots: PrivateSlots | undefined;
let core: BrowserCore | undefined;

const post = (message: CoreToPage) => postMessage(message);

async function start(left: LeftWatch | undefined): Promise<void> {
  try {
    slots = await openPrivateSlots();
    core = new BrowserCore(slots.files, post, left);
  } catch (error) {
    end();
    // An empty text: there is no private storage.
    post({ type: "failed", error: error instanceof NoPrivateFiles ? "" : errorMessage(error) });
    return;
  }
  core.start();
  onNetworkChange(() => core?.networkChanged());
  // From here, as the timers of a hidden page may rest.
  const pulse = new BroadcastChannel(WATCH_PULSE.channel);
  setInterval(() => core && pulse.postMessage("watches"), WATCH_PULSE.everyMs);
}

/** After this nothing more is written, and another worker can open the store. */
function end(): void {
  core = undefined;
  slots?.close();
  slots = undefined;
}

addEventListener("message", ({ data }: MessageEvent<PageToCore>) => {
  if (data.type === "init") start(data.left);
  else core?.handle(data);
});

// A step that threw may have left the core half changed. The page hears the error, and starts another worker that goes
// on from the store.
addEventListener("error", end);
addEventListener("unhandledrejection", ({ reason }: PromiseRejectionEvent) => reportError(reason));
