// The built background service in its own process, with a page that listens.
import type { InstrumentEvent } from "../../desktop/service/serviceRouter.ts";
import type { ServiceProcess, ShellPort } from "../../desktop/shell/desktopShell.ts";
import { messageChannel } from "../../desktop/shell/messagePorts.ts";
import { forkService } from "../../desktop/shell/serviceProcess.ts";
import type { MainToService, ServiceToMain, ServiceToPage } from "../../src/coreHost/hostMessages.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreOutput, WatchState } from "../../src/watch/watchState.ts";

export class RunningService {
  /** What the page was last told. */
  shown: CoreOutput | undefined;
  readonly toMain: ServiceToMain[] = [];
  output = "";
  /** Told of each state. */
  onState = () => {};
  readonly events: InstrumentEvent[] = [];
  readonly exited: Promise<number | null>;
  private readonly process: ServiceProcess;
  private readonly page = messageChannel();
  private readonly answers: ((answer: ServiceToPage & { k: "rpc" }) => void)[] = [];

  /** `dir`: what it keeps. `lan`: the only addresses on which it meets its crew. */
  constructor(script: string, dir: string, lan?: readonly string[]) {
    this.process = forkService(script, "Quillomarn test service");
    this.process.on("message", (message) => this.toMain.push(message as ServiceToMain));
    this.process.on("output", (text) => {
      this.output += text;
    });
    this.exited = new Promise((resolve) => this.process.on("exit", resolve));
    this.send({ type: "boot", dir, ...(lan && { lan }) });
    const [port, sent] = this.page;
    port.on("message", (message) => this.show(message as ServiceToPage));
    port.start();
    this.joinPage(sent);
  }

  get state(): WatchState | undefined {
    return this.shown?.state;
  }

  /** Another page takes the place of this one's own. */
  joinPage(port: ShellPort): void {
    this.process.post({ type: "page" } satisfies MainToService, [port]);
  }

  send(message: MainToService): void {
    this.process.post(message);
  }

  input(input: CoreInput): void {
    this.page[0].post({ k: "core", msg: { type: "input", input } });
  }

  command(type: string, fields: object): void {
    this.input({ kind: "command", cmd: { type, ...fields } });
  }

  /** Calls one of the page's remote methods. */
  async call(method: string, args: object | null = null): Promise<unknown> {
    const id = this.answers.length;
    const answer = await new Promise<ServiceToPage & { k: "rpc" }>((resolve) => {
      this.answers.push(resolve);
      this.page[0].post({ k: "rpc", id, method, args });
    });
    if (!answer.ok) throw new Error(answer.error);
    return answer.value;
  }

  /** Stops it as it stands; it keeps its files and connections, and says nothing. */
  freeze(): void {
    this.process.kill("SIGSTOP");
  }

  thaw(): void {
    this.process.kill("SIGCONT");
  }

  /** Answers its exit status. */
  quit(): Promise<number | null> {
    this.send({ type: "quit" });
    return this.exited;
  }

  /** Ends it as the system does when it has no memory left. */
  async crash(): Promise<void> {
    this.process.kill("SIGKILL");
    await this.exited;
  }

  private show(message: ServiceToPage): void {
    if (message.k === "rpc") this.answers[message.id]?.(message);
    else if (message.k === "event") this.events.push(message);
    else if (message.msg.type === "out") {
      this.shown = message.msg.out;
      this.onState();
    }
  }
}

/** Looks every few milliseconds until it is so. A busy machine takes its time: by default only what hangs is too late. */
export async function until(isSo: () => boolean, what: string, withinMs = 40_000): Promise<void> {
  const began = performance.now();
  while (!isSo()) {
    if (performance.now() - began > withinMs) throw new Error(`Not within ${withinMs} ms: ${what}`);
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
}
