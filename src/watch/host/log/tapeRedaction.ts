// One step of the watch core as its recording keeps it: no sign-in, no key, and nothing that people wrote to each other.
import { isRecord, type JsonRecord, listOf } from "../../../json.ts";

export interface TapeRow extends JsonRecord {
  /** Wall-clock and monotonic milliseconds. */
  readonly t: number;
  readonly m: number;
  readonly input: unknown;
  readonly output?: unknown;
  readonly error?: string;
}

type Changing = { [field: string]: unknown };

const REDACTED = "[redacted]";
/** Opens the chart data; the other the account's live topics. */
const DATA_PASS = /([?&]qmp=)[^&#]*/g;
const TOKEN = /([?&]token=)[^&#]*/g;

/** What `fields` name is taken out of a record that has it. */
function hide(record: unknown, ...fields: readonly string[]): void {
  if (!isRecord(record)) return;
  for (const field of fields) if (Object.hasOwn(record, field)) (record as Changing)[field] = REDACTED;
}

/** The record that lies behind these names, one in the other. */
const within = (value: unknown, ...names: readonly string[]): unknown =>
  names.reduce((inner: unknown, name) => (isRecord(inner) ? inner[name] : undefined), value);

/** `input` and `output`: JSON texts. Throws for one that is none. */
export function tapeRow(t: number, m: number, input: string, output: string | null, error: string | null): TapeRow {
  const stepped: unknown = JSON.parse(input);
  redactInput(stepped);
  const answered: unknown = output === null ? undefined : JSON.parse(output);
  redactOutput(answered);
  return {
    ...{ t, m, input: stepped },
    ...(output !== null && { output: answered }),
    ...(error !== null && { error }),
  };
}

function redactInput(input: unknown): void {
  if (!isRecord(input)) return;
  switch (input.kind) {
    case "core-start":
      hide(within(input, "snapshot", "instruments", "link"), "token");
      hide(within(input, "execution", "calls", "power", "running", "instruments"), "token");
      return;
    case "fetched":
      hide(input, "body", "bin");
      return;
    case "socket":
      hide(input, "data", "bin");
      return;
    case "power":
      hide(within(input, "running", "instruments"), "token");
      return;
    case "command":
      redactCommand(input.cmd);
  }
}

function redactCommand(command: unknown): void {
  hide(command, "session");
  if (!isRecord(command)) return;
  if (command.type === "blocks.give") hide(command, "bin");
  if (command.type === "instruments.link") hide(command.link, "token");
  if (command.type === "chat.send") hide(command, "body");
}

function redactOutput(output: unknown): void {
  if (!isRecord(output)) return;
  // The page has the state; it would be most of the tape.
  delete (output as Changing).state;
  for (const request of listOf(output.requests)) if (isRecord(request)) redactRequest(request);
}

function redactRequest(request: Changing): void {
  const cutAddress = (secret: RegExp) => {
    if (typeof request.url === "string") request.url = request.url.replace(secret, `$1${REDACTED}`);
  };
  switch (request.kind) {
    case "http":
      hide(request, "headers", "body");
      cutAddress(DATA_PASS);
      return;
    case "log-upload":
      // Whoever has the address may write there, and so may who has the headers.
      hide(request.opts, "url", "headers");
      return;
    case "socket":
      hide(request, "data", "bin");
      cutAddress(TOKEN);
      return;
    case "notify":
      hide(request, "title", "body");
  }
}
