// From what a computer does in spite of the watch to the words that its user reads at Set.
import "../../../test/made/pageGlobals.ts";
import { expect, inject, test, vi } from "vitest";
import { ServiceRouter } from "../../../desktop/service/serviceRouter.ts";
import type { ShellPort } from "../../../desktop/shell/desktopShell.ts";
import { WatchHindrances } from "../../../desktop/watchHindrances.ts";
import type { Hindrance, SoundHindrance } from "../../../src/coreHost/hostMessages.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { pressesIn, said } from "../../../test/made/said.ts";
import { ServiceBridge } from "../../core/serviceBridge.ts";
import { SetNotes } from "../../screens/watchNotes/setNotes.ts";
import type { PageParts } from "../pageParts.ts";
import { joinSetNotes } from "./joinSetNotes.ts";

// The service's core has brought its own words alone.
useEnglish(inject("english"));

/**
 * Sends what a computer does through the service's router, a message channel and the page's bridge
 * to joinSetNotes, and checks the words that come out. The mocked View draws nothing: its drawNow
 * leaves the text in `shown` and the buttons' actions in `press`. Both are shared by all tests
 * here, so each test has to end with `shown` empty again.
 */
let shown = "";
let press: readonly (() => void)[] = [];
vi.mock("../../elements/view.ts", () => ({
  View: class {
    root = {};
    drawNow: () => void;
    constructor(draw: () => unknown) {
      this.drawNow = () => {
        const drawn = draw();
        shown = said(drawn);
        press = pressesIn(drawn);
      };
    }
  },
}));

/** The service's end of the page's port. */
function servicePort(port: MessagePort): ShellPort {
  return { post: (message) => port.postMessage(message), on: () => {}, start: () => {}, close: () => port.close() };
}

/** A page that opens after its computer was found to do so. Answers what looks for that, and how all ends. */
async function pageOf(askSound: () => Promise<SoundHindrance | null>, does: readonly Hindrance[]) {
  const router = new ServiceRouter({
    ...{ toMain: () => {}, exit: () => {}, startAgain: () => {}, slept: () => {}, isOnline: () => true },
    crewLan: () => expect.unreachable("no crew here"),
  });
  const hindrances = new WatchHindrances({
    askSound,
    tell: (found) => router.fromMain({ type: "hindrances", found }),
  });
  // All of this is reported before the page has a port, so the router must keep it and hand it
  // over when the page comes.
  hindrances.watch(true);
  hindrances.systemDoes(does);
  // Gives the promise of askSound a turn before the page opens.
  await Promise.resolve();
  const { port1, port2 } = new MessageChannel();
  const service = new ServiceBridge();
  service.takePort(port1);
  router.fromMain({ type: "page" }, [servicePort(port2)]);
  const setNotes = new SetNotes(() => {});
  setNotes.setAnchored(true);
  joinSetNotes({
    layout: { mount: () => {} },
    setNotes,
    wakeLock: { onChange: () => {}, set: () => {} },
    notices: { question: { isOpen: false, onChange: () => {} } },
    watch: { core: { where: "service", onWatchState: () => {} }, service },
  } as unknown as PageParts);
  // The end of the watch must still cross the channel to clear the note, so the port closes only
  // after the words are gone.
  const close = async () => {
    hindrances.watch(false);
    await vi.waitFor(() => expect(shown).toBe(""));
    port2.close();
  };
  return { hindrances, close };
}

// The fourth row names its hindrances in the reverse order of gravity: "sleeps" is told rather
// than "lid" because the order in joinSetNotes decides, not that of the report.
test.each<[SoundHindrance | null, readonly Hindrance[], string]>([
  ["unheard", ["restarts"], "No loudspeaker is connected"],
  ["muted", [], "sound is off"],
  ["quiet", ["lid"], "volume is low"],
  [null, ["restarts", "lid", "sleeps"], "may go to sleep"],
  [null, ["lid"], "With its lid closed"],
  [null, ["restarts"], "may restart"],
])("a computer that is %s and does %j says so on a page that opens later", async (sound, does, words) => {
  const { close } = await pageOf(async () => sound, does);
  await vi.waitFor(() => expect(shown).toContain(words));
  await close();
});

test("who noted a low volume is still told that the loudspeaker is gone", async () => {
  let sound: SoundHindrance = "quiet";
  const { hindrances, close } = await pageOf(async () => sound, []);
  await vi.waitFor(() => expect(shown).toContain("volume is low"));
  press[0]?.();
  // Checked without waiting: the press has to clear the note at once.
  expect(shown).toBe("");
  sound = "unheard";
  // Changing `sound` tells nobody; watching anew makes the hindrances ask for it again.
  hindrances.watch(true);
  await vi.waitFor(() => expect(shown).toContain("No loudspeaker is connected"));
  await close();
});
