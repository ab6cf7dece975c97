// Traces one block of hachures after another for the relief host.
import { type BlockToTrace, traceBlock } from "../../src/chart/hachure/traceBlock.ts";
import type { COLLECT_GARBAGE } from "../pool/workerPool.ts";
import { expectTransfers } from "../run/expectTransfers.ts";
import { collectGarbage } from "../run/releaseMemory.ts";

expectTransfers();

addEventListener(
  "message",
  ({ data }: MessageEvent<(BlockToTrace & { readonly type?: never }) | typeof COLLECT_GARBAGE>) => {
    // Blocks carry no type, so a message with one asks for garbage collection.
    if (data.type) return collectGarbage();
    const block = traceBlock(data, () => performance.now());
    // Both buffers move to the host instead of being copied; block cannot be read here afterwards.
    postMessage(block, [block.line.buffer, block.seg.buffer]);
  },
);
