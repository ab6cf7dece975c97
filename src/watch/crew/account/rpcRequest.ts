// A call of one of the hosted backend's procedures, as the core asks its host for it.
import type { HttpRequest } from "../../request.ts";
import { addressAt, type Backend, type Session } from "./session.ts";

/** One that is unanswered for so long has failed. */
export const RPC_TIMEOUT_MS = 20_000;
/** When one that failed is tried again. */
export const RPC_RETRY_MS = 600_000;

/** `token`: null asks without a sign-in. */
export function rpcRequest(
  { backend, token }: { readonly backend: Backend; readonly token: string | null },
  id: string,
  procedure: string,
  args: object,
): HttpRequest {
  return {
    kind: "http",
    id,
    method: "POST",
    url: addressAt(backend, `/rest/v1/rpc/${procedure}`),
    headers: {
      apikey: backend.anonKey,
      ...(token !== null && { Authorization: `Bearer ${token}` }),
      "Content-Type": "application/json",
    },
    body: JSON.stringify(args),
  };
}

/** The token to ask with: none of a sign-in that has ended. */
export const liveToken = (session: Session | null, t: number): string | null =>
  session && session.expiresAt > t ? session.accessToken : null;
