// The one window of the application: how it opens, closes, crashes and leads out.
import { join } from "node:path";
import type { DesktopShell, ShellPort, ShellWindow } from "./shell/desktopShell.ts";
import { windowBackground } from "./themeFile.ts";
import { loadBounds, saveBounds } from "./windowBounds.ts";

export const APP_NAME = "Quillomarn";
export const ORIGIN_HOST = "localhost";
export const ORIGIN = `https://${ORIGIN_HOST}`;

/** The page of this application may use these, and nothing else may. */
export const GRANTED: readonly string[] = [
  "media",
  "notifications",
  "fullscreen",
  "clipboard-sanitized-write",
  "screen-wake-lock",
  "audio-capture",
  "video-capture",
];

export interface MainWindowOptions {
  readonly shell: Pick<DesktopShell, "openWindow" | "openExternal" | "ask" | "userDataDir">;
  readonly windowIs: (state: "attached" | "gone") => void;
  readonly portAsked: (frameUrl: string, port: ShellPort) => void;
  /**
   * Asked anew at each attempt to close, so a watch that was set after the window opened still
   * counts.
   */
  readonly isWatchArmed: () => boolean;
  readonly log: (message: string) => void;
  readonly now?: () => number;
}

const CRASHES_WITHIN_MS = 60_000;
const CRASHES_MAX = 3;

export interface MainWindow {
  readonly window: ShellWindow;
  /** Somebody asks for it: one that was given up is opened anew. */
  comeForward(): void;
}

export async function createWindow(options: MainWindowOptions): Promise<MainWindow> {
  // `now` serves only to measure the time between crashes. performance.now does not jump when the
  // computer's clock is set, and it is bound because it is called here apart from its object.
  const { shell, windowIs, log, now = performance.now.bind(performance) } = options;
  const boundsFile = join(shell.userDataDir, "window.json");
  const window = await shell.openWindow({
    title: APP_NAME,
    background: windowBackground(join(shell.userDataDir, "theme.json")),
    place: (displays) => loadBounds(boundsFile, displays),
    minWidth: 480,
    minHeight: 360,
  });
  let crashes: number[] = [];
  const pageGone = (why = "unknown") => {
    const at = now();
    // Crashes more than a minute old drop out. Crashes at 0, 10, 20 and 30 s make four, more than
    // CRASHES_MAX, so the fourth gives up. At 0, 25, 50 and 70 s the first has dropped out, three
    // remain and the page is reloaded.
    crashes = [...crashes.filter((earlier) => at - earlier <= CRASHES_WITHIN_MS), at];
    windowIs("gone");
    const givesUp = crashes.length > CRASHES_MAX;
    log(`window process gone (${why}); ${givesUp ? "giving up" : "reloading"}`);
    if (!givesUp) window.reload();
    else if (crashes.length === CRASHES_MAX + 1) {
      // Reached at a count of exactly four, so a fifth crash inside the minute is logged without a
      // second dialog.
      const message = `The window keeps stopping (${why}). Quillomarn cannot show its window on this computer.`;
      shell.ask({ type: "error", title: APP_NAME, message, buttons: ["OK"], defaultId: 0 });
    }
  };
  window.on("loaded", () => windowIs("attached"));
  window.on("responsive", () => windowIs("attached"));
  window.on("unresponsive", () => windowIs("gone"));
  window.on("gone", pageGone);
  window.on("closed", () => windowIs("gone"));
  window.onPortRequest(options.portAsked);
  window.onOutward((url) => shell.openExternal(url));
  window.onClosing(async () => {
    // The question is put only while a watch is armed. A refusal minimises the window and answers
    // false before any bounds are saved.
    if (options.isWatchArmed() && !(await mayStopWatch(shell))) {
      window.minimise();
      return false;
    }
    saveBounds(boundsFile, await window.bounds());
    return true;
  });
  // Whoever tries the application out is signed in with it.
  window.load(`${ORIGIN}/${process.env.QUILLOMARN_SIGN_IN ?? ""}`);
  const comeForward = () => {
    // Read before the list is emptied: afterwards the count would be zero, and a window that was
    // given up would be shown without a reload.
    const wasGivenUp = crashes.length > CRASHES_MAX;
    crashes = [];
    if (wasGivenUp) window.reload();
    else window.show();
  };
  return { window, comeForward };
}

export async function mayStopWatch(shell: Pick<DesktopShell, "ask">): Promise<boolean> {
  const pressed = await shell.ask({
    type: "warning",
    title: APP_NAME,
    message: "An anchor watch is set. Closing Quillomarn stops it.",
    buttons: ["Keep watching", "Close and stop the watch"],
    defaultId: 0,
    cancelId: 0,
  });
  // 1 is the second button; any other answer, such as the cancelId 0, keeps the watch.
  return pressed === 1;
}
