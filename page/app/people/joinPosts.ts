// Joins the posts on the chart: read and drawn, opened, written, and mended when they were refused.
import { type Bbox, bboxCovers, normalizeBbox } from "../../../src/geo.ts";
import { directThread, postThread } from "../../../src/watch/chat/chatThreads.ts";
import { bringIntoSight } from "../../chart/follow/bringIntoSight.ts";
import { POSTS_LAYER, PostLayer } from "../../chart/posts/postLayer.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { blocksChanged } from "../../model/account/blockedPeople.ts";
import { scopeBox } from "../../model/boats/liveBoatsOnChart.ts";
import { outbox } from "../../model/outbox/outbox.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import { RefusedPosts } from "../../model/social/refusedPosts.ts";
import { PhotoPicker } from "../../screens/compose/photoPicker.ts";
import { PostCard } from "../../screens/posts/postCard.ts";
import { PostComposerKind } from "../../screens/posts/postKind.ts";
import { yourPostsPage } from "../../screens/posts/yourPostsPage.ts";
import { freeMoment } from "../freeMoment.ts";
import type { ChartScreen } from "../pageParts.ts";
import { PIN_ROOM_PX } from "./joinCompose.ts";

/** While the chart lies still. The watch core reads those near the boat by itself. */
const READ_MS = 180_000;
/** How soon a refused post is offered once that disturbs nobody. */
const OFFER_MS = 5000;
const CARD_ZOOM = 12;

const account = (): string | null => accountStore.snapshot.user?.id ?? null;

export function joinPosts(screen: ChartScreen): void {
  const { chart, composer, follow, menu, openers, posts, settings, tasks, threads, watch } = screen;
  const { core } = watch;
  const unread = (id: string) => core.watchState?.chat?.unread[postThread(id)] ?? 0;
  // The watch state changes for many reasons. The unread counts are compared by identity, so
  // changed runs only when that object has been replaced, and not for every new state.
  const followUnread = (changed: () => void) => {
    let before = core.watchState?.chat?.unread;
    return core.onWatchState(({ chat }) => {
      if (chat?.unread !== before) changed();
      before = chat?.unread;
    });
  };

  const card = new PostCard({
    ...{ tasks, posts, unread, openPerson: screen.openPerson, follows: [followUnread] },
    // Opening a post marks it as seen in the page's own posts and tells the watch core as well, as
    // each keeps its own account of it.
    shown: ({ id, lon, lat }) => {
      posts.markSeen(id);
      core.command({ type: "posts.seen", id });
      void bringIntoSight(screen, { lon, lat }, { roomPx: PIN_ROOM_PX, zoom: CARD_ZOOM });
    },
    message: (person) => {
      const own = account();
      if (own !== null) threads.open(directThread(own, person));
    },
    openComments: ({ id }, way) => threads.open(postThread(id), way),
    // refused is declared further down and is read only when somebody taps.
    mend: (post) => void refused.open(post),
  });
  openers.post = (id, way) => card.open(id, way);

  const layer = chart.add(new PostLayer({ select: (id) => card.open(id), unread }));
  // Puts together the posts around the view and the one on the card. An opened post is added only
  // if it is live and not among them already, so it never gets two pins.
  const show = () => {
    const around = posts.onChart(Date.now());
    const open = card.openId === null ? null : posts.find(card.openId);
    // One opened from elsewhere has its pin at once, before the posts around it are read.
    const isMissing = open?.live && !around.some(({ id }) => id === open.id);
    layer.show(isMissing ? [...around, open] : around);
  };
  posts.onChange(show);
  // The pins show unread comments too, so new counts redraw them even when no post has changed.
  followUnread(show);
  chart.onReady(() => chart.tapOrder.addThings(POSTS_LAYER, layer));
  // Only an explicit false hides the layer: a setting that was never made counts as shown.
  const showLayer = () => layer.setShown(settings.prefs.layers.posts !== false);
  chart.onReady(showLayer);
  settings.onChange(showLayer);
  keepRead(screen);

  const refused = new RefusedPosts({
    refused: () => posts.refused,
    mayOpen: freeMoment(screen),
    // The mode is noted before the composer opens and moves the chart. Afterwards it is put back
    // only if the chart is still free, so a mode chosen in the meantime stands.
    mend: async (post) => {
      const { id, title, body, lat, lon } = post;
      const { mode } = follow;
      // The card would show the very post that is being mended, so it is closed first.
      if (card.openId === id) card.close();
      await composer.open({
        ...{ door: "social", what: "post", only: true, at: { lat, lon }, title, words: body ?? "" },
        edit: { subject: post, id },
      });
      // The chart had left the boat for the post's pin, and nobody had asked for that.
      if (follow.mode === "free") follow.setMode(mode);
    },
  });
  posts.onChange(() => refused.offer());
  // A post refused while the user was busy could not be offered at that moment, and no further
  // change of the posts need follow. The timer asks again every 5 seconds.
  setInterval(() => refused.offer(), OFFER_MS);

  composer.kinds.push(
    new PostComposerKind({
      ...{ outbox, photos: photoStore, pickPhotos: (options) => new PhotoPicker(options) },
      isSignedIn: () => account() !== null,
      // Both a place and a name are needed. With either missing the post has no boat to be put at.
      boat: () => {
        const { place } = screen.boat;
        const name = settings.vessels.active?.name;
        return place && name ? { lat: place.lat, lon: place.lon, name } : null;
      },
      centre: () => {
        // wrap() keeps the longitude within -180 to 180, however far the chart was dragged round.
        const { lat, lng: lon } = chart.map.getCenter().wrap();
        return { lat, lon };
      },
      discard: (id) => posts.discard(id),
      refusalSeen: (id) => refused.seen(id),
      show: (id) => card.open(id),
    }),
  );
  menu.add(
    yourPostsPage({
      ...{ posts, unread, follows: [followUnread, (changed) => accountStore.subscribe(changed)] },
      signedIn: () => account() !== null,
      open: (id, way) => card.open(id, way),
      openPage: (name) => tasks.openPage(name),
    }),
  );
}

/** For another account, where somebody looks, and now and then while somebody does. */
function keepRead({ chart, posts, settings, watch }: ChartScreen): void {
  // The box last asked for. As long as it covers the view it is used again, so small moves of the
  // chart keep to the same box. Once the view reaches outside, scopeBox makes a new one from it.
  let held: Bbox | null = null;
  chart.onReady(() => {
    posts.start(() => {
      // Null means there is nothing to read for: the page is hidden or the layer is switched off.
      // The check sits here, so it holds for every read, whatever set it off.
      if (document.visibilityState !== "visible" || settings.prefs.layers.posts === false) return null;
      const view = normalizeBbox(chart.viewBbox());
      if (!held || !bboxCovers(held, view)) held = scopeBox(view);
      return held;
    });
  });
  const take = () => posts.setAccount(account());
  accountStore.subscribe(take);
  // Also run by hand, so the posts have their account without waiting for the store to change.
  take();
  chart.map.on("moveend", () => posts.read());
  // The view has not moved, but which posts may be shown has changed, so this read passes true,
  // unlike those that follow the chart and the clock.
  blocksChanged.add(() => posts.read(true));
  addEventListener("online", () => posts.read(true));
  // This fires on hiding as well as on showing. On hiding, the function given to start answers
  // null.
  document.addEventListener("visibilitychange", () => posts.read());
  setInterval(() => posts.read(), READ_MS);
  // Notifications of comments bear the post's title.
  let told = "";
  // Only one's own posts are named. The list goes to the core when its ids or titles differ from
  // the last, and an empty list is remembered without being sent.
  posts.onChange(() => {
    const named = posts.own.rows.map(({ id, title }) => ({ id, name: title }));
    const now = JSON.stringify(named);
    if (named.length > 0 && now !== told) watch.core.command({ type: "chat.posts", posts: named });
    told = now;
  });
}
