import "../../../test/made/pageGlobals.ts";
import { nothing } from "lit-html";
import { expect, test, vi } from "vitest";
import { listOf, recordOf } from "../../../src/json.ts";
import { said } from "../../../test/made/said.ts";
import type { BackendAnswer } from "../../backend/backendClient.ts";
import { BackendError } from "../../backend/backendError.ts";
import { FriendsService } from "../../model/friends/friendsService.ts";
import { FriendsPage } from "./friendsPage.ts";
import { RelationControls } from "./relationControls.ts";

vi.stubGlobal("matchMedia", () => ({ matches: false }));

const AT = Date.parse("2026-05-01T12:00:00Z");

async function friendsWith(rows: { readonly [name: string]: unknown }): Promise<FriendsService> {
  const answer = async (name: string): Promise<BackendAnswer> => {
    const data = rows[name] ?? null;
    return data instanceof BackendError ? { data: null, error: data, status: 500 } : { data, error: null, status: 200 };
  };
  const friends = new FriendsService({ rpc: answer, select: answer, remove: answer });
  friends.start("ann");
  await friends.refresh();
  return friends;
}

function menuPageOf(friends: FriendsService) {
  const host = { openPerson() {}, openNews() {}, signIn() {}, onFriendLink() {}, onBoats: () => () => {} };
  return new FriendsPage({ ...host, friends, boats: () => [] }).menuPage;
}

const pageOf = (friends: FriendsService): string => said(menuPageOf(friends).template(nothing));

const ben = { user_id: "ben", name: "Ben", photo: null, at: AT };
const isFriend = {
  friendships: [{ requester_id: "ann", addressee_id: "ben" }],
  profiles: [{ id: "ben", display_name: "Ben", username: null }],
};

test.each<[string, { readonly [name: string]: unknown }, says: readonly string[], never: string]>([
  ["a friend", isFriend, ["Ben", "Not aboard a boat"], "No friends yet"],
  ["nobody", {}, ["No friends yet"], "Requests you sent"],
  [
    "only who was asked",
    { friend_requests: { in: [], out: [ben] } },
    ["Requests you sent", "Ben Sent 1 May"],
    "No friends yet",
  ],
  ["who asks", { friend_requests: { in: [ben], out: [] } }, ["1 friend request is waiting in News. Open News"], "Sent"],
  ["what could not be read", { friendships: new BackendError("", 500, "XX000") }, ["Could not read", "Retry"], "yet."],
  [
    "an open link",
    { friend_invites: [{ token: "t", created_at: "2026-05-01T12:00:00Z", expires_at: "2026-05-08T12:00:00Z" }] },
    ["Open friend links (1)", "Made 1 May", "Copy link", "Show QR", "Cancel link"],
    "Hide QR",
  ],
])("the page shows %s", async (_, rows, says, never) => {
  const words = pageOf(await friendsWith(rows));
  for (const part of says) expect(words).toContain(part);
  expect(words).not.toContain(never);
});

test.each<[{ readonly [name: string]: unknown }, string]>([
  [{}, "Add friend"],
  [{ friend_requests: { in: [], out: [ben] } }, "Request sent"],
  [{ friend_requests: { in: [ben], out: [] } }, "Accept friend request"],
  [isFriend, "Friends ✓"],
])("a sailor's card offers what fits: %o", async (rows, button) => {
  const friends = await friendsWith(rows);
  const controls = new RelationControls(
    { friends, follows: null, askToNotify: () => "?" },
    "ben",
    () => "Ben",
    () => {},
  );
  expect(said(controls.template()).trim()).toBe(button);
});

/** The only button of a template. */
function press(part: unknown): void {
  const { values } = recordOf(part);
  for (const value of listOf(values)) typeof value === "function" ? value() : press(value);
}

test("who asked somebody is asked whether this device may tell of the answer", async () => {
  const rows: { [name: string]: unknown } = { friend_request: "sent" };
  const friends = await friendsWith(rows);
  const controls = new RelationControls(
    { friends, follows: null, askToNotify: (name) => `Notify of ${name}?` },
    "ben",
    () => "Ben",
    () => {},
  );
  expect(said(controls.template())).not.toContain("Notify");
  rows.friend_requests = { in: [], out: [ben] };
  press(controls.template());
  await vi.waitFor(() => expect(said(controls.template())).toContain("Notify of Ben?"));
});

test.each([
  ["friends", isFriend, "1 friend"],
  ["nobody", {}, "None"],
  ["nothing of friends that could not be read", { friendships: new BackendError("", 500, "XX000") }, ""],
])("the menu tells of %s", async (_, rows, words) => {
  expect(menuPageOf(await friendsWith(rows)).summary()).toBe(words);
});
