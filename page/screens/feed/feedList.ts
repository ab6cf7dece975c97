// The list at the end of the Social page: what is nearby, or what followed people wrote.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { fixed, t } from "../../../src/i18n/index.ts";
import { isSeenBy } from "../../../src/social/sharingRules.ts";
import type { ShareLine } from "../../../src/social/sharingStatus.ts";
import { boatWords } from "../../../src/social/sharingWords.ts";
import { LABEL, M_PER, M_PER_NM, units } from "../../../src/units.ts";
import { segments } from "../../elements/segments.ts";
import type { FeedItem } from "../../model/social/feedItem.ts";
import type { NearbyState } from "../../model/social/nearbyFeed.ts";
import { feedRow } from "./feedRow.ts";

/**
 * Draws a feed in one of two modes and lets it grow as its end comes into sight. Each drawing
 * reads the items from the host, notes how many there are and cuts the list at count. When the end
 * is reached, more() compares the two numbers: rows already read are uncovered first, and after
 * that the "following" mode asks the host for older ones. The list does not redraw itself but
 * calls changed(), and its owner must then draw template() again.
 */
export const RANGES_NM = [5, 10, 25, 50] as const;
/** Rows that are drawn, and how many more at the end of the list. */
const ROWS = 20;

type FeedMode = "nearby" | "following";

export interface FollowingState {
  readonly items: readonly FeedItem[];
  readonly failed: boolean;
  readonly answered: boolean;
  /** The account follows somebody, or has friends. */
  readonly anyone: boolean;
}

/**
 * The state comes through functions, so a drawing gets what holds at that moment. Some of them are
 * taken off the host before they are called, as in ranges(), so they must not depend on it as
 * their "this".
 */
export interface FeedHost {
  readonly nearby: () => NearbyState;
  /** Null where nobody can be followed. */
  readonly following: (() => FollowingState) | null;
  readonly retryNearby: () => void;
  readonly retryFollowing: () => void;
  /** The end of what was read is in sight. */
  readonly olderFollowing: () => void;
  readonly rangeNm: () => number;
  readonly setRange: (nm: number) => void;
  readonly ownBoat: () => { readonly name: string; readonly state: ShareLine } | null;
  readonly personPhoto: (id: string) => string | null;
  readonly open: (item: FeedItem) => void;
}

export class FeedList {
  private readonly host: FeedHost;
  private readonly changed: () => void;
  private mode: FeedMode = "nearby";
  private count = ROWS;
  /**
   * The length of the uncut list at the last drawing. more() runs outside a drawing and has no
   * items of its own to count.
   */
  private shown = 0;
  /** Once it comes into sight, more rows are drawn. */
  private readonly end = document.createElement("div");
  private readonly watcher: IntersectionObserver;

  constructor(host: FeedHost, changed: () => void) {
    this.host = host;
    this.changed = changed;
    this.watcher = new IntersectionObserver((entries) => {
      // Several changes may arrive in one batch; the last entry tells how things stand now.
      if (entries.at(-1)?.isIntersecting) this.more();
    });
    this.watcher.observe(this.end);
  }

  template(): unknown {
    const { host } = this;
    const isNearby = this.mode === "nearby";
    const nearby = isNearby ? host.nearby() : null;
    const following = isNearby ? null : (host.following?.() ?? null);
    const items = nearby?.items ?? following?.items ?? [];
    const facts = { isNearby, nowMs: Date.now(), personPhoto: host.personPhoto };
    this.shown = items.length;
    // Rows are keyed by kind and id together, so two items of different kinds with the same id
    // stay apart. The same end element is put in at each drawing, which keeps the observer's
    // target alive.
    return html`<section class="qm-feed">
      ${host.following ? this.modes() : html`<h3>${t("social.page.nearby")}</h3>`} ${isNearby ? this.ranges() : nothing}
      ${nearby ? this.nearbyLine(nearby) : following ? this.followingLine(following) : nothing}
      <ul class="qm-rows">
        ${repeat(
          items.slice(0, this.count),
          ({ kind, id }) => `${kind} ${id}`,
          (item) => feedRow(item, facts, () => host.open(item)),
        )}
      </ul>
      ${this.end}
    </section>`;
  }

  private more(): void {
    // With 45 items the count goes from 20 to 40 to 60; at 60 nothing is cut any more. From then
    // on "nearby" stops here, and "following" asks for older items.
    const isCut = this.shown > this.count;
    if (isCut) {
      this.count += ROWS;
      this.changed();
    } else if (this.mode === "following") this.host.olderFollowing();
    else return;
    // Where the new rows leave the end in sight, it is told once more.
    this.watcher.unobserve(this.end);
    // An observer reports a target anew once it is observed again, even if it never left the
    // sight. After older items were asked for this waits a second, otherwise an end that stays in
    // sight would ask again at once.
    if (isCut) this.watcher.observe(this.end);
    else setTimeout(() => this.watcher.observe(this.end), 1000);
  }

  private modes(): unknown {
    const choices = [
      { value: "nearby", words: t("social.page.nearby") },
      { value: "following", words: t("social.page.following") },
    ] as const;
    return segments<FeedMode>(t("social.page.feedFrom"), choices, this.mode, (mode) => {
      this.mode = mode;
      // The other list starts with its first 20 rows, however far this one had grown.
      this.count = ROWS;
      this.changed();
    });
  }

  private ranges(): unknown {
    const { rangeNm, setRange } = this.host;
    // Widening nm to number lets the choices take the plain number of rangeNm() and hand one to
    // setRange().
    const choices = RANGES_NM.map((nm) => ({ value: nm as number, words: rangeWords(nm) }));
    return segments(t("sharing.nearby.within"), choices, rangeNm(), setRange);
  }

  /**
   * The first reason that fits is told. Items already there hide a failure, a failure comes before
   * a missing position, and "none nearby" is said only once an answer has come.
   */
  private nearbyLine({ items, failed, noFix, answered }: NearbyState): unknown {
    if (items.length > 0) return nothing;
    if (failed) return retryLine(t("social.page.failed"), this.host.retryNearby);
    if (noFix) return line(t("social.page.noPosition"));
    if (!answered) return line(t("social.page.loading"));
    const boat = this.host.ownBoat();
    const state = boat?.state;
    // True only for a boat in the state "shown", without an owner in that state, whose reach
    // leaves out "nearby". Without a boat it is false.
    const isHidden = state?.k === "shown" && !state.owner && !isSeenBy("nearby", state.to);
    return html`
      ${line(t("social.page.noneNearby", { range: rangeWords(this.host.rangeNm()) }))}
      ${boat && isHidden ? line(t("social.page.beFirst", boatWords(boat.name))) : nothing}
    `;
  }

  /**
   * An empty answer has two meanings: those followed have nothing to show, or nobody is followed
   * yet. The flag anyone tells them apart.
   */
  private followingLine({ items, failed, answered, anyone }: FollowingState): unknown {
    if (items.length > 0) return nothing;
    if (failed) return retryLine(t("social.page.following.failed"), this.host.retryFollowing);
    if (!answered) return line(t("social.page.following.loading"));
    return line(t(anyone ? "social.page.following.quiet" : "social.page.following.nobody"));
  }
}

const line = (words: string): unknown => html`<p class="qm-line" role="status">${words}</p>`;

const retryLine = (words: string, retry: () => void): unknown => html`<p class="qm-line" role="status">
  ${words} <button type="button" class="qm-link" @click=${retry}>${t("social.page.retry")}</button>
</p>`;

/**
 * Goes from nautical miles over metres to the chosen unit, without decimals. In kilometres 10
 * would become 18,520 m and then 19.
 */
function rangeWords(nm: number): string {
  const { distance } = units();
  return `${fixed((nm * M_PER_NM) / M_PER[distance], 0)} ${LABEL[distance]}`;
}
