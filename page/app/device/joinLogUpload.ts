// Joins the sending of a phone's logs while its page is used, with its line on the page of the instruments.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { parseJson, recordOf } from "../../../src/json.ts";
import { serviceUrl } from "../../backend/buildSettings.ts";
import { nativeFetch } from "../../backend/nativeFetch.ts";
import { View } from "../../elements/view.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { nativeNmeaBridge } from "../../model/instruments/nativeNmeaBridge.ts";
import type { LogSending } from "../../model/reports/logSending.ts";
import { LogUpload } from "../../model/reports/logUpload.ts";
import { inTime, type NativeHost } from "../../platform/nativeHost.ts";
import type { PageParts } from "../pageParts.ts";

/**
 * Ten minutes, 600 000 ms, which leaves ample room for a single step that takes its full 90 000
 * ms.
 */
const EVERY_MS = 10 * 60_000;
/** The page has enough to do at first. */
const FIRST_MS = 30_000;
/** The phone gives a range a minute to go out. */
const STEP_MS = 90_000;

/** `sending`: the switch of those who develop it. */
export function joinLogUpload(
  { crew, instrumentParts }: Pick<PageParts, "crew" | "instrumentParts">,
  host: NativeHost,
  sending: LogSending,
): void {
  const bridge = nativeNmeaBridge(host);
  const upload = new LogUpload({
    logs: () => inTime(bridge.listUploadDays(), STEP_MS),
    step: (step) => inTime(bridge.uploadLogDay(step), STEP_MS),
    async ask(question, token) {
      const answer = await nativeFetch(serviceUrl("logs"), {
        method: "POST",
        headers: { "content-type": "application/json", authorization: `Bearer ${token}` },
        body: JSON.stringify(question),
      });
      // An answer with an error status is thrown, so its body is not read as if it were a reply to
      // the question.
      if (!answer.ok) throw new Error(`the upload service answered ${answer.status}`);
      return recordOf(parseJson(await answer.text()));
    },
    // With the switch off there is no owner, even while someone is signed in.
    owner: () => (sending.isOn ? accountStore.ownerId : null),
    token: () => accountStore.snapshot.session?.access_token ?? null,
    mayGo: () => {
      const { internetPath, metered } = crew.view.internet;
      // Logs go while the page is visible and on Wi-Fi that is known to be unmetered. Comparing
      // with false matters: where `metered` is not known, nothing is sent.
      return document.visibilityState === "visible" && internetPath === "wifi" && metered === false;
    },
  });
  // Uploading rests before the account exits. Both outcomes wake it again, since an exit that
  // failed would otherwise leave it at rest while the account stays.
  accountStore.beforeAccountExit(() => upload.rest());
  accountStore.whenExitFailed(() => upload.wake());
  accountStore.afterAccountExit(() => upload.wake());
  setTimeout(() => void upload.run(), FIRST_MS);
  // Counted from the join and not from the first run: runs are started at 30 s, 600 s, 1200 s and
  // so on.
  setInterval(() => void upload.run(), EVERY_MS);
  sending.changed.add(() => {
    // Not awaited: a failure to keep the logs is written to the console, and the run below starts
    // regardless.
    upload.keepUnsent(sending.isOn).catch((error: unknown) => console.warn("logs: not kept", error));
    void upload.run();
  });

  const share = () => void bridge.exportLog().catch((error: unknown) => console.warn("instrument log:", error));
  // The line is there for developer accounts; others get nothing, though the view stays in place
  // and fills in if the account changes.
  const line = () =>
    accountStore.snapshot.developer
      ? html`<p class="qm-hint">${upload.words}</p>
          <div class="qm-actions">
            <button type="button" class="qm-button" @click=${share}>${t("native.nmea.exportLog")}</button>
          </div>`
      : nothing;
  // One entry for each thing the line depends on: the upload's words, the switch and the account.
  const follows = [
    (changed: () => void) => upload.changed.add(changed),
    (changed: () => void) => sending.changed.add(changed),
    (changed: () => void) => accountStore.subscribe(changed),
  ];
  // The instruments page reads this array whenever it draws, so the part shows there without being
  // handed over in any other way.
  instrumentParts.push(new View(line, { follows }).root);
}
