// Joins the menu's pages "News" and "Notifications".
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { onChangedRecords } from "../../core/changedRecords.ts";
import { signInFirst } from "../../elements/signInFirst.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { NewsPage } from "../../notices/newsPage.ts";
import { NotifyPage } from "../../notices/notifyPage.ts";
import type { PageParts } from "../pageParts.ts";

/** Opening the menu again reads no news that are younger. */
const NEWS_GAP_MS = 30_000;

export function joinNotices({ menu, tasks, notices, watch }: PageParts): void {
  const { reader } = notices;
  // Who is asked something reads it while the page is open.
  onChangedRecords(watch.core, ["notices", "blocks"], () => void reader.refresh());
  // Built at the first draw with a user signed in, kept across redraws, and closed and dropped
  // when the menu page is left. The next opening therefore starts with a new one.
  let news: NewsPage | null = null;
  const signIn = () => void tasks.openPage("account");
  menu.add({
    ...{ name: "news", icon: "news", titleKey: "social.news.title" },
    // An empty summary stands for nothing unseen.
    summary: () => (reader.unseen() > 0 ? t("social.news.unseen", { n: reader.unseen() }) : ""),
    template: () => {
      // Nobody signed in means no news page is built; the account subscription below redraws this
      // once someone is.
      if (!accountStore.snapshot.user) return signInFirst(signIn);
      news ??= new NewsPage(notices);
      return html`${news.root}`;
    },
    follows: [
      (changed) => accountStore.subscribe(changed),
      (changed) => {
        // Subscribed before the refresh, so its result is heard even if it comes at once. The
        // returned release ends the hearing when the page no longer follows.
        const release = reader.subscribe(changed);
        void reader.refresh({ minGapMs: NEWS_GAP_MS });
        return release;
      },
    ],
    left: () => {
      news?.close();
      news = null;
    },
  });
  menu.add(new NotifyPage(notices.device, notices.push).menuPage);
}
