// What was written aboard a boat.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import type { LogEntry } from "../../../src/social/logEntry.ts";
import { logRow } from "./logRows.ts";

/** Nothing while she has none. */
export const boatLogSection = (entries: readonly LogEntry[], open: (entry: LogEntry) => void): unknown =>
  entries.length === 0
    ? nothing
    : html`<section>
        <h3>${t("boatPage.log.heading")}</h3>
        <ul class="qm-rows">
          ${repeat(
            entries,
            ({ id }) => id,
            (entry) => logRow(entry, { author: true, open: () => open(entry) }),
          )}
        </ul>
      </section>`;
