// What a host's queue knows an input by: its kind, its class and the key under which a newer one replaces it.
import { isRecord } from "../../../json.ts";
import { transportInputQueue } from "../../crew/transport/transportInput.ts";
import type { CoreInput, InputClass } from "../../input.ts";
import { GUARDS } from "../guardTimings.ts";

/** The most UTF-8 bytes of JSON text that one input may be. */
export const HOST_INPUT_MAX_BYTES = GUARDS.inputMaxBytes;

export interface HostInputClass {
  readonly kind: string;
  readonly inputClass: InputClass;
  readonly coalesceKey?: string;
}

export const BULK_WAKE_KEY = "wake.bulk";

const READINGS: ReadonlySet<string> = new Set([
  "fix",
  "depth-sample",
  "instruments",
  "ais",
  "barometer",
  "nmea-batch",
  "n2k-bytes",
]);
const SAFETY_INPUTS: ReadonlySet<string> = new Set(["watch", "ui", "gps", "host"]);
const SAFETY_COMMANDS: ReadonlySet<string> = new Set(["crew.raise", "crew.silence", "calls.outgoing", "calls.ended"]);
const SAFETY_PREFIX = /^(?:anchor\.|crew\.call-|call\.)/;
const LOW_COMMANDS: ReadonlySet<string> = new Set(["crew.history-seen", "crew.signals-seen", "crew.call-media-seen"]);

/** Whether an input from outside has the form that every step relies on. */
export function isHostInput(input: unknown): input is CoreInput {
  if (!isRecord(input) || typeof input.kind !== "string") return false;
  if (input.kind === "command") return isRecord(input.cmd) && typeof input.cmd.type === "string";
  return input.kind !== "nmea" || typeof input.sentence === "string";
}

/** The type of a command, or the empty text. */
function commandType(input: CoreInput): string {
  const type: unknown = input.cmd?.type;
  return input.kind === "command" && typeof type === "string" ? type : "";
}

/**
 * The name that an input is counted and logged under. It may come from outside and is kept in every later step's
 * facts, so a text that is no plain name is not taken over.
 */
export function hostInputKind(input: CoreInput): string {
  if (input.kind === "command") return plainName(commandType(input)) ?? "command";
  if (input.kind === "watch") return `watch.${plainName(input.op) ?? "op"}`;
  return plainName(transportInputQueue(input)?.kind ?? input.kind) ?? "unknown";
}

function plainName(text: unknown): string | undefined {
  return typeof text === "string" && /^[\w.:-]{1,48}$/.test(text) ? text : undefined;
}

export function classifyHostInput(input: CoreInput): HostInputClass {
  const kind = hostInputKind(input);
  const type = commandType(input);
  if (input.kind === "wake") {
    return input.bulk === true
      ? { kind: BULK_WAKE_KEY, inputClass: "bulk", coalesceKey: BULK_WAKE_KEY }
      : { kind, inputClass: "low", coalesceKey: "wake" };
  }
  if (type === "blocks.give") {
    const ask = input.cmd?.ask;
    return { kind, inputClass: "bulk", ...(typeof ask === "string" && { coalesceKey: `blocks.give:${ask}` }) };
  }
  if (READINGS.has(input.kind)) return { kind, inputClass: "reading" };
  if (input.kind === "tide" || input.kind === "battery") return { kind, inputClass: "normal", coalesceKey: kind };
  if (input.kind === "net" || transportInputQueue(input)?.low) return { kind, inputClass: "low", coalesceKey: kind };
  if (LOW_COMMANDS.has(type)) return { kind, inputClass: "low", coalesceKey: type };
  if (SAFETY_COMMANDS.has(type) || SAFETY_PREFIX.test(type) || SAFETY_INPUTS.has(input.kind)) {
    return { kind, inputClass: "safety" };
  }
  return { kind, inputClass: "normal" };
}
