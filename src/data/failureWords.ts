// Failed reads of data in the user's words.
import { type MessageKey, t, wordsOf } from "../i18n/index.ts";
import { type FailReason, FetchFailed } from "./blocks/fetchFailed.ts";

/** An error whose message is already what the user is to read. */
export class SayError extends Error {
  override readonly name = "SayError";
}

/** How many reads failed for each reason. */
export type ReasonCounts = Partial<Record<FailReason, number>>;

/** What a reader is called in the log, and what its data is to the user. */
const LAYERS = {
  depth: "depth",
  uncertainty: "uncertainty",
  "official-chart": "officialChart",
  "charted-hazard": "hazards",
  names: "names",
} as const;

type LayerKey = (typeof LAYERS)[keyof typeof LAYERS] | "other";

function layerKey(label: string): LayerKey {
  return (LAYERS as Readonly<Record<string, LayerKey | undefined>>)[label] ?? "other";
}

export const reasonWords = (reason: FailReason): string => t(`data.reason.${reason}`);

const withWhy = (what: string, why: string): string => (why === "" ? what : t("data.failedWhy", { what, why }));

const allReasons = (reasons: Iterable<FailReason>): string => [...new Set(reasons)].map(reasonWords).join(", ");

/** Part of what a reader asked for did not come. */
export function failureLine(label: string, reasons: Iterable<FailReason> = []): string {
  return withWhy(t(`data.someFailed.${layerKey(label)}`), allReasons(reasons));
}

/** Nothing came, for not even the list of what there is could be read. */
export function indexFailureLine(label: string, reason: FailReason): string {
  const key = layerKey(label);
  const layer = key === "depth" || key === "uncertainty" ? "other" : key;
  const kind = reason === "invalid" || reason === "corrupt" ? "unreadable" : "unreachable";
  return withWhy(t(`data.${kind}.${layer}`), reasonWords(reason));
}

/** What the user may do about it, sentence by sentence. */
const ADVICE: readonly (readonly [reasons: readonly FailReason[], advice: MessageKey])[] = [
  [["update"], "data.advice.update"],
  [["network", "timeout"], "data.advice.connection"],
  [["http"], "data.advice.server"],
  [["missing", "corrupt", "invalid"], "data.advice.incomplete"],
  [["truncated"], "data.advice.smaller"],
];

export function failureAdvice(counts: ReasonCounts): string {
  const sentences = ADVICE.filter(([reasons]) => reasons.some((reason) => counts[reason])).map(([, key]) =>
    wordsOf(key),
  );
  return sentences.length > 0 ? sentences.join(" ") : t("data.advice.again");
}

/** `fallback`: what is said of an error that has no words of its own. */
export function plainWords(error: unknown, fallback: string, log: (line: string) => void = () => undefined): string {
  if (error instanceof SayError) return error.message;
  if (error instanceof FetchFailed) return withWhy(fallback, reasonWords(error.reason));
  if (!(error instanceof Error)) return fallback;
  if (error.name === "QuotaExceededError") return t("data.outOfStorage");
  log(`plain words for: ${error.name} ${error.message}`);
  return fallback;
}

/** The reason that a failed read is counted under. */
export const reasonOf = (error: unknown): FailReason => (error instanceof FetchFailed ? error.reason : "network");

export function countReason(counts: ReasonCounts, reason: FailReason): void {
  counts[reason] = (counts[reason] ?? 0) + 1;
}

export const reasonsOf = (counts: ReasonCounts): FailReason[] => Object.keys(counts) as FailReason[];
