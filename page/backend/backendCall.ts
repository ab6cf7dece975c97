// Calls of the backend that come to an end.
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { type BackendAnswer, backendClient } from "./backendClient.ts";
import { runWithDeadline } from "./pageRequests.ts";

const DEADLINE_MS = 12_000;

/** Fails with a `FetchFailed` when the time is up or no answer of the backend's own came. What it refuses is an answer. */
export async function callWithDeadline(
  name: string,
  args: object = {},
  deadlineMs = DEADLINE_MS,
): Promise<BackendAnswer> {
  const answer = await runWithDeadline(deadlineMs, null, (signal) => backendClient.rpc(name, args, signal));
  const { error } = answer;
  if (error?.code === "")
    throw Object.assign(new FetchFailed("network", error.message || "no answer"), { response: answer });
  return answer;
}
