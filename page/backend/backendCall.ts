// Calls of the backend that come to an end.
import { FetchFailed } from "../../src/data/blocks/fetchFailed.ts";
import { type MessageKey, wordsOf } from "../../src/i18n/index.ts";
import { type JsonRecord, recordsOf } from "../../src/json.ts";
import { type BackendAnswer, backendClient } from "./backendClient.ts";
import { BackendError } from "./backendError.ts";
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

export interface LabelledOutcome {
  /** Null when no answer came in time. */
  readonly result: BackendAnswer | null;
  /** Null when it went well. `problemWords` words it. */
  readonly problem: BackendError | null;
}

export interface LabelledOptions {
  readonly deadlineMs?: number;
  /** Gives the call up. */
  readonly signal?: AbortSignal | null;
  /** What is wrong with an answer that is no refusal, such as data that is not a list. */
  readonly problemOf?: (answer: BackendAnswer) => BackendError | null;
}

/** Never throws. What nobody expects is logged under the label. */
export async function labelledCall(
  label: string,
  ask: (signal: AbortSignal) => Promise<BackendAnswer>,
  { deadlineMs = DEADLINE_MS, signal = null, problemOf = () => null }: LabelledOptions = {},
): Promise<LabelledOutcome> {
  try {
    const result = await runWithDeadline(deadlineMs, signal, ask);
    const problem = result.error ?? problemOf(result);
    if (problem && !problem.isTransport) console.warn(`${label}:`, problem.status, problem.code, problem.message);
    return { result, problem };
  } catch (error) {
    return { result: null, problem: BackendError.of(error) };
  }
}

/** For a write, which is answered with nothing or a figure. Whoever took anything else for success would lose the write. */
export const notTaken = ({ data }: Pick<BackendAnswer, "data">): BackendError | null =>
  typeof data === "object" && data !== null ? new BackendError("The answer makes no sense") : null;

/** Calls a procedure; never throws. For parts that a test gives a backend of its own. */
export type CallBackend = (
  name: string,
  args: object,
) => Promise<{ readonly data: unknown; readonly problem: BackendError | null }>;

export const callBackend: CallBackend = async (name, args) => {
  const { result, problem } = await labelledCall(name, (signal) => backendClient.rpc(name, args, signal));
  return { data: result?.data, problem };
};

/** An answer that should be rows and is not says nothing: whoever took it for none would show that there are none. */
export const isNoList = (data: unknown): boolean => (data ?? null) !== null && !Array.isArray(data);

const notRows = ({ data, status }: BackendAnswer): BackendError | null =>
  isNoList(data) ? new BackendError("not a list", status) : null;

/** The rows of an answer. Fails when it holds something else. */
export function answeredRows(data: unknown): readonly JsonRecord[] {
  if (isNoList(data)) throw new BackendError("not a list");
  return recordsOf(data);
}

/** The rows that a procedure answers. Fails with the words of the key. */
export async function backendRead(name: string, args: object, failed: MessageKey): Promise<readonly JsonRecord[]> {
  const options = { problemOf: notRows };
  const { result, problem } = await labelledCall(name, (signal) => backendClient.rpc(name, args, signal), options);
  if (problem) throw new Error(wordsOf(failed), { cause: problem });
  return recordsOf(result?.data);
}
