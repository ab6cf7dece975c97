// Whether the phone's host watches by itself: its watch must be seen and silenced without a sign-in.
import { isRecord } from "../../src/json.ts";
import { inTime, type NativeHost } from "../platform/nativeHost.ts";

/** A host that takes longer to answer counts as one that does not watch. */
const ANSWER_MS = 3000;

export async function nativeWatchRuns(host: Pick<NativeHost, "call"> | null): Promise<boolean> {
  if (!host) return false;
  const state = await inTime(host.call("watch.state"), ANSWER_MS).catch(() => null);
  if (!isRecord(state)) return false;
  const { drag, armed } = state;
  const isArmed = isRecord(armed) && Boolean(armed.grounding || armed.sounder);
  return isArmed || (isRecord(drag) && Boolean(drag.anchor));
}
