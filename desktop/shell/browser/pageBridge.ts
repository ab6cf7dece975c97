// Gives the page its port to the background service.
import { setTimeout as sleep } from "node:timers/promises";
import type { WebSocket } from "ws";
import { exactJson, parseExactJson } from "../../../src/exactJson.ts";
import { isRecord } from "../../../src/json.ts";
import type { ShellPort } from "../desktopShell.ts";
import { PortEnd } from "../messagePorts.ts";
import type { DevToolsSession } from "./devToolsPipe.ts";
import type { Loopback } from "./loopback.ts";

export interface BridgeOptions {
  /** What runs in the page before its own scripts. */
  readonly script: string;
  readonly mainFrame: string;
  readonly loopback: Loopback;
  readonly onPortRequest: (frameUrl: string, port: ShellPort) => void;
}

const BINDING = "quillomarnAsk";
/** A page that stopped reading is cut off here. It asks for another port when it goes on. */
const UNREAD_MAX_BYTES = 64 * 1024 * 1024;
const ORDERLY = 1000;
const CONNECT_MS = 30_000;

/** A started port joins the page, one that is closed unstarted never tells it anything. */
class PagePort extends PortEnd {
  private readonly onStart: () => void;

  constructor(send: (message: unknown) => void, close: () => void, onStart: () => void) {
    super(send, close);
    this.onStart = onStart;
  }

  override start(): void {
    super.start();
    this.onStart();
  }
}

export async function installPageBridge(
  page: DevToolsSession,
  { script, mainFrame, loopback, onPortRequest }: BridgeOptions,
): Promise<void> {
  let url = "";
  /** The binding and the script reach every frame. Only the main one's own scripts are answered. */
  let context: unknown;
  page.on("Page.frameNavigated", ({ frame }) => {
    if (isRecord(frame) && frame.id === mainFrame) url = String(frame.url);
  });
  page.on("Runtime.executionContextCreated", ({ context: made }) => {
    if (!isRecord(made) || !isRecord(made.auxData)) return;
    if (made.auxData.frameId === mainFrame && made.auxData.isDefault === true) context = made.id;
  });
  page.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    if (name !== BINDING || executionContextId !== context) return;
    if (payload === "picture") void tellPicture(page, executionContextId);
    else onPortRequest(url, portTo(page, executionContextId, loopback));
  });
  await page.send("Runtime.addBinding", { name: BINDING });
  await page.send("Page.addScriptToEvaluateOnNewDocument", { source: script.replace("%platform%", process.platform) });
}

/** What the window shows, for a report of its user; an empty text when there is none. */
async function tellPicture(page: DevToolsSession, contextId: unknown): Promise<void> {
  const options = { format: "jpeg", quality: 60 };
  const { data } = await page.send("Page.captureScreenshot", options).catch(() => ({ data: "" }));
  const detail = JSON.stringify(typeof data === "string" ? data : "");
  page.tell("Runtime.evaluate", {
    expression: `dispatchEvent(new CustomEvent("quillomarn-picture", { detail: ${detail} }))`,
    contextId,
  });
}

function portTo(page: DevToolsSession, contextId: unknown, loopback: Loopback): ShellPort {
  let early: string[] = [];
  let socket: WebSocket | undefined;
  const send = (text: string) => {
    if (socket === undefined) early.push(text);
    else if (socket.bufferedAmount > UNREAD_MAX_BYTES) socket.terminate();
    else socket.send(text);
  };
  const port: PortEnd = new PagePort(
    (message) => send(exactJson(message)),
    () => socket?.close(ORDERLY),
    () => join().catch(() => port.ended()),
  );
  function connected(opened: WebSocket): void {
    socket = opened;
    socket.on("message", (data) => port.deliver(parseExactJson(String(data))));
    socket.on("close", () => port.ended());
    socket.on("error", () => {});
    for (const text of early) send(text);
    early = [];
  }
  async function join(): Promise<void> {
    const address = await loopback.socket(connected);
    const detail = JSON.stringify(address);
    const expression = `dispatchEvent(new CustomEvent("quillomarn-service-address", { detail: ${detail} }))`;
    await page.send("Runtime.evaluate", { expression, contextId });
    await sleep(CONNECT_MS, undefined, { ref: false });
    if (socket === undefined) port.ended();
  }
  return port;
}
