/*
 * Checks how the page deals with what a device offers: competing position sources, file sharing in
 * pieces, a host that fails, and the choice of a voice. Each test hands in its own host, callbacks
 * or voices, so no real device is needed and the tests share no state.
 */
import { expect, test, vi } from "vitest";
import { shareFile } from "./fileShare.ts";
import { NativeDisplay } from "./nativeDisplay.ts";
import type { NativeHost } from "./nativeHost.ts";
import { PositionSourceRouter } from "./positionRouter.ts";
import { voiceFor } from "./speaker.ts";

test("one source at a time: the phone's own GPS silences the browser's", () => {
  let nativeActive = false;
  const [accepted, told]: [unknown[], string[]] = [[], []];
  const router = new PositionSourceRouter<number>({
    nativeActive: () => nativeActive,
    accept: (fix, origin) => accepted.push([fix, origin]),
    admit: (fix) => fix !== 0,
    log: (text) => told.push(text),
  });
  // The 0 is refused by `admit`, so it neither reaches `accept` nor changes the current origin;
  // fix 2 therefore logs no second line.
  expect([router.route(1, "web"), router.route(0, "web"), router.route(2, "web")]).toEqual([true, false, true]);
  nativeActive = true;
  expect([router.route(3, "web"), router.route(4, "web"), router.route(5, "native")]).toEqual([false, false, true]);
  // The native fix has reset the router's note that it told of ignoring, so this web fix is logged
  // again. Fixes 3 and 4 shared one line.
  router.route(6, "web");
  expect(accepted).toEqual([
    [1, "web"],
    [2, "web"],
    [5, "native"],
  ]);
  const ignoring = "Position source: native background GPS; ignoring navigator.geolocation fixes";
  expect(told).toEqual(["Position source: web", ignoring, "Position source: native", ignoring]);
});

test("a phone gets a file in pieces that are whole together, an empty one too", async () => {
  const calls: [method: string, args: Record<string, unknown>][] = [];
  const host: NativeHost = {
    call: async (method, args = {}) => void calls.push([method, args]),
    on: async () => {},
  };
  // Each é takes two bytes in UTF-8, so this is 300,000 bytes, enough for two pieces.
  const text = "é".repeat(150_000);
  const file = { content: text, mime: "text/plain", name: "a.txt", title: "A" };
  expect(await shareFile(file, host)).toBe("shared");
  const pieces = calls.filter(([method]) => method === "file.sharePart").map(([, args]) => args);
  expect(pieces.map(({ append }) => append)).toEqual([false, true]);
  // Joined base64 decodes whole only if every piece but the last covers a multiple of three bytes;
  // padding in the middle would spoil the rest.
  expect(Buffer.from(pieces.map(({ b64 }) => b64).join(""), "base64").toString()).toBe(text);
  expect(calls.at(-1)).toEqual(["file.share", { filename: "a.txt", mime: "text/plain", title: "A", written: true }]);
  calls.length = 0;
  await shareFile({ ...file, content: "" }, host);
  // An empty file still needs one piece, or the phone would have nothing to share.
  expect(calls[0]?.[1]).toEqual({ filename: "a.txt", b64: "", append: false });
});

test("a phone whose host fails leaves the page as it is; only sharing says so", async () => {
  const call = vi.fn().mockRejectedValue(new Error("no"));
  const display = new NativeDisplay({ call, on: call }, true);
  await display.setImmersive(true);
  expect([await display.bottomGestureInset(), await display.captureWindow(800, 0.8)]).toEqual([0, undefined]);
  await expect(display.shareLink({ url: "u", title: "t", text: "x" })).rejects.toThrow("no");
  call.mockResolvedValue({ cssPx: 12 });
  // The 0 from the failed call was not kept: the host is asked afresh.
  expect(await display.bottomGestureInset()).toBe(12);
});

test("words are said by a voice that can say them, one on the device first", () => {
  const voice = (lang: string, fields: object = {}) => ({ lang, default: false, localService: true, ...fields });
  const voices = [
    voice("fr-FR", { localService: false }),
    voice("ja-JP", { default: true }),
    voice("en-GB"),
    voice("de-AT"),
    voice("de_DE", { default: true }),
    voice("fr-CA"),
  ];
  const tags = (["fr", "de", "hr"] as const).map((lang) => voiceFor(voices, lang)?.lang);
  // The local fr-CA beats the remote fr-FR listed before it, and the default de_DE beats de-AT.
  // Croatian has no voice here and gets the default one of a language the page knows, which passes
  // over ja-JP.
  expect(tags).toEqual(["fr-CA", "de_DE", "de_DE"]);
  // No default voice of a known language is left among these three, so English is the last resort.
  expect(voiceFor(voices.slice(0, 3), "hr")?.lang).toBe("en-GB");
  expect(voiceFor([], "en")).toBeUndefined();
});
