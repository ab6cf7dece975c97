// Sends one log to the upload service, range by range: each ends at a line's end, and counts once the service has named
// the very bytes. The page and the core take these same steps.
import { b64url, unhex } from "../../../bytes.ts";
import { asText, isRecord, type JsonRecord } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { isSecureAddress } from "../../host/secureAddress.ts";
import { type Acknowledged, type LogSource, ledgerFor, type PendingRange, receiptOf } from "./uploadReceipt.ts";

const LOG_RANGE_BYTES = 1024 * 1024;
const TAPE_RANGE_BYTES = 4 * LOG_RANGE_BYTES;
const LOG_PUT_TIMEOUT_MS = 60_000;

/** What the host that keeps the log is asked. It answers the first with its facts of these bytes. */
export type SendStep =
  | { readonly action: "prepare"; readonly offset: number; readonly length: number }
  | { readonly action: "ledger"; readonly value: string }
  | ({
      readonly action: "put";
      readonly url: string;
      readonly headers: Readonly<Record<string, string>>;
      readonly timeoutMs: number;
    } & PendingRange);

/** What the upload service is asked. */
export type ControlStep = { readonly op: "status" } | ({ readonly op: "plan" | "commit" } & PendingRange);

/** The steps of one log. Each is handed the answer to the one before, or its error is thrown in. */
export type SourceSteps = Generator<SendStep | ControlStep, void, JsonRecord>;

/** `now`: the wall time. Throws when the log cannot be sent, such as one that no longer is what the service holds. */
export function* sendSource(source: LogSource, owner: string, now: () => number): SourceSteps {
  const { sourceSize } = source;
  let ledger = ledgerFor(source, owner);

  const save = (): SendStep => ({ action: "ledger", value: JSON.stringify(receiptOf(ledger)) });
  const acknowledge = (ack: JsonRecord & Pick<Acknowledged, "offset" | "sha256">) => {
    const taken = { ...ack, at: now() };
    ledger = { version: 1, owner, ack: taken };
    return taken;
  };

  /** Goes on from there. */
  function* goOnFrom(held: ReturnType<typeof readHeld>): Generator<SendStep, Acknowledged, JsonRecord> {
    if (held.offset > sourceSize) throw new Error("the upload service holds more than this log");
    expectSame((yield prepare(held.offset, 0)).prefixSha256, held.sha256);
    const taken = acknowledge(held);
    yield save();
    return taken;
  }

  let { ack } = ledger;
  if (ack) expectSame((yield prepare(ack.offset, 0)).prefixSha256, ack.sha256);
  else ack = yield* goOnFrom(readHeld((yield { op: "status" }).ack));

  let isSure = false;
  while (ack.offset < sourceSize) {
    let { pending } = ledger;
    if (!pending) {
      pending = yield* nextRange(source, ack.offset);
      expectSame(pending.meta.prefixSha256, ack.sha256);
      ledger = { ...ledger, pending };
      yield save();
    }
    const end = pending.offset + pending.length;
    expectSame((yield prepare(end, 0)).prefixSha256, pending.meta.endSha256);
    let plan: JsonRecord;
    try {
      plan = yield { op: "plan", ...pending };
    } catch (error) {
      if (isSure) throw error;
      isSure = true;
      const held = readHeld((yield { op: "status" }).ack);
      if (held.offset === ack.offset) throw error;
      // The account's logs were deleted there, or another writer has sent more of this one.
      ack = yield* goOnFrom(held);
      continue;
    }
    let answered = plan.ack;
    if (!answered) {
      if (plan.stored !== true) yield* put(pending, plan);
      answered = (yield { op: "commit", ...pending }).ack;
    }
    const held = readHeld(answered);
    if (held.offset !== end) throw new Error("the upload service acknowledged another range");
    expectSame(held.sha256, pending.meta.endSha256);
    ack = acknowledge(held);
    yield save();
  }
}

const prepare = (offset: number, length: number): SendStep => ({ action: "prepare", offset, length });

function expectSame(found: unknown, expected: unknown): void {
  if (typeof found !== "string" || found === "" || found !== expected) throw new Error("the log's bytes have changed");
}

function readHeld(ack: unknown): JsonRecord & Pick<Acknowledged, "offset" | "sha256"> {
  const { offset, sha256 } = isRecord(ack) ? ack : {};
  if (!isFiniteNumber(offset) || !Number.isInteger(offset) || offset < 0 || typeof sha256 !== "string") {
    throw new Error("the upload service did not say what it holds");
  }
  return { ...(ack as JsonRecord), offset, sha256 };
}

/** The next bytes up to a line's end. A line that is longer than a range goes as a whole. */
function* nextRange({ kind, sourceSize }: LogSource, offset: number): Generator<SendStep, PendingRange, JsonRecord> {
  const left = sourceSize - offset;
  let length = Math.min(left, kind === "tape" ? TAPE_RANGE_BYTES : LOG_RANGE_BYTES);
  let meta = yield prepare(offset, length);
  while (length < left && lineEnd(meta, length) === 0) {
    length = Math.min(left, 2 * length);
    meta = yield prepare(offset, length);
  }
  const cut = lineEnd(meta, length);
  if (length < left && cut < length) {
    length = cut;
    meta = yield prepare(offset, length);
  }
  return { offset, length, meta };
}

function lineEnd({ lastNewline }: JsonRecord, length: number): number {
  const isLength = isFiniteNumber(lastNewline) && Number.isInteger(lastNewline);
  if (!isLength || lastNewline < 0 || lastNewline > length) throw new Error("the log's lines are not known");
  return lastNewline;
}

function* put(range: PendingRange, { url, headers }: JsonRecord): Generator<SendStep, void, JsonRecord> {
  if (typeof url !== "string" || !isSecureAddress(url)) throw new Error("the upload service gave no safe address");
  const step = { action: "put", ...range, url, headers: putHeaders(headers, range.meta.sha256) } as const;
  try {
    yield { ...step, timeoutMs: LOG_PUT_TIMEOUT_MS };
  } catch {
    // The bytes may have arrived all the same: the commit tells.
  }
}

const CHECKSUM = "x-amz-checksum-sha256";
/** The host's own web client writes these. */
const NOT_OURS: readonly string[] = ["host", "content-length"];

/** The plan's headers, with the sum by which the storage checks what it gets. */
export function putHeaders(planned: unknown, sha256: unknown): Record<string, string> {
  const kept = Object.entries(isRecord(planned) ? planned : {}).filter(
    (entry): entry is [string, string] => typeof entry[1] === "string" && !NOT_OURS.includes(entry[0].toLowerCase()),
  );
  const headers = Object.fromEntries(kept);
  if (kept.some(([name]) => name.toLowerCase() === CHECKSUM)) return headers;
  const sum = b64url(unhex(asText(sha256) ?? ""))
    .replaceAll("-", "+")
    .replaceAll("_", "/");
  return { ...headers, [CHECKSUM]: sum.padEnd(Math.ceil(sum.length / 4) * 4, "=") };
}
