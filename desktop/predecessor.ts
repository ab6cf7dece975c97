// The service that started this application because its own main process was gone. It waits until somebody watches.
import { once } from "node:events";
import type { LeftWatch } from "../src/coreHost/hostMessages.ts";

/** Set in the environment of an application that is started so. */
export const TAKES_OVER = "QUILLOMARN_TAKES_OVER";

export interface Predecessor {
  readonly left: LeftWatch;
  /** Another service watches, or is heard. */
  relieve(): void;
}

export async function findPredecessor(): Promise<Predecessor | undefined> {
  const isAwaited = process.env[TAKES_OVER] !== undefined && process.connected;
  delete process.env[TAKES_OVER];
  if (!isAwaited) return undefined;
  const left = once(process, "message").then(([message]) => message as LeftWatch);
  const gone = once(process, "disconnect").then(() => undefined);
  const told = await Promise.race([left, gone]);
  return (
    told && {
      left: told,
      relieve: () => {
        if (process.connected)
          process.send?.("relieved", undefined, {}, () => process.connected && process.disconnect());
      },
    }
  );
}
