// Everything that a phone asks about its logs, one request at a time. It keeps the files; every decision is made here.
import { asText, type JsonRecord, recordOf } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import { trackFixLine } from "../../../track/fixLineWriter.ts";
import { HostObservations, type ObservationInput } from "../../../track/observations/hostObservations.ts";
import type { CoreHost } from "../../context.ts";
import { AlarmLogPolicy, alarmLogRow, serviceEvent } from "./alarmLogPolicy.ts";
import { CostPolicy } from "./costPolicy.ts";
import { lifecyclePlan } from "./lifecyclePlan.ts";
import { LOG_LIMITS } from "./logLimits.ts";
import { type LogHandleKind, LogRetention, strayDirectories } from "./logRetention.ts";
import { PowerLedger } from "./powerLedger.ts";
import { tapeRow } from "./tapeRedaction.ts";
import { readLogFiles, UploadLedger } from "./uploadLedger.ts";
import { WatchTapeReader, WatchTapeWriter } from "./watchTape.ts";

/** One open log. */
class LogHandle {
  /**
   * The state of these helpers belongs to one handle, so two open logs never mix their rows or
   * counts.
   */
  readonly alarms = new AlarmLogPolicy();
  readonly tape = new WatchTapeWriter();
  readonly reader = new WatchTapeReader();
  readonly costs = new CostPolicy();
  readonly retention: LogRetention;

  constructor({ kind, keepMs, maxBytes }: JsonRecord) {
    // Limits that are not finite numbers become undefined, and LogRetention then takes its
    // defaults. An unknown kind throws here, before the handle gets an id.
    this.retention = new LogRetention(kindOf(kind), finite(keepMs), finite(maxBytes));
  }
}

const finite = (value: unknown): number | undefined => (isFiniteNumber(value) ? value : undefined);
const textOf = (value: unknown): string => asText(value) ?? "";

/** A log that is opened for its counts alone may have no kind: the instruments' rules touch no other log's files. */
function kindOf(kind: unknown = "nmea"): LogHandleKind {
  // The default stands in for undefined only: a kind of null gets past it and throws below.
  if (kind === "alarm" || kind === "tape" || kind === "nmea") return kind;
  throw new Error(`unknown log kind: ${String(kind)}`);
}

/** Throws for what is no time or count: a row with it would be worth nothing. */
function numberOf(request: JsonRecord, field: string): number {
  const value = request[field];
  // Zero and negative numbers pass; a missing field, a text or NaN does not.
  if (!isFiniteNumber(value)) throw new Error(`log request without "${field}"`);
  return value;
}

function observationInput(input: JsonRecord): ObservationInput {
  const { op, instruments, drag, draft, transducerDepth } = input;
  // These two carry no time of their own, so t is 0 and numberOf is not asked, which would throw.
  if (op === "reset" || op === "flush") return { op, t: 0 };
  return { t: numberOf(input, "t"), instruments: recordOf(instruments), drag, draft, transducerDepth };
}

type Answers = Readonly<Record<string, (request: JsonRecord) => unknown>>;
type HandleAnswers = Readonly<Record<string, (handle: LogHandle, request: JsonRecord) => unknown>>;

/**
 * Answers that need nothing but the handle and the request. The one for "prune" also needs the
 * ledger, so createLogPolicy adds it.
 */
const ON_HANDLE: HandleAnswers = {
  event: ({ alarms }, request) => serviceEvent(alarms, request),
  "prune.due": ({ retention }, request) => retention.due(numberOf(request, "t")),
  "prune.lost": ({ retention }) => retention.lossLines(),
  segmentBytes: ({ retention: { maxBytes } }) => {
    // Four segments fit into the cap, so pruning can drop a piece without losing the whole log. A
    // cap of 20 MiB gives 5 MiB; one of 64 MiB gives 16, which the next line cuts to 8. A cap of
    // zero still gives 1 byte.
    const quarter = Math.floor(Math.min(LOG_LIMITS.tapeDayBytes, maxBytes) / 4);
    return Math.min(LOG_LIMITS.segmentBytes, Math.max(1, quarter));
  },
  tape: ({ tape }, request) => {
    const { input, output, error } = request;
    // Both times are checked before the writer is touched, so a bad request leaves the tape as it
    // was.
    const [t, m] = [numberOf(request, "t"), numberOf(request, "m")];
    return JSON.stringify(tape.take(tapeRow(t, m, textOf(input), asText(output), asText(error))));
  },
  "tape.reset": ({ tape }) => {
    tape.reset();
    return true;
  },
  "tape.read": ({ reader }, { row }) => reader.read(row),
  "cost.begin": ({ costs }, request) => costs.begin(numberOf(request, "m"), numberOf(request, "cpu")),
  "cost.kind": ({ costs }, { kind }) => costs.kind(textOf(kind)),
  "cost.sample": ({ costs }, request) => costs.sample(numberOf(request, "m"), numberOf(request, "cpu"), request.facts),
};

/** `kv`: the phone's store. The answer takes a request by its `op`, and throws what a request cannot get. */
export function createLogPolicy(kv: CoreHost): (request: JsonRecord) => unknown {
  // One ledger serves all handles, so a receipt marked through "upload.mark" counts in the next
  // prune of any log.
  const ledger = new UploadLedger(kv);
  // Keys are compared as a Map does it: the id 1 and the id "1" are two different logs.
  const handles = new Map<unknown, LogHandle>();
  const observations = new HostObservations();
  let sequence = 0;
  let power: PowerLedger | undefined;

  const answers: Answers = {
    observations: ({ input }) => observations.apply(observationInput(recordOf(input))),
    "track.row": ({ fix, tag }) => trackFixLine(recordOf(fix), asText(tag)),
    "power.start": (request) => {
      // A second start replaces the ledger, and times that were not yet sampled go with the old
      // one. The answer is when the first row is due: m plus ten minutes.
      power = new PowerLedger(numberOf(request, "m"));
      return power.due;
    },
    "power.hold": (request) => {
      // Before "power.start" the hold is dropped without an error, and m is not even looked at,
      // because ?. skips the arguments too.
      power?.hold(request.key, request.mode, numberOf(request, "m"));
      return true;
    },
    "power.sample": (request) => {
      const row = power?.sample(textOf(request.why), numberOf(request, "m"), recordOf(request.facts)) ?? null;
      // The row is null when there is nothing to write. dueM is null before a start and after the
      // "stop" row, so the caller has no next time to wait for.
      return { row, dueM: power?.due ?? null };
    },
    system: lifecyclePlan,
    limits: () => LOG_LIMITS,
    open: (request) => {
      const handle = new LogHandle(request);
      // The counter moves only when the caller brings no id: two such opens get 1 and 2. Opening
      // under an id that is in use puts the new handle in place of the old.
      if (request.id === undefined || request.id === null) sequence += 1;
      const id = request.id ?? sequence;
      handles.set(id, handle);
      return id;
    },
    // True if the log was open, false if not. After this, requests on that id throw.
    close: ({ id }) => handles.delete(id),
    "upload.record": ({ kind, day }) => ledger.record(textOf(kind), textOf(day)),
    "upload.mark": ({ kind, day, record }) => {
      ledger.mark(textOf(kind), textOf(day), record);
      return true;
    },
    "upload.isUploaded": ({ kind, day, sourceSize }) => ledger.uploaded(textOf(kind), textOf(day), sourceSize),
    "upload.list": ({ files }) => ledger.list(readLogFiles(files)),
    "upload.ledger": ({ step }) => {
      ledger.ledger(recordOf(step));
      return true;
    },
    dropped: (request) => {
      const { m, count } = request;
      // Tells in the alarm log how many rows the phone had to drop; the count goes in just as the
      // phone gave it.
      const row = { kind: "dropped", source: "native-log", data: { count } };
      return alarmLogRow({ t: numberOf(request, "t"), elapsedMs: finite(m) ?? null, ...row });
    },
    "filesDir.stray": ({ entries }) => strayDirectories(entries),
  };

  const onHandle: HandleAnswers = {
    ...ON_HANDLE,
    // Only a literal true counts as prepared; otherwise retention asks itself whether a prune is
    // due. Free space that is no number becomes -1, for unknown, and then shrinks no cap.
    prune: ({ retention }, request) =>
      retention.prune(ledger, {
        now: numberOf(request, "t"),
        active: textOf(request.active),
        files: readLogFiles(request.files),
        prepared: request.prepared === true,
        freeBytes: finite(request.freeBytes) ?? -1,
      }),
  };

  return (request) => {
    const op = textOf(request.op);
    // Object.hasOwn keeps names such as "toString", which every object inherits, from passing as
    // an op. These answers come first since they need no open log.
    if (Object.hasOwn(answers, op)) return answers[op]?.(request);
    // The op is checked before the id, so a misspelt op is reported as such and not as a log that
    // is not open.
    if (!Object.hasOwn(onHandle, op)) throw new Error(`unknown log op: ${String(request.op)}`);
    const handle = handles.get(request.id);
    if (!handle) throw new Error(`no open log ${String(request.id)}`);
    return onHandle[op]?.(handle, request);
  };
}
