// The title of the page's tab and window: an alarm stands there for whoever looks at another one.
import { t } from "../../../src/i18n/index.ts";
import type { PageParts } from "../pageParts.ts";

export function joinTitle({ watch: { core } }: Pick<PageParts, "watch">): void {
  core.onHost(({ alarm }) => {
    const title = alarm ? `⚠ ${alarm.title}` : t("chrome.pageTitle");
    if (document.title !== title) document.title = title;
  });
}
