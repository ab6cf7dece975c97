// The page of the sailors whom the account follows, and where their boats are.
import { html, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { personRow } from "../../elements/photos/personRow.ts";
import { readLine } from "../../elements/readLine.ts";
import type { FollowsService } from "../../model/friends/followsService.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { followedLine } from "./aboardLine.ts";

/**
 * `follows` holds the people, their number and the state of the reading; the page itself keeps
 * nothing.
 */
export interface FollowingPageHost {
  readonly follows: FollowsService;
  /** This device. */
  readonly here: () => LatLon | null;
  /**
   * Gets the name that the row shows along with the id.
   */
  readonly openPerson: (id: string, name: string) => void;
}

/**
 * Reads `follows` and `here` again at each drawing, so the page has no state to keep in step. A
 * change in `follows` brings a new drawing; a move of this device alone does not, and the
 * distances then wait for the next one.
 */
export function followingPage({ follows, here, openPerson }: FollowingPageHost): MenuPage {
  const template = (): TemplateResult => {
    const { people, peopleState } = follows;
    // Taken once per drawing, so that the ages in all rows are measured from the same moment.
    const now = Date.now();
    const words = {
      reading: t("social.following.reading"),
      failed: t("social.following.readFailed"),
      none: t("social.following.none"),
    };
    return html`
      <p class="qm-hint">${t("social.following.lead")}</p>
      <ul class="qm-rows">
        ${repeat(
          people,
          ({ id }) => id,
          (person) => {
            const { id, name, photo } = person;
            const sub = followedLine(person, here(), now);
            return html`<li>${personRow({ name, photo, sub, open: () => openPerson(id, name) })}</li>`;
          },
        )}
      </ul>
      ${readLine(peopleState, people.length, words, () => void follows.readPeople())}
    `;
  };
  return {
    ...{ name: "following", under: "profile", icon: "star", titleKey: "social.following.title" },
    // Uses `count` and not the length of `people`, since the people are read when the page opens
    // and the summary may be wanted before that.
    summary: () =>
      follows.count === 0 ? t("posts.person.followingNone") : t("posts.person.followingCount", { n: follows.count }),
    template,
    follows: [(changed) => follows.subscribe(changed)],
    // The same reading that the note below the list offers as a new try.
    opened: () => void follows.readPeople(),
  };
}
