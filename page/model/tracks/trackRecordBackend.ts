// The account's store of recorded chunks, as the uploader asks it.
import { listOf, recordOf } from "../../../src/json.ts";
import type { BackendAnswer, BackendClient } from "../../backend/backendClient.ts";
import type { TrackRecordBackend } from "./trackUploader.ts";

/**
 * The client hands a failure back as a value. Throwing it lets the uploader's `step` catch it,
 * keep the chunks as unsent and try again later.
 */
const dataOf = ({ data, error }: BackendAnswer): unknown => {
  if (error) throw error;
  return data;
};

export const trackRecordBackend = ({ rpc }: { readonly rpc: BackendClient["rpc"] }): TrackRecordBackend => ({
  put: async (p_device, p_rows) => {
    const { refused } = recordOf(dataOf(await rpc("track_put", { p_device, p_rows })));
    // An answer without that list says nothing of what stands there.
    if (!Array.isArray(refused)) throw new Error("the account did not say what it took");
    // The place is made a number because the uploader finds the refused row by it: `["0", "no
    // room"]` becomes `[0, "no room"]`.
    return listOf(refused).flatMap((one) => (Array.isArray(one) ? [[Number(one[0]), String(one[1])] as const] : []));
  },
  have: async (p_device, p_from, p_to) => {
    const rows = dataOf(await rpc("track_have", { p_device, p_from, p_to }));
    if (!Array.isArray(rows)) throw new Error("the account did not say what it has");
    // The hash is passed on as it came. The uploader compares it inside a text key, where 12 and
    // "12" are the same.
    return listOf(rows).flatMap((row) =>
      Array.isArray(row) ? [[String(row[0]), Number(row[1]), row[2]] as const] : [],
    );
  },
});
