// Who is or was aboard a boat, each to be opened.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../../src/i18n/index.ts";
import type { BoatPerson } from "../../../../src/social/boatProfile.ts";
import { face } from "../../../elements/photos/face.ts";
import "./boatCard.css";

/**
 * Draws a section with the people aboard a boat: a button for each person with a face, a name and
 * perhaps a mark, then the names of those who have nothing else as one plain line. It keeps no
 * state; the caller supplies the marks and what a press does.
 */
export interface PeopleAboard {
  readonly label: string;
  readonly people: readonly BoatPerson[];
  /** Those who have nothing but a name. */
  readonly crew?: readonly string[];
  readonly markOf: (person: string) => "friend" | "following" | null;
  readonly open: (person: BoatPerson) => void;
}

const MARKS = { friend: "boatPage.card.markFriend", following: "boatPage.card.markFollowing" } as const;

/**
 * A missing name and one of blanks alone both fall through to the general word, because the
 * trimmed text "" is falsy.
 */
export const personName = ({ name }: BoatPerson): string => name?.trim() || t("social.news.aSailor");

/** Nothing where nobody is. */
export function peopleAboard({ label, people, crew = [], markOf, open }: PeopleAboard): unknown {
  if (people.length + crew.length === 0) return nothing;
  const chip = (person: BoatPerson) => {
    const mark = markOf(person.id);
    return html`<li>
      <button type="button" class="qm-boat-person" @click=${() => open(person)}>
        ${face(person.photo, personName(person))}
        <span>${personName(person)}${mark ? html`<span class="qm-hint">${t(MARKS[mark])}</span>` : nothing}</span>
      </button>
    </li>`;
  };
  // The ids are the keys by which lit matches people to list items between draws, so an id may
  // occur only once in people.
  return html`<section>
    <h3>${label}</h3>
    <ul class="qm-boat-people">
      ${repeat(people, ({ id }) => id, chip)}
    </ul>
    ${crew.length > 0 ? html`<p class="qm-line">${crew.join(", ")}</p>` : nothing}
  </section>`;
}
