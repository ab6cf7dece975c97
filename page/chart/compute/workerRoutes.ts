// Hands each message of the compute worker to the part of the page that uses it.
import type { ComputeWorkerAnswer } from "../../../src/compute/computeMessages.ts";
import type { Release } from "../../../storage/listeners.ts";
import type { ComputePort } from "./depthProbes.ts";

type Kind = ComputeWorkerAnswer["type"];
type Answer<K extends Kind> = Extract<ComputeWorkerAnswer, { readonly type: K }>;

/** One for each message that somebody uses; the others have no effect. */
export type WorkerRoutes = { readonly [K in Kind]?: (answer: Answer<K>) => void };

/** `heard` runs before each that is used: something may have to be drawn. */
export function onComputeWorkerMessage(port: ComputePort, routes: WorkerRoutes, heard: () => void): Release {
  return port.onMessage((answer) => {
    const route = routes[answer.type] as ((answer: ComputeWorkerAnswer) => void) | undefined;
    if (!route) return;
    heard();
    route(answer);
  });
}
