// The way to whoever judges depths and anchorages, and the probes of single points that are under way.
import type { ComputeWorkerAnswer, ComputeWorkerMessage } from "../../../src/compute/computeMessages.ts";
import type { Release } from "../../core/listeners.ts";

/** Whoever answers: the compute worker, or something in its place. */
export interface ComputePort {
  post(message: ComputeWorkerMessage<MessagePort>, transfer?: Transferable[]): void;
  onMessage(hear: (answer: ComputeWorkerAnswer) => void): Release;
}
