// What an own boat tells of herself: her photos and a few lines.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { icon } from "../../elements/icon.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import { View } from "../../elements/view.ts";
import type { TaskOptions, TaskPanel } from "../../layout/tasks.ts";
import { boatProfiles } from "../../model/boats/boatProfiles.ts";
import type { BoatSharingState } from "../../model/boats/boatSharingState.ts";
import type { Outcome } from "../../model/outcome.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import type { WayBack } from "../../model/social/socialOpeners.ts";
import { subjectPhotos } from "../social/subjectPhotos.ts";

export interface BoatProfileHost {
  readonly tasks: TaskPanel;
  /** Tells whether the user may change her. */
  readonly sharing: Pick<BoatSharingState, "of" | "follow">;
  /** Another account's, as this device knows: the backend says nothing of a boat whose crew was left. */
  readonly isOthers: (boat: string) => boolean;
  readonly saveAbout: (boat: string, about: string) => Promise<Outcome>;
  /** Shows her as others see her. */
  readonly preview: (boat: { readonly id: string; readonly name: string }, way: WayBack) => void;
}

const TASK = "boat-profile";
/**
 * Goes into the textarea's maxlength, so it bounds what can be typed. save() doesn't check the
 * length again.
 */
const ABOUT_MAX = 2000;

/**
 * One page serves whichever boat was opened last. open() sets the boat and shows the view as a
 * task; the view draws again when profiles, photos or her sharing change. save() sends the text
 * through the host and reports in the page's own status line.
 */
export class BoatProfilePage {
  private readonly host: BoatProfileHost;
  private readonly view: View;
  /**
   * The arrow looks up this.view when it is called. Passing this.view.draw directly would fail, as
   * the view is first made in the constructor, after this field.
   */
  private readonly status = new StatusLine(() => this.view.draw());
  /**
   * Null while the task is closed: the template then draws nothing and the sharing that is
   * followed has no boat to ask for.
   */
  private boat: { readonly id: string; readonly name: string } | null = null;
  private options: TaskOptions = {};

  constructor(host: BoatProfileHost) {
    this.host = host;
    this.view = new View(() => this.template(), {
      follows: [
        (changed) => boatProfiles.onChange(changed),
        (changed) => photoStore.onChange(changed),
        host.sharing.follow(() => this.boat?.id ?? null),
      ],
    });
    this.view.root.className = "qm-settings";
    this.view.close();
    // Closing the task forgets the boat, so a late change of profile or photos finds nothing to
    // draw.
    host.tasks.onClose(TASK, () => {
      this.boat = null;
      this.view.close();
    });
  }

  open(id: string, name: string, options: TaskOptions): void {
    // Boat and options are set before the view opens, because the template reads both and would
    // draw nothing without a boat.
    this.boat = { id, name };
    this.options = options;
    this.status.clear();
    this.view.open();
    this.host.tasks.open(TASK, name, [this.view.root], { ...options, surface: "sheet" });
    // Not awaited: the page opens at once with the line for the state so far, and a change in
    // boatProfiles draws it again.
    void boatProfiles.read(id);
  }

  private template(): unknown {
    const { boat, host, status } = this;
    if (!boat) return nothing;
    const { id, name } = boat;
    const state = boatProfiles.state(id);
    // Whatever is neither "ok" nor "reading" counts as a failed reading and gets the retry button,
    // which starts the same read as open().
    if (state !== "ok") {
      return html`<p class="qm-line" role="status">
        ${t(state === "reading" ? "boatPage.card.reading" : "boatPage.card.readFailed", { boat: name })}
        <button type="button" class="qm-link" ?hidden=${state === "reading"} @click=${() => boatProfiles.read(id)}>
          ${t("boatPage.retry")}
        </button>
      </p>`;
    }
    const profile = boatProfiles.profile(id);
    // A known status decides alone: with editor false she can't be changed, even if isOthers says
    // she isn't another's. Without a status the device's own knowledge counts, so a boat of a crew
    // that was left stays locked and an own boat stays open.
    const mayEdit = host.sharing.of(id).status?.editor ?? !host.isOthers(id);
    const photos = subjectPhotos({
      subject: { kind: "boat", vessel: id },
      title: t("boatPage.photos", { name }),
      known: () => boatProfiles.profile(id)?.photos ?? [],
      readAgain: () => boatProfiles.changed(id),
      add: { title: t("boatPage.edit.addPhoto"), lead: t("boatPage.edit.addPhotoLead") },
    });
    const { options } = this;
    // Coming back from the preview opens this page anew with the same options, so its own way back
    // isn't lost.
    const back = () => this.open(id, name, options);
    // The text is set as defaultValue, not value: once the user has typed, a redraw by a status or
    // a new photo leaves the typed words alone.
    return html`
      ${mayEdit ? photos : html`<p class="qm-line">${t("boatPage.edit.ownerOnly")}</p>`}
      <form class="qm-settings" @submit=${(event: SubmitEvent) => this.save(event)}>
        <label class="qm-field">
          ${t("boatPage.about")}
          <textarea
            class="qm-input"
            name="about"
            rows="4"
            maxlength=${ABOUT_MAX}
            placeholder=${t("boatPage.edit.aboutPlaceholder")}
            ?disabled=${!mayEdit}
            .defaultValue=${profile?.about ?? ""}
          ></textarea>
        </label>
        ${status.line()}
        <div class="qm-actions" ?hidden=${!mayEdit}>
          <button class="qm-button primary" ?disabled=${status.busy}>${t("account.profile.save")}</button>
        </div>
      </form>
      <button type="button" class="qm-row" @click=${() => host.preview(boat, { back, backFrom: name })}>
        <span class="qm-person">${t("boatPage.card.openProfile")}</span>${icon("next")}
      </button>
    `;
  }

  private async save(event: SubmitEvent): Promise<void> {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    const { boat } = this;
    if (!boat || !(event.target instanceof HTMLFormElement)) return;
    // An emptied field gives "", which is sent like any other text and so clears what was there.
    // Spaces and line breaks at both ends go: " Old ketch " is sent as "Old ketch".
    const about = String(new FormData(event.target).get("about") ?? "").trim();
    const words = { doing: t("account.login.sending"), failed: t("social.boat.aboutNotSaved") };
    await runAction(this.status, words, () => this.host.saveAbout(boat.id, about));
  }
}
