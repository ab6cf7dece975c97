// The titles of pushed notices, in the language of the device that gets them: the backend fills in the names.
import { type MessageKey, unfilled } from "../../../src/i18n/index.ts";

const TITLES = {
  friend_request: "crewCore.notice.friendRequest",
  friend_accepted: "crewCore.notice.friendAccepted",
  photo_tag: "crewCore.notice.photoTag",
  photo_tag_boat: "crewCore.notice.photoTagBoat",
  place_suggestion: "crewCore.notice.placeSuggestion",
  place_approved: "crewCore.notice.placeApproved",
  place_declined: "crewCore.notice.placeDeclined",
  place_merged: "crewCore.notice.placeMerged",
  change_approved: "crewCore.notice.changeApproved",
  change_declined: "crewCore.notice.changeDeclined",
  suggestion_accepted: "crewCore.notice.suggestionAccepted",
  suggestion_declined: "crewCore.notice.suggestionDeclined",
} as const satisfies Readonly<Record<string, MessageKey>>;

export const noticeTitles = (): Readonly<Record<string, string>> =>
  Object.fromEntries(Object.entries(TITLES).map(([kind, key]) => [kind, unfilled(key)]));
