// Whether the product's servers still speak with this build.
import { isRecord } from "../../src/json.ts";
import { BUILD_NUMBER } from "../../src/watch/host/net.ts";
import { readData, runWithDeadline } from "./pageRequests.ts";

/** Names the oldest build that may still sign in: {"minBuild": 1200}. */
const VERSION_DOC = "version.json";
const DEADLINE_MS = 12_000;

let oldest = 0;

/** Nothing changes when the document can't be read: an old build must be told, a boat without a signal must not. */
export async function readVersionGate(): Promise<void> {
  try {
    const answer = await runWithDeadline(DEADLINE_MS, null, (signal) =>
      readData(VERSION_DOC, { signal, cache: "no-store" }),
    );
    const document: unknown = answer.ok ? await answer.json() : null;
    if (isRecord(document) && typeof document.minBuild === "number") oldest = document.minBuild;
  } catch {
    // Asked again at the next start.
  }
}

export const updateRequired = (): boolean => BUILD_NUMBER < oldest;
