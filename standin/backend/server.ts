// The backend and the page on one address of this computer: sign-in, procedures, tables, live topics.
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { parseJson } from "../../src/json.ts";
import { addressOf, bearerOf, closeServer, HERE, listen } from "../localServer.ts";
import { Accounts, type AccountsOptions, type Mail } from "./accounts.ts";
import { answerAuth, badLinkPage, newPasswordPage } from "./authEndpoints.ts";
import { PageFiles } from "./pageFiles.ts";
import { callProcedure } from "./procedures.ts";
import { Realtime } from "./realtime.ts";
import { notThere, Refusal } from "./refusal.ts";
import { Tables } from "./tables.ts";

export interface BackendOptions extends Omit<AccountsOptions, "mail"> {
  /** Any free one when it is taken or none is given. */
  readonly port?: number | undefined;
  /** Is handed each mail's words and link. */
  readonly mail?: ((words: string, link: string) => void) | undefined;
}

const BODY_MAX_BYTES = 2 * 1024 * 1024;
/** A desktop's page has an origin of its own. */
const DESKTOP_ORIGIN = "https://localhost";
const OPEN_TO_ALL = {
  "access-control-allow-origin": "*",
  "access-control-allow-headers": "apikey, authorization, content-type, if-none-match, x-quillomarn-build",
  "access-control-allow-methods": "GET, POST, PATCH, DELETE, OPTIONS",
  "access-control-expose-headers": "etag",
  "access-control-max-age": "600",
  "cache-control": "no-store",
};
const MAIL_WORDS = {
  confirm: "Confirm your address",
  reset: "Choose a new password",
  "sign-in": "Sign in",
} as const;

export class BackendServer {
  readonly accounts: Accounts;
  readonly realtime: Realtime;
  private readonly tables: Tables;
  private readonly server = createServer((request, response) => void this.respond(request, response));
  private page: PageFiles | null = null;
  private port = 0;

  private constructor({ mail, ...options }: BackendOptions) {
    this.accounts = new Accounts({ ...options, mail: (sent) => mail?.(MAIL_WORDS[sent.kind], this.linkOf(sent)) });
    this.realtime = new Realtime(this.accounts);
    this.tables = new Tables(this.accounts);
    this.server.on("upgrade", (request: IncomingMessage, socket: Socket, head: Buffer) => {
      const { pathname, searchParams } = addressOf(request);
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

  /** Serves the page that was built into this folder. */
  servePage(folder: string): void {
    this.page = new PageFiles(folder);
  }

  async close(): Promise<void> {
    this.realtime.close();
    await closeServer(this.server);
  }

  private linkOf({ kind, token, redirectTo }: Mail): string {
    return kind === "sign-in" ? `${redirectTo}#sign-in=${token}` : `${this.origin}/auth/v1/${kind}?token=${token}`;
  }

  private async respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const { pathname } = addressOf(request);
      if (request.method === "OPTIONS") response.writeHead(204, OPEN_TO_ALL).end();
      else if (/^\/(?:auth|rest)\/v1\//.test(pathname)) await this.answer(request, response);
      else if (pathname.startsWith("/services/")) this.answerService(request, response);
      else this.sendFile(request, response, pathname);
    } catch (error) {
      // A fault of ours must never read as a refused sign-in.
      const refusal = error instanceof Refusal ? error : new Refusal(500, "XX000", "Internal error");
      if (refusal !== error) console.error("backend:", error);
      if (!response.headersSent) sendJson(response, refusal.status, refusal.body);
      else response.destroy();
    }
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = addressOf(request);
    const [, service, , name = "", ...rest] = pathname.split("/");
    const path = [name, ...rest].join("/");
    const text = await textOf(request);
    if (service === "auth" && (path === "confirm" || path === "reset")) {
      return this.openLink(
        path,
        request.method === "POST" ? new URLSearchParams(text) : searchParams,
        request,
        response,
      );
    }
    // None of the answers that end a sign-in: the page of another clone may still ask.
    if (request.headers.apikey !== this.accounts.key) throw new Refusal(412, "bad_api_key", "Invalid API key");
    const body = text === "" ? {} : parseJson(text);
    if (body === undefined) throw new Refusal(422, "PGRST102", "The body is no JSON");
    const token = bearerOf(request);
    if (service === "auth") {
      const homes = [this.origin, DESKTOP_ORIGIN];
      const answer = await answerAuth(this.accounts, { path, query: searchParams, body, token, homes });
      return sendJson(response, 200, answer);
    }
    const caller = this.accounts.callerOf(token);
    if (name === "rpc") return sendJson(response, 200, callProcedure(rest.join("/"), body, caller, this.accounts));
    const query = searchParams.get("q");
    if (request.method === "GET") return sendJson(response, 200, this.tables.read(path, query, caller));
    if (request.method !== "PATCH") throw new Refusal(404, "42883", `${request.method} ${path} does not exist`);
    this.tables.change(path, query, body, caller);
    sendJson(response, 200, null);
  }

  /** Of the smaller services there is only the deletion of uploaded logs: none are taken, so there are none. */
  private answerService(request: IncomingMessage, response: ServerResponse): void {
    const { pathname } = addressOf(request);
    if (request.method !== "DELETE" || pathname !== "/services/logs") throw notThere(pathname);
    this.accounts.callerOf(bearerOf(request));
    sendJson(response, 200, null);
  }

  /** What a person sees who opens a link from a mail. */
  private async openLink(
    kind: "confirm" | "reset",
    fields: URLSearchParams,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const token = fields.get("token") ?? "";
    const html = { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" };
    try {
      if (kind === "reset" && request.method !== "POST") {
        response.writeHead(200, html).end(newPasswordPage(token));
        return;
      }
      const back =
        kind === "confirm"
          ? this.accounts.takeMail(token, "confirm").redirectTo
          : await this.accounts.resetPassword(token, fields.get("password") ?? "");
      response.writeHead(303, { location: back }).end();
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      response.writeHead(error.status, html).end(badLinkPage(error.message));
    }
  }

  private sendFile({ method }: IncomingMessage, response: ServerResponse, path: string): void {
    const file = method === "GET" || method === "HEAD" ? this.page?.find(path) : null;
    if (!file) {
      response.writeHead(404, { "content-type": "text/plain" }).end("Not found");
      return;
    }
    response.writeHead(200, { ...file.headers, "content-length": `${file.body.length}` });
    response.end(method === "HEAD" ? undefined : file.body);
  }
}

function sendJson(response: ServerResponse, status: number, body: unknown): void {
  const text = JSON.stringify(body ?? null);
  response.writeHead(status, { ...OPEN_TO_ALL, "content-type": "application/json" }).end(text);
}

async function textOf(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    bytes += chunk.length;
    if (bytes > BODY_MAX_BYTES) throw new Refusal(413, "too_large", "The body is too large");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString("utf8");
}
