// The servers that help two devices find a way to each other for a call.
import { asText, isRecord, listOf, recordOf } from "../../../src/json.ts";
import { serviceUrl } from "../../backend/buildSettings.ts";
import { prepareRequest } from "../../backend/pageRequests.ts";

/** They tell a device its own address as the internet sees it. On the boat's network none is needed. */
const DEFAULT_ICE_SERVERS: readonly RTCIceServer[] = [{ urls: "stun:stun.quillomarn.example:3478" }];

const NAME_MAX = 256;
const CREDENTIAL_MAX = 512;
/** Such a server passes the voices on, and asks who is there. */
const RELAYS = /^turns?:/i;
const KNOWN = /^(stun|turn)s?:/i;

/** What of the list can be used; the fallback when nothing can. */
export function normalizeIceServers(value: unknown, fallback = DEFAULT_ICE_SERVERS): RTCIceServer[] {
  const servers = listOf(value).flatMap((entry) => {
    if (!isRecord(entry)) return [];
    const username = shortText(entry.username, NAME_MAX);
    const credential = shortText(entry.credential, CREDENTIAL_MAX);
    const mayRelay = username !== null && credential !== null;
    const urls = (Array.isArray(entry.urls) ? entry.urls : [entry.urls]).filter(
      (url): url is string => typeof url === "string" && KNOWN.test(url) && (mayRelay || !RELAYS.test(url)),
    );
    const [first] = urls;
    if (first === undefined) return [];
    return [
      {
        urls: urls.length === 1 ? first : urls,
        ...(username !== null && { username }),
        ...(credential !== null && { credential }),
      },
    ];
  });
  return servers.length > 0 ? servers : fallback.map((server) => ({ ...server }));
}

function shortText(value: unknown, max: number): string | null {
  const text = asText(value);
  return text !== null && text.length <= max ? text : null;
}

/** With the credentials for the relays of calls, which the product's service gives to who is signed in. */
export async function fetchCallRelayServers(token: string | null, signal?: AbortSignal): Promise<RTCIceServer[]> {
  if (!token) throw new Error("A signed-in session is required for call relay credentials.");
  const url = serviceUrl("calls");
  const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
  const options = { method: "POST", headers, body: "{}", cache: "no-store", ...(signal && { signal }) } as const;
  const response = await fetch(url, prepareRequest(url, options));
  if (!response.ok) throw new Error(`Call relay credentials failed (${response.status}).`);
  return normalizeIceServers(recordOf(await response.json()).iceServers);
}
