// Somebody as others see them: face, words, photos, the ways to reach them, and what to do about them.
import { html, nothing } from "lit-html";
import { type ContactAction, contactLinks } from "../../../src/account/contactLinks.ts";
import type { ContactMethod } from "../../../src/contacts.ts";
import { t } from "../../../src/i18n/index.ts";
import { featureOn } from "../../backend/buildSettings.ts";
import { type Dialog, openDialog } from "../../elements/dialogs.ts";
import { face } from "../../elements/photos/face.ts";
import { photoStrip } from "../../elements/photos/photoTile.ts";
import { openPhotoViewer } from "../../elements/photos/photoViewer.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { profileCards } from "../../model/account/profileCards.ts";
import { logReads } from "../../model/social/logReads.ts";
import { photoTags } from "../../model/social/photoTags.ts";
import { RelationControls, type RelationServices } from "../friends/relationControls.ts";
import { logSection } from "../log/logSection.ts";
import { photosOfSection } from "../photoTags/taggedPhotos.ts";
import { blockPersonDialog, reportContent } from "./reportContent.ts";
import "./social.css";

/**
 * Shows a person in a dialog, put together from three shared stores: the profile card, the photo
 * tags and the log. The content is computed anew from those stores at each draw, so any change in
 * them needs only a redraw. Opening subscribes to the stores, sets up the relation controls, opens
 * the dialog and only then starts the reads; closing undoes the subscriptions and the controls.
 * Actions that lead elsewhere on the page close the card first.
 */
export interface ShownPerson {
  readonly id: string;
  /** As the screen that it was opened from knows it. */
  readonly name: string;
  /** Of who sails in the same crew. */
  readonly contacts: () => readonly ContactMethod[];
  /** Opens the conversation with the person. */
  readonly message?: () => void;
  /** Friends and follows, for anybody but the user. */
  readonly relation?: RelationServices;
  /** Some device of this person is in the own crew. */
  readonly isAboard: () => boolean;
  readonly call: () => void;
  readonly openBoat: (id: string, name: string) => void;
  /** Opens an entry of a log. */
  readonly openEntry: (id: string) => void;
  /** The name of the boat that both are aboard: there they go on seeing each other. */
  readonly sharedBoat: () => string | null;
}

/** Shown of the log at once, and with each "More". */
const ENTRIES = 3;

export function openPersonCard({
  id,
  name: given,
  contacts,
  message,
  isAboard,
  call,
  sharedBoat,
  relation,
  openBoat,
  openEntry,
}: ShownPerson): void {
  // A function, since the card may arrive or change while the dialog is open. The profile's own
  // name wins, then the one given by the caller, then a general word: a profile name of "  " trims
  // to "" and gives way to the given one.
  const name = () => profileCards.card(id)?.name?.trim() || given || t("social.news.aSailor");
  const isOwn = accountStore.snapshot.user?.id === id;
  const person = { person: id };
  // Grows by ENTRIES with each "More": 3, then 6, then 9. It lives as long as this dialog, so a
  // card opened again starts at 3.
  let entriesShown = ENTRIES;
  let state: "reading" | "ready" | "failed" = "reading";
  const read = async () => {
    state = "reading";
    const card = await profileCards.read(id);
    // Only the answer "failed" counts as a failure. Any other one makes the state ready, even if
    // the store then holds no card for this person.
    state = card === "failed" ? "failed" : "ready";
    dialog.view.draw();
  };
  const line = () => {
    // A card that the store already holds is shown without this line, also while it is being read
    // again or when that read has failed.
    if (profileCards.card(id) || state === "ready") return nothing;
    if (state === "reading")
      return html`<p class="qm-line" role="status">${t("posts.person.reading", { name: name() })}</p>`;
    return html`<p class="qm-line" role="status">
      ${t("posts.person.readFailed", { name: name() })}
      <button type="button" class="qm-link" @click=${read}>${t("posts.person.retry")}</button>
    </p>`;
  };
  // Only a photo given as a string can be reported, because that string is the id that goes into
  // the report. The user's own photos get no such button.
  const reportPhoto = (photo: unknown) =>
    typeof photo === "string" && !isOwn
      ? html`<button
          type="button"
          class="qm-button"
          @click=${() =>
            reportContent("photo", photo, t("posts.photos.thisPhoto"), { person: { userId: id, name: name() } })}
        >
          ${t("posts.photos.report")}
        </button>`
      : nothing;
  const report = () => reportContent("person", id, name(), { person: { userId: id, name: name() } });
  const block = async () => {
    // Blocking asks in a dialog of its own. This card closes only when the person was really
    // blocked; giving up there leaves it open.
    if (await blockPersonDialog(id, name(), sharedBoat())) dialog.close();
  };
  /** What stands on the page lies under this card. */
  const leaveTo = (open: () => void) => {
    dialog.close();
    open();
  };
  // The button for this is drawn only where message was given; the optional call merely satisfies
  // the type.
  const write = () => leaveTo(() => message?.());
  const callNow = () => leaveTo(call);
  const content = () => {
    const card = profileCards.card(id);
    const photos = card?.photos ?? [];
    const { aboard } = card ?? {};
    // No card, no boat and a boat with an empty name all end in the same way: nothing beside the
    // face.
    const sub = aboard?.name
      ? html`<button type="button" class="qm-link" @click=${() => leaveTo(() => openBoat(aboard.vesselId, aboard.name))}>
          ${t("posts.person.aboard", { boat: aboard.name })}
        </button>`
      : nothing;
    const openThere = (entry: string) => leaveTo(() => openEntry(entry));
    // The store may have nothing yet for this person; the section is then filled by the redraw
    // that follows the store's change. An entry opened from a tagged photo leaves this card like
    // one opened from the log.
    const tagged = photosOfSection(photoTags.photosOf(person), name(), openThere);
    const more = () => {
      entriesShown += ENTRIES;
      dialog.view.draw();
    };
    // A log that hasn't been read is passed as an empty list, so logSection can't tell it from a
    // log without entries.
    const log = logSection({
      ...{ entries: logReads.log(person) ?? [], of: "person", shown: entriesShown, more },
      open: (entry) => openThere(entry.id),
    });
    const view = (start: number) =>
      openPhotoViewer({
        title: t("posts.person.photos", { name: name() }),
        start,
        // Passed as a function so that the viewer can ask for the photos again instead of holding
        // on to the list of this draw.
        photos: () => profileCards.card(id)?.photos ?? [],
        foot: reportPhoto,
      });
    // Calling is offered for somebody else if either source allows it: a device of theirs in the
    // own crew, or canCall on the card. While the card is missing, only the first can. One contact
    // method may yield several buttons or none, hence flatMap.
    return html`
      <div class="qm-row">${face(photos[0] ?? null, name(), { large: true })}<span class="qm-person">${sub}</span></div>
      ${card?.about ? html`<p class="qm-words">${card.about}</p>` : nothing} ${photoStrip(photos, view)} ${line()}
      ${controls?.template() ?? nothing}
      <div class="qm-contact-links">
        ${message ? html`<button type="button" class="qm-button" @click=${write}>${t("posts.person.message")}</button>` : nothing}
        ${
          !isOwn && (isAboard() || card?.canCall)
            ? html`<button type="button" class="qm-button" @click=${callNow}>${t("calls.quillomarnCall")}</button>`
            : nothing
        }
        ${contacts().flatMap(contactLinks).map(contactButton)}
      </div>
      ${tagged} ${log}
      <div class="qm-actions">
        ${
          isOwn
            ? nothing
            : html`<button type="button" class="qm-button" @click=${report}>${t("posts.person.report")}</button>
                <button type="button" class="qm-button danger" @click=${block}>${t("posts.person.block")}</button>`
        }
        <button type="button" class="qm-button primary" data-focus @click=${() => dialog.close()}>
          ${t("posts.photos.close")}
        </button>
      </div>
    `;
  };
  // Each source gives back its own release function. These callbacks reach for dialog, which is
  // declared further down, so no source may call back while it is being subscribed to.
  const releases = [profileCards, photoTags, logReads].map((source) => source.onChange(() => dialog.view.draw()));
  // Without the releases the stores would go on holding this closure and redrawing a dialog that
  // is closed, one more for each card opened.
  const closed = () => {
    for (const release of releases) release();
    controls?.close();
  };
  // The content reads controls, so this has to be set before openDialog can draw for the first
  // time. It is null where the caller gave no relation, and the parts that use it then do nothing.
  const controls = relation ? new RelationControls(relation, id, name, () => dialog.view.draw()) : null;
  const dialog: Dialog = openDialog({ title: name, content, closed });
  // The reads come last because what they bring redraws the dialog, which must exist by then. They
  // don't wait for each other: each part of the card appears when its own data is there.
  void read();
  // With a feature switched off its store isn't asked, and the section draws from whatever the
  // store already holds.
  if (featureOn("photoTags")) void photoTags.readPhotosOf(person);
  if (featureOn("logEntries")) void logReads.readLog(person);
  controls?.read();
}

/**
 * An action either carries an address and becomes a link in a new tab, or carries text and becomes
 * a button that copies it.
 */
function contactButton(action: ContactAction): unknown {
  if ("href" in action) {
    return html`<a class="qm-button" href=${action.href} target="_blank" rel="noopener noreferrer">${action.word}</a>`;
  }
  // The browser may refuse access to the clipboard; the catch turns that into a warning instead of
  // an unhandled rejection.
  const copy = () => navigator.clipboard.writeText(action.copy).catch((error) => console.warn("not copied:", error));
  return html`<button type="button" class="qm-button" @click=${copy}>${action.word}</button>`;
}
