// What a crew's transport tells of the account and its backend: signed in and online, until a test changes it.
import { b64url, utf8 } from "../../src/bytes.ts";
import type { ServerFacts } from "../../src/watch/core/crewContracts.ts";

type Changeable = { -readonly [Field in keyof ServerFacts]: ServerFacts[Field] };

/** `t`: now, wall ms. The session ends a year later. */
export function madeServer(t: number, account = "ann"): { readonly server: Changeable } {
  const claims = b64url(utf8(JSON.stringify({ sub: account, session_id: `of ${account}` })));
  const session = { accessToken: `.${claims}.`, refreshToken: "r", expiresAt: t + 365 * 86_400_000 };
  const backend = { url: "https://backend.example", anonKey: "key" };
  return { server: { session, backend, online: true, joined: true } };
}
