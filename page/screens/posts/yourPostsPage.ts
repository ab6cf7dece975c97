// The account's own posts: those that still wait on this device first.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import type { MapPost } from "../../../src/social/mapPost.ts";
import { postDot } from "../../elements/postDot.ts";
import { readLine } from "../../elements/readLine.ts";
import type { Follow } from "../../elements/view.ts";
import type { MapPosts } from "../../model/social/mapPosts.ts";
import type { WayBack } from "../../model/social/socialOpeners.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { endWords, pendingWords, postKindWord, postStanding } from "./postWords.ts";
import "./posts.css";

const NAME = "your-posts";

export interface YourPostsHost {
  readonly posts: MapPosts;
  readonly signedIn: () => boolean;
  readonly unread: (id: string) => number;
  readonly follows: readonly Follow[];
  readonly openPage: (name: string) => unknown;
  readonly open: (id: string, way: WayBack) => void;
}

export function yourPostsPage({ posts, signedIn, unread, follows, open, openPage }: YourPostsHost): MenuPage {
  // Handed along with each post that is opened, so that the way back from it leads to this page
  // under its own heading.
  const back = {
    back: () => void openPage(NAME),
    backFrom: () => t("social.yourPosts.heading"),
  };
  const template = () => {
    if (!signedIn()) return html`<p class="qm-line">${t("social.yourPosts.signIn")}</p>`;
    const { rows: read, state } = posts.own;
    // A post found in both lists is shown once, as the row that was read. Waiting a and b with
    // read b and c give a, b, c. `repeat` needs this too, as its keys must be unique.
    const known = new Set(read.map(({ id }) => id));
    const rows = [...posts.waiting.filter(({ id }) => !known.has(id)), ...read];
    const words = {
      reading: t("social.yourPosts.reading"),
      failed: t("social.yourPosts.failed"),
      none: t("social.yourPosts.none"),
    };
    // The rows are drawn whatever the state of the read, and the line below them gets that state,
    // the number of rows and a way to read again.
    return html`
      <ul class="qm-rows">
        ${repeat(
          rows,
          ({ id }) => id,
          (post) => row(post, unread(post.id), () => open(post.id, back)),
        )}
      </ul>
      ${readLine(state, rows.length, words, () => void posts.own.read())}
    `;
  };
  return {
    ...{ name: NAME, under: "profile", icon: "pin", titleKey: "social.yourPosts.heading", template },
    // Worked out anew at each call, from the same `posts` that the template draws.
    summary: () => ownPostsLine(posts),
    follows: [(changed) => posts.onChange(changed), ...follows],
    opened: () => void posts.own.read(),
  };
}

/**
 * The first case that fits wins: a refusal hides the counts, then come live posts, then posts of
 * which none is live, then none. Two waiting posts and no read ones give "none on", not "none".
 */
function ownPostsLine({ own, waiting, refused }: MapPosts): string {
  if (refused.length > 0) return t("posts.notPostedTitle");
  // `postStanding` puts pending first, so a row that is still pending is not counted as live.
  const live = own.rows.filter((post) => postStanding(post) === "live").length;
  if (live > 0) return t("social.page.you.postsOn", { n: live });
  return t(own.rows.length + waiting.length > 0 ? "social.page.you.postsNoneOn" : "social.page.you.postsNone");
}

/**
 * The clock is read at each draw, so the words about the end are as old as the last draw.
 */
const row = (post: MapPost, unread: number, open: () => void) => html`<li>
  <button type="button" class="qm-row" data-state=${postStanding(post)} @click=${open}>
    ${postDot(post.kind)}
    <span class="qm-person"><strong>${post.title}</strong><span class="qm-hint">${standingLine(post, Date.now())}</span></span>
    ${unread > 0 ? html`<b class="qm-count">${unread}</b>` : nothing}
  </button>
</li>`;

function standingLine(post: MapPost, nowMs: number): string {
  const { pending } = post;
  const kind = postKindWord(post);
  // Only a failed post tells its reason here. One that is sending, waiting or offline gets the
  // same general words.
  if (pending) return pending.state === "failed" ? pendingWords(pending) : t("social.yourPosts.notPosted");
  const standing = postStanding(post);
  if (standing === "removed") return t("social.yourPosts.removed", { kind });
  if (standing === "ended") return t("social.yourPosts.ended", { kind });
  // `endWords` is empty for a post with no known end; the filter then leaves the kind alone,
  // without a dangling separator.
  return [kind, endWords(post, nowMs)].filter((part) => part !== "").join(" · ");
}
