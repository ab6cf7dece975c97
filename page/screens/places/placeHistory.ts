// The versions of a place, and the way back to an older one.
import { html, nothing } from "lit-html";
import { type MessageKey, t, wordsOf } from "../../../src/i18n/index.ts";
import { LatestRead } from "../../../src/latestRead.ts";
import type { PlaceVersion } from "../../../src/places/placeDetail.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { confirmDialog, openDialog } from "../../elements/dialogs.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import { putBackVersion, readPlaceHistory } from "../../model/places/placeCalls.ts";
import { dateTimeHere } from "../../model/timeHere.ts";

/**
 * "You" for one's own version, "By" when there is a name to show, "Former" when there is none.
 */
type Whose = "You" | "By" | "Former";

/** By what became of the place, and by whose version it is. */
const LINES: Readonly<Record<"added" | "putBack" | "changed", Readonly<Record<Whose, MessageKey>>>> = {
  added: { You: "placeEdits.addedByYou", By: "placeEdits.addedBy", Former: "placeEdits.addedByFormer" },
  putBack: { You: "placeEdits.putBackByYou", By: "placeEdits.putBackBy", Former: "placeEdits.putBackByFormer" },
  changed: { You: "placeEdits.changedByYou", By: "placeEdits.changedBy", Former: "placeEdits.changedByFormer" },
};

/**
 * Builds the line from who did what, when, and the state. For example, rev 3 with revertedTo 1, by
 * "Ann" and live, takes the `putBack.By` words and the time, with no third part.
 */
export function historyLine({ rev, by, mine, revertedTo, suggestionBy, status, at }: PlaceVersion): string {
  // The first version is "added" whatever else it carries, so this test comes first.
  const did = rev === 1 ? "added" : revertedTo !== null ? "putBack" : "changed";
  const whose = mine ? "You" : by ? "By" : "Former";
  const who = wordsOf(LINES[did][whose], { who: by ?? "" });
  const changes = suggestionBy ? t("placeEdits.withChanges", { name: suggestionBy }) : "";
  // A live version has no entry here, so the lookup gives undefined and the state is left out.
  const state = { pending: t("placeEdits.waitingCheck"), declined: t("placeEdits.notShownState") }[status];
  return [who + changes, dateTimeHere(at), ...(state ? [state] : [])].join(" · ");
}

/** The one that the chart shows. */
const currentOf = (versions: readonly PlaceVersion[] = []): PlaceVersion | undefined =>
  versions.find(({ status }) => status === "live");

/** `changed`: an older version was put back. */
export function openPlaceHistory({ id, name }: ShownPlace, changed: () => void): void {
  // This callback and the one of `status` use `dialog`, which is declared further down. They may
  // run only once the dialog has been opened.
  const versions = new LatestRead<readonly PlaceVersion[]>(() => dialog.view.draw());
  const read = () => versions.read(() => readPlaceHistory(id));
  const status = new StatusLine(() => dialog.view.draw());
  const putBack = async (rev: number) => {
    const isSure = await confirmDialog({
      title: t("placeEdits.putBackTitle"),
      lead: t("placeEdits.putBackLead"),
      yes: t("placeEdits.putBack"),
    });
    // Checked after the question, not before: another put-back may have started while it was open.
    if (!isSure || status.busy) return;
    status.busy = true;
    status.clear();
    // Runs on a plain success, and also when a second read shows that the change was made after
    // all.
    const done = () => {
      dialog.close();
      changed();
    };
    try {
      await putBackVersion(id, rev);
      done();
    } catch (error) {
      // The failure shows at once, while the versions are read again. If rev 1 was asked for and
      // the current version now says revertedTo 1, the server did take it, and the dialog closes
      // as on success. Otherwise the message stays.
      status.fail(t("places.notSentWhy", { why: error instanceof Error ? error.message : "" }));
      // The answer alone may have been lost.
      void read().then((isRead) => isRead && currentOf(versions.value)?.revertedTo === rev && done());
    } finally {
      // The second read isn't awaited, so the buttons are free again before its answer is there.
      status.busy = false;
      dialog.view.draw();
    }
  };
  const row = (version: PlaceVersion, current: PlaceVersion | undefined) => {
    const { fields, rev, status: state } = version;
    // Only an older version that was live and still has its fields can be put back. With 3
    // pending, 2 live and 1 live, version 2 is current and only 1 gets the button. The comparison
    // is by identity, so `current` must come from the same array.
    const isOld = state === "live" && fields !== null && version !== current;
    return html`<li class="qm-review">
      <p>${historyLine(version)}</p>
      ${typeof fields?.name === "string" ? html`<p><b>${fields.name}</b></p>` : nothing}
      ${
        isOld
          ? html`<button type="button" class="qm-link" ?disabled=${status.busy} @click=${() => putBack(rev)}>
              ${t("placeEdits.putBackVersion")}
            </button>`
          : nothing
      }
    </li>`;
  };
  const list = () => {
    const { state, failure, value = [] } = versions;
    if (state === "reading") return html`<p role="status">${t("placeEdits.reading")}</p>`;
    if (state === "failed") return html`<p role="status">${failure instanceof Error ? failure.message : ""}</p>`;
    if (value.length === 0) return html`<p>${t("placeEdits.noChanges")}</p>`;
    // The first live version is taken as the current one, so the versions have to come newest
    // first.
    const current = currentOf(value);
    return html`<ul class="qm-rows qm-dialog-list">${value.map((version) => row(version, current))}</ul>`;
  };
  const dialog = openDialog({
    title: () => t("placeEdits.historyOf", { name }),
    content: () => html`${list()} ${status.line()}
      <div class="qm-actions">
        <button type="button" class="qm-button primary" data-focus @click=${() => dialog.close()}>
          ${t("placeEdits.done")}
        </button>
      </div>`,
  });
  // Comes last because a read may redraw the dialog, which must exist by then.
  void read();
}
