// The page's one worker for the lines of recorded ways.
import { TrailClient, type TrailPort } from "../../../storage/tracks/trailClient.ts";

let client: TrailClient | null = null;

/** It starts with the first question. */
export function pageTrails(): TrailClient {
  client ??= new TrailClient(
    new Worker(new URL("../../../workers/trail/trailWorker.ts", import.meta.url), {
      type: "module",
      name: "trail",
    }) as TrailPort,
  );
  return client;
}
