// What the main process keeps between its runs: window bounds, look, log.
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { madeFolder } from "../test/made/madeFolder.ts";
import { openMainLog } from "./mainLog.ts";
import { userNamespacesBlocked } from "./sandboxProbe.ts";
import { keepTheme, windowBackground } from "./themeFile.ts";
import { loadBounds, saveBounds } from "./windowBounds.ts";

/**
 * One folder serves all tests here, so each of them keeps to file names of its own.
 */
const dir = madeFolder();

const displays = [
  { x: 0, y: 0, width: 1024, height: 768 },
  { x: 1024, y: 0, width: 1920, height: 1080 },
];
/**
 * With no display known the usual size is 1280 by 800. The first display here is smaller than
 * that, and the size comes down to it.
 */
const usual = { width: 1024, height: 768 };

// The second display covers x from 1024 to 2943, so a window at 2944 begins one pixel past it and
// the usual size is taken instead.
test.each([
  ["on the second display", { x: 1100, y: 10, width: 420, height: 320 }, true],
  ["too narrow", { x: 0, y: 0, width: 399, height: 600 }, false],
  ["just off every display", { x: 2944, y: 0, width: 800, height: 600 }, false],
])("a window %s", (_, place, taken) => {
  const file = join(dir, "window.json");
  const bounds = { ...place, maximised: true };
  saveBounds(file, bounds);
  // The file spells the flag "maximized" and the program "maximised". Both directions are checked,
  // since a slip in either would lose the flag without an error.
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({ ...place, maximized: true });
  expect(loadBounds(file, displays)).toEqual(taken ? bounds : usual);
});

test("a damaged file of bounds, or none, gives the usual size", () => {
  writeFileSync(join(dir, "damaged.json"), '{"x":0');
  expect(loadBounds(join(dir, "damaged.json"), displays)).toEqual(usual);
  expect(loadBounds(join(dir, "missing.json"), [])).toEqual({ width: 1280, height: 800 });
});

test("the window opens in the kept look's colour", () => {
  const file = join(dir, "theme.json");
  // Months count from 0, so 5 is June. Minute 59 probes the end of each hour: 6:59 is still dark
  // and 18:59 still light.
  const at = (hour: number) => windowBackground(file, new Date(2026, 5, 1, hour, 59));
  expect([at(6), at(7), at(18), at(19)]).toEqual(["#081019", "#e7ebe9", "#e7ebe9", "#081019"]);
  // A kept night mode outweighs the clock, so noon is dark too.
  keepTheme(file, { mode: "night", at: null });
  expect(at(12)).toBe("#081019");
});

test("the log moves aside once it is too long", () => {
  const shown = vi.spyOn(process.stdout, "write").mockReturnValue(true);
  const { log, writeLog } = openMainLog(dir);
  const file = join(dir, "desktop.log");
  // Exactly a million characters isn't too long yet. "first" is still added to this file, and only
  // the line after it finds the file over the limit and starts a new one.
  writeFileSync(file, "x".repeat(1_000_000));
  log("first");
  expect(existsSync(`${file}.old`)).toBe(false);
  writeLog("[service] second");
  expect(readFileSync(`${file}.old`, "utf8")).toMatch(/x\d{4}-\d\d-\d\dT[\d:.]+Z \[quillomarn\] first\n$/);
  expect(readFileSync(file, "utf8")).toMatch(/^\S+Z \[service\] second\n$/);
  expect(shown.mock.calls.map(([text]) => text)).toEqual(["[quillomarn] first\n", "[service] second\n"]);
  shown.mockRestore();
});

test.each([
  [{}, false],
  [{ "/proc/sys/kernel/apparmor_restrict_unprivileged_userns": "1\n" }, true],
  [{ "/proc/sys/kernel/unprivileged_userns_clone": "1\n", "/proc/sys/user/max_user_namespaces": "0\n" }, true],
])("user namespaces with %o", (files: Readonly<Record<string, string>>, blocked) => {
  // Throws for a file that isn't listed, as a real read does for a missing one. A missing setting
  // must not count as a block.
  const read = (file: string) => {
    const text = files[file];
    if (text === undefined) throw new Error("ENOENT");
    return text;
  };
  expect(userNamespacesBlocked(read)).toBe(blocked);
});
