// Joins friends and the sailors whom the account follows: their pages, the links that make friends, and news about them.
import { featureOn } from "../../backend/buildSettings.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { blocksChanged } from "../../model/account/blockedPeople.ts";
import type { FriendLinkCheck } from "../../model/friends/friendLinks.ts";
import { localStash } from "../../platform/localStash.ts";
import { followingPage } from "../../screens/friends/followingPage.ts";
import { mayDoLater, openFriendLink } from "../../screens/friends/friendLinkDialog.ts";
import { FriendsPage } from "../../screens/friends/friendsPage.ts";
import { freeMoment } from "../freeMoment.ts";
import type { PageParts } from "../pageParts.ts";

/** As long as such a link is good. */
const LINK_MS = 7 * 86_400_000;
const waitingLink = localStash("quillomarn:friend-link", LINK_MS);
const account = (): string | null => accountStore.snapshot.user?.id ?? null;

export function joinFriends(parts: PageParts): void {
  const { boats, friends, follows, menu, notices, openPerson, positions, social, tasks, watch } = parts;
  const take = () => {
    friends.start(account());
    follows.start(account());
  };
  accountStore.subscribe(take);
  take();
  const readAgain = () => {
    if (document.visibilityState !== "visible") return;
    if (friends.state === "failed") void friends.refresh();
    if (follows.peopleState === "failed") void follows.readPeople();
  };
  addEventListener("online", readAgain);
  document.addEventListener("visibilitychange", readAgain);
  blocksChanged.add(() => {
    void friends.refresh();
    void follows.readPeople();
    // They name nobody who is blocked.
    void notices.reader.refresh();
  });
  // Who took a link is a friend from then on: the boat tells of it first.
  let unknown = "";
  boats.subscribe((list) => {
    if (friends.state !== "ready") return;
    const known = new Set(friends.list.map(({ userId }) => userId));
    const found = list.flatMap(({ friendIds }) => friendIds.filter((id) => !known.has(id)));
    const others = [...new Set(found)].sort().join(" ");
    if (others !== "" && others !== unknown) void friends.refresh();
    unknown = others;
  });
  // Whoever asks, or says yes without a boat, stands in the news, and so does an answer from another device.
  let known: string | null = null;
  notices.reader.subscribe(() => {
    if (notices.reader.state !== "read") return;
    const ofFriends = notices.reader
      .list()
      .filter(({ kind }) => kind === "friend_request" || kind === "friend_accepted");
    const now = `${account()} ${ofFriends.map(({ id, state }) => `${id} ${state}`).join()}`;
    const isNews = known !== null && now !== known;
    known = now;
    if (!isNews) return;
    void friends.refresh();
    social.invalidate();
  });
  // A friend's boat is seen from now on, or not any more.
  friends.onRelationshipChange(() => {
    social.invalidate();
    void boats.sync();
    // The question stands there as answered, wherever the user said yes.
    void notices.reader.refresh();
  });

  if (featureOn("friends")) {
    menu.add(
      new FriendsPage({
        ...{ friends, openPerson },
        boats: () => boats.list,
        onBoats: (changed) => boats.subscribe(changed),
        openNews: () => void tasks.openPage("news"),
        signIn: () => void tasks.openPage("account"),
        onFriendLink: (token) => void followLink(parts, token),
      }).menuPage,
    );
    notices.answers.set("friend_request", async ({ actor }, yes) =>
      actor ? friends.answer(actor.id, yes) : { ok: false },
    );
  }
  if (featureOn("follows")) {
    const here = () => watch.core.watchState?.instruments?.position ?? positions.own();
    menu.add(followingPage({ follows, openPerson, here }));
  }
  notices.targets.person = (id) => openPerson(id, "");
}

/** A link that could not be checked is kept, and tried again with the next connection, sign-in or start. */
export function joinFriendLinks(parts: PageParts): void {
  const { friends, linkOpeners } = parts;
  if (!featureOn("friends")) return;
  linkOpeners.friend = (token) => void followLink(parts, token);
  const isFree = freeMoment(parts);
  const tryAgain = async () => {
    const own = account();
    const token = own === null ? null : waitingLink.pending(own);
    if (token === null) return;
    const check = await friends.links.check(token);
    if (mayDoLater(check) || followed > 0 || !isFree() || account() !== own) return;
    await followLink(parts, token, check);
  };
  let known: string | null = null;
  const take = () => {
    if (account() === known) return;
    known = account();
    void tryAgain();
  };
  accountStore.subscribe(take);
  take();
  addEventListener("online", () => void tryAgain());
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") void tryAgain();
  });
}

/** Links that are not done with yet: none opens by itself beside them. */
let followed = 0;

async function followLink(parts: PageParts, token: string, known?: FriendLinkCheck): Promise<void> {
  waitingLink.stash(token, account());
  followed++;
  const { boats, boatSharing, friends, openers, settings } = parts;
  const id = boats.vesselId;
  // Whether her crew alone sees her is known by the time the user is asked.
  if (id !== null) void boatSharing.read(id);
  const boat = () => {
    const line = boatSharing.lineOf(id);
    const isCrewOnly = line.k === "shown" && line.to === "crew";
    return id === null ? null : { name: settings.vessels.get(id)?.name ?? "", isCrewOnly };
  };
  const openSharing = () => openers.sharing?.("boat", id ?? undefined);
  const host = { friends, boat, openSharing, followBoat: boatSharing.follow(() => id) };
  const isDone = await openFriendLink(token, host, known).finally(() => {
    followed--;
  });
  if (isDone) waitingLink.clear(token);
}
