// Whether a watch of this device runs, or was left to go on: it must be seen and silenced without a sign-in.
import type { WatchState } from "../../src/watch/watchState.ts";
import { type CoreHandle, isWatching } from "../core/coreHandle.ts";
import { openService, type ServiceBridge } from "../core/serviceBridge.ts";
import { isWatchMarked } from "../core/watchMark.ts";
import { nativeHost } from "../platform/nativeHost.ts";
import { nativeWatchRuns } from "./nativeWatch.ts";

/** A service that takes longer to answer counts as one that does not watch. It may be starting on a slow computer. */
const ANSWER_MS = 10_000;

/** What was heard before the application opened. */
let isLeft = false;

/** Until the core speaks, what was left to it counts. */
export const isWatchSet = (core: Pick<CoreHandle, "watchState">): boolean =>
  core.watchState === undefined ? isLeft : isWatching(core);

/** A service tells its state to each page that comes. */
function serviceWatches(service: Pick<ServiceBridge, "onCore">): Promise<boolean> {
  return new Promise((resolve) => {
    const answer = (watchState?: WatchState) => {
      release();
      clearTimeout(timer);
      resolve(isWatching({ watchState }));
    };
    const timer = setTimeout(answer, ANSWER_MS);
    const release = service.onCore((message) => message.type === "out" && answer(message.out.state));
  });
}

export async function deviceWatchRuns(): Promise<boolean> {
  if (nativeHost) return nativeWatchRuns(nativeHost);
  const service = openService();
  isLeft = service ? await serviceWatches(service) : isWatchMarked();
  return isLeft;
}
