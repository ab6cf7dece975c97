// What was written aboard a boat, or by somebody: a part of her page or that person's card.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import type { LogEntry } from "../../../src/social/logbookEntry.ts";
import { logRow } from "./logRows.ts";

export interface LogSection {
  /** The newest first. */
  readonly entries: readonly LogEntry[];
  /** Of one person each row tells the boat, of a boat who wrote it. */
  readonly of: "boat" | "person";
  readonly open: (entry: LogEntry) => void;
  /** So many at first. */
  readonly shown?: number;
  readonly more?: () => void;
}

/** Nothing while there are none. */
export function logSection({ entries, of, open, shown = entries.length, more }: LogSection): unknown {
  if (entries.length === 0) return nothing;
  const told = of === "boat" ? { author: true } : { boat: true };
  return html`<section>
    <h3>${t("boatPage.log.heading")}</h3>
    <ul class="qm-rows">
      ${repeat(
        entries.slice(0, shown),
        ({ id }) => id,
        (entry) => logRow(entry, { ...told, open: () => open(entry) }),
      )}
    </ul>
    ${
      entries.length > shown
        ? html`<button type="button" class="qm-link" @click=${more}>${t("posts.person.more")}</button>`
        : nothing
    }
  </section>`;
}
