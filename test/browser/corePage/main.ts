// A page with the watch core and nothing else.
import type { CoreHandle } from "../../../page/core/coreHandle.ts";
import { openCore } from "../../../page/core/openCore.ts";

declare global {
  interface Window {
    core: CoreHandle;
  }
}

window.core = openCore().core;
