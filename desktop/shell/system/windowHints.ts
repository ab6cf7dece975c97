// Asks the window manager for what the browser cannot ask: above all others, attention, a smallest size.
import type { XDisplay } from "./xDisplay.ts";

export interface WindowHints {
  /** Each answers whether there was a window manager to ask. */
  keepAbove(on: boolean): Promise<boolean>;
  drawAttention(on: boolean): Promise<boolean>;
  smallest(width: number, height: number): Promise<boolean>;
}

/**
 * The bit in the flags of WM_NORMAL_HINTS which says that the smallest width and height are set.
 */
const SMALLEST_SIZE = 16;

export function windowHints(opened: Promise<XDisplay | undefined>, pid: number): WindowHints {
  // Looks the windows up anew at each call, by the process id they carry. One without an id, or
  // closed meanwhile, is passed over; false means that none was found.
  async function eachWindow(act: (display: XDisplay, window: number) => Promise<void>): Promise<boolean> {
    const display = await opened;
    if (!display) return false;
    const windows: number[] = [];
    for (const window of await display.numbers(display.root, "_NET_CLIENT_LIST")) {
      const [owner] = await display.numbers(window, "_NET_WM_PID").catch(() => []);
      if (owner === pid) windows.push(window);
    }
    for (const window of windows) await act(display, window);
    return windows.length > 0;
  }
  const setState = (name: string, on: boolean) =>
    eachWindow(async (display, window) => {
      const [kind, state] = await Promise.all([display.atom("_NET_WM_STATE"), display.atom(name)]);
      const fromApplication = 1;
      // A window already on screen changes its state by a message to the root window: 1 adds the
      // state, 0 removes it. The 0 after it stands for no second state.
      await display.tell("SendClientMessage", display.root, window, kind, 32, [on ? 1 : 0, state, 0, fromApplication]);
    });
  return {
    keepAbove: (on) => setState("_NET_WM_STATE_ABOVE", on),
    drawAttention: (on) => setState("_NET_WM_STATE_DEMANDS_ATTENTION", on),
    smallest: (width, height) =>
      eachWindow(async (display, window) => {
        const hints = await display.numbers(window, "WM_NORMAL_HINTS");
        const [flags = 0, x = 0, y = 0, w = 0, h = 0, , , ...rest] = hints;
        const kind = await display.atom("WM_SIZE_HINTS");
        // Keeps the other hints and always sends 18 numbers. With no hints so far, 400 by 300
        // gives 16, four zeros, 400, 300 and eleven zeros.
        const changed = [flags | SMALLEST_SIZE, x, y, w, h, width, height, ...rest, ...Array(11).fill(0)].slice(0, 18);
        await display.tell("ChangeProperty", 0, window, await display.atom("WM_NORMAL_HINTS"), kind, 32, changed);
      }),
  };
}
