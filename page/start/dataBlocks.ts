// The worker that fetches and keeps the release's data blocks. Each tab has one; one of them all does the work.

export function startDataBlocks(): Worker {
  return new Worker(new URL("../../workers/blockHost/blockHostWorker.ts", import.meta.url), { type: "module" });
}
