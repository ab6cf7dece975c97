// Joins a browser's page to the phone: what a phone puts into its page as a bridge goes over a WebSocket here.
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";
import { fromB64url } from "../../src/bytes.ts";
import { readBody } from "../../src/coreHost/webRequestPerformer.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import { asText, type JsonRecord, parseJson, recordOf } from "../../src/json.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import { CORE_EVENT } from "../../src/phone/phoneMessages.ts";
import type { Phone } from "./phone.ts";
import { type PhoneCall, PhoneError } from "./phoneCalls.ts";

/**
 * Loopback only: the browser has to run on this same computer.
 */
const HOST = "127.0.0.1";
/**
 * Holds for a request that names no `callTimeoutMs` of its own.
 */
const CALL_MS = 30_000;
const ANSWER_MAX_BYTES = 4 * 1024 * 1024;

/** Runs in the page, before its own scripts. */
const bridge = (address: string) => `(() => {
  const socket = new WebSocket(${JSON.stringify(address)});
  const opened = new Promise((resolve, reject) => { socket.onopen = resolve; socket.onerror = reject; });
  // The phone has restarted, and somebody opens the page again.
  opened.then(() => { socket.onclose = () => location.reload(); }, () => {});
  const calls = new Map();
  const hearers = [];
  socket.onmessage = ({ data }) => {
    const { id, event, value, error, code } = JSON.parse(data);
    if (event !== undefined) {
      for (const hearer of hearers) if (hearer.event === event) hearer.hear(value);
      return;
    }
    const call = calls.get(id);
    calls.delete(id);
    if (error === undefined) call.resolve(value);
    else call.reject(Object.assign(new Error(error), { code }));
  };
  let last = 0;
  const call = async (method, args = {}) => {
    await opened;
    last += 1;
    return new Promise((resolve, reject) => {
      calls.set(last, { resolve, reject });
      socket.send(JSON.stringify({ id: last, method, args }));
    });
  };
  const on = async (event, hear) => { hearers.push({ event, hear }); };
  globalThis.quillomarnPhone = { call, on };
})();`;

/**
 * Serves the bridge script's socket. Calls come in with an id and are answered under it, and
 * events go out without one. The constructor takes over the phone's `onPage` and `onRestart`, so a
 * second PhonePage on the same phone would silence the first.
 */
export class PhonePage {
  private readonly phone: Phone;
  private readonly server: WebSocketServer;
  private readonly calls: Readonly<Record<string, PhoneCall>>;
  private readonly requests = new Map<string, AbortController>();

  private constructor(phone: Phone, calls: Readonly<Record<string, PhoneCall>>, server: WebSocketServer) {
    this.phone = phone;
    this.calls = calls;
    this.server = server;
    phone.onPage = (event, data) => this.tell(event, data);
    phone.onRestart = () => this.end();
    server.on("connection", (socket) => this.join(socket));
  }

  /** Answers the page's script too, to be put in front of its own. */
  static async start(
    phone: Phone,
    calls: Readonly<Record<string, PhoneCall>>,
  ): Promise<{ readonly page: PhonePage; readonly script: string }> {
    // Any other page in the browser could connect as well: only this one is told where.
    const path = `/${randomUUID()}`;
    // Port 0 lets the system pick a free one, so the address can be read, and written into the
    // script, only once the server listens.
    const server = new WebSocketServer({ host: HOST, port: 0, path });
    await once(server, "listening");
    const { port } = server.address() as AddressInfo;
    return { page: new PhonePage(phone, calls, server), script: bridge(`ws://${HOST}:${port}${path}`) };
  }

  close(): void {
    this.end();
    this.server.close();
  }

  /**
   * `terminate` does not wait for a closing handshake. The page sees its socket close and reloads,
   * which is how it notices a restart.
   */
  private end(): void {
    for (const socket of this.server.clients) socket.terminate();
  }

  private join(socket: WebSocket): void {
    this.phone.front(true);
    // An "error" event without a listener would be thrown and end the program. The "close" that
    // follows does the work.
    socket.on("error", () => {});
    // The server has already taken this socket out of `clients`. With two pages open, closing one
    // leaves a size of 1, and the phone still has a page in front.
    socket.on("close", () => this.phone.front(this.server.clients.size > 0));
    // Calls are not queued: a slow one does not hold up the next, and answers may leave in another
    // order. The id pairs them up again in the page.
    socket.on("message", async (text) => {
      const { id, method, args } = recordOf(parseJson(String(text)));
      try {
        const value = await this.answer(asText(method) ?? "", recordOf(args), socket);
        // JSON would drop an undefined value, so a call without a result answers null.
        socket.send(JSON.stringify({ id, value: value ?? null }));
      } catch (error) {
        const code = error instanceof PhoneError ? error.code : undefined;
        socket.send(JSON.stringify({ id, error: errorMessage(error), code }));
      }
    });
  }

  private tell(event: string, value: object): void {
    // Without a page the event is dropped here, not kept for the next one.
    if (this.server.clients.size === 0) return;
    const text = JSON.stringify({ event, value });
    for (const socket of this.server.clients) socket.send(text);
  }

  private answer(method: string, args: JsonRecord, socket: WebSocket): unknown {
    if (method === "core.send") return this.toCore(args, socket);
    if (method === "internetRequest") {
      return this.phone.withInternet(asText(args.id) ?? "", () => this.request(args));
    }
    // An id that is not under way is no error: nothing is aborted, and the page gets null.
    if (method === "internetCancel") return this.requests.get(asText(args.id) ?? "")?.abort();
    // `hasOwn` keeps names that every object inherits, such as "toString", from passing as calls.
    const call = Object.hasOwn(this.calls, method) ? this.calls[method] : undefined;
    if (call === undefined) throw new PhoneError("UNIMPLEMENTED", `this phone does not know "${method}"`);
    return call(args);
  }

  /**
   * Replies go as core events to the socket that asked, not to the other pages; the call itself
   * answers null. A ping stays without a pong while the phone has no core.
   */
  private toCore({ type, input, id }: JsonRecord, socket: WebSocket): void {
    const { phone } = this;
    const send = (value: object) => socket.send(JSON.stringify({ event: CORE_EVENT, value }));
    if (type === "input") phone.pageInput(input);
    else if (type === "ping") {
      if (phone.hasCore) send({ type: "pong", id });
    } else if (type === "init" && phone.lastOutput) {
      // A page that joins late gets the last state at once. Requests and log lines are emptied,
      // since they belong to the moment of that output and would otherwise be handed over again.
      send({ type: "out", out: { ...phone.lastOutput, requests: [], log: [] } });
    }
  }

  private async request(args: JsonRecord): Promise<object> {
    const { url, method, headers, body, bodyB64, binary, callTimeoutMs, maxBytes } = args;
    const id = asText(args.id) ?? "";
    const ending = new AbortController();
    this.requests.set(id, ending);
    // The time covers the fetch and the reading of the body, as it is cleared only in `finally`. A
    // `callTimeoutMs` of 5000 aborts after 5 s, and one that is no number gives 30 s.
    const timer = setTimeout(() => ending.abort(), isFiniteNumber(callTimeoutMs) ? callTimeoutMs : CALL_MS);
    try {
      const sent = typeof bodyB64 === "string" ? new Uint8Array(fromB64url(bodyB64)) : asText(body);
      const answer = await fetch(asText(url) ?? "", {
        method: asText(method) ?? "GET",
        headers: Object.entries(recordOf(headers)).map(([name, value]): [string, string] => [name, String(value)]),
        ...(sent !== null && { body: sent }),
        signal: ending.signal,
      });
      const limit = isFiniteNumber(maxBytes) ? maxBytes : ANSWER_MAX_BYTES;
      const read = await readBody(answer.body?.getReader(), limit);
      // A body of exactly `limit` bytes still passes.
      if (read.bytes > limit) throw new PhoneError("HTTP_TOO_LARGE");
      const bytes = Buffer.from(read.body);
      // The answer travels as JSON, which cannot hold raw bytes, so binary content goes as base64
      // and the rest is decoded as UTF-8.
      const content = binary === true ? { bodyB64: bytes.toString("base64") } : { body: bytes.toString() };
      // A status such as 404 is an ordinary answer here, because `fetch` rejects only when no
      // response comes.
      return { status: answer.status, headers: Object.fromEntries(answer.headers), ...content };
    } finally {
      clearTimeout(timer);
      this.requests.delete(id);
    }
  }
}
