/*
 * Runs a whole phone and the page's own host code against each other, joined by the WebSocket
 * bridge of PhonePage. The bridge script runs in a bare context that stands for a browser's page,
 * and what it leaves on the global is the host that the page code works with. One long test sets
 * an anchor, restarts the phone, opens a second page, raises the anchor and then tries the log,
 * sharing and an unknown call. The steps build on each other, so their order matters.
 */
import "../../test/made/pageGlobals.ts";
import { runInNewContext } from "node:vm";
import { beforeAll, expect, it, vi } from "vitest";
import { WebSocket } from "ws";
import { NodeTimers } from "../../node/nodeTimers.ts";
import { webMono } from "../../node/webMono.ts";
import { phoneCoreLink } from "../../page/core/phoneCoreLink.ts";
import { shareFile } from "../../page/platform/fileShare.ts";
import type { NativeHost } from "../../page/platform/nativeHost.ts";
import { PhonePageHost } from "../../page/platform/phonePageHost.ts";
import { followPhonePosition } from "../../page/platform/phonePosition.ts";
import { keepLogWithHost } from "../../page/start/hostLog.ts";
import { buildPhoneScripts } from "../../scripts/phoneScripts.ts";
import { logAlarmRow } from "../../storage/alarmLog/alarmLog.ts";
import { madeFolder } from "../../test/made/madeFolder.ts";
import { Phone } from "./phone.ts";
import { phoneCalls } from "./phoneCalls.ts";
import { type PhonePrograms, phonePrograms } from "./phoneEngine.ts";
import { PhonePage } from "./phonePage.ts";

/**
 * The phone's place is this same point, so the boat lies at its anchor, inside the 30 of the
 * radius.
 */
const ANCHOR = { lat: 10.5, lon: -60.25 };
const SOON = { timeout: 60_000 };

let programs: PhonePrograms;

beforeAll(async () => {
  programs = phonePrograms(await buildPhoneScripts());
}, 240_000);

it("lets the page set and raise an anchor that the phone watches without it", { timeout: 240_000 }, async () => {
  const timers = new NodeTimers();
  const phone = new Phone({
    ...{ programs, folder: madeFolder(), timers, place: () => ANCHOR, say: () => {} },
    clock: { now: Date.now, mono: webMono },
  });
  const said: string[] = [];
  const { page, script } = await PhonePage.start(
    phone,
    phoneCalls(phone, madeFolder(), (words) => said.push(words)),
  );
  const reload = vi.fn();
  // Each call makes a fresh page with its own socket. The context gets just the two globals that
  // the bridge needs from a browser.
  const open = (): NativeHost => {
    const global = { WebSocket, location: { reload }, quillomarnPhone: undefined };
    runInNewContext(script, global);
    return global.quillomarnPhone as unknown as NativeHost;
  };
  try {
    const host = open();
    const core = phoneCoreLink(host);
    const refusals: string[] = [];
    const pageHost = new PhonePageHost(host, core, (words) => {
      if (words !== null) refusals.push(words);
    });
    const position = vi.fn();
    followPhonePosition(host, position);
    await vi.waitFor(() => expect(position).toHaveBeenCalledWith(expect.objectContaining(ANCHOR)), SOON);
    core.command({ type: "anchor.drop", ...ANCHOR, radius: 30 });
    await vi.waitFor(() => expect(pageHost.ownsAnchorWatch).toBe(true), SOON);
    expect(phone.isWatching).toBe(true);

    // A phone that may not go on by itself does so when its page opens again.
    phone.command("location open");
    // The restart cuts the sockets, and the bridge answers a closed socket with `location.reload`.
    // That is a mock here, so the test opens the next page itself.
    phone.command("reboot");
    expect(phone.isWatching).toBe(false);
    await vi.waitFor(() => expect(reload).toHaveBeenCalled(), SOON);
    const again = open();
    const next = phoneCoreLink(again);
    const nextHost = new PhonePageHost(again, next, () => {});
    // The new page sent no anchor: it can know this one only from the phone.
    await vi.waitFor(() => expect(next.watchState?.drag?.anchor).toMatchObject(ANCHOR), SOON);
    await vi.waitFor(() => expect(phone.isWatching).toBe(true), SOON);
    next.command({ type: "anchor.raise" });
    await vi.waitFor(() => expect(phone.isWatching).toBe(false), SOON);

    // What happened without a page stands in the phone's log.
    keepLogWithHost(again);
    logAlarmRow("made-row", "web", { n: 1 });
    await vi.waitFor(async () => {
      const kinds = (await nextHost.readAlarmLogEntries(0)).map(({ kind }) => kind);
      expect(kinds).toEqual(expect.arrayContaining(["anchor-watch", "made-row"]));
    }, SOON);
    await shareFile({ content: "a track", mime: "text/plain", name: "track.gpx", title: "Track" }, again);
    expect(said.at(-1)).toMatch(/^shared: Track, .*track\.gpx$/);
    // The code has to survive the socket: it travels beside the error's text, and the bridge puts
    // it back on a new Error.
    await expect(again.call("camera.open")).rejects.toMatchObject({ code: "UNIMPLEMENTED" });
    expect(refusals).toEqual([]);
  } finally {
    // In `finally`, because a failed expectation would otherwise leave the server and the timers
    // running.
    page.close();
    phone.close();
    timers.close();
  }
});
