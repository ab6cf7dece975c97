// The page's port to the desktop's background service: remote calls, events, and the core's messages.

import type { CoreToPage, PageToCore, PageToService, ServiceToPage } from "../../src/coreHost/hostMessages.ts";
import { isRecord, type JsonRecord } from "../../src/json.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";

/** What the desktop's shell gives its page. */
export interface PageBridge {
  readonly platform: string;
  /** The port comes as a message to the page's own window. */
  requestServicePort(): void;
}

const PORT_MESSAGE = "quillomarn-service-port";
/** These wait for who hears them: a tap on a notification may open the window, and a watch may be set already. */
const WAITING: ReadonlySet<string> = new Set(["message-open", "hindrances"]);
const RESTARTED = "the service restarted";

export interface ServiceEvent {
  readonly name: string;
  readonly data: JsonRecord;
}

/** A remote call that failed, with its code where it has one. */
export class ServiceError extends Error {
  readonly code: string | undefined;

  constructor(message: string, code?: string) {
    super(message);
    this.code = code;
  }
}

interface Call {
  readonly resolve: (value: unknown) => void;
  readonly reject: (error: Error) => void;
}

export class ServiceBridge {
  private port: MessagePort | undefined;
  /** What was said before there was a port. */
  private waiting: PageToService[] = [];
  private readonly calls = new Map<number, Call>();
  private lastId = 0;
  private readonly events = new Listeners<ServiceEvent>();
  private readonly early = new Map<string, JsonRecord>();
  /** The names that somebody hears. */
  private readonly heard = new Set<string>();
  private readonly coreMessages = new Listeners<CoreToPage>();

  /** Fails with a `ServiceError`. */
  call(method: string, args: unknown = null): Promise<unknown> {
    this.lastId += 1;
    const id = this.lastId;
    return new Promise((resolve, reject) => {
      this.calls.set(id, { resolve, reject });
      this.post({ k: "rpc", id, method, args });
    });
  }

  toCore(msg: PageToCore): void {
    this.post({ k: "core", msg });
  }

  onCore(hear: (message: CoreToPage) => void): Release {
    return this.coreMessages.add(hear);
  }

  onEvent(name: string, hear: (data: JsonRecord) => void): Release {
    const early = this.early.get(name);
    this.early.delete(name);
    this.heard.add(name);
    if (early) hear(early);
    return this.events.add((event) => {
      if (event.name === name) hear(event.data);
    });
  }

  /** A later port takes the earlier one's place: its service is gone, and so are the answers that it owed. */
  takePort(port: MessagePort): void {
    const earlier = this.port;
    this.port = port;
    if (earlier !== undefined) {
      earlier.onmessage = null;
      earlier.close();
      for (const call of this.calls.values()) call.reject(new ServiceError(RESTARTED));
      this.calls.clear();
      // It knows nothing of what the page told the earlier one.
      this.events.tell({ name: "restarted", data: {} });
    }
    port.addEventListener("close", () => {
      if (this.port === port) this.events.tell({ name: "cut-off", data: {} });
    });
    // Setting it starts the port.
    port.onmessage = ({ data }: MessageEvent<ServiceToPage>) => this.hear(data);
    const { waiting } = this;
    this.waiting = [];
    for (const message of waiting) port.postMessage(message);
  }

  private post(message: PageToService): void {
    if (this.port === undefined) this.waiting.push(message);
    else this.port.postMessage(message);
  }

  private hear(message: ServiceToPage): void {
    if (message.k === "core") this.coreMessages.tell(message.msg);
    else if (message.k === "event") {
      if (WAITING.has(message.name) && !this.heard.has(message.name)) this.early.set(message.name, message.data);
      this.events.tell(message);
    } else if (message.k === "rpc") {
      const call = this.calls.get(message.id);
      this.calls.delete(message.id);
      if (message.ok) call?.resolve(message.value);
      else call?.reject(new ServiceError(message.error, message.code));
    }
  }
}

/** The shell's bridge, on a desktop. */
export function pageBridge(): PageBridge | undefined {
  const bridge: unknown = Reflect.get(window, "quillomarnDesktop");
  return isRecord(bridge) && typeof bridge.requestServicePort === "function"
    ? (bridge as unknown as PageBridge)
    : undefined;
}

let opened: ServiceBridge | undefined;

/** This page's one bridge to the service, on a desktop. */
export function openService(): ServiceBridge | undefined {
  const shell = pageBridge();
  if (shell !== undefined) opened ??= requestServicePort(shell);
  return opened;
}

/** Asks the shell for a port to the service, and takes every one that it hands over. */
function requestServicePort(shell: PageBridge): ServiceBridge {
  const bridge = new ServiceBridge();
  addEventListener("message", ({ source, data, ports }) => {
    const [port] = ports;
    if (source === window && data === PORT_MESSAGE && port !== undefined) bridge.takePort(port);
  });
  shell.requestServicePort();
  return bridge;
}
