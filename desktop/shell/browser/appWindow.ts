// The one window: Chromium in application mode, steered over DevTools.
import { EventEmitter } from "node:events";
import { errorMessage } from "../../../src/errorMessage.ts";
import { isRecord, type JsonRecord } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import type { Display, ShellPort, ShellWindow, WindowBounds, WindowOptions } from "../desktopShell.ts";
import type { WindowHints } from "../system/windowHints.ts";
import type { RunningBrowser } from "./browserProcess.ts";
import type { DevToolsSession } from "./devToolsPipe.ts";
import type { Loopback } from "./loopback.ts";
import { type PrivateOrigin, serveOrigin } from "./originRequests.ts";
import { installPageBridge } from "./pageBridge.ts";

/**
 * Whoever builds the window supplies these. They outlive a single browser: when the window is
 * opened again, `startBrowser` and `hints` are called anew, and the origin, script and permissions
 * are set up again in the new browser.
 */
export interface WindowSurroundings {
  /** Starts the browser with this page in its window. */
  readonly startBrowser: (url: string) => Promise<RunningBrowser>;
  readonly hints: (browserPid: number) => WindowHints;
  readonly origin: PrivateOrigin;
  /** By the browser's own names. */
  readonly permissions: readonly string[];
  readonly bridgeScript: string;
  readonly loopback: Loopback;
}

const PULSE_MS = 5000;
/** So many pulses without an answer make a page that does not respond. */
const SILENT_PULSES = 2;
/** A navigation asks to leave the page at once. */
const LEAVING_MS = 2000;
/** How often a window comes to the front again that the system cannot hold there. */
const AGAIN_MS = 10_000;

/** What lives as long as the browser's process. */
interface Opened {
  readonly browser: RunningBrowser;
  readonly page: DevToolsSession;
  /**
   * Also serves as the id of the page's main frame, by which its own navigations are told from
   * those of inner frames.
   */
  readonly targetId: string;
  readonly windowId: unknown;
  readonly hints: WindowHints;
}

export class AppWindow implements ShellWindow {
  private readonly options: WindowOptions;
  private readonly around: WindowSurroundings;
  private readonly events = new EventEmitter();
  /**
   * Undefined until the browser is joined, and again once its page or its process is gone. The
   * browser's calls depend on it, so most methods quietly do nothing in between.
   */
  private opened: Opened | undefined;
  /**
   * Remembered so that a window opened anew can go back to the same page.
   */
  private url = "";
  /**
   * The last bounds read while the window was normal, with a flag for maximised. They outlast the
   * browser, so `bounds()` has an answer even when there is no window.
   */
  private lastBounds: WindowBounds;
  private mayClose: () => Promise<boolean> = async () => true;
  /**
   * Until a handler is set, a port is closed at once, so that the page is not left with one that
   * nobody serves.
   */
  private portAsked: (frameUrl: string, port: ShellPort) => void = (_url, port) => port.close();
  private outward: (url: string) => void = () => {};
  /**
   * Main frames of windows that the page tried to open. The same set is handed to `serveOrigin`,
   * so a change here is seen there without another call.
   */
  private readonly refusedFrames = new Set<string>();
  private isAsking = false;
  /**
   * Set once the end is agreed or ordered. From then on the loss of the page or browser is
   * expected, and is neither asked about nor reported as "gone".
   */
  private isClosed = false;
  /** We have the page loaded anew. It may be busy for long before it leaves. */
  private isReloading = false;
  /** When the page last began to leave for another one, or for itself. */
  private leavingAt = 0;
  private readonly pulse: NodeJS.Timeout;
  /**
   * Pulses since the page last answered: 0 when it is up to date, above SILENT_PULSES once it has
   * been reported as silent.
   */
  private unanswered = 0;
  private again: NodeJS.Timeout | undefined;

  private constructor(options: WindowOptions, around: WindowSurroundings) {
    this.options = options;
    this.around = around;
    this.lastBounds = { x: 0, y: 0, width: options.minWidth, height: options.minHeight, maximised: false };
    this.pulse = setInterval(() => this.feelPulse(), PULSE_MS).unref();
  }

  static async open(options: WindowOptions, around: WindowSurroundings): Promise<AppWindow> {
    const window = new AppWindow(options, around);
    await window.openBrowser();
    return window;
  }

  load(url: string): void {
    this.url = url;
    this.opened?.page.tell("Page.navigate", { url });
  }

  /**
   * With no browser left, as after "gone" because it ended, this starts a new one and loads the
   * remembered address. `openAgain` reports its own failure as "gone", so nothing is awaited here.
   */
  reload(): void {
    if (!this.opened) {
      this.openAgain();
      return;
    }
    this.isReloading = true;
    this.opened.page.tell("Page.reload");
  }

  show(): void {
    this.withOpened(async ({ browser, page, windowId }) => {
      const { windowState } = await this.readBounds();
      if (windowState === "minimized") {
        await browser.pipe.browser.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
      }
      await page.send("Page.bringToFront");
    });
  }

  minimise(): void {
    const bounds = { windowState: "minimized" };
    this.withOpened(({ browser, windowId }) =>
      browser.pipe.browser.send("Browser.setWindowBounds", { windowId, bounds }),
    );
  }

  /**
   * A failed reading is no error to the caller, who then gets the bounds last known.
   */
  async bounds(): Promise<WindowBounds> {
    await this.readBounds().catch(() => {});
    return this.lastBounds;
  }

  /**
   * The old timer goes first, so repeated calls do not leave two running. When the hints cannot
   * hold the window above others, `show()` is repeated every AGAIN_MS instead.
   */
  keepAbove(on: boolean): void {
    clearInterval(this.again);
    this.withOpened(async ({ hints }) => {
      if ((await hints.keepAbove(on)) || !on) return;
      this.again = setInterval(() => this.show(), AGAIN_MS).unref();
    });
  }

  flash(on: boolean): void {
    this.withOpened(async ({ hints }) => void (await hints.drawAttention(on)));
  }

  /**
   * The events are "loaded", "unresponsive", "responsive", "closed" and "gone". Of these "gone"
   * alone carries a reason.
   */
  on(event: string, handler: (why?: string) => void): void {
    this.events.on(event, handler);
  }

  onClosing(ask: () => Promise<boolean>): void {
    this.mayClose = ask;
  }

  onOutward(handler: (url: string) => void): void {
    this.outward = handler;
  }

  onPortRequest(handler: (frameUrl: string, port: ShellPort) => void): void {
    this.portAsked = handler;
  }

  /** As when its own button is pressed. */
  askToClose(): void {
    // With a window, the browser is told to close the page, and "closed" follows when its session
    // detaches. Without one no such event would come, so it is emitted directly.
    if (this.opened) this.mayLeave(() => this.closeTarget());
    else this.mayLeave(() => this.closed());
  }

  /** Without a question. */
  async close(): Promise<void> {
    // Must be set before the browser ends, or `browserEnded` would report a wanted end as "gone".
    this.isClosed = true;
    clearInterval(this.pulse);
    clearInterval(this.again);
    await this.opened?.browser.close();
  }

  private async openBrowser(): Promise<void> {
    const browser = await this.around.startBrowser(firstPage(this.options));
    try {
      await this.joinBrowser(browser);
    } catch (error) {
      // Else it would take the next window over, out of our reach.
      await browser.close();
      throw error;
    }
  }

  private async joinBrowser(browser: RunningBrowser): Promise<void> {
    const { around } = this;
    const { browser: root } = browser.pipe;
    const { page, targetId } = await this.attach(browser);
    const { origin, loopback, bridgeScript, permissions } = around;
    // The listeners are in place before `Page.enable`, so that no event it sets off is missed.
    this.listen(page, targetId);
    await page.send("Page.enable");
    await installPageBridge(page, {
      script: bridgeScript,
      mainFrame: targetId,
      loopback,
      // The handler is looked up at the time of the request, since the owner can set it only after
      // `open()` has returned the window.
      onPortRequest: (url, port) => this.portAsked(url, port),
    });
    await page.send("Runtime.enable");
    const { refusedFrames } = this;
    const onOutward = (url: string) => this.outward(url);
    await serveOrigin(root, origin, { loopback, mainFrame: targetId, refusedFrames, onOutward });
    await root.send("Browser.grantPermissions", { origin: `https://${origin.host}`, permissions });
    const { windowId } = await root.send("Browser.getWindowForTarget", { targetId });
    const hints = around.hints(browser.pid);
    const opened = { browser, page, targetId, windowId, hints };
    // Set before `place`, because `readBounds` finds the window through this field.
    this.opened = opened;
    browser.ended.then(() => this.browserEnded(opened));
    await this.place(opened);
  }

  /** Joins the window's page. Every later one is a window that the page tried to open. */
  private attach({ pipe }: RunningBrowser): Promise<{ page: DevToolsSession; targetId: string }> {
    // Resolves with the first page that attaches, and rejects if the browser ends before. A
    // rejection after that has no effect, as a promise settles once.
    return new Promise((resolve, reject) => {
      let own: string | undefined;
      let ownSession: unknown;
      pipe.browser.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
        const targetId = String(isRecord(targetInfo) ? targetInfo.targetId : "");
        const page = pipe.session(String(sessionId));
        if (own === undefined) {
          own = targetId;
          ownSession = sessionId;
          resolve({ page, targetId });
        } else if (targetId !== own) {
          // A window's main frame bears its name.
          this.refusedFrames.add(targetId);
          pipe.browser.tell("Target.closeTarget", { targetId });
        }
        // Else the page that opened it would wait for ever.
        page.tell("Runtime.runIfWaitingForDebugger");
      });
      pipe.browser.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
        this.refusedFrames.delete(String(targetId));
        if (sessionId === ownSession) this.pageClosed();
      });
      const filter = [{ type: "page" }];
      // New pages are held until `Runtime.runIfWaitingForDebugger`, which gives time to refuse
      // them before they run. It is sent to refused pages too.
      pipe.browser
        .send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter })
        .catch(reject);
      pipe.ended.then(() => reject(new Error("The browser ended at its start")));
    });
  }

  private listen(page: DevToolsSession, mainFrame: string): void {
    const leaves = ({ frameId }: JsonRecord) => {
      if (frameId === mainFrame) this.leavingAt = Date.now();
    };
    // Zero lies so far back that the next beforeunload counts as a closing, not as a navigation.
    const stays = ({ frameId }: JsonRecord) => {
      if (frameId === mainFrame) this.leavingAt = 0;
    };
    page.on("Page.frameRequestedNavigation", leaves);
    page.on("Page.frameStartedNavigating", leaves);
    page.on("Page.frameStoppedLoading", stays);
    page.on("Page.windowOpen", ({ url }) => this.outward(String(url)));
    page.on("Inspector.targetCrashed", () => this.events.emit("gone", "crashed"));
    page.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type === "beforeunload") this.leaving(page);
    });
    let shown = "";
    page.on("Page.frameNavigated", ({ frame }) => {
      if (!isRecord(frame) || frame.id !== mainFrame) return;
      shown = String(frame.url);
      this.isReloading = false;
    });
    page.on("Page.loadEventFired", () => {
      // The browser holds no window whose page was never touched.
      page.tell("Runtime.evaluate", { expression: "0", userGesture: true });
      this.unanswered = 0;
      // The first page is a `data:` address and fails this test, so "loaded" tells of the real
      // page only. The slash at the end keeps out a longer host that begins with the same name.
      if (!shown.startsWith(`https://${this.around.origin.host}/`)) return;
      // A mouse has a Back button, which would lead to the empty page that the window began with.
      page.tell("Page.resetNavigationHistory");
      this.events.emit("loaded");
    });
  }

  /** A page that is navigated may leave, one that is closed waits for its answer. */
  private leaving(page: DevToolsSession): void {
    // A dialog 300 ms after a navigation began is accepted. One 5 seconds after is declined, so
    // the page stays while `mayLeave` asks. A reload of ours has no such limit.
    const accept = this.isReloading || Date.now() - this.leavingAt < LEAVING_MS;
    this.isReloading = false;
    page.tell("Page.handleJavaScriptDialog", { accept });
    if (!accept) this.mayLeave(() => this.closeTarget());
  }

  private closeTarget(): void {
    this.opened?.browser.pipe.browser.tell("Target.closeTarget", this.target());
  }

  /**
   * Puts the question to the owner, one at a time: a request made while another is open is
   * dropped, and its `keep` is not called. A question that fails counts as consent, so that a
   * broken handler cannot hold the window open.
   */
  private async mayLeave(close: () => void, keep = () => {}): Promise<void> {
    if (this.isAsking) return;
    this.isAsking = true;
    const closes = await this.mayClose().catch(() => true);
    this.isAsking = false;
    if (!closes) return keep();
    // Before `close()`, so that the detaching page finds it in `pageClosed` and the owner is not
    // asked a second time.
    this.isClosed = true;
    close();
  }

  private target() {
    return { targetId: this.opened?.targetId };
  }

  /** The page closed: with leave, or because it had crashed and could not hold its window. */
  private pageClosed(): void {
    this.opened = undefined;
    if (this.isClosed) this.closed();
    else
      this.mayLeave(
        () => this.closed(),
        () => this.openAgain().then(() => this.minimise()),
      );
  }

  private closed(): void {
    clearInterval(this.pulse);
    clearInterval(this.again);
    this.events.emit("closed");
  }

  private browserEnded(opened: Opened): void {
    // The comparison keeps the late end of an earlier browser from clearing a newer one. If the
    // page detached first, `pageClosed` has dealt with it and nothing is emitted.
    if (this.opened !== opened || this.isClosed) return;
    this.opened = undefined;
    this.events.emit("gone", "the browser ended");
  }

  private async openAgain(): Promise<void> {
    try {
      await this.openBrowser();
      this.load(this.url);
    } catch (error) {
      this.events.emit("gone", errorMessage(error));
    }
  }

  private async place({ browser, page, windowId, hints }: Opened): Promise<void> {
    const { screenInfos } = await page.send("Emulation.getScreenInfos");
    const place = this.options.place(Array.isArray(screenInfos) ? screenInfos.map(display) : []);
    const { x, y, maximised } = place;
    // The owner's wish is raised to the minimum: a width of 500 with a `minWidth` of 800 gives
    // 800. The position is sent only if both coordinates are known, otherwise the browser's own
    // stands.
    const width = Math.max(place.width, this.options.minWidth);
    const height = Math.max(place.height, this.options.minHeight);
    const bounds = { width, height, ...(x !== undefined && y !== undefined && { left: x, top: y }) };
    const set = (bounds: object) => browser.pipe.browser.send("Browser.setWindowBounds", { windowId, bounds });
    // The browser may have opened it as it last was.
    await set({ windowState: "normal" });
    // Separate from the state, because DevTools does not accept a size together with a minimised
    // or maximised state.
    await set(bounds);
    // Read before maximising, so that `lastBounds` holds the normal size to which the window can
    // later return.
    await this.readBounds();
    hints.smallest(this.options.minWidth, this.options.minHeight).catch(() => {});
    if (maximised) await set({ windowState: "maximized" });
  }

  private async readBounds(): Promise<JsonRecord> {
    const { opened } = this;
    if (!opened) return {};
    const { bounds } = await opened.browser.pipe.browser.send("Browser.getWindowForTarget", this.target());
    if (!isRecord(bounds)) return {};
    const { left, top, width, height, windowState } = bounds;
    const isPlaced = isFiniteNumber(left) && isFiniteNumber(top) && isFiniteNumber(width) && isFiniteNumber(height);
    // The size of a maximised window is not taken over, just the flag. A minimised window matches
    // neither case and leaves the last bounds as they were.
    if (windowState === "maximized") this.lastBounds = { ...this.lastBounds, maximised: true };
    else if (windowState === "normal" && isPlaced) {
      this.lastBounds = { x: left, y: top, width, height, maximised: false };
    }
    return bounds;
  }

  /**
   * One question stays open at a time. Asked at 5 s without an answer, it makes the count 1, then
   * 2 at 10 s, and at 15 s "unresponsive" is emitted once as the count goes to 3. A later answer
   * finds 3 above 2, and emits "responsive".
   */
  private feelPulse(): void {
    const { opened } = this;
    if (!opened) return;
    if (this.unanswered === SILENT_PULSES) this.events.emit("unresponsive");
    this.unanswered += 1;
    // Keeps `lastBounds` fresh while the page answers, so that a sudden end of the browser loses
    // little.
    if (this.unanswered === 1) this.readBounds().catch(() => {});
    const answered = () => {
      const wasSilent = this.unanswered > SILENT_PULSES;
      this.unanswered = 0;
      if (wasSilent && this.opened === opened) this.events.emit("responsive");
    };
    // A failed send leaves the count running, so it is treated like silence.
    if (this.unanswered === 1) opened.page.send("Runtime.evaluate", { expression: "1" }).then(answered, () => {});
  }

  /**
   * For wishes that may fail without harm: they are dropped when there is no window, and their
   * errors are not passed on.
   */
  private withOpened(act: (opened: Opened) => Promise<unknown>): void {
    if (this.opened) act(this.opened).catch(() => {});
  }
}

/**
 * The available area leaves out the system's bars. A value that is missing becomes NaN, not 0.
 */
const display = (screen: JsonRecord): Display => ({
  x: Number(screen.availLeft),
  y: Number(screen.availTop),
  width: Number(screen.availWidth),
  height: Number(screen.availHeight),
});

/** Gives the window its title and colour until the page is there. */
function firstPage({ title, background }: WindowOptions): string {
  const html = `<!doctype html><title>${title}</title><body style="background:${background}">`;
  // Without the encoding, a colour such as `#fff` would begin the address's fragment and cut the
  // page off there.
  return `data:text/html,${encodeURIComponent(html)}`;
}
