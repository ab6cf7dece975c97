// What was read once stays, whatever the backend answers later.
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import type { BackendAnswer } from "../../backend/backendClient.ts";
import { BoatSharingState } from "../boats/boatSharingState.ts";
import { SocialCache } from "../boats/socialCache.ts";
import { FollowsService } from "../friends/followsService.ts";
import { FriendsService } from "../friends/friendsService.ts";
import { NoticesReader } from "../notices/noticesReader.ts";
import { FollowingFeed } from "./followingFeed.ts";
import { LogReads } from "./logReads.ts";
import { PhotoTags } from "./photoTags.ts";

/**
 * An object where some services expect a list, and without the keys that others look for, such as
 * shared, share or items. Its own data is a list, but holds no records.
 */
const NONSENSE = { data: [[null, -1], "…"], ok: "maybe" };

/**
 * Both functions spread `now` when they are called, not when they are made. Replacing now.data
 * therefore changes the later answers of a service that is already built. They differ in shape:
 * answer has status and error, call has problem.
 */
function answering(good: unknown) {
  const now = { data: good };
  const answer = async (): Promise<BackendAnswer> => ({ ...now, status: 200, error: null });
  const call = async () => ({ ...now, problem: null });
  return { now, answer, call, client: { rpc: answer, select: answer, remove: answer } };
}

/**
 * read asks the backend once more, shown gives the state that has to survive. Both work on the one
 * service that the row's function builds.
 */
type Made = (answers: ReturnType<typeof answering>) => { read: () => unknown; shown: () => unknown };

// Each row has a name, a good first answer and the function that builds the service. The good
// answer must leave something to show, or the length check below fails.
test.each<[string, unknown, Made]>([
  [
    "the boats of others",
    { shared: [{ vessel_id: "a" }], follows: ["ben"] },
    ({ call }) => {
      const social = new SocialCache(call);
      social.start(() => "", "run");
      const read = () => {
        social.invalidate();
        return social.tick(true);
      };
      // Of the shared boats only the number is compared.
      return { read, shown: () => [social.select("shared").length, social.follows] };
    },
  ],
  [
    "who sees the own boat",
    { share: "crew" },
    ({ call }) => {
      const sharing = new BoatSharingState(call);
      sharing.setAccount("ann");
      return { read: () => sharing.read("a"), shown: () => sharing.of("a").status };
    },
  ],
  [
    "whom one follows",
    [{ id: "ben", name: "Ben" }],
    ({ client, call }) => {
      const follows = new FollowsService(client, new SocialCache(call));
      follows.start("ann");
      return { read: () => follows.readPeople(), shown: () => follows.people };
    },
  ],
  [
    "friend requests",
    { in: [{ user_id: "ben", name: "Ben" }], out: [] },
    ({ client }) => {
      // select gets an empty list of its own, because the good answer has the shape with in and
      // out, which is meant for the rpc. The nonsense never reaches select here.
      const none = async () => ({ data: [], status: 200, error: null });
      const friends = new FriendsService({ ...client, select: none });
      friends.start("ann");
      return { read: () => friends.refresh(), shown: () => friends.requestsIn };
    },
  ],
  [
    "a log",
    [{ id: "e", author: "ben", posted_at: 1 }],
    ({ call }) => {
      const log = new LogReads(call);
      return { read: () => log.readLog({ person: "ben" }), shown: () => log.log({ person: "ben" }) };
    },
  ],
  [
    "the tags of a photo",
    [{ id: "t", by: "ben" }],
    ({ call }) => {
      const tags = new PhotoTags(call);
      // After nonsense the photo counts as not asked, so of() starts another read. That one cannot
      // disturb the comparison, since shown returns before any answer can arrive.
      return { read: () => tags.read("p"), shown: () => tags.of("p") };
    },
  ],
  [
    "news",
    [{ id: "n", kind: "friend_accepted", at: 1 }],
    ({ answer: call }) => {
      // The reader is handed the shape with status and error, hence answer under the name call.
      // The kind in the good row has to be among shows.
      const host = { call, account: () => "ann", shows: ["friend_accepted"], canAnswer: () => true } as const;
      const reader = new NoticesReader(host);
      return { read: () => reader.refresh(), shown: () => reader.list() };
    },
  ],
  [
    "what followed people wrote",
    { items: [{ post_kind: "log", id: "e", author: "ben", posted_at: 1 }], anyone: true },
    ({ call }) => {
      // The copy loads nothing and saves nothing, so the rows can only come from the answers, not
      // from storage.
      const copy = { load: () => null, save() {}, forget() {} };
      const feed = new FollowingFeed({ ask: async () => (await call()).data, copy, changed() {} });
      return { read: () => feed.first(), shown: () => feed.rows };
    },
  ],
])("%s: nonsense changes nothing", async (_, good, make) => {
  const answers = answering(good);
  const { read, shown } = make(answers);
  await read();
  // Lets work that the first read started without awaiting it settle, so that it does not change
  // the state after the snapshot.
  await new Promise((done) => setTimeout(done));
  // Kept as text, since a service could change the same object in place and a comparison of
  // references would not notice.
  const before = JSON.stringify(shown());
  // "null" has four characters and "[]" two, so a service that took nothing from the good answer
  // fails here instead of passing because nothing changed.
  expect(before.length).toBeGreaterThan(4);
  answers.now.data = NONSENSE;
  await read();
  expect(JSON.stringify(shown())).toBe(before);
});
