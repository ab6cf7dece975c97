// Boots the services of the background process, and routes every message of the main process and of the page.

import type { CrewLanEvents, CrewLanService } from "../../node/crewLineOfCore.ts";
import type {
  CoreToPage,
  LeftWatch,
  MainToService,
  PageToService,
  ServiceToMain,
  ServiceToPage,
  StartedApplication,
} from "../../src/coreHost/hostMessages.ts";
import { errorMessage } from "../../src/errorMessage.ts";
import { isRecord, type JsonRecord } from "../../src/json.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { WatchState } from "../../src/watch/watchState.ts";
import type { ShellPort } from "../shell/desktopShell.ts";
import { CoreService, type CoreServiceOptions } from "./coreService.ts";
import { callMethod, type InstrumentMethods } from "./serviceMethods.ts";

export interface InstrumentEvent {
  readonly name: string;
  readonly data: Readonly<Record<string, unknown>>;
}

/** The boat's instruments and this computer's network. */
export interface Instruments extends InstrumentMethods {
  coreState(state: WatchState): void;
  watchNetwork(): void;
  /** The last network event, or nothing before the first look at the network. */
  replayNetwork(): InstrumentEvent | undefined;
  close(): void;
}

export interface InstrumentOutlets {
  readonly emit: (event: InstrumentEvent) => void;
  readonly onInput: (input: CoreInput) => void;
  readonly onNetworkChanged: () => void;
  readonly beforeListen: (why: string) => void;
  /** Whether the core has so much before it that reading should wait. */
  readonly isBehind: () => boolean;
  /** Given the settings that the page made, for the next service. */
  readonly keep: (settings: JsonRecord) => void;
}

const INSTRUMENTS = "instruments";

export interface ServiceRouterOptions extends Pick<CoreServiceOptions, "isOnline" | "slept" | "nextTurn"> {
  /** `interfaces`: the only addresses to speak on, if some are given. */
  readonly crewLan: (events: CrewLanEvents, interfaces?: () => readonly string[]) => CrewLanService;
  readonly toMain: (message: ServiceToMain) => void;
  readonly instruments?: (outlets: InstrumentOutlets) => Instruments;
  /** Ends the process. */
  readonly exit: () => void;
  /** Has another service go on with the watch of this one. */
  readonly startAgain: (application: StartedApplication, left: LeftWatch) => void;
}

export class ServiceRouter {
  private readonly options: ServiceRouterOptions;
  private page: ShellPort | undefined;
  /** The page's application is there, which keeps the core's log. */
  private isHeard = false;
  private core: CoreService | undefined;
  private instruments: Instruments | undefined;
  /** What the main process last said of its alarms and of this computer, by name: a page that comes later must know too. */
  private readonly standing = new Map<string, InstrumentEvent>();
  /** A notification was tapped while there was no page: the next one opens its thread. */
  private tappedThread: string | null = null;
  private application: StartedApplication | undefined;
  /** The only addresses on which the crew is met; without it all. */
  private lan: readonly string[] | undefined;

  constructor(options: ServiceRouterOptions) {
    this.options = options;
  }

  get isWatching(): boolean {
    return this.core?.isWatching ?? false;
  }

  /** A message of the main process, with the ports that came beside it. */
  fromMain(message: MainToService, ports: readonly ShellPort[] = []): void {
    switch (message.type) {
      case "boot":
        this.boot(message);
        break;
      case "lan":
        this.lan = message.lan;
        this.core?.networkChanged();
        break;
      case "page":
        if (ports[0] !== undefined) this.takePage(ports[0]);
        break;
      case "ui":
        this.core?.ui(message.state === "attached");
        break;
      case "silence":
        this.core?.silence();
        break;
      case "sound-fault":
        this.tellStanding({ name: "sound-fault", data: { on: message.on } });
        break;
      case "hindrances":
        this.tellStanding({ name: "hindrances", data: { found: message.found } });
        break;
      case "message-open":
        this.tappedThread = message.thread;
        if (this.page !== undefined) this.openTapped();
        break;
      case "quit":
        this.instruments?.close();
        this.core?.close();
        this.core = undefined;
        this.options.exit();
    }
  }

  /**
   * The main process is gone, and has not said that it ends. Nobody would sound an alarm, and a new one starts its own
   * service over the same files.
   */
  abandoned(): void {
    const left = this.core?.leave();
    this.instruments?.close();
    if (left?.watching && this.application !== undefined) this.options.startAgain(this.application, left);
    else this.options.exit();
  }

  private boot({ dir, lan, left, application }: MainToService & { type: "boot" }): void {
    // Two cores over the same files would destroy them.
    if (this.core !== undefined) return;
    this.application = application;
    this.lan = lan;
    const { toMain, crewLan, isOnline, slept, nextTurn } = this.options;
    const beforeListen = (why: string) => toMain({ type: "listen", why });
    try {
      const core = new CoreService({
        dir,
        toPage: (message) => this.coreToPage(message),
        guard: (frame) => toMain({ type: "guard", frame }),
        status: (status) => toMain({ type: "status", ...status }),
        ...(left && { left }),
        leaves: (next) => toMain({ type: "left", left: next }),
        slept,
        ...(nextTurn && { nextTurn }),
        beforeListen,
        notify: (note) => toMain({ type: "notify", ...note }),
        notice: (notice) => toMain({ type: "notice", ...notice }),
        crewLan: (events) => crewLan(events, lan && (() => this.lan ?? [])),
        isOnline: () => lan !== undefined || isOnline(),
      });
      this.core = core;
      this.instruments = this.options.instruments?.({
        emit: (event) => this.event(event),
        onInput: (input) => core.input(input),
        onNetworkChanged: () => core.networkChanged(),
        beforeListen,
        isBehind: () => core.isBehind,
        keep: (settings) => core.keep(INSTRUMENTS, settings),
      });
      core.start();
      this.connectAgain(core.kept(INSTRUMENTS));
      this.instruments?.watchNetwork();
      if (this.page !== undefined) core.attach(this.isHeard);
      toMain({ type: "ready" });
    } catch (error) {
      toMain({ type: "failed", error: errorMessage(error) });
    }
  }

  /** The watch has the boat's instruments before there is a page. */
  private connectAgain(settings: unknown): void {
    try {
      if (isRecord(settings)) this.instruments?.configure(settings);
    } catch (error) {
      // The page makes the same settings, and is told the same.
      console.warn("instruments:", errorMessage(error));
    }
  }

  private takePage(port: ShellPort): void {
    this.page?.close();
    this.page = undefined;
    // It may have had a conversation on the screen, of which nothing is notified.
    this.core?.input({ kind: "command", cmd: { type: "chat.viewing", thread: null } });
    this.page = port;
    this.isHeard = false;
    port.on("message", (message) => this.fromPage(message));
    port.on("close", () => {
      if (this.page !== port) return;
      this.page = undefined;
      this.core?.detach();
    });
    port.start();
    const network = this.instruments?.replayNetwork();
    if (network !== undefined) this.event(network);
    for (const event of this.standing.values()) this.event(event);
    this.openTapped();
    this.core?.attach();
  }

  private tellStanding(event: InstrumentEvent): void {
    this.standing.set(event.name, event);
    this.event(event);
  }

  private openTapped(): void {
    const thread = this.tappedThread;
    this.tappedThread = null;
    if (thread !== null) this.event({ name: "message-open", data: { thread } });
  }

  private fromPage(message: unknown): void {
    if (isCall(message)) this.call(message);
    else if (isCoreMessage(message)) {
      this.isHeard ||= message.msg.type === "init";
      this.core?.handle(message.msg);
    }
  }

  private async call({ id, method, args }: PageToService & { k: "rpc" }): Promise<void> {
    const { instruments, options } = this;
    try {
      const value = await callMethod(method, args, { instruments, toMain: options.toMain });
      this.toPage({ k: "rpc", id, ok: true, value });
    } catch (error) {
      const code = isRecord(error) && typeof error.code === "string" && { code: error.code };
      this.toPage({ k: "rpc", id, ok: false, error: errorMessage(error), ...code });
    }
  }

  private event({ name, data }: InstrumentEvent): void {
    this.toPage({ k: "event", name, data });
  }

  private coreToPage(msg: CoreToPage): void {
    if (msg.type === "out") this.instruments?.coreState(msg.out.state);
    this.toPage({ k: "core", msg });
  }

  private toPage(message: ServiceToPage): void {
    this.page?.post(message);
  }
}

function isCall(message: unknown): message is PageToService & { k: "rpc" } {
  return (
    isRecord(message) && message.k === "rpc" && typeof message.id === "number" && typeof message.method === "string"
  );
}

/** The core's host looks at an input itself. */
function isCoreMessage(message: unknown): message is PageToService & { k: "core" } {
  return isRecord(message) && message.k === "core" && isRecord(message.msg);
}
