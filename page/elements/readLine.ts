// The line in place of a list that has no rows yet: it is being read, could not be read, or is empty.
import { html, nothing } from "lit-html";
import { t } from "../../src/i18n/index.ts";
import type { ReadState } from "../../src/latestRead.ts";

export interface ReadWords {
  readonly reading: string;
  readonly failed: string;
  /** The list was read and has no rows. */
  readonly none: string;
}

/** Nothing while there are rows. */
export function readLine(state: ReadState, rows: number, words: ReadWords, retry: () => void): unknown {
  if (rows > 0) return nothing;
  if (state === "ready") return html`<p class="qm-line">${words.none}</p>`;
  if (state === "reading") return html`<p class="qm-line" role="status">${words.reading}</p>`;
  return html`<p class="qm-line" role="status">
    ${words.failed} <button type="button" class="qm-link" @click=${retry}>${t("social.page.retry")}</button>
  </p>`;
}
