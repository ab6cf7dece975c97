// Steers the browser: commands, their answers and events over the DevTools pipe.
import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import { isRecord, type JsonRecord, parseJson, recordOf } from "../../../src/json.ts";

type OnEvent = (params: JsonRecord) => void;

interface Waiting {
  readonly method: string;
  readonly resolve: (result: JsonRecord) => void;
  readonly reject: (error: Error) => void;
}

/**
 * A zero byte ends each message in both directions. JSON.stringify escapes that character inside
 * strings, so it cannot turn up within a message.
 */
const END = "\0";

/** A page's own part of the pipe, or the browser's. */
export class DevToolsSession {
  readonly send: (method: string, params?: object) => Promise<JsonRecord>;
  private readonly events = new EventEmitter();

  constructor(send: DevToolsSession["send"]) {
    this.send = send;
  }

  on(event: string, handler: OnEvent): void {
    this.events.on(event, handler);
  }

  /** Sends what may as well be lost with the page or the browser. */
  tell(method: string, params?: object): void {
    // Once the browser is gone send() rejects, and a rejection that nobody catches would end the
    // main process.
    this.send(method, params).catch(() => {});
  }

  hear(event: string, params: JsonRecord): void {
    this.events.emit(event, params);
  }
}

export class DevToolsPipe {
  readonly browser: DevToolsSession;
  /** The browser is gone. */
  readonly ended: Promise<void>;
  private readonly toBrowser: Writable;
  /**
   * Filled by session() alone. take() drops an event whose session id is not in here, so a session
   * has to be asked for before its events are due.
   */
  private readonly sessions = new Map<string, DevToolsSession>();
  private readonly waiting = new Map<number, Waiting>();
  private lastId = 0;
  private isOpen = true;

  constructor(toBrowser: Writable, fromBrowser: Readable) {
    this.toBrowser = toBrowser;
    // Opened without an id: JSON.stringify then leaves sessionId out of the command, and take()
    // brings events without one here.
    this.browser = this.open();
    // An error event without a listener would be thrown. That the browser is gone is learnt from
    // the reading side below.
    toBrowser.on("error", () => {});
    let pieces: string[] = [];
    fromBrowser.setEncoding("utf8").on("data", (text: string) => {
      // A chunk may end anywhere in a message. With "a", END, "b", END, "c", the "a" completes
      // what was held back and is taken with it, then "b" is taken, and "c" waits in pieces for
      // the next chunk.
      const [first = "", ...more] = text.split(END);
      pieces.push(first);
      for (const piece of more) {
        this.take(pieces.join(""));
        pieces = [piece];
      }
    });
    this.ended = new Promise((resolve) => {
      fromBrowser
        .on("error", () => {})
        .on("close", () => {
          // Waiting commands are rejected first, so that whoever awaits ended finds none still
          // open.
          this.end();
          resolve();
        });
    });
  }

  session(id: string): DevToolsSession {
    const session = this.sessions.get(id) ?? this.open(id);
    this.sessions.set(id, session);
    return session;
  }

  /** The browser ends with its pipe. */
  close(): void {
    // Only the writing side ends here. Commands without an answer wait until the reading side
    // closes, where end() rejects them.
    this.toBrowser.end();
  }

  private open(sessionId?: string): DevToolsSession {
    return new DevToolsSession(
      (method, params = {}) =>
        new Promise((resolve, reject) => {
          if (!this.isOpen) return reject(new Error(`${method}: the browser is gone`));
          this.lastId += 1;
          // Noted before the write, so that the answer finds it. Ids are counted across all
          // sessions, which is why one map serves them all.
          this.waiting.set(this.lastId, { method, resolve, reject });
          this.toBrowser.write(JSON.stringify({ id: this.lastId, method, params, sessionId }) + END);
        }),
    );
  }

  private take(text: string): void {
    const message = parseJson(text);
    if (!isRecord(message)) return;
    const { id, method, params, result, error, sessionId } = message;
    if (typeof id === "number") {
      const asked = this.waiting.get(id);
      this.waiting.delete(id);
      if (isRecord(error)) asked?.reject(new Error(`${asked.method}: ${error.message}`));
      else asked?.resolve(recordOf(result));
    } else if (typeof method === "string") {
      const session = typeof sessionId === "string" ? this.sessions.get(sessionId) : this.browser;
      session?.hear(method, recordOf(params));
    }
  }

  private end(): void {
    this.isOpen = false;
    for (const { method, reject } of this.waiting.values()) reject(new Error(`${method}: the browser is gone`));
    this.waiting.clear();
  }
}
