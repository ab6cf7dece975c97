// Joins the sound of anchorings: when it is wanted, what is said while it fails, and the question after a first Set.
import { t } from "../../../src/i18n/index.ts";
import { reworded } from "../../elements/view.ts";
import { AudioStatusLine } from "../../screens/watchNotes/audioStatusLine.ts";
import type { PageParts } from "../pageParts.ts";

/**
 * Keeps the recording in step with the anchor. Each watch state that has a drag part passes its
 * anchor to the recording, and a change from no anchor to one may bring the offer to turn the
 * sound on. The status line follows the capture, the wording and the page's visibility on its own.
 */
const CLEAN_MS = 600_000;

export function joinDropSound({ boats, dropAudio, layout, setNotes, watch: { core } }: PageParts): void {
  const { capture, recording, setting } = dropAudio;
  const line = new AudioStatusLine(
    () => void capture.start(),
    () => layout.queueFit("sound of the anchoring"),
  );
  layout.mount("alert", line.root, "drop-sound");
  const sync = () => line.sync(capture.status(Date.now()));
  capture.changed.add(sync);
  reworded.add(sync);
  document.addEventListener("visibilitychange", sync);

  const turnOn = { words: () => t("ops.record.turnOn"), run: () => setting.set("anchoring") };
  setting.onChange.add(() => setNotes.show("sound", null));
  let wasDown: boolean | null = null;
  core.onWatchState(({ drag }) => {
    setting.setVessel(boats.vesselId !== null);
    if (!drag) return;
    const { anchor } = drag;
    void recording.anchorIs(anchor);
    // `wasDown` starts as null, so a page that opens with the anchor already down makes no offer:
    // null then down is no Set, false then down is one.
    const isSet = anchor !== null && wasDown === false;
    wasDown = anchor !== null;
    if (isSet && setting.takeOffer()) setNotes.show("sound", { words: () => t("ops.record.offer"), answer: turnOn });
  });
  setInterval(() => recording.dropOld(Date.now()), CLEAN_MS);
}
