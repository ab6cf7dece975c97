// A row of the lists "Nearby" and "Following": its picture, its name and a line.
import { html } from "lit-html";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { andList, t } from "../../../src/i18n/index.ts";
import { logEntryTitle } from "../../../src/social/logbookEntry.ts";
import { compassPoint, fmtRange } from "../../../src/units.ts";
import { boatFace } from "../../elements/photos/boatFace.ts";
import { face } from "../../elements/photos/face.ts";
import { postDot } from "../../elements/postDot.ts";
import type { Away, FeedItem } from "../../model/social/feedItem.ts";
import { dateHere } from "../../model/timeHere.ts";
import { postKindWord } from "../posts/postWords.ts";

/**
 * Turns a feed item into a button with a picture, a name and a line of facts. wordsOf() picks
 * these by the item's kind, and feedRow() puts them into markup. A fact that is not known stays in
 * the list as null; feedRow() drops such parts before it joins the rest with dots, so the kinds
 * need not care about separators.
 */
export interface FeedRowFacts {
  /** Of "Nearby"; in "Following" an entry does not tell how far away it was written. */
  readonly isNearby: boolean;
  readonly nowMs: number;
  /** The id of a person's face. */
  readonly personPhoto: (id: string) => string | null;
}

interface Words {
  readonly picture: unknown;
  readonly name: string;
  readonly parts: readonly (string | null)[];
}

/**
 * A missing distance stays null and falls out of the line. trim() takes away the space should one
 * side be empty.
 */
const awayText = (away: Away | null): string | null =>
  away && `${fmtRange(away.distM)} ${compassPoint(away.bearing, 8)}`.trim();

/** `seenAt`: null while she is live. */
const seenText = (seenAt: number | null, nowMs: number): string => {
  if (seenAt === null) return t("social.page.feed.live");
  // A time of sighting ahead of this clock counts as no time ago, not as a negative age. The
  // division turns milliseconds into seconds: 90,000 become 90.
  const time = durationText(Math.max(0, nowMs - seenAt) / 1000);
  return t("social.page.feed.lastSeen", { age: t("format.ago", { time }) });
};

/**
 * Null rather than "0 comments", so the part vanishes from the line.
 */
const commentsText = (n: number): string | null => (n > 0 ? t("social.page.feed.comments", { n }) : null);

/**
 * Each test on the kind narrows the type of the item; what is left after three of them carries a
 * post.
 */
function wordsOf(item: FeedItem, { isNearby, nowMs, personPhoto }: FeedRowFacts): Words {
  const { away } = item;
  if (item.kind === "boat") {
    const { cover, name, mark, seenAt } = item.boat;
    const parts = [mark && t(`sharing.nearby.${mark}`), seenText(seenAt, nowMs), awayText(away)];
    return { picture: boatFace(cover), name, parts };
  }
  if (item.kind === "aboard") {
    const { cover, name, people, live, fixedAt } = item.boat;
    // A person without a name adds nothing to the list. Two people of whom one is nameless give
    // one name, and if nobody has one the whole part is left out.
    const named = people.flatMap((person) => person.name ?? []);
    const aboard = named.length > 0 ? t("social.page.feed.aboard", { name: andList(named) }) : null;
    // seenText() takes null as live, so the time of the last fix is passed on only when the boat
    // is not live.
    const parts = [aboard, seenText(live ? null : fixedAt, nowMs), awayText(away)];
    return { picture: boatFace(cover), name: name ?? t("sharing.boat"), parts };
  }
  if (item.kind === "entry") {
    const { entry } = item;
    const { author, boat, photos, postedAt, comments } = entry;
    // The entry's first photo goes before its author's face; without either, face() still gets the
    // name, or an empty one.
    const photo = photos[0] ?? personPhoto(author.id);
    const parts = [
      ...[t("social.page.feed.log"), author.name, boat && t("social.page.feed.aboardBoat", { boat })],
      ...[dateHere(postedAt, nowMs), isNearby ? awayText(away) : null, commentsText(comments)],
    ];
    return { picture: face(photo, author.name ?? "", { large: true }), name: logEntryTitle(entry), parts };
  }
  const { post } = item;
  const { photo, title, author, createdAt, comments, kind } = post;
  const parts = [
    ...[postKindWord(post), author?.name ?? null, dateHere(createdAt, nowMs)],
    ...[awayText(away), commentsText(comments)],
  ];
  // A post without a photo gets the dot of its kind instead of a face.
  return { picture: photo ? face(photo, title, { large: true }) : postDot(kind), name: title, parts };
}

/**
 * An item of the kind "aboard" is marked as a boat, so rules written for data-kind "boat" hold for
 * both. The filter removes empty strings as well as nulls.
 */
export function feedRow(item: FeedItem, facts: FeedRowFacts, open: () => void): unknown {
  const { picture, name, parts } = wordsOf(item, facts);
  return html`<li>
    <button type="button" class="qm-row" data-kind=${item.kind === "aboard" ? "boat" : item.kind} @click=${open}>
      ${picture}
      <span class="qm-person"><strong>${name}</strong><span class="qm-hint">${parts.filter(Boolean).join(" · ")}</span></span>
    </button>
  </li>`;
}
