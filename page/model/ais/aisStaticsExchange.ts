// Names and sizes of ships, as the service for vessels hands them out and takes them.
import { parseAisStaticRecord } from "../../../src/data/ais/aisStatic.ts";
import { isRecord, listOf, parseJson, recordOf } from "../../../src/json.ts";
import type { AisStaticsOptions } from "./aisStaticsStore.ts";

const SEND_MS = 10_000;

export interface StaticsService {
  readonly url: string;
  readonly token: () => string | null;
  readonly fetch: (url: string, init: RequestInit) => Promise<Response>;
}

export function aisStaticsExchange({ url, token, fetch }: StaticsService): Pick<AisStaticsOptions, "read" | "send"> {
  // Built anew for each request, so that it carries the token of that moment.
  const headers = () => ({ authorization: `Bearer ${token() ?? ""}`, "content-type": "application/json" });
  // The time limit runs from the moment the signal is made, so two requests cannot share one.
  const signal = () => AbortSignal.timeout(SEND_MS);
  return {
    // Null stands for a refusal or an unreadable body. A failed connection or a timeout rejects
    // instead, and the caller has to catch it.
    read: async (mmsis) => {
      const answer = await fetch(`${url}?mmsis=${mmsis.join(",")}`, { headers: headers(), signal: signal() });
      const body = answer.ok ? parseJson(await answer.text()) : null;
      if (!isRecord(body)) return null;
      return listOf(body.records).flatMap((record) => {
        // The service says `at` where records here say `time`; `send` renames it back. Records
        // that do not parse are left out.
        const { at: time, ...said } = recordOf(record);
        return parseAisStaticRecord({ ...said, time }) ?? [];
      });
    },
    send: async (records) => {
      const rows = records.map(({ time: at, ...said }) => ({ ...said, at }));
      const body = JSON.stringify({ records: rows });
      return (await fetch(url, { method: "POST", headers: headers(), body, signal: signal() })).ok;
    },
  };
}
