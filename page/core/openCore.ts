// Finds the watch core where this page runs: beside the desktop's service, or in a worker of its own.
import type { CoreHandle } from "./coreHandle.ts";
import { type CoreWorker, CoreWorkerLink } from "./coreWorkerLink.ts";
import { LinkedCore } from "./linkedCore.ts";
import { pageBridge, requestServicePort, type ServiceBridge } from "./serviceBridge.ts";
import { holdWatch } from "./watchLock.ts";

export interface OpenCore {
  readonly core: CoreHandle;
  /** On a desktop alone. */
  readonly service: ServiceBridge | undefined;
}

/** Once for each page. */
export function openCore(): OpenCore {
  const shell = pageBridge();
  if (shell !== undefined) return coreOfService(requestServicePort(shell));
  const newWorker = (): CoreWorker =>
    new Worker(new URL("../../workers/core/coreWorker.ts", import.meta.url), { type: "module", name: "core" });
  return { core: new CoreWorkerLink({ newWorker, holdWatch }).core, service: undefined };
}

function coreOfService(service: ServiceBridge): OpenCore {
  const core = new LinkedCore("service", (message) => service.toCore(message));
  service.onEvent("restarted", () => core.stand({ state: "starting" }));
  service.onCore((message) => {
    if (message.type === "out") core.heard(message.out);
  });
  return { core, service };
}
