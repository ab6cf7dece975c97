// A browser whose page and workers tell how much memory they hold.
import { readFileSync } from "node:fs";
import { type RunningBrowser, startBrowser } from "../../../desktop/shell/browser/browserProcess.ts";
import type { DevToolsSession } from "../../../desktop/shell/browser/devToolsPipe.ts";
import { chromium } from "../../../scripts/chromium.ts";
import { recordOf } from "../../../src/json.ts";

const MIB = 2 ** 20;
/** The safety notice would lie over the whole page. */
const NOTICE_READ = `if (location.protocol !== "about:") localStorage.setItem("quillomarn:safety-read", "yes")`;
const PAGE = "page";

/** The page, or a worker by the name of its script. */
interface Thread {
  readonly name: string;
  readonly session: DevToolsSession;
}

export interface WatchedOptions {
  readonly url: string;
  /** An empty folder for what the browser itself keeps. */
  readonly profile: string;
  readonly size: readonly [width: number, height: number];
}

export class WatchedBrowser {
  private readonly browser: RunningBrowser;
  private readonly threads = new Map<string, Thread>();

  private constructor(browser: RunningBrowser) {
    this.browser = browser;
  }

  static async open({ url, profile, size }: WatchedOptions): Promise<WatchedBrowser> {
    const switches = ["--headless=new", "--no-sandbox", `--window-size=${size.join()}`];
    const browser = await startBrowser({ program: chromium(), switches, profile, url: "about:blank" });
    const watched = new WatchedBrowser(browser);
    await watched.attach(browser.pipe.browser, [{ type: PAGE }]);
    const page = watched.thread(PAGE).session;
    await page.send("Page.enable");
    await page.send("Page.addScriptToEvaluateOnNewDocument", { source: NOTICE_READ });
    await page.send("Page.navigate", { url });
    return watched;
  }

  close(): Promise<void> {
    return this.browser.close();
  }

  /** The value of an expression in the page or in a worker, awaited. */
  async run(expression: string, name = PAGE): Promise<unknown> {
    const options = { expression, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await this.thread(name).session.send("Runtime.evaluate", options);
    if (exceptionDetails) throw new Error(JSON.stringify(exceptionDetails));
    return recordOf(result).value;
  }

  /** MiB that scripts still hold once their garbage is gone: objects, and apart from them the memory of arrays. */
  async heaps(): Promise<Map<string, number>> {
    const held = new Map<string, number>();
    for (const { name, session } of [...this.threads.values()]) {
      await session.send("HeapProfiler.collectGarbage");
      const { usedSize, backingStorageSize } = await session.send("Runtime.getHeapUsage");
      add(held, `${name}: objects`, Number(usedSize) / MIB);
      add(held, `${name}: arrays`, Number(backingStorageSize) / MIB);
    }
    return held;
  }

  /** MiB that belong to no other process, by the kind of process. Linux alone tells. */
  async processes(): Promise<Map<string, number>> {
    const held = new Map<string, number>();
    if (process.platform !== "linux") return held;
    const { processInfo } = await this.browser.pipe.browser.send("SystemInfo.getProcessInfo");
    for (const { type, id } of processInfo as readonly { readonly type: string; readonly id: number }[]) {
      const [, kib] = /^Private_Dirty:\s+(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, "utf8")) ?? [];
      add(held, `process: ${type}`, Number(kib) / 1024);
    }
    return held;
  }

  private thread(wanted: string): Thread {
    const thread = [...this.threads.values()].find(({ name }) => name === wanted);
    if (!thread) throw new Error(`there is no ${wanted}`);
    return thread;
  }

  /** Joins what a session starts, and what that starts in turn. */
  private async attach(parent: DevToolsSession, filter?: readonly object[]): Promise<void> {
    const attached: Promise<void>[] = [];
    parent.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const id = String(sessionId);
      const { type, url } = recordOf(targetInfo);
      const session = this.browser.pipe.session(id);
      const [, script] = /(\w+)-[\w-]+\.js$/.exec(String(url)) ?? [];
      this.threads.set(id, { name: type === PAGE ? PAGE : (script ?? String(type)), session });
      attached.push(this.attach(session));
    });
    parent.on("Target.detachedFromTarget", ({ sessionId }) => this.threads.delete(String(sessionId)));
    const options = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };
    await parent.send("Target.setAutoAttach", { ...options, ...(filter && { filter }) });
    await Promise.all(attached);
  }
}

function add(sums: Map<string, number>, name: string, value: number): void {
  sums.set(name, (sums.get(name) ?? 0) + value);
}
