// Whom the account blocks.
import { asText, recordsOf } from "../../../src/json.ts";
import { callWithDeadline } from "../../backend/backendCall.ts";

export interface BlockedPerson {
  readonly id: string;
  readonly name: string;
}

export async function readBlocked(): Promise<readonly BlockedPerson[]> {
  const { data, error } = await callWithDeadline("blocked_people");
  if (error) throw error;
  return recordsOf(data).flatMap(({ id, name }) =>
    typeof id === "string" ? [{ id, name: asText(name)?.trim() ?? "" }] : [],
  );
}

export async function unblockPerson(id: string): Promise<void> {
  const { error } = await callWithDeadline("unblock_person", { p_user: id });
  if (error) throw error;
}
