// The page's notices, messages and the question about them, with an account and a watch core that the test plays.
import { html } from "lit-html";
import type { BackendAnswer } from "../../../page/backend/backendClient.ts";
import type { CoreHandle } from "../../../page/core/coreHandle.ts";
import { View } from "../../../page/elements/view.ts";
import { MessageNotifications } from "../../../page/model/notices/messageNotifications.ts";
import { onMessageOpen } from "../../../page/model/notices/messageOpen.ts";
import { NOTICE_KINDS } from "../../../page/model/notices/notice.ts";
import { NoticesReader } from "../../../page/model/notices/noticesReader.ts";
import type { Outcome } from "../../../page/model/outcome.ts";
import { NewsCard, NewsPage } from "../../../page/notices/newsPage.ts";
import { NotifyQuestion } from "../../../page/notices/notifyQuestion.ts";
import { WhatsNew } from "../../../page/notices/whatsNew.ts";
import { AppUpdater, registerServiceWorker } from "../../../page/platform/appUpdater.ts";
import { deviceTexts } from "../../../page/platform/deviceTexts.ts";
import { chrome } from "../../../src/i18n/en/chrome.ts";
import { format } from "../../../src/i18n/en/format.ts";
import { menu } from "../../../src/i18n/en/menu.ts";
import { social } from "../../../src/i18n/en/social.ts";
import { useEnglish } from "../../../src/i18n/index.ts";

// Connects the page's own notice parts to a played account and core, and hands the test one
// object, the stage, to drive them. Rows, outcomes and core requests go in through it; what the
// parts do comes back in its lists of opened things, seen ids and shown notes. Its fields are read
// when they are needed, so a test can change them between two steps. The stage is published by the
// last statement, after everything is connected.
useEnglish([chrome, format, menu, social]);

const ASKS = { id: "f", kind: "friend_request", ref: "r", at: 1, read: false, state: "waiting" };
const TOLD = { id: "p", kind: "claim_granted", at: 2, read: false, subject: { place: { id: "c", name: "Cove" } } };

/** Notes that the browser shows, to be clicked. */
const notes: Notification[] = [];
/**
 * Still a real notification of the browser, which is also kept so that a test can click it or hear
 * it close.
 */
class Noted extends Notification {
  constructor(title: string, options?: NotificationOptions) {
    super(title, options);
    notes.push(this);
  }
}
// Replaced before the core is followed below, so that no message is shown through the browser's
// own class.
window.Notification = Noted;

/**
 * Does nothing until the notifications listen to the core; from then on it is their listener.
 */
let hearOutput: (output: never) => void = () => {};
/**
 * Only the two members that are needed here, hence the cast. The query decides where the core
 * claims to run.
 */
const core = {
  where: new URLSearchParams(location.search).get("core") ?? "page",
  onHost(hear: typeof hearOutput) {
    hearOutput = hear;
    return () => {};
  },
} as unknown as CoreHandle;

const stage = {
  rows: [ASKS, TOLD] as object[],
  seen: [] as string[],
  outcome: { ok: true } as Outcome,
  opened: [] as string[],
  receivesPushes: false,
  notes,

  ask(...requests: object[]): void {
    hearOutput({ requests } as never);
  },
  // The parts and the variable for the page are declared further down, so this may be called only
  // once the whole script has run.
  news(): void {
    page = new NewsPage(parts);
    document.body.append(page.root);
  },
  /** A build with these changes starts. */
  build(...ids: string[]): void {
    const changes = ids.map((id) => ({ id, words: `Change ${id}` }));
    // Made anew for each start, so what was read before can be known only from the device's texts.
    new WhatsNew(deviceTexts, changes).openIfNew();
  },
  card(): void {
    document.body.append(new NewsCard(parts, () => stage.opened.push("all news")).root);
  },
};
let page: NewsPage;

const reader = new NoticesReader({
  account: () => "ann",
  shows: NOTICE_KINDS,
  canAnswer: (kind) => kind === "friend_request",
  // Marking as read only notes the ids. The rows are looked up at each call, so a row added later
  // is found by the next reading.
  async call(name, args): Promise<BackendAnswer> {
    if (name === "notices_read") stage.seen.push(...(args as { p_ids: string[] }).p_ids);
    return { data: name === "notices" ? stage.rows : null, error: null, status: 200 };
  },
});
const parts = {
  reader,
  answers: new Map([["friend_request", async () => stage.outcome]] as const),
  targets: { place: (id: string) => stage.opened.push(id) },
  follows: [],
};

/**
 * Used for clicks on the page's own notes and for threads that the worker or the address asks for,
 * so both end in the same list.
 */
const openThread = (thread: string) => stage.opened.push(thread);
const messages = new MessageNotifications({ openThread, receivesPushes: () => stage.receivesPushes });
messages.follow(core);
onMessageOpen(openThread);

const asker = () => messages.asker();
/**
 * Both lines below belong to this one question, so an answer to either counts for both.
 */
const question = new NotifyQuestion({
  push: null,
  asker,
  texts: deviceTexts,
  changed: () => stage.opened.push("changed"),
});
document.body.append(new View(() => html`${question.line("boat")}${question.line("messages")}`).root);
registerServiceWorker(new AppUpdater());

declare global {
  interface Window {
    notices: typeof stage;
  }
}
window.notices = stage;
