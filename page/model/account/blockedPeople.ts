// Whom the account blocks, and what it reports about others.
import { asText, recordsOf } from "../../../src/json.ts";
import { Listeners } from "../../../storage/listeners.ts";
import {
  answeredRows,
  type CallBackend,
  callBackend,
  callWithDeadline,
  isNoList,
  labelledCall,
  notTaken,
} from "../../backend/backendCall.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { problemWords } from "../../backend/backendProblem.ts";
import type { Outcome } from "../outcome.ts";
import { onOtherAccount } from "./otherAccount.ts";

export interface BlockedPerson {
  readonly id: string;
  readonly name: string;
}

/** Somebody was blocked or unblocked: what others wrote is to be read anew. */
export const blocksChanged = new Listeners<void>();

/** Somebody is about to be blocked: that waits for whatever is handed over. */
export const blockComing = new Listeners<(until: Promise<unknown>) => void>();

/**
 * Answers what to do when there may be blocks that another device or another person made. `isTold`: there is one, which
 * the list does not name when it is another person's.
 */
export function blocksMadeElsewhere(call: CallBackend = callBackend): (isTold?: boolean) => Promise<void> {
  let known: string | null = null;
  const forget = () => {
    known = null;
  };
  // What this page did itself is no news to it.
  blocksChanged.add(forget);
  onOtherAccount(forget);
  return async (isTold = false) => {
    const { data, problem } = await call("my_blocks", {});
    if (problem || isNoList(data)) return;
    const ids = recordsOf(data).map(({ user_id }) => user_id);
    const now = ids.sort().join();
    if (known !== null && (isTold || known !== now)) blocksChanged.tell();
    known = now;
  };
}

export async function readBlocked(): Promise<readonly BlockedPerson[]> {
  const { data, error } = await callWithDeadline("blocked_people");
  if (error) throw error;
  return answeredRows(data).flatMap(({ id, name }) =>
    typeof id === "string" ? [{ id, name: asText(name)?.trim() ?? "" }] : [],
  );
}

export async function blockPerson(id: string): Promise<Outcome> {
  const first: Promise<unknown>[] = [];
  blockComing.tell((until) => first.push(until));
  await Promise.allSettled(first);
  const ask = (signal: AbortSignal) => backendClient.rpc("block_person", { p_user: id }, signal);
  const { problem } = await labelledCall("block", ask, { problemOf: notTaken });
  if (problem) return { ok: false, message: problemWords(problem) };
  blocksChanged.tell();
  return { ok: true };
}

export async function unblockPerson(id: string): Promise<void> {
  const { error } = await callWithDeadline("unblock_person", { p_user: id });
  if (error) throw error;
  blocksChanged.tell();
}

/** Fails with the words to show. */
export async function reportToTeam(kind: string, id: string, reason: string, note: string): Promise<void> {
  const args = { p_kind: kind, p_id: id, p_reason: reason, p_note: note };
  const ask = (signal: AbortSignal) => backendClient.rpc("report_content", args, signal);
  const { problem } = await labelledCall("report", ask, { problemOf: notTaken });
  if (problem) throw new Error(problemWords(problem));
}
