// Runs the background service, starts it again when it exits, and joins the page to it.
import type { LeftWatch, MainToService, ServiceToMain } from "../src/coreHost/hostMessages.ts";
import { PULSE_MS } from "./service/mainPulse.ts";
import type { DesktopShell, ServiceProcess, ShellPort } from "./shell/desktopShell.ts";

export interface SupervisorOptions {
  readonly shell: Pick<DesktopShell, "forkService" | "startedBy" | "userDataDir">;
  readonly script: string;
  /** The service's own data directory. */
  readonly dir: string;
  /** What a service left to which this process is a stranger. */
  readonly left: LeftWatch | undefined;
  /** The page's origin, whose frames alone may speak with the service. */
  readonly origin: string;
  readonly hear: (message: ServiceToMain) => void;
  /** A new service took the place of one that exited: the page must ask it for a port. */
  readonly restarted: () => void;
  /** Services end again and again before their first word. */
  readonly mute: () => void;
  readonly writeLog: (line: string) => void;
  readonly log: (message: string) => void;
}

const SERVICE_NAME = "Quillomarn service";
const RESTART_MS = 1000;
/** A single one may have been killed. */
const MUTE_STARTS = 3;
/** A service without its first word for this long hangs. */
const FIRST_WORD_MS = 60_000;

export class ServiceSupervisor {
  /** The first service has said whether a watch is set, or that it cannot start. */
  readonly hasStarted: Promise<void>;
  private noteStart = () => {};
  private readonly options: SupervisorOptions;
  private service: ServiceProcess | undefined;
  private windowState: "attached" | "gone" | undefined;
  /** What each service must know, by its type. */
  private readonly standing = new Map<string, MainToService>();
  private isEnding = false;
  /** What the service leaves to the next one, as far as is known. */
  private left: LeftWatch | undefined;
  /** Since a service last said something. */
  private starts = 0;

  constructor(options: SupervisorOptions) {
    this.options = options;
    this.hasStarted = new Promise((resolve) => {
      this.noteStart = resolve;
    });
    setInterval(() => this.send({ type: "alive" }), PULSE_MS).unref();
    this.left = options.left;
  }

  start(): void {
    const { shell, script, dir, restarted, writeLog, log } = this.options;
    const service = shell.forkService(script, SERVICE_NAME);
    this.service = service;
    this.starts += 1;
    service.on("output", (text) => writeLog(`[service] ${text.trimEnd()}`));
    service.on("message", (message) => this.hear(message as ServiceToMain));
    service.on("exit", (code) => {
      if (this.service !== service) return;
      this.service = undefined;
      if (this.isEnding) return;
      log(`service exited (${code}); restarting`);
      if (this.starts >= MUTE_STARTS) this.options.mute();
      setTimeout(() => {
        if (this.isEnding) return;
        this.start();
        restarted();
      }, RESTART_MS);
    });
    this.awaitFirstWord(service);
    const application = { command: shell.startedBy, dataDir: shell.userDataDir };
    this.send({ type: "boot", dir, application, ...(this.left && { left: this.left }) });
    if (this.windowState) this.send({ type: "ui", state: this.windowState });
    for (const message of this.standing.values()) this.send(message);
  }

  private awaitFirstWord(service: ServiceProcess): void {
    const { starts } = this;
    const look = () => this.service === service && this.starts === starts && this.replace("it does not say a word");
    // After a freeze of this process its word has first to be read.
    setTimeout(() => setImmediate(look), FIRST_WORD_MS).unref();
  }

  private hear(message: ServiceToMain): void {
    this.starts = 0;
    if (message.type === "left") this.left = message.left;
    else this.options.hear(message);
    if (message.type === "ready" || message.type === "failed") this.noteStart();
  }

  send(message: MainToService): void {
    this.service?.post(message);
  }

  /** Tells the service whether somebody can look at its watch. */
  windowIs(state: "attached" | "gone"): void {
    if (state === this.windowState) return;
    this.windowState = state;
    this.options.log(`window ${state}`);
    this.send({ type: "ui", state });
  }

  /** Tells the service, and each that is started later. */
  stand(message: Extract<MainToService, { type: "sound-fault" | "hindrances" }>): void {
    this.standing.set(message.type, message);
    this.send(message);
  }

  /** A frame of the page asks for a port. */
  handServicePort(frameUrl: string, port: ShellPort): void {
    if (this.service && frameUrl.startsWith(`${this.options.origin}/`)) {
      this.service.post({ type: "page" } satisfies MainToService, [port]);
    } else port.close();
  }

  /** Ends one that is of no use any more. Its exit starts another one. */
  replace(why: string): void {
    if (this.service === undefined) return;
    this.options.log(`ending the service: ${why}`);
    this.service.kill("SIGKILL");
  }

  /** From now on its exit is expected. */
  ending(): void {
    this.isEnding = true;
  }
}
