// Internet requests of the page: through the phone's host where the page runs inside it, else by the browser itself.

import { b64url, fromB64url } from "../../src/bytes.ts";
import { isRecord, recordOf } from "../../src/json.ts";
import { isSecureAddress } from "../../src/watch/host/secureAddress.ts";
import { type NativeHost, nativeHost } from "../platform/nativeHost.ts";
import { pageRequestLimits, prepareRequest } from "./pageRequests.ts";

export interface NativeFetchOptions {
  /** The answer is no text. */
  readonly binary?: boolean;
  readonly host?: NativeHost | null;
}

const WITHOUT_BODY = new Set([204, 205, 304]);
let lastId = 0;

/** As `fetch`. */
export async function nativeFetch(
  input: RequestInfo | URL,
  options?: RequestInit,
  { binary = false, host = nativeHost }: NativeFetchOptions = {},
): Promise<Response> {
  const url = input instanceof Request ? input.url : String(input);
  const prepared = prepareRequest(url, options);
  if (!host) return fetch(input, prepared);
  const request = new Request(input, prepared);
  const { signal, method } = request;
  signal.throwIfAborted();
  if (!isSecureAddress(request.url)) throw new Error("Internet requests require HTTPS");
  const body = await bodyOf(request, prepared.body);
  signal.throwIfAborted();

  const id = `page-${Date.now()}-${++lastId}`;
  const { callTimeoutMs } = pageRequestLimits.host;
  const uploadMs = Math.ceil((body.bytes / pageRequestLimits.uploadBytesPerSecond) * 1000);
  const asked = host.call("internetRequest", {
    ...pageRequestLimits.host,
    callTimeoutMs: callTimeoutMs + uploadMs,
    id,
    url: request.url,
    method,
    headers: Object.fromEntries(request.headers),
    ...body.fields,
    ...(binary && { binary }),
  });
  const answer = await orAborted(asked, signal, () => host.call("internetCancel", { id })).catch((error: unknown) => {
    const isTooLarge = isRecord(error) && error.code === "HTTP_TOO_LARGE";
    throw isTooLarge ? new Error("Internet response too large") : error;
  });
  return responseOf(answer, method, binary);
}

interface SentBody {
  readonly bytes: number;
  readonly fields: { readonly body?: string; readonly bodyB64?: string };
}

async function bodyOf(request: Request, given: BodyInit | null | undefined): Promise<SentBody> {
  if (request.method === "GET" || request.method === "HEAD") return { bytes: 0, fields: {} };
  const isReport = request.method === "POST" && new URL(request.url).pathname === "/rest/v1/problem_reports";
  const max = isReport ? pageRequestLimits.maxReportBytes : pageRequestLimits.maxBodyBytes;
  const isText = typeof given === "string" || given instanceof URLSearchParams || (!given && !request.body);
  const body = isText ? await request.text() : new Uint8Array(await request.arrayBuffer());
  if (body.length > max) throw new Error("Internet request too large");
  return { bytes: body.length, fields: typeof body === "string" ? { body } : { bodyB64: b64url(body) } };
}

/** Fails with the signal's reason as soon as it fires, and has the request given up. */
function orAborted<Answer>(
  asked: Promise<Answer>,
  signal: AbortSignal,
  giveUp: () => Promise<unknown>,
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const aborted = () => {
      reject(signal.reason);
      giveUp().catch(() => {});
    };
    signal.addEventListener("abort", aborted, { once: true });
    asked.then(resolve, reject).finally(() => signal.removeEventListener("abort", aborted));
  });
}

function responseOf(answer: unknown, method: string, binary: boolean): Response {
  if (!isRecord(answer) || typeof answer.status !== "number") throw new Error("The phone gave no answer");
  const { status, headers, body, bodyB64 } = answer;
  const pairs = Object.entries(recordOf(headers)).map(([name, value]) => [name, String(value)] as const);
  const isEmpty = WITHOUT_BODY.has(status) || method === "HEAD";
  const content = binary && typeof bodyB64 === "string" ? fromB64url(bodyB64) : typeof body === "string" ? body : null;
  return new Response(isEmpty ? null : content, { status, headers: pairs.map(([name, value]) => [name, value]) });
}

/** The largest body that the page may send. */
export const largestRequestBody = (): number =>
  nativeHost ? pageRequestLimits.maxBodyBytes : Number.POSITIVE_INFINITY;

/** Of a text it is 0: texts are counted where they are sent. */
export function bodyBytes(body: unknown): number {
  if (body instanceof Blob) return body.size;
  if (body instanceof ArrayBuffer || ArrayBuffer.isView(body)) return body.byteLength;
  if (!(body instanceof FormData)) return 0;
  return [...body.values()].reduce((sum, part) => sum + (part instanceof Blob ? part.size : 0), 0);
}
