// The revision of a place for a change that was written while nobody could tell it.
import type { OutboxArgs } from "../../../src/account/outboxItem.ts";
import { type JsonRecord, recordOf, recordsOf } from "../../../src/json.ts";
import { parseVersion } from "../../../src/places/placeDetail.ts";
import type { LabelledOutcome } from "../../backend/backendCall.ts";
import { BackendError } from "../../backend/backendError.ts";

type EditArgs = OutboxArgs["place_edit"];

/** The present one while all that is changed still is as the user saw it: another's newer words are not written over. */
export async function withRevision(
  { seen, ...args }: EditArgs,
  ask: (name: string, args: object) => Promise<LabelledOutcome>,
): Promise<EditArgs | BackendError> {
  if (!seen || args.p_rev !== 0) return args;
  // In this order: what changes between the two is seen by the second.
  const detail = await ask("place_detail", { p_id: args.p_id });
  const history = await ask("place_history", { p_id: args.p_id });
  const problem = detail.problem ?? history.problem;
  if (problem) return problem;
  const versions = recordsOf(history.result?.data).map(parseVersion);
  const told = versions.filter(({ status }) => status === "live" || status === "pending").map(({ fields }) => fields);
  const isAsSeen = Object.entries(seen).every(([name, value]) => {
    const last = told.find((fields) => fields && name in fields);
    return !last || isSame(last[name], value);
  });
  if (!isAsSeen) return new BackendError("The place has changed", 400, "P0001", "stale");
  const { rev } = recordOf(detail.result?.data) as JsonRecord;
  return { ...args, p_rev: typeof rev === "number" ? rev : 0 };
}

/** Nothing and an empty text are the same words. */
const isSame = (a: unknown, b: unknown): boolean => (a ?? "") === (b ?? "");
