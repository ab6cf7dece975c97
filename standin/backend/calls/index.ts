// All subjects. A new one is one line here.

export { flotillas } from "./boats/flotillas.ts";
export { joinRequests } from "./boats/joinRequests.ts";
export { live } from "./boats/live.ts";
export { seats } from "./boats/seats.ts";
export { boatSettings } from "./boats/settings.ts";
export { socialSync } from "./boats/socialSync.ts";
export { likes } from "./likes.ts";
export { logs } from "./logs.ts";
export { messages } from "./messages/messages.ts";
export { voice } from "./messages/voice.ts";
export { moderation } from "./moderation.ts";
export { account } from "./people/account.ts";
export { friends } from "./people/friends.ts";
export { notices } from "./people/notices.ts";
export { people } from "./people/people.ts";
export { push } from "./people/push.ts";
export { photos } from "./photos.ts";
export { contributions } from "./places/contributions.ts";
export { desk } from "./places/desk.ts";
export { lists } from "./places/lists.ts";
export { places } from "./places/places.ts";
export { reviews } from "./places/reviews.ts";
export { suggestions } from "./places/suggestions.ts";
export { records } from "./records.ts";
export { reports } from "./reports.ts";
export { posts } from "./social/posts.ts";
