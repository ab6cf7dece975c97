// What a test sees and does in the page of a desktop window, beside the shell that steers it.
import type { RunningBrowser } from "../../desktop/shell/browser/browserProcess.ts";
import { XDisplay } from "../../desktop/shell/system/xDisplay.ts";
import type { JsonRecord } from "../../src/json.ts";

interface Target {
  readonly type: string;
  readonly url: string;
  readonly targetId: string;
}

export async function openPages({ pipe }: Pick<RunningBrowser, "pipe">): Promise<readonly Target[]> {
  const { targetInfos } = await pipe.browser.send("Target.getTargets");
  return (targetInfos as Target[]).filter(({ type }) => type === "page");
}

/** Steers the page beside the shell. */
async function tellPage({ pipe }: RunningBrowser, method: string, options: object = {}): Promise<JsonRecord> {
  const page = (await openPages({ pipe })).find(({ url }) => url.startsWith("https://localhost/"));
  const { sessionId } = await pipe.browser.send("Target.attachToTarget", { targetId: page?.targetId, flatten: true });
  const answer = await pipe.session(String(sessionId)).send(method, options);
  pipe.browser.tell("Target.detachFromTarget", { sessionId });
  return answer;
}

/** The value of an expression in the page, as after a user's touch. */
export async function inPage(browser: RunningBrowser, expression: string): Promise<unknown> {
  const options = { expression, awaitPromise: true, returnByValue: true, userGesture: true };
  const answer = await tellPage(browser, "Runtime.evaluate", options);
  if (answer.exceptionDetails !== undefined) throw new Error(JSON.stringify(answer.exceptionDetails));
  return (answer.result as { value: unknown }).value;
}

/** Where the Back button of a mouse could lead, and the page itself. */
export async function pagesBack(browser: RunningBrowser): Promise<readonly string[]> {
  const { entries } = await tellPage(browser, "Page.getNavigationHistory");
  return (entries as { readonly url: string }[]).map(({ url }) => url);
}

/** Ends the page's process as the system does when it has no memory left. */
export async function crashPage({ pipe }: RunningBrowser): Promise<void> {
  const { processInfo } = await pipe.browser.send("SystemInfo.getProcessInfo");
  for (const { type, id } of processInfo as { type: string; id: number }[]) {
    if (type === "renderer") process.kill(id, "SIGKILL");
  }
}

/** As a window manager does when the window's button is pressed. */
export async function pressClose(): Promise<void> {
  const display = await XDisplay.open();
  if (!display) throw new Error("There is no display");
  const { children } = (await display.ask("QueryTree", display.root)) as { children: number[] };
  const [protocols, close] = await Promise.all([display.atom("WM_PROTOCOLS"), display.atom("WM_DELETE_WINDOW")]);
  for (const child of children) {
    const known = await display.numbers(child, "WM_PROTOCOLS");
    if (known.includes(Number(close))) {
      await display.tell("SendClientMessage", child, child, protocols, 32, [close, 0], 0);
    }
  }
  display.close();
}
