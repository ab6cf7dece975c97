// The menu's page "Saved tracks": the track that is recorded now, and all earlier ones.
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import type { ListedTrack } from "../../../src/track/tripRecord.ts";
import { icon } from "../../elements/icon.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import { dateTimeHere } from "../../model/timeHere.ts";
import type { SavedTracks } from "../../model/tracks/savedTracks.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { trackLine, trackTitle } from "./trackWords.ts";
import "./tracks.css";

export interface TracksPageOptions {
  readonly tracks: SavedTracks;
  readonly open: (id: string) => void;
  /**
   * Null leaves the boat out of a row.
   */
  readonly boatName: (vesselId: string | undefined) => string | null;
  /**
   * While false, an empty list is called still being read, not empty.
   */
  readonly loaded: () => boolean;
}

/**
 * The page's state lives in this closure, not in the returned object, and so outlasts a visit;
 * `left` resets it.
 */
export function tracksPage({ tracks, open, boatName, loaded }: TracksPageOptions): MenuPage {
  // Does nothing until the second entry of `follows` puts the menu's redraw here. The status line
  // calls it through an arrow function, so it gets the current one.
  let changed = () => {};
  const status = new StatusLine(() => changed());
  const start = () => runAction(status, { failed: t("tracks.startFailed") }, async () => void (await tracks.start()));
  const end = () => runAction(status, { failed: t("tracks.endFailed") }, async () => void (await tracks.end()));

  /** The field for an earlier start is open. */
  let isMoving = false;
  // Closes the field only if the tracks accept the new start; a refused one leaves it open with
  // the reason.
  const moveStart = (event: SubmitEvent) => {
    event.preventDefault();
    const { target } = event;
    if (!(target instanceof HTMLFormElement)) return;
    // A text such as "2026-06-01T09:40" has no zone and is read by the device's clock, the reverse
    // of inputTime. An empty field gives NaN.
    const at = new Date(String(new FormData(target).get("start"))).getTime();
    // The form is not validated by the browser, so the field's `max` holds nobody back; this
    // answer decides.
    isMoving = !tracks.moveStart(at);
    if (isMoving) status.fail(t("tracks.onlyEarlier"));
    else status.clear();
  };
  // Only a local flag changes here, which the tracks do not report, so the redraw is asked for by
  // hand.
  const ask = () => {
    isMoving = true;
    changed();
  };
  /** Not with each figure that is typed: a start that was moved too far back stays there. */
  const earlierStart = (here: string): unknown => html`<form novalidate @submit=${moveStart}>
    <label class="qm-field">
      ${t("tracks.beganAt")}
      <input class="qm-input" name="start" type="datetime-local" max=${here} value=${here} />
    </label>
    <button class="qm-button">${t("tracks.moveStart")}</button>
  </form>`;

  // Four cases. Without an open track there is a start button, but nothing in a crew. With one,
  // the button ends it, or in a crew starts the next; only a crew can also move the start back.
  const recording = (): unknown => {
    // `now` is the open track, not a time.
    const { open: now, isInCrew } = tracks;
    if (!now) {
      if (isInCrew) return nothing;
      return html`<div class="qm-item-actions">
        <button type="button" class="qm-button primary" ?disabled=${status.busy} @click=${start}>
          ${icon("play")}${t("tracks.start")}
        </button>
      </div>`;
    }
    // In a crew the same `start` serves for the next track. The field for an earlier start takes
    // the place of the button that opened it and begins at the present start.
    return html`<p class="qm-line" role="status">${t("tracks.startedAt", { when: dateTimeHere(now.start) })}</p>
      <div class="qm-item-actions">
        <button type="button" class="qm-button" ?disabled=${status.busy} @click=${isInCrew ? start : end}>
          ${isInCrew ? t("tracks.next") : t("tracks.end")}
        </button>
        ${
          isInCrew && !isMoving
            ? html`<button type="button" class="qm-button" @click=${ask}>${t("tracks.beganEarlier")}</button>`
            : nothing
        }
      </div>
      ${isInCrew && isMoving ? earlierStart(inputTime(now.start)) : nothing}`;
  };
  const row = (track: ListedTrack) => {
    const facts = { metres: tracks.metres(track), boat: boatName(track.vessel) };
    return html`<li>
      <button type="button" class="qm-row qm-menu-row" @click=${() => open(track.id)}>
        <span><strong>${trackTitle(track)}</strong><span>${trackLine(track, facts)}</span></span>
        ${icon("next")}
      </button>
    </li>`;
  };
  // Rows are keyed by track id, so lit-html keeps the element of a track when others come or go
  // around it.
  const template = (): TemplateResult => {
    const rows = tracks.tracks;
    const empty = tracks.isInCrew ? t("tracks.noneCrew") : t("tracks.none");
    const line = loaded() ? empty : t("tracks.reading");
    return html`<div class="qm-item">
      ${recording()} ${status.line()}
      ${tracks.storeFails ? html`<p class="qm-line" role="alert">${t("tracks.notStored")}</p>` : nothing}
      ${rows.length === 0 ? html`<p class="qm-line" role="status">${line}</p>` : nothing}
      <ul class="qm-rows">
        ${repeat(rows, ({ id }) => id, row)}
      </ul>
      <p class="qm-hint" role="status">${t(`data.sync.${tracks.syncStatus}`)}</p>
    </div>`;
  };
  return {
    ...{ name: "tracks", icon: "track", titleKey: "tracks.title", isOwn: true },
    // A running recording goes before the count, and an empty list says nothing.
    summary: () => {
      const n = tracks.tracks.length;
      if (tracks.open) return t("tracks.recording");
      return n === 0 ? "" : t("tracks.count", { n });
    },
    template,
    follows: [
      (hear) => tracks.onChange(hear),
      (hear) => {
        // Keeps the menu's callback for changes that are the page's own, from the status line and
        // the open field. There is no source to unsubscribe from, so what is returned does
        // nothing.
        changed = hear;
        return () => {};
      },
    ],
    // Without this the next visit would find the field still open and an old message under it.
    left: () => {
      isMoving = false;
      status.clear();
    },
  };
}

/** As a field for date and time takes it: by this device's clock. */
const inputTime = (timeMs: number): string =>
  new Date(timeMs - new Date(timeMs).getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
