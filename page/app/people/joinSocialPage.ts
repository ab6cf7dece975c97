// Joins the Social page, with its way in from the main bar.
import { andList, t } from "../../../src/i18n/index.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { callBackend } from "../../backend/backendCall.ts";
import { featureOn } from "../../backend/buildSettings.ts";
import { closeDialogs } from "../../elements/dialogs.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { blocksChanged } from "../../model/account/blockedPeople.ts";
import { onOtherAccount } from "../../model/account/otherAccount.ts";
import { profileCards } from "../../model/account/profileCards.ts";
import { boatToShare, ownBoatShare } from "../../model/boats/ownBoatShare.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import type { FeedItem } from "../../model/social/feedItem.ts";
import { placeFollowingRows } from "../../model/social/feedOrder.ts";
import { FollowingFeed } from "../../model/social/followingFeed.ts";
import { NearbyFeed } from "../../model/social/nearbyFeed.ts";
import type { WayBack } from "../../model/social/socialOpeners.ts";
import { NewsCard } from "../../notices/newsPage.ts";
import { accountCopy } from "../../platform/accountCopy.ts";
import { newestThreads } from "../../screens/chat/messageList.ts";
import { shareAskRow } from "../../screens/feed/shareAsk.ts";
import { SOCIAL_PAGE, SocialPage, type SocialPageHost } from "../../screens/feed/socialPage.ts";
import { threadFacts } from "../crew/threadFacts.ts";
import type { ChartScreen } from "../pageParts.ts";

/**
 * Connects the Social page to the stores it reads, to the pages it leads to and to its button in
 * the main bar. The host given to the page is made of functions, so names, counts and rows are
 * worked out when they are asked for, and its follows list is where changes can be heard. The
 * feeds from feedsOf have no subscription there of their own: they report through changes, the
 * first entry of that list. What is opened from here is given a way back that reopens the page and
 * restores its scroll position.
 */
const NEWEST_THREADS = 3;
/** Ages and distances change by themselves. */
const DRAW_MS = 30_000;

/** What these show, or hold half written, is the account's that opened them. */
const ACCOUNT_TASKS: ReadonlySet<string | null> = new Set([
  ...["boat-profile", "flotilla", "form", "journey", "log-entry", "post", "trip"],
]);

/**
 * Asked anew at each call, so the feeds and the stored copy that hold this function go by the
 * current account. Null while nobody is signed in.
 */
const account = (): string | null => accountStore.snapshot.user?.id ?? null;

export function joinSocialPage(screen: ChartScreen): void {
  const { boatSharing, boats, chat, composer, crewPanel, mainBar, menu, notices, openers, settings, tasks } = screen;
  const { crew, publicBoats, threads } = screen;
  // One signal for the feeds and the sharing question, which are given changed to call.
  const changes = new Listeners<void>();
  const changed = () => changes.tell();
  const feeds = feedsOf(screen, changed);

  // known follows each change, also to null, while last keeps the latest account that was signed
  // in. From A to null the open account task closes, as known was A. From null to B the dialogs
  // close, as last is still A. From null back to A they stay. Somebody who starts signed out keeps
  // their task on signing in.
  let known = account();
  let last = known;
  onOtherAccount((now) => {
    // Who signs in goes on with what they were writing.
    if (known !== null && ACCOUNT_TASKS.has(tasks.current)) tasks.close();
    known = now;
    if (now === null) return;
    // "Block Mara?" was asked of somebody else.
    if (last !== null && last !== now) closeDialogs();
    last = now;
  });

  // Who comes back from a row of a long list goes on there. Heard before the page is emptied.
  let leftAt = 0;
  const { body } = tasks.panel;
  tasks.onClose(SOCIAL_PAGE, () => {
    leftAt = body.scrollTop;
  });
  // Scrolling waits until the layout has settled, because a browser cuts a scroll position down to
  // the height the content has at that moment. The user may have gone on to another task by then,
  // and that one must not be scrolled.
  const back = () => {
    tasks.openPage(SOCIAL_PAGE);
    void screen.layout.settle().then(() => {
      if (tasks.current === SOCIAL_PAGE) body.scrollTop = leftAt;
    });
  };
  const way: WayBack = {
    back,
    backFrom: () => t("anchorConsole.social"),
  };
  // Pages opened by name are given their way back right after opening. Threads and openers take it
  // as an argument instead.
  const openPage = (name: string) => {
    tasks.openPage(name);
    tasks.setBack(way.back, way.backFrom);
  };
  const ownBoats = { boats, vessels: settings.vessels };
  const shownBoat = () => boatToShare(ownBoats);
  const openSharing = () => {
    openers.sharing?.("boat");
    tasks.setBack(way.back, way.backFrom);
  };

  const host: SocialPageHost = {
    ...feeds,
    // Null means signed out. A name that is missing or only blanks falls back to the general word,
    // and without a profile card the merge starts from an empty list of photos.
    you: () => {
      const { user, profile } = accountStore.snapshot;
      if (!user) return null;
      const photos = photoStore.merged({ kind: "person" }, profileCards.card(user.id)?.photos ?? []);
      return { name: profile?.display_name?.trim() || t("social.news.aSailor"), photo: photos[0] ?? null };
    },
    ownBoat: () => ownBoatShare({ ...ownBoats, boatSharing, social: screen.social }),
    crewLine: () => {
      const { people, roster } = crewPanel;
      // One device ashore puts a person ashore, even if another stayed aboard. Somebody without
      // devices counts as aboard, since some() is false on an empty list. The first of the people
      // is left out of both groups, and a group whose text is empty gives no part to the line.
      const named = (isAshore: boolean) =>
        andList(
          people
            .slice(1)
            .filter(({ devices }) => devices.some((id) => roster.ashore(id)) === isAshore)
            .map(({ name }) => name || t("crewCore.name.sailor")),
        );
      const [aboard, ashore] = [named(false), named(true)];
      const parts = [
        ...(aboard ? [t("social.page.crew.aboard", { name: aboard })] : []),
        ...(ashore ? [t("social.page.crew.ashore", { name: ashore })] : []),
      ];
      return parts.join(" · ") || t("social.page.crew.alone");
    },
    messages: () =>
      newestThreads(NEWEST_THREADS, {
        ...{ store: chat, facts: () => threadFacts(screen), open: (thread) => threads.open(thread, way) },
      }),
    unreadMessages: () => chat.unread,
    questions: () => {
      // The offer to share comes first, but it needs both an account and a boat. Without either,
      // or when shareAskRow has nothing to ask, the notices' question about the boat takes its
      // place.
      const [own, boat] = [account(), shownBoat()];
      const ask = own && boat && { account: own, boat, status: boatSharing.of(boat.id).status, openSharing, changed };
      return (ask && shareAskRow(ask)) ?? notices.question.line("boat");
    },
    openNews: () => new NewsCard(notices, () => openPage("news")),
    follows: [
      (hear) => changes.add(hear),
      (hear) => accountStore.subscribe(hear),
      (hear) => profileCards.onChange(hear),
      (hear) => chat.onChange(hear),
      (hear) => crew.subscribe(hear),
      (hear) => publicBoats.subscribe(hear),
      (hear) => settings.onChange(hear),
      boatSharing.follow(() => shownBoat()?.id ?? null),
      () => {
        // Looks at once and again at each change of the account store. The function given back has
        // to undo both halves, the subscription and the look nearby, or the boats around would go
        // on being read for nobody.
        const look = () => publicBoats.lookNear();
        look();
        // A sign-in begins anew what is read.
        const release = accountStore.subscribe(look);
        return () => {
          release();
          publicBoats.leaveNear();
        };
      },
      (hear) => {
        // Calls for a redraw without any news. The interval runs until the returned function is
        // called.
        const timer = setInterval(hear, DRAW_MS);
        return () => clearInterval(timer);
      },
    ],
    write: () => void composer.open({ door: "social" }),
    signIn: () => openPage("account"),
    openYou: () => openPage("profile"),
    openSharing,
    retryBoat: () => {
      const boat = shownBoat();
      if (boat) void boatSharing.read(boat.id);
    },
    addBoat: () => openPage("vessels"),
    openCrew: () => crewPanel.open(),
    openMessages: () => openPage("messages"),
    // The arrow puts off reading openItem, a constant declared further down. Naming it here
    // directly would throw while the host is being built.
    open: (item) => openItem(item),
  };
  menu.add(new SocialPage(host).menuPage);

  // An item that is neither a post nor an entry is taken for a boat. Openers are optional, so a
  // post or entry whose opener is not set does nothing when pressed.
  const openItem = (item: FeedItem) => {
    if (item.kind === "post") openers.post?.(item.id, way);
    else if (item.kind === "entry") openers.entry?.(item.id, way);
    else {
      publicBoats.showNear(item.id, publicBoats.near);
      openers.boat?.(item.id, way, { name: item.boat.name ?? "" });
    }
  };

  // Unread messages and unseen notices share one badge: 2 and 3 show as "5", and a sum of 0 leaves
  // the badge out.
  const news = () => chat.unread + notices.reader.unseen();
  mainBar.add({
    place: "social",
    look: () => ({
      ...{ icon: "people", words: t("anchorConsole.social"), tip: t("anchorConsole.socialCrewLabel") },
      ...{ isOpen: tasks.current === SOCIAL_PAGE, ...(news() > 0 && { badge: String(news()) }) },
    }),
    press: () => {
      if (tasks.current === SOCIAL_PAGE) tasks.close();
      else tasks.openPage(SOCIAL_PAGE);
    },
  });
  notices.reader.subscribe(() => mainBar.draw());
}

type Feeds = Pick<
  SocialPageHost,
  "nearby" | "following" | "retryNearby" | "retryFollowing" | "olderFollowing" | "rangeNm" | "setRange" | "personPhoto"
>;

/** What the list at the page's end shows. */
function feedsOf({ boat, boats, posts, publicBoats, settings, social }: ChartScreen, changed: () => void): Feeds {
  // Also where a phone alone tells it.
  const here = () => boat.place;
  const rangeNm = () => settings.prefs.nearbyNm;
  const nearby = new NearbyFeed({
    ...{ account, here, rangeNm, social, publicBoats, changed },
    isOwnBoat: (id) => boats.isOwn(id),
  });
  const following = new FollowingFeed({
    // A problem is thrown rather than returned, so the feed meets a failed page as a rejected
    // promise and gets data only from a call that worked.
    ask: async ({ before, beforeId }) => {
      const { data, problem } = await callBackend("following_page", { p_before: before, p_before_id: beforeId });
      if (problem) throw problem;
      return data;
    },
    copy: accountCopy("quillomarn:following", account),
    changed,
  });
  // Used when the rows may no longer be meant for this reader: another account, or changed blocks.
  // Where they have merely grown old, stale is used. Both treat the two feeds first and signal
  // once, so no redraw falls between them.
  const forget = () => {
    nearby.forget();
    following.forget();
    changed();
  };
  const stale = () => {
    nearby.stale();
    following.stale();
    changed();
  };
  onOtherAccount(forget);
  blocksChanged.add(forget);
  addEventListener("online", stale);
  // Remembers the length of the queue to notice a post leaving it. From 2 to 1 the feeds are made
  // stale, from 1 to 2 just the count is kept. Starting at 0 means that the first change heard is
  // not taken for a sent post.
  let waiting = 0;
  posts.onChange(() => {
    const isOneSent = posts.waiting.length < waiting;
    waiting = posts.waiting.length;
    if (isOneSent) stale();
  });
  return {
    nearby: () => nearby.state(Date.now()),
    following:
      featureOn("follows") || featureOn("friends")
        ? () => {
            // Called at each read and ahead of taking the fields, so that whatever it changes at
            // once is already in them.
            following.shown();
            const { rows, failed, answered, anyone } = following;
            return { items: placeFollowingRows(rows, here()), failed, answered, anyone };
          }
        : null,
    retryNearby: () => {
      // Comes before stale(), whose signal can lead straight to a new read of the feed. That read
      // should not meet what social held before.
      social.invalidate();
      stale();
    },
    retryFollowing: () => following.retry(),
    olderFollowing: () => void following.loadMore(),
    rangeNm,
    setRange: (nm) => settings.setPrefs({ nearbyNm: nm }),
    personPhoto: (id) => profileCards.card(id)?.photos[0] ?? null,
  };
}
