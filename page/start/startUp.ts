// The page's start, step by step. The application itself is a script of its own, fetched once somebody is signed in.

import { account } from "../../src/i18n/en/account.ts";
import { chrome } from "../../src/i18n/en/chrome.ts";
import { ops } from "../../src/i18n/en/ops.ts";
import { t, useEnglish } from "../../src/i18n/index.ts";
import { isRecord } from "../../src/json.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import { withoutAddressKeys } from "../../src/watch/host/log/sanitize.ts";
import { rpc } from "../backend/backendClient.ts";
import { buildId } from "../backend/buildSettings.ts";
import { readVersionGate } from "../backend/versionGate.ts";
import { watchPageErrors } from "../diagnostics/pageErrors.ts";
import { readLinkFragment } from "../elements/productLinks.ts";
import { accountStore } from "../model/account/accountStore.ts";
import { platformName, startCrashDiary } from "../model/reports/crashDiary.ts";
import { reportOutcomeText } from "../model/reports/problemReport.ts";
import { reportContextText } from "../model/reports/reportContext.ts";
import { saveProblemReport } from "../model/reports/reportSaving.ts";
import { nativeHost } from "../platform/nativeHost.ts";
import { SignInForm } from "../screens/account/signIn/signInForm.ts";
import { deviceWatchRuns } from "./deviceWatch.ts";
import { startEarlyChart } from "./earlyChart.ts";
import { keepLogWithHost } from "./hostLog.ts";
import { loadPageWords } from "./pageWords.ts";
import { type AppWatch, SignInGate } from "./signInGate.ts";
import { showStartFailure } from "./startFailure.ts";
import { takeWaitingBuild } from "./waitingBuild.ts";

/** The tables that the gate words itself with. */
const GATE_WORDS = { account, chrome, ops };

/** Part of the page lies under the keyboard; the gate scrolls above it. */
async function followKeyboard(): Promise<void> {
  await nativeHost?.on("keyboard", ({ height }) => {
    if (isFiniteNumber(height)) document.documentElement.style.setProperty("--kbd-page", `${height}px`);
  });
}

/** Who sent the friend link that the page was opened with. */
function friendName(): (() => Promise<string | null>) | null {
  const link = readLinkFragment(location.hash);
  if (link?.kind !== "friend") return null;
  return async () => {
    const { data } = await rpc("preview_friend_invite", { invite_token: link.code });
    const row: unknown = Array.isArray(data) ? data[0] : data;
    return isRecord(row) && typeof row.name === "string" ? row.name.trim() : null;
  };
}

async function mountApp(): Promise<AppWatch> {
  // Beside the application's script, which waits for them.
  loadPageWords().catch(() => {});
  const { startApplication } = await import("../app/mainApp.ts");
  return startApplication();
}

async function start(): Promise<void> {
  watchPageErrors();
  if (nativeHost) keepLogWithHost(nativeHost);
  await takeWaitingBuild().catch((error) => console.warn("the newer build:", error));
  useEnglish(Object.values(GATE_WORDS));
  void readVersionGate();
  followKeyboard().catch(() => {});
  startEarlyChart();
  const words = loadPageWords(Object.keys(GATE_WORDS)).catch((error) => {
    console.warn("language words did not load:", error);
  });
  startCrashDiary();
  const gate = new SignInGate({
    account: accountStore,
    words,
    mountApp,
    deviceWatchRuns,
    signInForm: () => new SignInForm().root,
    startFailed,
    friendName: friendName(),
  });
  document.body.append(gate.root);
  // Another link in the same tab, such as the one that was mailed to sign in with. An application under the form would take
  // it for its own.
  addEventListener("hashchange", (event) => {
    if (!gate.isAsking) return;
    event.stopImmediatePropagation();
    location.reload();
  });
  await words;
  document.title = t("chrome.pageTitle");
}

/** Where the chart was does not matter: there is none. */
async function saveStartReport(error: unknown): Promise<string> {
  const about = `The app could not start: ${error instanceof Error ? (error.stack ?? error.message) : String(error)}`;
  const facts = { about: withoutAddressKeys(about), platform: platformName(), centre: null, regionId: null };
  const { delivery } = await saveProblemReport({
    draft: { note: t("ops.startFail.title"), context: "", appBuild: buildId, regionId: null, sentAt: Date.now() },
    context: () => reportContextText(facts),
  });
  return reportOutcomeText(await delivery.catch(() => ({ state: "queued", message: "" }) as const));
}

function startFailed(error: unknown): void {
  showStartFailure(error, saveStartReport);
}

start().catch(startFailed);
