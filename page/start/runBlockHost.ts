// The page's worker that fetches and keeps the chart's data. The first tab's serves every tab.
import type { HostPing } from "../../src/data/blocks/blockChannel.ts";
import { WorkerPingWatch } from "../chart/compute/workerPingWatch.ts";
import { PageWorker } from "../run/pageWorker.ts";

const PING_MS = 5000;

/** `profile`: whose data blocks it keeps. One that hangs or was ended is replaced: a page alone has no other tab's. */
export function runBlockHost(profile: string): void {
  const host: PageWorker<HostPing, HostPing> = new PageWorker(
    () =>
      new Worker(new URL("../../workers/blockHost/blockHostWorker.ts", import.meta.url), {
        type: "module",
        name: `blocks${profile}`,
      }),
  );
  const pings = new WorkerPingWatch(
    (id) => host.post({ type: "ping", id }),
    () => host.restart(),
  );
  host.onMessage(({ id }) => pings.answered(id));
  host.onRestart(() => pings.reset());
  setInterval(() => pings.tick(performance.now()), PING_MS);
}
