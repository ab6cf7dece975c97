// The request function of the backend client: tells failed refreshes, drops a refused refresh token, and sends a request
// that was refused for its token once more with a new one.
import { asText, isRecord, parseJson, recordOf } from "../../src/json.ts";
import { tokenAccount } from "../../src/watch/crew/account/session.ts";
import { diagnosticsLog } from "../diagnostics/diary.ts";
import { BackendError } from "./backendError.ts";
import type { BackendSession } from "./backendSession.ts";
import { type CoreSession, refreshThroughCore } from "./coreRefresh.ts";
import { nativeFetch, type PageRequest } from "./nativeFetch.ts";
import { runWithDeadline } from "./pageRequests.ts";

/** What is used of the backend client. */
export interface SessionKeeper {
  readonly url: string;
  readonly session: BackendSession | null;
  /** As it is kept on the device, where another tab may have changed it. */
  storedSession(): BackendSession | null;
  dropStoredSession(): void;
  /** Fails with a `BackendError`. */
  refreshSession(): Promise<BackendSession>;
}

const REFRESH_DEADLINE_MS = 30_000;

interface ResponseStats {
  requests: number;
  encodedResponseBytes: number;
  /** Answers that did not tell their size. */
  unknownResponses: number;
  readonly encodings: Record<string, number>;
}

const WATCHED = ["social_sync", "visible_boats", "public_boats", "boat_instruments_latest", "boat_tracks"];

/** The traffic of the busiest endpoints. */
export const responseStats: ReadonlyMap<string, ResponseStats> = new Map(
  WATCHED.map((name) => [name, { requests: 0, encodedResponseBytes: 0, unknownResponses: 0, encodings: {} }]),
);

export function noteResponseSize(url: string, { headers }: Response): void {
  const stats = responseStats.get(new URL(url).pathname.split("/").pop() ?? "");
  if (!stats) return;
  stats.requests += 1;
  const length = headers.get("content-length") ?? "";
  if (/^\d+$/.test(length)) stats.encodedResponseBytes += Number(length);
  else stats.unknownResponses += 1;
  const encoding = headers.get("content-encoding") ?? "identity-or-not-exposed";
  stats.encodings[encoding] = (stats.encodings[encoding] ?? 0) + 1;
}

/** `core`: where the watch core refreshes the session. */
export async function backendFetch(
  keeper: SessionKeeper,
  core: CoreSession | null,
  url: string,
  options: PageRequest,
): Promise<Response> {
  if (isRefresh(url)) return refresh(keeper, core, url, options);
  const first = await nativeFetch(url, options);
  noteResponseSize(url, first);
  if (first.status !== 401 || !url.startsWith(`${keeper.url}/`) || new URL(url).pathname.includes("/auth/v1/")) {
    return first;
  }
  const token = await tokenAfter(keeper, bearerOf(options));
  if (token === null) return first;
  const headers = new Headers(options.headers);
  headers.set("authorization", `Bearer ${token}`);
  const second = await nativeFetch(url, { ...options, headers });
  noteResponseSize(url, second);
  return second;
}

const bearerOf = ({ headers }: RequestInit): string =>
  new Headers(headers).get("authorization")?.replace(/^Bearer /, "") ?? "";

/** The token to send in the place of a refused one; nothing when there is none for the same account. */
async function tokenAfter(keeper: SessionKeeper, refused: string): Promise<string | null> {
  let { session } = keeper;
  if (!session || session.access_token === refused) {
    try {
      session = await keeper.refreshSession();
    } catch (error) {
      const { status, code, message } = BackendError.of(error);
      diagnosticsLog("error", { operation: "session refresh after 401", status, code, message });
      if (error instanceof BackendError && error.isTransport) throw error;
      return null;
    }
  }
  const isSameAccount = tokenAccount(session.access_token) === tokenAccount(refused);
  return isSameAccount ? session.access_token : null;
}

const isRefresh = (url: string): boolean => /\/auth\/v1\/token\?(?:.*&)?grant_type=refresh_token(?:&|$)/.test(url);

async function refresh(
  keeper: SessionKeeper,
  core: CoreSession | null,
  url: string,
  options: RequestInit,
): Promise<Response> {
  const through = core?.refreshes ? core : null;
  const owner = through ? "service" : "page";
  try {
    const answer = await runWithDeadline(REFRESH_DEADLINE_MS, options.signal ?? null, (signal) =>
      through ? refreshThroughCore(keeper.storedSession(), through, signal) : nativeFetch(url, { ...options, signal }),
    );
    await noteRefusal(keeper, answer, owner, options.body);
    return answer;
  } catch (error) {
    const { name, message } = error instanceof Error ? error : { name: "Error", message: String(error) };
    const online = navigator.onLine;
    diagnosticsLog("error", { operation: "session refresh", owner, online, name, message });
    throw error;
  }
}

/** A refused refresh token is never sent again. */
async function noteRefusal(
  keeper: SessionKeeper,
  answer: Response,
  owner: string,
  sent: BodyInit | null | undefined,
): Promise<void> {
  const { ok, status } = answer;
  const given: unknown = await answer
    .clone()
    .json()
    .catch(() => null);
  const body = recordOf(given);
  if (ok && typeof body.access_token === "string" && typeof body.refresh_token === "string") return;
  const code = asText(body.code) ?? asText(body.error_code);
  const message = asText(body.message) ?? asText(body.msg) ?? "Invalid refresh response";
  diagnosticsLog("error", { operation: "session refresh", owner, status, code, message });
  // Without a word of the backend's own it is the error page of something on the way there.
  if (!code || (status !== 400 && status !== 401 && status !== 403)) return;
  const request = parseJson(typeof sent === "string" ? sent : null);
  const isStillKept = isRecord(request) && keeper.storedSession()?.refresh_token === request.refresh_token;
  if (isStillKept) keeper.dropStoredSession();
}
