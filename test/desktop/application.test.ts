// The built application as a user has it, with a small page of its own and programs that note their calls.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { delimiter, join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import type { PageToService, ServiceToPage } from "../../src/coreHost/hostMessages.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import { builtScript } from "../made/builtScript.ts";
import { gpsSentences, MadeBoat } from "../made/madeBoat.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { Happened } from "./happened.ts";
import { type MadeScreen, madeScreen } from "./madeScreen.ts";
import { pressClose } from "./shownPage.ts";

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 });

const folder = madeFolder();
const at = (name: string) => join(folder, name);
const ANCHOR = { lat: 50.1512, lon: -5.0584 };
const GPS_EVERY_MS = 250;

/** The page hands on what the test and the service say to each other. */
const page = (port: number) => `<!doctype html><title>Test page</title><link rel="icon" href="data:,"><script>
const test = new WebSocket("ws://127.0.0.1:${port}");
addEventListener("message", ({ data, ports: [port] }) => {
  if (data !== "quillomarn-service-port") return;
  port.onmessage = ({ data }) => test.send(JSON.stringify(data));
  test.onmessage = ({ data }) => port.postMessage(JSON.parse(data));
  port.postMessage({ k: "core", msg: { type: "init" } });
});
test.onopen = () => quillomarnDesktop.requestServicePort();
</script>`;

/** A program that notes each call and ends after a while, with the code that its file held at the start. */
function madeProgram(name: string, lasts: string): void {
  const script = `#!/bin/sh\ncode=$(cat ${at(`${name}-code`)})\necho "$*" >> ${at(name)}\nsleep ${lasts}\nexit $code\n`;
  writeFileSync(at(`bin/${name}`), script);
  chmodSync(at(`bin/${name}`), 0o755);
  writeFileSync(at(`${name}-code`), "0");
}

const callsOf = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), "utf8").trim().split("\n") : []);

/** One that has ended may still be listed. */
function isRunning(pid: string): boolean {
  return existsSync(`/proc/${pid}`) && !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, "utf8"));
}

const pages = new WebSocketServer({ host: "127.0.0.1", port: 0 });
const heard = new Happened<ServiceToPage>();
const boat = new MadeBoat(ANCHOR, 10);
let shown: WebSocket | undefined;
let screen: MadeScreen;
let main: ChildProcess;
let output = "";
let gps: NodeJS.Timeout;

const toService = (message: PageToService) => shown?.send(JSON.stringify(message));
const input = (given: CoreInput) => toService({ k: "core", msg: { type: "input", input: given } });
const outputs = async (isWanted: (state: Record<string, unknown>) => boolean) =>
  heard.next((message) => message.k === "core" && message.msg.type === "out" && isWanted({ ...message.msg.out.state }));
const isArmed = (state: Record<string, unknown>) => (state.armed as { anchor?: boolean } | undefined)?.anchor === true;

function startMain(): ChildProcess {
  const env = {
    ...process.env,
    PATH: `${at("bin")}${delimiter}${process.env.PATH}`,
    QUILLOMARN_USER_DATA: at("data"),
    QUILLOMARN_DESKTOP_DIST: at("page"),
    DBUS_SESSION_BUS_ADDRESS: "",
  };
  return spawn(process.execPath, [at("main.js")], { env, stdio: ["ignore", "pipe", "inherit"] });
}

beforeAll(async () => {
  for (const name of ["main", "service", "bridge"] as const) await builtScript(name, folder);
  for (const name of ["bin", "page"]) mkdirSync(at(name));
  madeProgram("paplay", "5.5");
  madeProgram("zenity", "0");
  writeFileSync(at("page/index.html"), page((pages.address() as AddressInfo).port));
  pages.on("connection", (socket) => {
    shown = socket;
    socket.on("message", (text) => heard.tell(JSON.parse(String(text))));
  });
  screen = await madeScreen();
  main = startMain();
  main.stdout?.on("data", (text) => {
    output += text;
  });
  gps = setInterval(() => {
    const now = boat.at(Date.now());
    input({ kind: "nmea", sentence: gpsSentences.rmc(now, Date.now()) });
  }, GPS_EVERY_MS);
});

afterAll(async () => {
  clearInterval(gps);
  if (main.exitCode === null) {
    main.kill();
    await once(main, "exit");
  }
  pages.close();
  await screen.close();
});

test("a boat that leaves her circle sounds the siren", async () => {
  await outputs((state) => state.instruments !== undefined);
  input({ kind: "command", cmd: { type: "anchor.drop", ...ANCHOR, radius: 30, source: { kind: "boat" } } });
  await outputs(isArmed);
  expect(callsOf("paplay")).toEqual([]);
  boat.sail(Date.now(), 5, 90);
  await vi.waitFor(() => expect(callsOf("paplay").at(-1)).toMatch(/alarm-cycle-siren\.wav$/), { timeout: 90_000 });
  expect(output).toMatch(/alarm sounding: /);
});

test("a service that is killed comes back with the watch, and the page with it", async () => {
  const [service] = readFileSync(`/proc/${main.pid}/task/${main.pid}/children`, "utf8").split(" ");
  process.kill(Number(service), "SIGKILL");
  await vi.waitFor(() => expect(output).toMatch(/service exited \(null\); restarting/), { timeout: 30_000 });
  heard.all.length = 0;
  await outputs(isArmed);
});

test("a second start only brings the first one forward", async () => {
  const second = startMain();
  expect(await once(second, "exit")).toEqual([0, null]);
  expect(main.exitCode).toBeNull();
});

test("closing asks while the watch is set, and ends everything", async () => {
  writeFileSync(at("zenity-code"), "1");
  await pressClose();
  await vi.waitFor(() => expect(callsOf("zenity").length).toBe(1), { timeout: 30_000 });
  expect(callsOf("zenity")[0]).toMatch(/An anchor watch is set\. Closing Quillomarn stops it\./);
  writeFileSync(at("zenity-code"), "0");
  const children = readFileSync(`/proc/${main.pid}/task/${main.pid}/children`, "utf8").trim().split(" ");
  const exited = once(main, "exit");
  // The first answer may still be on its way.
  await vi.waitFor(
    async () => {
      await pressClose();
      expect(callsOf("zenity").length).toBe(2);
    },
    { timeout: 30_000, interval: 500 },
  );
  expect(await exited).toEqual([0, null]);
  await vi.waitFor(() => expect(children.filter(isRunning)).toEqual([]));
  expect(existsSync(at("data/window.json"))).toBe(true);
});
