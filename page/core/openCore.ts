// Finds the watch core where this page runs: in the phone's own program, beside the desktop's service, or in a worker.
import type { CoreOutput } from "../../src/watch/watchState.ts";
import { nativeHost } from "../platform/nativeHost.ts";
import type { CoreHandle } from "./coreHandle.ts";
import { type CoreWorker, CoreWorkerLink } from "./coreWorkerLink.ts";
import { LinkedCore } from "./linkedCore.ts";
import { phoneCoreLink } from "./phoneCoreLink.ts";
import { openService, type ServiceBridge } from "./serviceBridge.ts";
import { presentSilence } from "./silentCore.ts";
import { holdWatch } from "./watchLock.ts";
import { markedWatch } from "./watchMark.ts";

export interface OpenCore {
  readonly core: CoreHandle;
  /** On a desktop alone. */
  readonly service: ServiceBridge | undefined;
}

/** Once for each page. */
export function openCore(): OpenCore {
  if (nativeHost !== null) return { core: phoneCoreLink(nativeHost), service: undefined };
  const service = openService();
  if (service !== undefined) return coreOfService(service);
  const newWorker = (): CoreWorker =>
    new Worker(new URL("../../workers/core/coreWorker.ts", import.meta.url), { type: "module", name: "core" });
  return { core: new CoreWorkerLink({ newWorker, holdWatch, leftBefore: markedWatch }).core, service: undefined };
}

/** The page is soon joined to a service, also to one that was started anew. */
const SILENCE_TOLD_MS = 5000;

export function coreOfService(service: ServiceBridge): OpenCore {
  const core = new LinkedCore("service", (message) => service.toCore(message));
  let last: CoreOutput | undefined;
  let telling: ReturnType<typeof setInterval> | undefined;
  /** Until the service speaks. */
  const tellSilence = () => {
    const sinceM = performance.now();
    clearInterval(telling);
    telling = setInterval(() => {
      presentSilence(core, last, Math.round((performance.now() - sinceM) / 1000));
    }, SILENCE_TOLD_MS);
  };
  tellSilence();
  service.onEvent("cut-off", tellSilence);
  const hear = () => service.toCore({ type: "init" });
  service.onEvent("restarted", () => {
    core.stand({ state: "starting" });
    hear();
  });
  service.onCore((message) => {
    if (message.type !== "out") return;
    clearInterval(telling);
    last = core.heard(message.out);
  });
  // The sign-in gate may have heard the whole state already, and asked for nothing since.
  hear();
  return { core, service };
}
