// The backend and the page on one address of this computer: sign-in, procedures, tables, files, live topics.
import { mkdirSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { join } from "node:path";
import { parseJson } from "../../src/json.ts";
import { addressOf, bearerOf, closeServer, HERE, listen } from "../localServer.ts";
import { ACCOUNTS_SCHEMA, Accounts, type AccountsOptions, type Mail } from "./accounts/accounts.ts";
import { answerAuth, badLinkPage, newPasswordPage } from "./accounts/authEndpoints.ts";
import { takeOldAccounts } from "./accounts/oldAccountFile.ts";
import { type Asked, perform, type Services } from "./asked.ts";
import { FAIL_USAGE, type Fault, Faults, nonsenseOf, refusalOf } from "./faults.ts";
import { LIMITS_SCHEMA } from "./limits.ts";
import { PageFiles } from "./pageFiles.ts";
import { ANSWERS_SCHEMA, callProcedure } from "./procedures.ts";
import { Realtime } from "./realtime.ts";
import { notThere, Refusal } from "./refusal.ts";
import { RELAY_PATH, RELAY_USAGE, RelayServer } from "./relay/relayServer.ts";
import { hasSeat, maySpeakOnLink } from "./rights.ts";
import { Database } from "./store/database.ts";
import { openSigned, signFiles, takeFile } from "./store/fileEndpoints.ts";
import { FILES_SCHEMA, Files, type StoredFile } from "./store/files.ts";
import { STAMPS_SCHEMA } from "./store/stamps.ts";
import { makeSyncedTable } from "./store/syncedTables.ts";
import { changeRows, readRows, removeRows } from "./store/tables.ts";
import { BUCKETS, CALLS, COMMANDS, SERVICES, SUBJECTS, SYNCED, TABLES } from "./subjects.ts";

/**
 * The mail option differs from that of the accounts: they hand over a kind and a token, and the
 * constructor turns these into words and a finished link.
 */
export interface BackendOptions extends Omit<AccountsOptions, "mail"> {
  /** Where everything is kept. */
  readonly folder: string;
  /** Any free one when it is taken or none is given. */
  readonly port?: number | undefined;
  /** Is handed each mail's words and link. */
  readonly mail?: ((words: string, link: string) => void) | undefined;
}

const SERVICES_PATH = "/services/";
/**
 * This is 2,097,152 bytes. For tables and buckets it is the least that is allowed, while a service
 * may set a lower limit of its own.
 */
const BODY_MAX_BYTES = 2 * 1024 * 1024;
/** A desktop's page has an origin of its own. */
const DESKTOP_ORIGIN = "https://localhost";
/**
 * Goes with JSON answers, stored files and preflights. Both if-none-match and etag are listed
 * because a page of another origin could otherwise neither send the one nor read the other. A
 * browser may keep a preflight's answer for ten minutes.
 */
const OPEN_TO_ALL = {
  "access-control-allow-origin": "*",
  "access-control-allow-headers": "apikey, authorization, content-type, if-none-match, x-quillomarn-build",
  "access-control-allow-methods": "GET, POST, PUT, PATCH, DELETE, OPTIONS",
  "access-control-expose-headers": "etag",
  "access-control-max-age": "600",
  "cache-control": "no-store",
};
/** What accounts sent is never run, though it comes from the page's own address. */
const ONLY_SHOWN = { "content-security-policy": "sandbox; default-src 'none'", "x-content-type-options": "nosniff" };
const USAGE_WIDTH = 54;
/**
 * The keys are the kinds of mail that the accounts send, and linkOf tells the same kinds apart.
 */
const MAIL_WORDS = {
  confirm: "Confirm your address",
  reset: "Choose a new password",
  "sign-in": "Sign in",
} as const;

/**
 * A request taken apart once, so that faults, sign-in, tables and files work from the same
 * reading. The body stays as bytes, since an uploaded file is stored as it came; jsonOf parses it
 * where JSON is expected.
 */
interface ApiRequest {
  readonly method: string;
  readonly service: string;
  /** What follows the service's version, such as "rpc/my_lists". */
  readonly path: string;
  readonly query: URLSearchParams;
  readonly body: Buffer;
  /** Empty without one. */
  readonly token: string;
}

/**
 * Ties the parts together behind one HTTP server. A request enters at respond, is sorted by its
 * path, and does its work through perform with the shared services and the caller's account.
 * Upgrades to a socket take another way, to the relay or the live topics. An instance comes from
 * start, because its address is known only after it listens.
 */
export class BackendServer {
  readonly accounts: Accounts;
  readonly db: Database;
  readonly realtime: Realtime;
  /** Makes calls fail on purpose. */
  readonly faults = new Faults();
  readonly relay: RelayServer;
  private readonly services: Services;
  private readonly server = createServer((request, response) => void this.respond(request, response));
  private page: PageFiles | null = null;
  /**
   * Stays 0 until start has listened, so origin and the links made from it are of no use before
   * then.
   */
  private port = 0;

  private constructor({ folder, mail, ...options }: BackendOptions) {
    const now = options.now ?? Date.now;
    // The order counts: the accounts need the database, and the files and the relay need secrets
    // from the accounts.
    this.db = openDatabase(folder, now);
    this.accounts = new Accounts(this.db, {
      ...options,
      // The link is built when a mail is sent and not here, where the port is still unknown.
      mail: (sent) => mail?.(MAIL_WORDS[sent.kind], this.linkOf(sent)),
    });
    const files = new Files(this.db, join(folder, "files"), this.accounts.ownSecret("files"), now);
    // The services are assigned further down, so this function and those given to the relay may
    // run only after the constructor is through. They read the field at each call for that reason.
    this.realtime = new Realtime(this.accounts, (me, work) => perform(this.services, me, work));
    this.relay = new RelayServer(this.accounts, this.accounts.ownSecret("boat tickets"), now, {
      hasSeat: (me, vessel) => perform(this.services, me, (asked) => hasSeat({ p_topic: `boat-${vessel}` }, asked)),
      speaksOnLink: (me, hash) => perform(this.services, me, (asked) => maySpeakOnLink(hash, asked)),
    });
    const tell: Services["tell"] = (...news) => this.realtime.tell(...news);
    const aboard: Services["aboard"] = (vessel) => this.relay.aboard(vessel);
    const boatsHeard = () => this.relay.boatsHeard;
    const readmit = () => this.relay.readmit();
    this.services = { db: this.db, accounts: this.accounts, files, aboard, boatsHeard, tell, readmit, now };
    // Node hands upgrades over here and not to respond, with a bare socket, so the 404 has to be
    // written out by hand. The key for live topics stands in the query, since a browser's
    // WebSocket cannot set headers of its own.
    this.server.on("upgrade", (request: IncomingMessage, socket: Socket, head: Buffer) => {
      const { pathname, searchParams } = addressOf(request);
      if (pathname === RELAY_PATH) return this.relay.take(request, socket, head);
      const isOurs = pathname === "/realtime/v1/websocket" && searchParams.get("apikey") === this.accounts.key;
      if (isOurs) this.realtime.take(request, socket, head);
      else socket.end("HTTP/1.1 404 Not Found\r\nconnection: close\r\n\r\n");
    });
  }

  static async start(options: BackendOptions): Promise<BackendServer> {
    const backend = new BackendServer(options);
    backend.port = await listen(backend.server, options.port);
    return backend;
  }

  get origin(): string {
    return `http://${HERE}:${this.port}`;
  }

  /** The backend's own work, such as what the terminal asks for or what is there from the start. */
  perform<Answer>(work: (asked: Asked<null>) => Answer): Answer {
    return perform(this.services, null, work);
  }

  /** What may be typed in the terminal. */
  get usages(): readonly string[] {
    const fail = { usage: FAIL_USAGE, does: 'let a call fail; "fail off" ends it' };
    const relay = { usage: RELAY_USAGE, does: "break the relay's connections, or let its messages take longer" };
    // Faults and the relay answer their commands themselves and are not in COMMANDS, so their
    // usages are added here. Padding to 54 characters lines up the explanations.
    return [...COMMANDS.values(), fail, relay].map(({ usage, does }) => `${usage.padEnd(USAGE_WIDTH)}${does}`);
  }

  /** Nothing for a line that is for somebody else. */
  command(line: string): string | null {
    // Splits at any run of spaces: " fail  off " gives the name "fail" and the words ["off"].
    const [name = "", ...words] = line.trim().split(/\s+/);
    if (name === "fail") return this.faults.command(words);
    if (name === "relay") return this.relay.command(words);
    const command = COMMANDS.get(name);
    if (!command) return null;
    try {
      return this.perform((asked) => command.run(words, asked));
    } catch (error) {
      // A refusal is an answer to whoever typed, so it becomes text together with the right usage.
      // Anything else is a real error and goes on up.
      if (!(error instanceof Refusal)) throw error;
      return `${error.message}. Type ${command.usage}`;
    }
  }

  /** Serves the page that was built into this folder. */
  servePage(folder: string): void {
    this.page = new PageFiles(folder);
  }

  async close(): Promise<void> {
    // Open sockets are ended first, as they would hold up the closing of the server. The database
    // goes last, because requests still under way may need it.
    this.realtime.close();
    this.relay.close();
    await closeServer(this.server);
    this.db.close();
  }

  private linkOf({ kind, token, redirectTo }: Mail): string {
    // The sign-in token stands after "#", a part that browsers do not send to a server, so the
    // page reads it itself. The other kinds lead to this backend, as in
    // "/auth/v1/confirm?token=...", where openLink takes them.
    return kind === "sign-in" ? `${redirectTo}#sign-in=${token}` : `${this.origin}/auth/v1/${kind}?token=${token}`;
  }

  private async respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const { pathname } = addressOf(request);
      // Preflights come first because they carry neither key nor token. The two mail links have to
      // be tested before the wider pattern, which matches them too and would ask them for an API
      // key.
      if (request.method === "OPTIONS") response.writeHead(204, OPEN_TO_ALL).end();
      else if (/^\/auth\/v1\/(?:confirm|reset)$/.test(pathname)) await this.openLink(request, response);
      else if (/^\/(?:auth|rest|storage)\/v1\//.test(pathname)) await this.answerApi(request, response);
      else if (pathname.startsWith(SERVICES_PATH)) await this.answerService(request, response);
      else this.sendFile(request, response, pathname);
    } catch (error) {
      // A fault of ours must never read as a refused sign-in.
      const refusal = error instanceof Refusal ? error : new Refusal(500, "XX000", "Internal error");
      // The two differ only when an unexpected error was replaced by the 500, so that is what gets
      // logged. The caller learns no details of it.
      if (refusal !== error) console.error("backend:", error);
      // Once the headers are out the status can no longer change, and breaking the connection is
      // the only way left to show that the answer failed.
      if (!response.headersSent) sendJson(response, refusal.status, refusal.body);
      else response.destroy();
    }
  }

  private async answerApi(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams: query } = addressOf(request);
    // For "/rest/v1/rpc/my_lists" the parts are "", "rest", "v1", "rpc" and "my_lists": the
    // service is "rest", the version is skipped, and the path is "rpc/my_lists".
    const [, service = "", , ...rest] = pathname.split("/");
    const path = rest.join("/");
    // Comes before the check of the key, since an image on a page loads its address without
    // headers. The token in the query stands in for them.
    if (request.method === "GET" && service === "storage") {
      return sendStored(
        response,
        openSigned(path, query.get("token") ?? "", (name) => BUCKETS.get(name), this.services),
      );
    }
    // None of the answers that end a sign-in: the page of another clone may still ask.
    if (request.headers.apikey !== this.accounts.key) throw new Refusal(412, "bad_api_key", "Invalid API key");
    const body = await bodyOf(request, bodyMaxBytes(service, path));
    const asked = { method: request.method ?? "GET", service, path, query, body, token: bearerOf(request) };
    // Taken after the key and the body have passed, so a request turned away by either does not
    // use up a fault.
    const fault = this.faults.take(callOf(asked));
    await this.answerWith(fault, asked, response);
  }

  private async answerWith(fault: Fault | undefined, asked: ApiRequest, response: ServerResponse): Promise<void> {
    // Returns without answering, which leaves the caller waiting on an open connection.
    if (fault?.kind === "stall") return;
    if (fault?.kind === "refuse") throw refusalOf(fault);
    if (fault?.kind === "nonsense") return sendJson(response, 200, nonsenseOf(fault));
    // The order sets what a fault leaves behind. A refused or nonsense call has done no work at
    // all, while a lost one has done all of it and only the answer is missing, as when a
    // connection drops at the worst moment.
    const answer = await this.answerOf(asked);
    if (fault?.kind === "lose") response.destroy();
    else sendJson(response, 200, answer);
  }

  private answerOf(asked: ApiRequest): unknown {
    const { service, path, query, token } = asked;
    if (service === "auth") {
      const homes = [this.origin, DESKTOP_ORIGIN];
      return answerAuth(this.accounts, { path, query, body: jsonOf(asked), token, homes });
    }
    // "rpc/my_lists" gives "my_lists", and a table's path gives undefined. An unknown name keeps
    // its procedure without a call, and so ends in the 404 below instead of being taken for a
    // table.
    const [, procedure] = /^rpc\/(.*)$/.exec(path) ?? [];
    const call = procedure === undefined || service !== "rest" ? undefined : CALLS.get(procedure);
    // An open procedure may be called without a token, but a token that is sent along is still
    // looked up, so the procedure can know who calls. Everything else needs a caller.
    const me = call?.isOpen && token === "" ? null : this.accounts.callerOf(token).account;
    if (call && procedure !== undefined) return callProcedure(procedure, call, jsonOf(asked), me, this.services);
    if (me === null || procedure !== undefined) throw notThere(`Function ${procedure}`);
    return perform(this.services, me, (all) =>
      service === "rest" ? answerTable(asked, all) : this.answerFile(asked, all),
    );
  }

  private answerFile(asked: ApiRequest, all: Asked): unknown {
    const { method, path } = asked;
    // "object/social/a.jpg" gives the kind "object" and the rest "social/a.jpg". Other shapes
    // leave the kind undefined and are refused.
    const [, kind, rest = ""] = /^(object|sign)\/(.+)$/.exec(path) ?? [];
    const find = (name: string) => BUCKETS.get(name);
    if (method !== "POST" || kind === undefined) throw notThere(`${method} ${path}`);
    return kind === "object"
      ? takeFile(rest, asked.body, find, all)
      : signFiles(rest, jsonOf(asked), this.origin, find, all);
  }

  private async answerService(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams: query } = addressOf(request);
    const path = pathname.slice(SERVICES_PATH.length);
    // Method and path form the key together, so one path can have different services for GET and
    // POST.
    const service = SERVICES.get(`${request.method} ${path}`);
    if (!service) throw notThere(pathname);
    const body = await bodyOf(request, service.maxBytes ?? BODY_MAX_BYTES);
    // An open service gets null even when a token was sent, unlike an open procedure.
    const me = service.isOpen ? null : this.accounts.callerOf(bearerOf(request)).account;
    const fault = this.faults.take(path);
    if (fault?.kind === "stall") return;
    if (fault?.kind === "refuse") throw refusalOf(fault);
    if (fault?.kind === "nonsense") return sendJson(response, 200, nonsenseOf(fault));
    const asked = { query, headers: request.headers, body, origin: `${this.origin}${SERVICES_PATH}` };
    const { status = 200, headers, json } = perform(this.services, me, (all) => service.answer(asked, all));
    // The work is done by now, so a lost answer here also leaves its changes in place.
    if (fault?.kind === "lose") response.destroy();
    else sendJson(response, status, json, headers);
  }

  /** What a person sees who opens a link from a mail. */
  private async openLink(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = addressOf(request);
    const isPost = request.method === "POST";
    const body = (await bodyOf(request, BODY_MAX_BYTES)).toString("utf8");
    // The form for a new password sends its fields in the body, while a link opened from a mail
    // has them in the query.
    const fields = isPost ? new URLSearchParams(body) : searchParams;
    const token = fields.get("token") ?? "";
    const html = { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" };
    try {
      // Opening the reset link only shows the form, with the token passed on to it. The token is
      // used when the form is sent, so looking at the page does not spend it.
      if (pathname.endsWith("/reset") && !isPost) {
        response.writeHead(200, html).end(newPasswordPage(token));
        return;
      }
      const back = pathname.endsWith("/confirm")
        ? this.accounts.takeMail(token, "confirm").redirectTo
        : await this.accounts.resetPassword(token, fields.get("password") ?? "");
      // A 303 makes the browser fetch the next page with GET, also after the form's POST, so a
      // reload does not send the password again.
      response.writeHead(303, { location: back }).end();
    } catch (error) {
      // A person is looking at this and not a program, so a refusal becomes a readable page. Other
      // errors go on to respond, which answers with JSON.
      if (!(error instanceof Refusal)) throw error;
      response.writeHead(error.status, html).end(badLinkPage(error.message));
    }
  }

  private sendFile({ method }: IncomingMessage, response: ServerResponse, path: string): void {
    // Until servePage is called there is no page, and each path ends in the 404, as do methods
    // other than GET and HEAD.
    const file = method === "GET" || method === "HEAD" ? this.page?.find(path) : null;
    if (!file) {
      response.writeHead(404, { "content-type": "text/plain" }).end("Not found");
      return;
    }
    response.writeHead(200, { ...file.headers, "content-length": `${file.body.length}` });
    response.end(method === "HEAD" ? undefined : file.body);
  }
}

function openDatabase(folder: string, now: () => number): Database {
  // Only the user who runs the backend may enter a folder made here. One that exists already is no
  // error, and keeps its mode.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const db = new Database(join(folder, "backend.sqlite"), now);
  // One transaction: the disk is waited for once, and not for each subject.
  db.transact(() => {
    db.migrate("server", [...ACCOUNTS_SCHEMA, ...FILES_SCHEMA, ...STAMPS_SCHEMA, ...LIMITS_SCHEMA, ...ANSWERS_SCHEMA]);
    for (const [subject, { schema = [] }] of SUBJECTS) db.migrate(subject, schema);
    for (const [name, columns] of SYNCED) makeSyncedTable(db, name, columns);
  });
  // Runs when the schemas are in place, so the tables for the accounts exist.
  takeOldAccounts(db, folder);
  return db;
}

/** By which name a fault knows the request: the procedure's, the table's or the bucket's. */
function callOf({ service, path }: ApiRequest): string {
  // "rpc/my_lists" becomes "my_lists", "object/social/a.jpg" in storage becomes "social", and a
  // table's path is its own name. Sign-in calls keep the prefix "auth/", which sets them apart
  // from procedures and tables.
  if (service === "auth") return `auth/${path}`;
  const [first = "", second = ""] = path.split("/");
  return first === "rpc" || service === "storage" ? second : first;
}

function bodyMaxBytes(service: string, path: string): number {
  const [first = "", second = ""] = path.split("/");
  const own = service === "storage" ? BUCKETS.get(second)?.maxBytes : TABLES.get(first)?.bodyMaxBytes;
  // A bucket or table can raise the limit but not lower it. An unknown name gets the usual 2 MiB
  // here and is refused later, when it is looked up.
  return Math.max(own ?? 0, BODY_MAX_BYTES);
}

function answerTable({ method, path, query, ...request }: ApiRequest, asked: Asked): unknown {
  const table = TABLES.get(path);
  if (!table) throw notThere(`Table ${path}`);
  // Which rows are meant, or null when the query does not say. Reading, changing and removing get
  // it alike.
  const rows = query.get("q");
  if (method === "GET") return readRows(path, table, rows, asked);
  if (method === "PATCH") return changeRows(path, table, rows, jsonOf(request), asked);
  if (method === "DELETE") return removeRows(path, table, rows, asked);
  // Whatever method is left, such as POST, counts as adding, and a table without insert refuses
  // it.
  if (!table.insert) throw notThere(`Adding to table ${path}`);
  return table.insert(jsonOf(request), asked);
}

function jsonOf({ body }: Pick<ApiRequest, "body">): unknown {
  // An empty body counts as an empty object, so a procedure without arguments can be called with
  // no body.
  if (body.length === 0) return {};
  const value = parseJson(body.toString("utf8"));
  if (value === undefined) throw new Refusal(422, "PGRST102", "The body is no JSON");
  return value;
}

function sendJson(response: ServerResponse, status: number, body: unknown, headers: object = {}): void {
  // A 304 may not carry a body. For the rest, undefined becomes null, because JSON.stringify would
  // give no text for it and the caller could not parse the answer.
  const text = status === 304 ? undefined : JSON.stringify(body ?? null);
  // The headers passed in come last, so a service can replace the content type or the caching.
  response.writeHead(status, { ...OPEN_TO_ALL, "content-type": "application/json", ...headers }).end(text);
}

function sendStored(response: ServerResponse, { type, bytes }: StoredFile): void {
  response.writeHead(200, { ...OPEN_TO_ALL, ...ONLY_SHOWN, "content-type": type }).end(bytes);
}

async function bodyOf(request: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    bytes += chunk.length;
    // Counted while the chunks arrive, so a body over the limit is refused without being held in
    // memory as a whole. One of exactly maxBytes still passes.
    if (bytes > maxBytes) throw new Refusal(413, "too_large", "The body is too large");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
