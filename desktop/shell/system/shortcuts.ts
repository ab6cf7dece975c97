// A shortcut that works whatever window has the keyboard, where the system lends one.
import type { XDisplay } from "./xDisplay.ts";

const MODIFIERS: Readonly<Record<string, number>> = { Shift: 1, CommandOrControl: 4, Control: 4, Alt: 8, Super: 64 };
/** Caps Lock and Num Lock, which must not matter. */
const LOCKS = [0, 2, 16, 18];
const LOCK_BITS = 18;
const MODIFIER_BITS = 255;

const isWayland = () => process.env.XDG_SESSION_TYPE === "wayland" || Boolean(process.env.WAYLAND_DISPLAY);

/** Answers whether the shortcut is ours. `keys` as in "CommandOrControl+Alt+S". */
export async function registerShortcut(
  display: XDisplay | undefined,
  keys: string,
  press: () => void,
): Promise<boolean> {
  // There a grabbed key is heard only while a window of the old kind has the keyboard.
  if (!display || isWayland()) return false;
  const names = keys.split("+");
  const letter = names.pop() ?? "";
  const modifiers = names.reduce((bits, name) => bits | (MODIFIERS[name] ?? 0), 0);
  const keycode = await keycodeOf(display, letter);
  if (keycode === undefined) return false;
  try {
    const grabs = LOCKS.map((locks) => display.tell("GrabKey", display.root, 0, modifiers | locks, keycode, 1, 1));
    await Promise.all(grabs);
  } catch {
    await releaseShortcuts(display);
    return false;
  }
  display.onKey((event) => {
    if (event.keycode === keycode && (event.buttons & MODIFIER_BITS & ~LOCK_BITS) === modifiers) press();
  });
  return true;
}

export async function releaseShortcuts(display: XDisplay | undefined): Promise<void> {
  const anyKey = 0;
  const anyModifier = 0x8000;
  await display?.tell("UngrabKey", display.root, anyKey, anyModifier);
}

async function keycodeOf(display: XDisplay, letter: string): Promise<number | undefined> {
  const [first, last] = display.keycodes;
  const symbols = (await display.ask("GetKeyboardMapping", first, last - first + 1)) as number[][];
  const symbol = letter.toLowerCase().charCodeAt(0);
  // A keyboard for another script has the letter in its second layout.
  const at = symbols.findIndex((row) => row.includes(symbol));
  return at < 0 ? undefined : first + at;
}
