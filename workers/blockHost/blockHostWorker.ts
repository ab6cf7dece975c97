// The page's worker for data blocks. Its name may carry the profile whose blocks it keeps.
import type { HostPing } from "../../src/data/blocks/blockChannel.ts";
import { startBlockHost } from "./startBlockHost.ts";

const life = startBlockHost({ workerName: self.name });

type OwnerMessage =
  | HostPing
  | { readonly type: "stop" }
  | { readonly type: "debug-reread" }
  | { readonly type: "debug-stats"; readonly id: number };

addEventListener("message", ({ data }: MessageEvent<OwnerMessage>) => {
  if (data.type === "ping") postMessage(data);
  if (data.type === "debug-stats") postMessage({ type: "debug-stats", id: data.id, stats: life.stats });
  if (data.type === "debug-reread") void life.reread();
  if (data.type === "stop") void life.stop().then(() => close());
});
