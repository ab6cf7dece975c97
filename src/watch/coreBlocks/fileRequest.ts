// One file of the data release asked of the host, and what the host answers.
import { errorMessage } from "../../errorMessage.ts";
import { asText } from "../../json.ts";
import type { IoContext } from "../context.ts";
import { HOST_INPUT_MAX_BYTES } from "../host/shell/inputClass.ts";
import type { CoreInput } from "../input.ts";

/** The largest file whose base64url text fits one host input, with room for the rest of it. */
export const FILE_MAX_BYTES = ((HOST_INPUT_MAX_BYTES - 8_192) * 3) / 4;
/** How a read fails whose file is larger. */
export const TOO_LARGE = "response too large";

/** Ids that carry the time of their first use: an answer meant for an earlier run of the core matches none. */
export class RequestIds {
  readonly #name: string;
  #startM: number | undefined;
  #count = 0;

  constructor(name: string) {
    this.#name = name;
  }

  next(m: number, mark = ""): string {
    this.#startM ??= m;
    this.#count += 1;
    return `${this.#name}-${mark}${this.#startM}.${this.#count}`;
  }
}

export function requestFile(context: IoContext, id: string, url: string): void {
  context.request({ kind: "http", id, method: "GET", url, headers: {}, binary: true, maxBytes: FILE_MAX_BYTES });
}

/** Why a file was not read or not taken. */
export interface ReadFailure {
  readonly why: string;
  /** No sooner try than in a day could change it. */
  readonly isHopeless?: boolean;
  /** The server has no such file, or another than the release says: the release may be at fault. */
  readonly isWrong?: boolean;
  /** It is logged elsewhere, or not worth a row. */
  readonly quiet?: boolean;
}

/** The file in base64url, or why there is none. */
export type FileAnswer = { readonly bin: string } | ReadFailure;

export function fileAnswer({ ok, status, error, bin }: CoreInput): FileAnswer {
  if (ok !== false && (status ?? 200) === 200) return { bin: asText(bin) ?? "" };
  const why = `${status ?? ""} ${asText(error) ?? ""}`.trim();
  return { why, isWrong: status === 404, isHopeless: why.endsWith(TOO_LARGE) };
}

/** A file that came was not taken. One for newer builds is not fetched over and over. */
export function notTaken(error: unknown): ReadFailure {
  const isNewer = error instanceof Error && "reason" in error && error.reason === "update";
  return { why: errorMessage(error), ...(isNewer ? { isHopeless: true } : { isWrong: true }) };
}
