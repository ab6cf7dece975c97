// Reads what a host stored as JSON.
import { parseJson } from "../json.ts";
import type { CoreHost } from "./context.ts";

/** What the host's store holds under a key. A store that fails, or a text that is no JSON, counts as nothing stored. */
export function storedJson(host: Pick<CoreHost, "kvGet">, key: string): unknown {
  try {
    return parseJson(host.kvGet(key));
  } catch {
    return undefined;
  }
}
