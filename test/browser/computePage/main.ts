// A page with the compute worker and the data blocks, and no screen.
import { AnchorageWorker } from "./anchorageWorker.ts";

const host = new Worker(new URL("../storagePage/hostWorker.ts", import.meta.url), { type: "module" });

const anchorages = Object.assign(new AnchorageWorker(), {
  startHost: (manifestUrl: string): void => host.postMessage(manifestUrl),
  /** A worker that holds nothing yet. */
  another: () => new AnchorageWorker(),
});

declare global {
  interface Window {
    anchorages: typeof anchorages;
  }
}
window.anchorages = anchorages;
