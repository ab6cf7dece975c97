// What a test sees and does in the page of a desktop window, beside the shell that steers it.
import type { RunningBrowser } from "../../desktop/shell/browser/browserProcess.ts";
import { XDisplay } from "../../desktop/shell/system/xDisplay.ts";

interface Target {
  readonly type: string;
  readonly url: string;
  readonly targetId: string;
}

export async function openPages({ pipe }: RunningBrowser): Promise<readonly Target[]> {
  const { targetInfos } = await pipe.browser.send("Target.getTargets");
  return (targetInfos as Target[]).filter(({ type }) => type === "page");
}

/** The value of an expression in the page, as after a user's touch. */
export async function inPage(browser: RunningBrowser, expression: string): Promise<unknown> {
  const page = (await openPages(browser)).find(({ url }) => url.startsWith("https://localhost/"));
  const { sessionId } = await browser.pipe.browser.send("Target.attachToTarget", {
    targetId: page?.targetId,
    flatten: true,
  });
  const options = { expression, awaitPromise: true, returnByValue: true, userGesture: true };
  const answer = await browser.pipe.session(String(sessionId)).send("Runtime.evaluate", options);
  browser.pipe.browser.tell("Target.detachFromTarget", { sessionId });
  if (answer.exceptionDetails !== undefined) throw new Error(JSON.stringify(answer.exceptionDetails));
  return (answer.result as { value: unknown }).value;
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
