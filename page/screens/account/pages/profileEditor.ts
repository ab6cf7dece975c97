// The page of the own name, words and photos, as other sailors see them.

import { html, nothing, type TemplateResult } from "lit-html";
import { t } from "../../../../src/i18n/index.ts";
import { Listeners } from "../../../../storage/listeners.ts";
import { runAction, StatusLine } from "../../../elements/statusLine.ts";
import type { AccountStore } from "../../../model/account/accountStore.ts";
import { profileCards } from "../../../model/account/profileCards.ts";
import type { ProfileEdits, ProfileField } from "../../../model/account/profileEdits.ts";
import type { ProfileHandle } from "../../../model/account/profileHandle.ts";
import { photoStore } from "../../../model/photos/photoStore.ts";
import type { MenuPage } from "../../settings/menuPages.ts";
import { subjectPhotos } from "../../social/subjectPhotos.ts";

/** What of the edit the account does not have yet. */
export const waitingLine = (edits: ProfileEdits, part: "profile" | "contacts"): TemplateResult =>
  html`<p class="qm-status" role="status">${edits.waitsFor(part) ? t("account.profile.kept") : nothing}</p>`;

const NAME_MAX = 60;
const ABOUT_MAX = 2000;

/**
 * Shows the profile in a form whose fields hold the typed text themselves; there is no draft as
 * for the contacts. `save` reads the fields, compares them with the account and sends only what
 * differs: the handle through `handle`, name and words through `edits`. The photos stand outside
 * the form and do not wait for its button.
 */
export class ProfileEditor {
  private readonly account: AccountStore;
  private readonly edits: ProfileEdits;
  private readonly handle: ProfileHandle;
  private readonly status = new StatusLine(() => this.changed.tell());
  private readonly changed = new Listeners<void>();

  constructor(account: AccountStore, edits: ProfileEdits, handle: ProfileHandle) {
    this.account = account;
    this.edits = edits;
    this.handle = handle;
  }

  get menuPage(): MenuPage {
    return {
      ...{ name: "edit-profile", under: "profile", icon: "person", titleKey: "posts.person.edit" },
      summary: () => "",
      template: () => this.template(),
      follows: [
        (changed) => this.account.subscribe(changed),
        (changed) => this.edits.onChange(changed),
        (changed) => this.handle.onChange(changed),
        (changed) => profileCards.onChange(changed),
        (changed) => photoStore.onChange(changed),
        (changed) => this.changed.add(changed),
      ],
      // Another device may have changed the photos.
      opened: () => {
        void profileCards.read(this.account.snapshot.user?.id ?? "");
        void this.handle.read();
      },
      left: () => this.status.clear(),
    };
  }

  private template(): TemplateResult {
    const { profile, user } = this.account.snapshot;
    // Both are needed: the profile fills the fields and the user's id finds the photos. Without
    // either there is no form, and so nothing to save.
    if (!profile || !user) return html`<p class="qm-line">${t("account.contacts.notRead")}</p>`;
    const photos = subjectPhotos({
      subject: { kind: "person" },
      title: t("posts.person.photos", { name: profile.display_name ?? "" }),
      // Given as functions, so the photos are looked up on the current card when asked for, and
      // can be read again for the same user.
      known: () => profileCards.card(user.id)?.photos ?? [],
      readAgain: () => profileCards.read(user.id),
      add: { title: t("account.profile.addPhoto"), lead: t("account.profile.addPhotoLead") },
    });
    // The fields are bound to `defaultValue`, so the many sources that redraw this page do not
    // overwrite what is being typed. Their `name` attributes are what `save` looks them up by and
    // must match it.
    return html`${photos}<form class="qm-settings" @submit=${(event: SubmitEvent) => this.save(event)}>
      <label class="qm-field">
        ${this.label("account.name", "display_name")}
        <input
          class="qm-input"
          name="display_name"
          maxlength=${NAME_MAX}
          autocomplete="name"
          .defaultValue=${profile.display_name ?? ""}
        />
      </label>
      <label class="qm-field">
        ${this.label("account.about", "bio")}
        <textarea
          class="qm-input"
          name="bio"
          rows="4"
          maxlength=${ABOUT_MAX}
          placeholder=${t("account.profile.aboutPlaceholder")}
          .defaultValue=${profile.bio ?? ""}
        ></textarea>
      </label>
      <p class="qm-hint">${t("account.profile.seen")}</p>
      <label class="qm-field" ?hidden=${this.handle.value === undefined}>
        ${t("account.profile.link")}
        <input
          class="qm-input"
          name="handle"
          maxlength="30"
          autocomplete="off"
          autocapitalize="none"
          spellcheck="false"
          .defaultValue=${this.handle.value ?? ""}
        />
      </label>
      ${this.status.line()} ${waitingLine(this.edits, "profile")}
      <div class="qm-actions">
        <button class="qm-button primary" ?disabled=${this.status.busy}>${t("account.profile.save")}</button>
      </div>
    </form>`;
  }

  /** With a word for a change that the account does not have yet. */
  private label(key: "account.name" | "account.about", field: ProfileField): string {
    return this.edits.waitsForField(field) ? `${t(key)} · ${t("account.waiting")}` : t(key);
  }

  /**
   * Saves in two steps, the handle first. If that is refused, name and words are not sent and the
   * refusal is shown; if the handle is accepted and the edit fails afterwards, the new handle
   * stays.
   */
  private async save(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    if (!(event.target instanceof HTMLFormElement)) return;
    const typed = new FormData(event.target);
    const { profile: now } = this.account.snapshot;
    // Gives an empty object for an unchanged field, so the spread below leaves it out. A missing
    // bio and a typed "  " both count as "" and send nothing, while clearing "Hello" sends an
    // empty bio.
    const field = (name: "display_name" | "bio") => {
      const words = String(typed.get(name) ?? "").trim();
      return words === (now?.[name] ?? "") ? {} : { [name]: words };
    };
    const profile = { ...field("display_name"), ...field("bio") };
    const words = { doing: t("account.login.sending"), failed: t("account.failed") };
    // Put into one form before comparing: " Ann " becomes "ann", which is no change if the handle
    // is "ann" already.
    const handle = String(typed.get("handle") ?? "")
      .trim()
      .toLowerCase();
    await runAction(this.status, words, async () => {
      // A blank field leaves the handle as it is, so it cannot be removed here. This also covers a
      // handle that is not known yet: its hidden field is still part of the form and comes out
      // blank.
      if (handle !== "" && handle !== this.handle.value) {
        const outcome = await this.handle.set(handle);
        if (!outcome.ok) return outcome;
      }
      // With name and words unchanged there is nothing to edit, but the user still gets the word
      // that it is saved, for instance after changing only the handle.
      return Object.keys(profile).length === 0
        ? { ok: true, message: t("account.profile.saved") }
        : this.edits.edit({ profile });
    });
  }
}
