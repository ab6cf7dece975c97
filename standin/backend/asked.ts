// What everything that answers a request is handed, and the one transaction that it runs in.
import type { Accounts } from "./accounts/accounts.ts";
import type { BoatPresence } from "./relay/relayServer.ts";
import type { Database } from "./store/database.ts";
import type { Files } from "./store/files.ts";

/** `Me`: the caller's account id; null for who is not signed in, and for the backend's own work. */
export interface Asked<Me extends string | null = string> {
  readonly me: Me;
  readonly db: Database;
  readonly accounts: Accounts;
  readonly files: Files;
  readonly nowMs: number;
  /** Which of a boat's devices the relay hears now. */
  readonly aboard: (vessel: string) => BoatPresence;
  readonly boatsHeard: () => readonly string[];
  /** To all who joined the topic, once everything is stored. */
  readonly tell: (topic: string, event: string, payload: unknown) => void;
  /** Asks anew who may be on a boat's live topics, once everything is stored. */
  readonly readmit: () => void;
}

export interface Services
  extends Pick<Asked, "db" | "accounts" | "files" | "aboard" | "boatsHeard" | "tell" | "readmit"> {
  readonly now: () => number;
}

export function perform<Me extends string | null, Answer>(
  services: Services,
  me: Me,
  work: (asked: Asked<Me>) => Answer,
): Answer {
  const { db, accounts, files, aboard, boatsHeard, now } = services;
  const news: Parameters<Asked["tell"]>[] = [];
  const tell: Asked["tell"] = (...told) => news.push(told);
  let isOther = false;
  const readmit = () => {
    isOther = true;
  };
  const answer = db.transact(() => work({ me, db, accounts, files, aboard, boatsHeard, nowMs: now(), tell, readmit }));
  if (isOther) services.readmit();
  for (const told of news) services.tell(...told);
  return answer;
}
