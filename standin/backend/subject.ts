// What a subject adds to the backend, in one file of `calls/`: its schema, calls, tables, files and words for the terminal.
import type { IncomingHttpHeaders } from "node:http";
import type { Readers } from "./arguments.ts";
import { record } from "./arguments.ts";
import type { Asked } from "./asked.ts";
import { notAllowed, noValidToken } from "./refusal.ts";
import type { Bucket } from "./store/fileEndpoints.ts";
import type { SyncedColumns } from "./store/syncedTables.ts";
import type { ServedTable } from "./store/tables.ts";

export interface Subject {
  /** Statements for the database, each run once. Add steps; one that has landed never changes. */
  readonly schema?: readonly string[];
  readonly calls?: Readonly<Record<string, Call>>;
  readonly tables?: Readonly<Record<string, ServedTable>>;
  /** Tables that an account's devices keep the same, by their own columns. */
  readonly synced?: Readonly<Record<string, SyncedColumns>>;
  readonly buckets?: Readonly<Record<string, Bucket>>;
  /** What stands under /services, such as "POST calls/credentials". */
  readonly services?: Readonly<Record<string, Service>>;
  /** What may be typed in the terminal of `npm start`, by its first word. */
  readonly commands?: Readonly<Record<string, Command>>;
}

export interface Call {
  /** The names of its arguments. */
  readonly takes: readonly string[];
  /** Also for who is not signed in. */
  readonly isOpen: boolean;
  readonly answersOnce: boolean;
  readonly answer: (given: unknown, asked: Asked<string | null>) => unknown;
}

/** One of the smaller services, which have a form of request of their own. */
export interface Service {
  /** Also for who is not signed in: what it is asked for proves itself. */
  readonly isOpen?: boolean;
  readonly maxBytes?: number;
  readonly answer: (request: ServiceRequest, asked: Asked<string | null>) => ServiceAnswer;
}

export interface ServiceRequest {
  readonly query: URLSearchParams;
  readonly headers: IncomingHttpHeaders;
  readonly body: Buffer;
  /** Where the services stand, for answers that name an address. */
  readonly origin: string;
}

export interface ServiceAnswer {
  /** 200 when none is given. */
  readonly status?: number;
  readonly headers?: Readonly<Record<string, string>>;
  readonly json: unknown;
}

export interface Command {
  /** What to type, such as "approve NUMBER", and what that does. */
  readonly usage: string;
  readonly does: string;
  readonly run: (words: readonly string[], asked: Asked<null>) => string;
}

/** A rule of `rights.ts`. Its own word instead of false is the refusal's hint. */
export type May<Args, Me extends string | null = string> = (args: Args, asked: Asked<Me>) => boolean | string;
export type Run<Args, Me extends string | null = string> = (args: Args, asked: Asked<Me>) => unknown;

/** For who is signed in. Arguments that `takes` does not name are not looked at. */
export const call = <Args extends object>(
  takes: Readers<Args>,
  may: May<NoInfer<Args>>,
  run: Run<NoInfer<Args>>,
): Call => ({
  takes: Object.keys(takes),
  isOpen: false,
  answersOnce: false,
  answer(given, asked) {
    if (!isSignedIn(asked)) throw noValidToken();
    return answerWith(record(takes)(given, ""), may, run, asked);
  },
});

/** Also without a sign-in: `me` may be null. */
export const openCall = <Args extends object>(
  takes: Readers<Args>,
  may: May<NoInfer<Args>, string | null>,
  run: Run<NoInfer<Args>, string | null>,
): Call => ({
  takes: Object.keys(takes),
  isOpen: true,
  answersOnce: false,
  answer: (given, asked) => answerWith(record(takes)(given, ""), may, run, asked),
});

/**
 * A call that does its work once: the same arguments sent again get the first answer. They must tell one write from
 * another, by an id or a revision.
 */
export const once = (all: Call): Call => ({ ...all, answersOnce: true });

const isSignedIn = (asked: Asked<string | null>): asked is Asked => asked.me !== null;

function answerWith<Args, Me extends string | null>(
  args: Args,
  may: May<Args, Me>,
  run: Run<Args, Me>,
  asked: Asked<Me>,
): unknown {
  const allowed = may(args, asked);
  if (allowed !== true) throw notAllowed(allowed === false ? null : allowed);
  return run(args, asked);
}
