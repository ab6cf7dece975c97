// Performs the core's requests that need the network or the crew's local line, and leaves the others to its caller.

import { b64url, fromB64url, fromUtf8, joinedBytes, utf8Length } from "../bytes.ts";
import { errorMessage } from "../errorMessage.ts";
import { recordOf } from "../json.ts";
import { isFiniteNumber } from "../numbers.ts";
import { HTTP_LIMITS, SOCKET_LIMITS } from "../watch/host/net.ts";
import type { HostTimers } from "../watch/host/shell/hostClock.ts";
import type { CoreRequest, HttpRequest, SocketRequest } from "../watch/request.ts";
import type { Feed } from "./watchCoreHost.ts";

export interface HttpExchange {
  readonly url: string;
  readonly method?: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: string;
  /** The exchange fails once nothing came for this time. */
  readonly timeoutMs: number;
  /** A longer body is counted to its end, but not kept. */
  readonly maxBytes: number;
}

export interface HttpAnswer {
  readonly status: number;
  readonly body: Uint8Array;
  /** How long the body was. */
  readonly bytes: number;
}

/** Takes nothing from a cache; a redirect fails. */
export type HttpClient = (exchange: HttpExchange) => Promise<HttpAnswer>;

export interface SocketEvents {
  open(): void;
  message(data: string | Uint8Array): void;
  /** The socket closed or failed; why, where its client tells. */
  closed(error?: string): void;
}

export interface WebSocketLine {
  /** Throws when the socket is not open. */
  send(data: string | Uint8Array<ArrayBuffer>): void;
  close(): void;
}

/** Throws when there can be no such socket. It must pass messages of more than `SOCKET_LIMITS.maxBytes` on. */
export type SocketOpener = (url: string, events: SocketEvents) => WebSocketLine;

/** The crew's line on the local network. */
export interface CrewLine {
  start(): void;
  stop(): void;
  /** To every device without addresses. */
  send(line: string, to: readonly string[] | undefined): void;
  /** The device at that address is crew. */
  keep(address: string): void;
}

export interface PerformerOptions {
  readonly http: HttpClient;
  readonly openSocket: SocketOpener;
  readonly crewLine?: CrewLine;
  readonly timers: HostTimers;
  /** The host's log. */
  readonly warn: (text: string) => void;
}

interface HeldSocket {
  line?: WebSocketLine;
  timer: number | undefined;
}

const NO_LOGS = { ok: true, result: { deviceId: "", days: [] } } as const;

const isText = (value: unknown): value is string => typeof value === "string";
const textOf = (value: unknown) => (isText(value) ? value : undefined);
const limit = (value: unknown, usual: number) => (isFiniteNumber(value) ? value : usual);

export class WebRequestPerformer {
  private readonly options: PerformerOptions;
  private readonly sockets = new Map<string, HeldSocket>();

  constructor(options: PerformerOptions) {
    this.options = options;
  }

  /** Answers the requests that it does not take. */
  perform(requests: readonly CoreRequest[], feed: Feed): readonly CoreRequest[] {
    return requests.filter((request) => !this.takes(request, feed));
  }

  private takes(request: CoreRequest, feed: Feed): boolean {
    const { crewLine } = this.options;
    switch (request.kind) {
      case "internet":
        return true;
      case "barometer":
        feed({ kind: "barometer", none: true });
        return true;
      case "log-upload":
        // Only a phone keeps logs that its core sends.
        feed({ kind: "log-upload", id: request.id, ...NO_LOGS });
        return true;
      case "http":
        this.exchange(request, feed);
        return true;
      case "socket":
        this.socket(request, feed);
        return true;
      case "lan":
        if (crewLine === undefined) {
          if (request.op === "start") {
            feed({ kind: "lan", event: "state", running: false, error: "no LAN line in a browser" });
          }
        } else if (request.op === "start") crewLine.start();
        else crewLine.stop();
        return true;
      case "lan-send":
        crewLine?.send(textOf(request.line) ?? "", Array.isArray(request.to) ? request.to.filter(isText) : undefined);
        return true;
      case "lan-keep":
        crewLine?.keep(textOf(request.from) ?? "");
        return true;
      default:
        return false;
    }
  }

  private async exchange(request: HttpRequest, feed: Feed): Promise<void> {
    const id = textOf(request.id) ?? "";
    const [url, method, body] = [request.url, request.method, request.body].map(textOf);
    const maxBytes = limit(request.maxBytes, HTTP_LIMITS.maxBytes);
    if (url === undefined) {
      feed({ kind: "fetched", id, ok: false, error: "no url" });
      return;
    }
    try {
      const answer = await this.options.http({
        url,
        headers: textHeaders(request.headers),
        ...(method !== undefined && { method }),
        ...(body !== undefined && { body }),
        timeoutMs: limit(request.timeoutMs, HTTP_LIMITS.timeoutMs),
        maxBytes,
      });
      const { status } = answer;
      if (answer.bytes > maxBytes) {
        this.tooLarge("http", "HTTP", id, answer.bytes, feed);
        feed({ kind: "fetched", id, ok: false, status, error: "response too large" });
        return;
      }
      const content = request.binary === true ? { bin: b64url(answer.body) } : { body: bodyText(answer.body) };
      feed({ kind: "fetched", id, ok: status >= 200 && status < 300, status, ...content });
    } catch (error) {
      feed({ kind: "fetched", id, ok: false, error: errorMessage(error) });
    }
  }

  private tooLarge(kind: string, name: string, id: string, bytes: number, feed: Feed): void {
    this.options.warn(`background process ${name} result too large: ${id} ${bytes} bytes`);
    feed({ kind: "host", event: "too-large", message: `${kind} ${id} ${bytes} bytes` });
  }

  private socket(request: SocketRequest, feed: Feed): void {
    const id = textOf(request.id) ?? "";
    if (request.op === "send") this.send(id, request);
    if (request.op !== "open" && request.op !== "close") return;
    this.forget(id);
    if (request.op === "open") this.open(id, request, feed);
  }

  private send(id: string, { data, bin }: SocketRequest): void {
    const line = this.sockets.get(id)?.line;
    try {
      if (isText(data)) line?.send(data);
      else if (isText(bin)) line?.send(fromB64url(bin));
    } catch {
      // The socket's own close tells the core, and bytes that are none can't be sent.
    }
  }

  private open(id: string, request: SocketRequest, feed: Feed): void {
    const maxBytes = limit(request.maxBytes, SOCKET_LIMITS.maxBytes);
    const { timers, openSocket } = this.options;
    const closed = (error?: string) =>
      feed({ kind: "socket", id, event: "closed", ...(error !== undefined && { error }) });
    const held: HeldSocket = { timer: undefined };
    /** Only the socket that is still the id's own is heard. */
    const ifHeld =
      <Args extends unknown[]>(hear: (...args: Args) => void) =>
      (...args: Args) => {
        if (this.sockets.get(id) === held) hear(...args);
      };
    const events: SocketEvents = {
      open: ifHeld(() => {
        this.stopTimer(held);
        feed({ kind: "socket", id, event: "open" });
      }),
      message: ifHeld((data) => {
        const bytes = isText(data) ? utf8Length(data) : data.length;
        if (bytes <= maxBytes) {
          feed({ kind: "socket", id, event: "message", ...(isText(data) ? { data } : { bin: b64url(data) }) });
          return;
        }
        this.tooLarge("socket", "socket", id, bytes, feed);
        this.forget(id);
        closed("message too large");
      }),
      closed: ifHeld((error) => {
        this.forget(id);
        closed(error);
      }),
    };
    const url = textOf(request.url);
    if (url === undefined) {
      closed();
      return;
    }
    this.sockets.set(id, held);
    try {
      held.line = openSocket(url, events);
    } catch {
      this.sockets.delete(id);
      closed();
      return;
    }
    const timedOut = ifHeld(() => {
      this.forget(id);
      closed("socket open timeout");
    });
    held.timer = timers.set(timedOut, limit(request.timeoutMs, SOCKET_LIMITS.timeoutMs));
  }

  /** Closes the socket under the id. Nothing that it still does is heard. */
  private forget(id: string): void {
    const held = this.sockets.get(id);
    if (held === undefined) return;
    this.sockets.delete(id);
    this.stopTimer(held);
    try {
      held.line?.close();
    } catch {
      // It is gone already.
    }
  }

  private stopTimer(held: HeldSocket): void {
    if (held.timer !== undefined) this.options.timers.clear(held.timer);
    held.timer = undefined;
  }
}

function textHeaders(headers: unknown): Record<string, string> {
  const texts = Object.entries(recordOf(headers)).filter((entry): entry is [string, string] => isText(entry[1]));
  return Object.fromEntries(texts);
}

/** Servers may begin a text with a byte order mark. */
const bodyText = (body: Uint8Array) => fromUtf8(body).replace(/^\uFEFF/, "");

/**
 * Reads a body to its end, keeping no more than so many bytes: it may be endless, and the watch runs in this process.
 * `heard` is told of bytes only while they are kept, so that an endless one is soon too late.
 */
export async function readBody(
  reader: { read(): Promise<{ readonly done: boolean; readonly value?: Uint8Array | undefined }> } | undefined,
  maxBytes: number,
  heard: () => void = () => {},
): Promise<Pick<HttpAnswer, "body" | "bytes">> {
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for (let read = await reader?.read(); read !== undefined && !read.done; read = await reader?.read()) {
    if (read.value === undefined) continue;
    bytes += read.value.length;
    if (bytes <= maxBytes) {
      chunks.push(read.value);
      heard();
    } else {
      chunks.length = 0;
    }
  }
  return { body: joinedBytes(chunks), bytes };
}
