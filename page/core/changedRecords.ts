// Hears that another device of the account changed records, or that it may have.
import { isRecord } from "../../src/json.ts";
import type { AccountChanges } from "../../src/watch/crew/account/accountInbox.ts";
import type { Release } from "../../storage/listeners.ts";
import type { CoreHandle } from "./coreHandle.ts";

/**
 * `tables`: whose records count. `hear` learns whether one did change, or only may have while nobody listened: that is told
 * once somebody listens again, for until then more may change.
 */
export function onChangedRecords(
  core: Pick<CoreHandle, "onWatchState">,
  tables: readonly string[],
  hear: (isTold: boolean) => void,
): Release {
  let seen: AccountChanges | undefined;
  const isOurs = (frame: unknown) =>
    isRecord(frame) && frame.family === "records" && tables.some((table) => table === frame.stream);
  return core.onWatchState(({ inbox }) => {
    if (!inbox || inbox === seen) return;
    const isNewLink = inbox.joined && inbox.generation !== seen?.generation;
    seen = inbox;
    const isTold = inbox.frames.some(isOurs);
    if (isNewLink || isTold) hear(isTold);
  });
}
