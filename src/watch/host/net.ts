// What a host is told about every web request and socket opening of the core: its limits, and the build it comes from.
import type { CoreRequest, HttpRequest } from "../request.ts";

/** Set at build time. Of the domains "*" stands for a cloud region. */
declare const __QM_BUILD_ID__: string | undefined;
declare const __QM_RELAY_URL__: string | undefined;
declare const __QM_BACKEND_DOMAIN__: string | undefined;
declare const __QM_FUNCTIONS_DOMAIN__: string | undefined;

/** Build number, hyphen and version of the core; nothing in a build that sets none. */
export const BUILD_ID = typeof __QM_BUILD_ID__ === "string" ? __QM_BUILD_ID__ : undefined;
export const BUILD_NUMBER = Number(/^\d+/.exec(BUILD_ID ?? "")?.[0] ?? 0);
export const BUILD_HEADER = "X-Quillomarn-Build";

/** The crew relay's socket. */
export const RELAY_URL = typeof __QM_RELAY_URL__ === "string" ? __QM_RELAY_URL__ : "wss://relay.quillomarn.example/v1";

const BACKEND_DOMAIN = typeof __QM_BACKEND_DOMAIN__ === "string" ? __QM_BACKEND_DOMAIN__ : "backend.quillomarn.example";
const FUNCTIONS_DOMAIN =
  typeof __QM_FUNCTIONS_DOMAIN__ === "string" ? __QM_FUNCTIONS_DOMAIN__ : "functions.*.quillomarn.example";

/** A host below one of the product's own domains, without a port. */
const SERVER_URL = new RegExp(
  `^https://[^/?#]+\\.(?:${[BACKEND_DOMAIN, FUNCTIONS_DOMAIN].map(domainPattern).join("|")})(?:[/?#]|$)`,
);
/** Stored files are served as they are; their signed addresses take no header. */
const SIGNED_FILE = /\/storage\/v1\/object\/(?:sign|public)\//;

export const HTTP_LIMITS = {
  contentType: "application/json",
  timeoutMs: 30_000,
  connectTimeoutMs: 15_000,
  readTimeoutMs: 30_000,
  writeTimeoutMs: 30_000,
  callTimeoutMs: 0,
  maxBytes: 65_536,
} as const;

const SOCKET_MAX_BYTES = 65_536;

export const SOCKET_LIMITS = {
  timeoutMs: 20_000,
  connectTimeoutMs: 15_000,
  readTimeoutMs: 0,
  writeTimeoutMs: 30_000,
  callTimeoutMs: 20_000,
  maxBytes: SOCKET_MAX_BYTES,
  wireMaxBytes: 2 * SOCKET_MAX_BYTES + 65_536,
} as const;

/** Of the page's own requests, where the phone's host performs them. */
export const PAGE_HTTP_LIMITS = {
  connectTimeoutMs: 10_000,
  readTimeoutMs: 10_000,
  writeTimeoutMs: 10_000,
  callTimeoutMs: 30_000,
  maxBytes: 4 * 1024 * 1024,
} as const;

/** Largest request bodies of the page. */
export const INTERNET_REQUEST_MAX_BYTES = 2 * 1024 * 1024;
export const PROBLEM_REPORT_REQUEST_MAX_BYTES = 8 * 1024 * 1024;

/** The request as the host gets it. A limit that the request sets itself wins. */
export function networkRequest(request: CoreRequest): CoreRequest {
  if (request.kind === "http") return { ...HTTP_LIMITS, ...request, ...buildHeader(request) };
  if (request.kind === "socket" && request.op === "open") return { ...SOCKET_LIMITS, ...request };
  return request;
}

export function isAppServer(url: string): boolean {
  return SERVER_URL.test(url) && !SIGNED_FILE.test(url);
}

function buildHeader({ url, headers }: HttpRequest): Pick<HttpRequest, "headers"> {
  if (BUILD_ID === undefined || typeof url !== "string" || !isAppServer(url)) return {};
  return { headers: { ...headers, [BUILD_HEADER]: `core/${BUILD_ID}` } };
}

function domainPattern(domain: string): string {
  return domain.replaceAll(".", "\\.").replaceAll("*", "[a-z0-9-]+");
}
