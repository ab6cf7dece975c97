// One track beside the chart that shows it: its name, its file, its link, and its deletion.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { writeTrackGpx } from "../../../src/track/trackGpx.ts";
import { type ListedTrack, TRACK_NAME_MAX } from "../../../src/track/tripRecord.ts";
import type { WorkRunner } from "../../../src/workRunner.ts";
import { trackLinkAddress } from "../../elements/productLinks.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import { View } from "../../elements/view.ts";
import { gpxFileName } from "../../model/routes/gpxExchange.ts";
import type { SavedTracks } from "../../model/tracks/savedTracks.ts";
import type { TrackLinks } from "../../model/tracks/trackLinks.ts";
import type { TrackReads } from "../../model/tracks/trackReads.ts";
import { shareFile } from "../../platform/fileShare.ts";
import { shareLink } from "../../platform/linkShare.ts";
import { trackLine, trackTitle } from "./trackWords.ts";
import "./tracks.css";

/** How the track's line on the chart stands. */
export type ShownLine = "reading" | "shown" | "empty" | "failed";

export interface TrackPageOptions {
  readonly tracks: SavedTracks;
  readonly links: TrackLinks;
  /**
   * Narrowed to the one method that the export needs.
   */
  readonly reads: Pick<TrackReads, "fixes">;
  readonly runner: WorkRunner;
  /**
   * Takes undefined, as a track need not name its vessel; null leaves the boat out of the track's
   * line.
   */
  readonly boatName: (vesselId: string | undefined) => string | null;
  /** Draws the line again after it could not be read. */
  readonly retry: () => void;
  /**
   * Called once the deletion has gone through, not when the button is pressed.
   */
  readonly deleted: (track: ListedTrack) => void;
  /** Shows what was recorded along it. */
  readonly plot: (track: ListedTrack) => void;
}

/**
 * Holds only the id of the open track and looks the track up anew at each drawing, so a rename or
 * a deletion that arrives from elsewhere shows without being handed in. Actions run through the
 * one status line, whose busy state disables the buttons for export, deletion and making or
 * stopping a link.
 */
export class TrackPage {
  private readonly options: TrackPageOptions;
  private readonly view: View;
  /**
   * The view is made later, in the constructor; the arrow function looks it up only when the
   * status changes.
   */
  private readonly status = new StatusLine(() => this.view.draw());
  /**
   * Null while the page is closed; the template then draws nothing.
   */
  private id: string | null = null;
  private line: ShownLine = "reading";
  readonly root: HTMLElement;

  constructor(options: TrackPageOptions) {
    this.options = options;
    const { tracks, links } = options;
    // Wrapped in arrow functions so that onChange keeps its own object as `this`. Both sources are
    // needed: the name and length come from the tracks, the link part from the links.
    const follows = [(hear: () => void) => tracks.onChange(hear), (hear: () => void) => links.onChange(hear)];
    this.view = new View(() => this.template(), { follows });
    this.root = this.view.root;
    this.root.className = "qm-item";
    this.view.close();
  }

  /**
   * Replaces what the page showed before: the line goes back to "reading" and the status is
   * cleared, so that no message of the previous track stands under this one. The caller reports
   * the state of the new line through showLine.
   */
  open(id: string): void {
    this.id = id;
    this.line = "reading";
    this.status.clear();
    // Another device may have shared it meanwhile.
    this.options.links.read();
    // The id and the line must be set by now, because the template reads them when it draws.
    this.view.open();
    this.view.drawNow();
  }

  close(): void {
    this.id = null;
    this.view.close();
  }

  /**
   * Takes no id: the state is put down to whichever track is open, so the caller must not pass on
   * a late result for an earlier one. "empty" also disables the export, and "failed" brings the
   * button to try again.
   */
  showLine(line: ShownLine): void {
    this.line = line;
    this.view.draw();
  }

  private template(): unknown {
    const { tracks, boatName, retry } = this.options;
    // Undefined too when the track has left the list while the page is open, as after a deletion;
    // the page then goes blank instead of failing.
    const track = this.id === null ? undefined : tracks.track(this.id);
    if (!track) return nothing;
    const facts = { metres: tracks.metres(track), boat: boatName(track.vessel) };
    const rename = ({ target }: Event) => {
      if (!(target instanceof HTMLInputElement)) return;
      // Read before the action starts, so that later typing does not change the name being saved.
      const { value } = target;
      void runAction(this.status, { failed: t("tracks.renameFailed") }, async () => {
        await tracks.rename(track, value);
        return undefined;
      });
    };
    const words = {
      reading: t("tracks.lineReading"),
      shown: "",
      empty: t("tracks.noPositions"),
      failed: t("tracks.lineFailed"),
    };
    const again = html`<button type="button" class="qm-link" @click=${retry}>${t("sharing.retry")}</button>`;
    // The placeholder is the title the track has without a name, which is its date. The line below
    // is given a blank name where there is none, because trackLine leaves the date out for an
    // unnamed track; so the date stands there in both cases. A track with no end yet cannot be
    // deleted.
    return html`
      <label class="qm-field" data-least>
        ${t("tracks.name")}
        <input
          class="qm-input"
          maxlength=${TRACK_NAME_MAX}
          .value=${track.name ?? ""}
          placeholder=${trackTitle({ ...track, name: "" })}
          @change=${rename}
          @keydown=${leaveAtEnter}
        />
      </label>
      <p class="qm-line">${trackLine({ ...track, name: track.name || " " }, facts)}</p>
      ${
        this.line === "shown"
          ? nothing
          : html`<p class="qm-line" role="status">${words[this.line]} ${this.line === "failed" ? again : nothing}</p>`
      }
      <div class="qm-item-actions">
        <button
          type="button"
          class="qm-button"
          ?disabled=${this.status.busy || this.line === "empty"}
          @click=${() => this.exportTrack(track)}
        >
          ${t("tracks.export")}
        </button>
        <button type="button" class="qm-button" @click=${() => this.options.plot(track)}>
          ${t("chart.tracks.plotHistory")}
        </button>
        ${
          tracks.mayGoOn(track)
            ? html`<button type="button" class="qm-button" @click=${() => tracks.goOn(track)}>${t("tracks.goOn")}</button>`
            : nothing
        }
      </div>
      ${this.linkPart(track)} ${this.status.line()}
      <div class="qm-item-actions">
        <button type="button" class="qm-button danger" ?disabled=${this.status.busy || track.end === null} @click=${() => this.remove(track)}>
          ${t("tracks.delete")}
        </button>
      </div>
    `;
  }

  /**
   * Offers to make a link where the track has none; otherwise shows the address with its state and
   * the buttons to copy and stop it.
   */
  private linkPart(track: ListedTrack): unknown {
    const { links } = this.options;
    const link = links.ofTrack(track.id);
    if (!link) {
      return html`<div class="qm-item-actions">
        <button type="button" class="qm-button primary" ?disabled=${this.status.busy} @click=${() => this.share(track)}>
          ${t("tracks.share")}
        </button>
      </div>`;
    }
    // Picks the words beneath the address. Only "stopping" blocks the stop button by itself, so
    // after "refused" it can be pressed again.
    const state = links.state(link);
    const words = {
      open: "tracks.linkOpen",
      stopping: "tracks.linkStopping",
      refused: "tracks.linkNotStopped",
    } as const;
    const stop = () =>
      runAction(this.status, { failed: t("tracks.linkNotStopped") }, async () => {
        await links.stop(link);
        return undefined;
      });
    return html`<div class="qm-track-link">
      <input class="qm-input" readonly aria-label=${t("sharing.links.tracks")} .value=${trackLinkAddress(link.token)} />
      <p class="qm-hint" role="status">${t(words[state])}</p>
      <div class="qm-item-actions">
        <button type="button" class="qm-button" @click=${() => this.share(track)}>${t("sharing.link.copy")}</button>
        <button type="button" class="qm-button" ?disabled=${state === "stopping" || this.status.busy} @click=${stop}>
          ${t("sharing.links.stop")}
        </button>
      </div>
    </div>`;
  }

  /**
   * Serves both the button that makes a link and the one that copies it.
   */
  private share(track: ListedTrack): void {
    const { links } = this.options;
    const words = { doing: t("tracks.sharing"), failed: t("sharing.link.makeFailed") };
    void runAction(this.status, words, async () => {
      // Looked up when the action runs, not taken from the drawing, so that a link which exists by
      // then is used again and no second one is made.
      const known = links.ofTrack(track.id);
      const link = known ?? (await links.create(track));
      // No link came back from create; the user is told that sharing needs the network.
      if (!link) return { ok: false, message: t("tracks.shareNeedsNetwork") };
      const url = trackLinkAddress(link.token);
      const title = track.name ? t("chart.tracks.linkTitle", { name: track.name }) : t("sharing.track.title");
      const how = await shareLink({ url, title });
      // Said only of a link that was just made. With "shared" or "cancelled" the first part is
      // empty, and the trim below removes the space that leads this one.
      const listed = known ? "" : ` ${t("chart.tracks.linkListed")}`;
      const said = {
        shared: "",
        cancelled: "",
        copied: t("sharing.link.copied"),
        refused: t("sharing.link.copyByHand"),
      };
      return { ok: true, message: `${said[how]}${listed}`.trim() };
    });
  }

  private exportTrack(track: ListedTrack): void {
    const { reads, runner } = this.options;
    void runAction(this.status, { failed: t("tracks.exportFailed") }, async () => {
      // An unnamed track goes by its date here, in the GPX, in the file name and in the title of
      // the share alike.
      const title = trackTitle(track);
      const { gaps = [] } = track;
      // Writing a long track hands control back through the runner's yield, so that the page can
      // go on working meanwhile. A null result means that there were no positions, and no file is
      // shared.
      const text = await writeTrackGpx(reads.fixes(track), { name: title, gaps, turn: () => runner.yield() });
      if (text === null) return { ok: false, message: t("tracks.noPositions") };
      await shareFile({ content: text, mime: "application/gpx+xml", name: gpxFileName(title), title });
      return undefined;
    });
  }

  private remove(track: ListedTrack): void {
    const { tracks, links, deleted } = this.options;
    void runAction(this.status, { failed: t("tracks.deleteFailed") }, async () => {
      // Who deletes a track does not want others to go on seeing it.
      const link = links.ofTrack(track.id);
      // The link goes first: should stopping it throw, the track is not deleted and the page
      // stays, so the link can still be reached from here.
      if (link) await links.stop(link);
      await tracks.setDeleted(track.id, true);
      deleted(track);
      return undefined;
    });
  }
}

/**
 * Leaving the field makes the browser fire its change event if the text was altered, and that
 * saves the name; Enter needs no saving of its own.
 */
function leaveAtEnter({ key, target }: KeyboardEvent): void {
  if (key === "Enter" && target instanceof HTMLElement) target.blur();
}
