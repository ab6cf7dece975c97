// From what a computer does in spite of the watch to the words that its user reads at Set.
import "../../../test/made/pageGlobals.ts";
import { expect, inject, test, vi } from "vitest";
import { ServiceRouter } from "../../../desktop/service/serviceRouter.ts";
import type { ShellPort } from "../../../desktop/shell/desktopShell.ts";
import { WatchHindrances } from "../../../desktop/watchHindrances.ts";
import type { Hindrance, SoundHindrance } from "../../../src/coreHost/hostMessages.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { said } from "../../../test/made/said.ts";
import { ServiceBridge } from "../../core/serviceBridge.ts";
import { SetNotes } from "../../screens/watchNotes/setNotes.ts";
import type { PageParts } from "../pageParts.ts";
import { joinSetNotes } from "./joinSetNotes.ts";

// The service's core has brought its own words alone.
useEnglish(inject("english"));

let shown = "";
vi.mock("../../elements/view.ts", () => ({
  View: class {
    root = {};
    drawNow: () => void;
    constructor(draw: () => unknown) {
      this.drawNow = () => {
        shown = said(draw());
      };
    }
  },
}));

/** The service's end of the page's port. */
function servicePort(port: MessagePort): ShellPort {
  return { post: (message) => port.postMessage(message), on: () => {}, start: () => {}, close: () => port.close() };
}

test.each<[SoundHindrance | null, readonly Hindrance[], string]>([
  ["unheard", ["restarts"], "No loudspeaker is connected"],
  ["muted", [], "sound is off"],
  ["quiet", ["lid"], "volume is low"],
  [null, ["restarts", "lid", "sleeps"], "may go to sleep"],
  [null, ["lid"], "With its lid closed"],
  [null, ["restarts"], "may restart"],
])("a computer that is %s and does %j says so on a page that opens later", async (sound, does, words) => {
  const router = new ServiceRouter({
    ...{ toMain: () => {}, exit: () => {}, startAgain: () => {}, slept: () => {}, isOnline: () => true },
    crewLan: () => expect.unreachable("no crew here"),
  });
  const hindrances = new WatchHindrances({
    askSound: async () => sound,
    tell: (found) => router.fromMain({ type: "hindrances", found }),
  });
  hindrances.watch(true);
  hindrances.systemDoes(does);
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
  await vi.waitFor(() => expect(shown).toContain(words));
  hindrances.watch(false);
  await vi.waitFor(() => expect(shown).toBe(""));
  port2.close();
});
