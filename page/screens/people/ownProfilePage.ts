// The user's own profile, as others see it, with the ways to the user's other pages.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { openPhotoViewer } from "../../elements/photos/photoViewer.ts";
import type { Follow } from "../../elements/view.ts";
import type { AccountStore } from "../../model/account/accountStore.ts";
import { profileCards } from "../../model/account/profileCards.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import { logReads } from "../../model/social/logReads.ts";
import { logWrites } from "../../model/social/logWrites.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { personHead } from "./personHead.ts";
import { followSections, PersonSections, type SectionsHost } from "./personSections.ts";
import "./people.css";

/**
 * Presents the signed-in user's own profile as a menu page, with an edit button, the rows that the
 * menu passes in and the sections on their sailing. Name and bio come from the account's snapshot
 * and the photos from the profile card merged with the photo store. Opening starts the reads and
 * begins to watch the unsent log writes; leaving ends that watch. The results reach the screen
 * through the stores listed in follows, not through the reads themselves.
 */
export interface OwnProfileHost extends SectionsHost {
  readonly account: AccountStore;
  /** The boat that this device is aboard. */
  readonly aboard: () => { readonly id: string; readonly name: string } | null;
  readonly followBoats: Follow;
  readonly edit: () => void;
}

const LEADS_TO = [
  ...["friends", "following", "your-posts", "your-places", "notifications", "sharing"],
  ...["blocked-people", "flotillas"],
];

export class OwnProfilePage {
  private readonly host: OwnProfileHost;
  private readonly changes = new Listeners<void>();
  private readonly sections: PersonSections;
  /**
   * The number of unsent log writes when last looked at; a smaller number later means that some
   * have gone out.
   */
  private waiting = 0;
  /**
   * Does nothing at first, so that opened and left can call it before there is a subscription.
   */
  private endSending = () => {};

  constructor(host: OwnProfileHost) {
    this.host = host;
    // The sections cannot draw the page themselves; they tell these listeners, which follows hands
    // on to the menu.
    this.sections = new PersonSections(host, () => this.changes.tell());
  }

  get menuPage(): MenuPage {
    const { account, followBoats } = this.host;
    return {
      ...{ name: "profile", under: "account", icon: "person", titleKey: "account.profile.title", leadsTo: LEADS_TO },
      title: () => this.name || t("account.profile.title"),
      summary: () => account.snapshot.profile?.bio ?? "",
      template: (rows) => this.template(rows),
      follows: [
        (changed) => account.subscribe(changed),
        (changed) => profileCards.onChange(changed),
        (changed) => photoStore.onChange(changed),
        (changed) => this.changes.add(changed),
        followBoats,
        ...followSections,
      ],
      opened: () => {
        const own = this.id;
        // With nobody signed in there is nothing to read or to watch, and the template shows a
        // line saying so.
        if (own === null) return;
        void profileCards.read(own);
        this.sections.read(own);
        // Counted before the subscription starts, so that the first change is compared with the
        // queue as it stood at the opening.
        this.waiting = logWrites.unsent.length;
        // Ends the watch of an earlier opening, so that one arrival does not read the log twice.
        this.endSending();
        this.endSending = logWrites.onChange(() => this.sendingChanged());
      },
      left: () => this.endSending(),
    };
  }

  private get id(): string | null {
    return this.host.account.snapshot.user?.id ?? null;
  }

  /**
   * Empty without a profile, and also for a name of nothing but spaces; the page's title then
   * falls back to a general one.
   */
  private get name(): string {
    return this.host.account.snapshot.profile?.display_name?.trim() ?? "";
  }

  /** Of what has gone the backend tells now. */
  private sendingChanged(): void {
    const { length } = logWrites.unsent;
    const hasArrived = length < this.waiting;
    // Kept up when the number grows as well. With 0 at the opening, a new write makes it 1, and
    // its sending brings 0, which is below 1 and so reads the log. Had it stayed at 0, that
    // arrival would go unnoticed.
    this.waiting = length;
    if (hasArrived && this.id !== null) void logReads.readLog({ person: this.id });
  }

  private template(rows: unknown) {
    const { host, id, name } = this;
    if (id === null) return html`<p class="qm-line">${t("account.contacts.notRead")}</p>`;
    // A function, so that the viewer can ask for the photos as they stand at that time instead of
    // holding a list from this draw.
    const photos = () => photoStore.merged({ kind: "person" }, profileCards.card(id)?.photos ?? []);
    const title = t("posts.person.photos", { name });
    const boat = host.aboard();
    const open = () => boat && host.openBoat(boat.id, boat.name);
    const person = { id, name, isOwn: true };
    return html`
      ${this.sections.map(person)}
      ${personHead({
        ...{ name, photos: photos(), about: host.account.snapshot.profile?.bio ?? null },
        aboard: boat && { name: boat.name, isFriend: true, open },
        viewPhotos: () => openPhotoViewer({ title, photos }),
      })}
      <p class="qm-hint">${t("posts.person.ownNote")}</p>
      <div class="qm-actions">
        <button type="button" class="qm-button" @click=${host.edit}>${t("posts.person.edit")}</button>
      </div>
      ${rows} ${this.sections.template(person)}
    `;
  }
}
