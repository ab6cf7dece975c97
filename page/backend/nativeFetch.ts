// Internet requests of the page: through the phone's host where the page runs inside it, else by the browser itself.

import { b64url, fromB64url } from "../../src/bytes.ts";
import { isRecord, recordOf } from "../../src/json.ts";
import { isSecureAddress } from "../../src/watch/host/secureAddress.ts";
import { type NativeHost, nativeHost } from "../platform/nativeHost.ts";
import { pageRequestLimits, prepareRequest } from "./pageRequests.ts";

export interface PageRequest extends RequestInit {
  /** Hears how many bytes of the body have gone. A phone's host does not tell. */
  readonly sent?: ((bytes: number) => void) | undefined;
}

export interface NativeFetchOptions {
  /** The answer is no text. */
  readonly binary?: boolean;
  readonly host?: NativeHost | null;
}

/** At the rate of a poor connection. */
const transferMs = (bytes: number): number => Math.ceil((bytes / pageRequestLimits.uploadBytesPerSecond) * 1000);
/** A file may take as long as bytes come: the phone's host gives up one that says nothing. */
const fileMs = transferMs(pageRequestLimits.host.maxBytes);

/** How long a server may take to begin the answer that holds a file. The phone's host hands it over whole. */
export const firstWordMs = nativeHost ? pageRequestLimits.host.callTimeoutMs + fileMs : 30_000;

const WITHOUT_BODY = new Set([204, 205, 304]);
let lastId = 0;

/** As `fetch`. */
export async function nativeFetch(
  input: RequestInfo | URL,
  options?: PageRequest,
  { binary = false, host = nativeHost }: NativeFetchOptions = {},
): Promise<Response> {
  const url = input instanceof Request ? input.url : String(input);
  const prepared = prepareRequest(url, options);
  if (!host) return options?.sent ? fetchTelling(url, prepared, options.sent) : fetch(input, prepared);
  const request = new Request(input, prepared);
  const { signal, method } = request;
  signal.throwIfAborted();
  if (!isSecureAddress(request.url)) throw new Error("Internet requests require HTTPS");
  const body = await bodyOf(request, prepared.body);
  signal.throwIfAborted();

  const id = `page-${Date.now()}-${++lastId}`;
  const { callTimeoutMs } = pageRequestLimits.host;
  const asked = host.call("internetRequest", {
    ...pageRequestLimits.host,
    callTimeoutMs: callTimeoutMs + transferMs(body.bytes) + (binary ? fileMs : 0),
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

/** As `fetch`, which does not tell how far an upload is. */
function fetchTelling(url: string, options: RequestInit, sent: (bytes: number) => void): Promise<Response> {
  const { method = "GET", headers, body, signal } = options;
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const request = new XMLHttpRequest();
    const abort = () => request.abort();
    signal?.addEventListener("abort", abort, { once: true });
    request.open(method, url);
    request.responseType = "arraybuffer";
    new Headers(headers).forEach((value, name) => {
      request.setRequestHeader(name, value);
    });
    request.upload.onprogress = ({ loaded }) => sent(loaded);
    request.onload = () => {
      const { status, response } = request;
      resolve(new Response(WITHOUT_BODY.has(status) ? null : response, { status }));
    };
    request.onerror = () => reject(new TypeError("Failed to send"));
    request.onabort = () => reject(signal?.reason);
    request.onloadend = () => signal?.removeEventListener("abort", abort);
    request.send(body as XMLHttpRequestBodyInit);
  });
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
