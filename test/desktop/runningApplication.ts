// The built application as a user has it, with a small page of its own and programs that note their calls.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { delimiter, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { type WebSocket, WebSocketServer } from "ws";
import type { PageToService, ServiceToPage } from "../../src/coreHost/hostMessages.ts";
import { HERE, listen } from "../../standin/localServer.ts";
import { builtScript } from "../made/builtScript.ts";
import { gpsSentences, MadeBoat } from "../made/madeBoat.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { Happened } from "./happened.ts";
import { madeScreen } from "./madeScreen.ts";

export const ANCHOR = { lat: 50.1512, lon: -5.0584 };
const GPS_EVERY_MS = 250;

/** The page hands on what the test and the service say to each other. */
const page = (port: number) => `<!doctype html><title>Test page</title><link rel="icon" href="data:,"><script>
const test = new WebSocket("ws://127.0.0.1:${port}");
addEventListener("message", ({ data, ports: [port] }) => {
  if (data !== "quillomarn-service-port") return;
  port.onmessage = ({ data }) => test.send(JSON.stringify(data));
  test.onmessage = ({ data }) => {
    const said = JSON.parse(data);
    if (!said.busyMs) port.postMessage(said);
    else for (const end = performance.now() + said.busyMs; performance.now() < end; );
  };
  port.postMessage({ k: "core", msg: { type: "init" } });
});
test.onopen = () => quillomarnDesktop.requestServicePort();
</script>`;

/** The clocks of a computer that slept: all but the monotonic one went on. */
const clocks = (sleptMsFile: string) => `
import { readFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import os from "node:os";
const { now } = Date;
const { uptime } = os;
let sleptMs = 0;
const look = () => void (sleptMs = Number(readFileSync(${JSON.stringify(sleptMsFile)}, "utf8")));
look();
setInterval(look, 100).unref();
Date.now = () => now() + sleptMs;
os.uptime = () => uptime() + sleptMs / 1000;
syncBuiltinESMExports();
`;

export class RunningApplication {
  readonly heard = new Happened<ServiceToPage>();
  readonly boat = new MadeBoat(ANCHOR, 10);
  /** What every start of the main process wrote. */
  output = "";
  main: ChildProcess | undefined;
  private readonly folder = madeFolder();
  private readonly pages = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  private readonly gps: NodeJS.Timeout;
  /** The boat's instruments on her network. */
  private readonly plotter = createServer();
  private readonly wires = new Set<Socket>();
  private shown: WebSocket | undefined;
  private sleptMs = 0;
  private closeScreen = async () => {};

  private constructor() {
    this.pages.on("connection", (socket) => {
      this.shown = socket;
      socket.on("message", (text) => this.heard.tell(JSON.parse(String(text))));
    });
    this.plotter.on("connection", (wire) => {
      this.wires.add(wire);
      wire.on("close", () => this.wires.delete(wire)).on("error", () => {});
    });
    this.gps = setInterval(() => {
      const now = gpsSentences.rmc(this.boat.at(Date.now()), Date.now() + this.sleptMs);
      for (const wire of this.wires) wire.write(`${now}\r\n`);
    }, GPS_EVERY_MS);
  }

  static async start(): Promise<RunningApplication> {
    const application = new RunningApplication();
    await once(application.pages, "listening");
    await application.prepare();
    application.main = application.startMain();
    return application;
  }

  /** A file of its folder. */
  at(name: string): string {
    return join(this.folder, name);
  }

  /** Another start of the same application. */
  startMain(): ChildProcess {
    const env = {
      ...process.env,
      PATH: `${this.at("bin")}${delimiter}${process.env.PATH}`,
      QUILLOMARN_USER_DATA: this.at("data"),
      QUILLOMARN_DESKTOP_DIST: this.at("page"),
      DBUS_SESSION_BUS_ADDRESS: "",
      NODE_OPTIONS: `--import ${this.at("clocks.mjs")}`,
    };
    const main = spawn(process.execPath, [this.at("main.js")], { env, stdio: ["ignore", "pipe", "inherit"] });
    main.stdout?.on("data", (text) => {
      this.output += text;
    });
    return main;
  }

  /** A program that notes each call, says that and ends after a while, with the code that its file held at the start. */
  madeProgram(name: string, lasts: string, says = ""): void {
    const [code, calls] = [this.at(`${name}-code`), this.at(name)];
    const words = `cat << 'END'\n${says}\nEND\n`;
    const script = `#!/bin/sh\ncode=$(cat ${code})\necho "$*" >> ${calls}\n${words}sleep ${lasts}\nexit $code\n`;
    writeFileSync(this.at(`bin/${name}`), script);
    chmodSync(this.at(`bin/${name}`), 0o755);
    this.endsWith(name, 0);
  }

  /** From its next call on. */
  endsWith(name: string, code: number): void {
    writeFileSync(this.at(`${name}-code`), String(code));
  }

  callsOf(name: string): string[] {
    return existsSync(this.at(name)) ? readFileSync(this.at(name), "utf8").trim().split("\n") : [];
  }

  /** The system's player plays, whoever started it. */
  get soundsNow(): boolean {
    return readdirSync("/proc").some((pid) => commandOf(pid).includes(this.at("bin/paplay")) && isRunning(Number(pid)));
  }

  private say(message: PageToService): void {
    this.shown?.send(JSON.stringify(message));
  }

  command(type: string, fields: object = {}): void {
    this.say({ k: "core", msg: { type: "input", input: { kind: "command", cmd: { type, ...fields } } } });
  }

  /** The page does nothing else for so long. */
  keepPageBusy(busyMs: number): void {
    this.shown?.send(JSON.stringify({ busyMs }));
  }

  /** The computer wakes, and has slept for so long. */
  wakeAfter(sleptMs: number): void {
    this.sleptMs += sleptMs;
    // Renamed, for a process may read at any moment.
    writeFileSync(this.at("slept"), String(this.sleptMs));
    renameSync(this.at("slept"), this.at("slept-ms"));
  }

  /** Ends the service as the system does when it has no memory left. Answers whether there was one. */
  killService(): boolean {
    const service = childrenOf(this.main?.pid).find((pid) => commandOf(String(pid)).includes("Quillomarn service"));
    return service !== undefined && process.kill(service, "SIGKILL");
  }

  /** Waits until the page is told of such a state. */
  async shows(isWanted: (state: Record<string, unknown>) => boolean): Promise<void> {
    await this.heard.next(
      (message) => message.k === "core" && message.msg.type === "out" && isWanted({ ...message.msg.out.state }),
    );
  }

  /** Sets a watch on the boat's own position. */
  async dropAnchor(): Promise<void> {
    await this.shows(() => true);
    const port = await listen(this.plotter);
    this.say({ k: "rpc", id: 0, method: "nmea.configure", args: { enabled: true, mode: "tcp", host: HERE, port } });
    await this.shows(({ instruments }) => Boolean((instruments as { position?: object } | undefined)?.position));
    this.command("anchor.drop", { ...ANCHOR, radius: 30, source: { kind: "boat" } });
    await this.shows(isArmed);
  }

  /** The main processes that run now, whoever started them. */
  mainPids(): number[] {
    return this.pidsWith("main.js");
  }

  /** The processes that run now with that file or folder in their command. */
  private pidsWith(name: string): number[] {
    const path = this.at(name);
    const isOne = (pid: string) => /^\d+$/.test(pid) && isRunning(Number(pid)) && commandOf(pid).includes(path);
    return readdirSync("/proc").filter(isOne).map(Number);
  }

  async close(): Promise<void> {
    clearInterval(this.gps);
    const pids = this.mainPids();
    for (const pid of pids) process.kill(pid);
    // A browser outlives its main process for a moment, and still writes into the folder.
    while (pids.some(isRunning) || this.pidsWith("data/browser").length > 0) await sleep(50);
    for (const server of [this.pages, this.plotter]) server.close();
    for (const wire of this.wires) wire.destroy();
    await this.closeScreen();
  }

  private async prepare(): Promise<void> {
    for (const name of ["main", "service", "bridge"] as const) await builtScript(name, this.folder);
    for (const name of ["bin", "page"]) mkdirSync(this.at(name));
    writeFileSync(this.at("clocks.mjs"), clocks(this.at("slept-ms")));
    this.wakeAfter(0);
    this.madeProgram("paplay", "5.5");
    this.madeProgram("zenity", "0");
    writeFileSync(this.at("page/index.html"), page((this.pages.address() as AddressInfo).port));
    const screen = await madeScreen();
    this.closeScreen = () => screen.close();
  }
}

export const isArmed = (state: Record<string, unknown>): boolean =>
  (state.armed as { anchor?: boolean } | undefined)?.anchor === true;

/** The service is the first that a main process starts. */
export const childrenOf = (pid: number | undefined): number[] =>
  readFileSync(`/proc/${pid}/task/${pid}/children`, "utf8").trim().split(" ").filter(Boolean).map(Number);

function commandOf(pid: string): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, "utf8");
  } catch {
    return "";
  }
}

/** One that has ended may still be listed. */
export function isRunning(pid: number): boolean {
  try {
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, "utf8"));
  } catch {
    return false;
  }
}
