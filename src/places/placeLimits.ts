// How much a sailor may say about a place; the backend holds the page to it.

export const PLACE_LIMITS = {
  nameLength: 80,
  wordsLength: 1000,
  reviewLength: 1500,
  /** Why a change is suggested, or what a claim adds. */
  whyLength: 500,
  /** What was found wrong, or why a change is declined. */
  noteLength: 300,
  claimLength: 200,
  listNameLength: 60,
  /** Of a place, and of a review. */
  photos: 6,
} as const;

export const REVIEWS_A_PAGE = 20;

/** What a review can say a place was good or bad for, in the order in which it is offered. */
export const REVIEW_TOPICS = ["clearance", "holding", "shelter", "services", "food", "provisions", "ashore"] as const;

export type ReviewTopic = (typeof REVIEW_TOPICS)[number];

/** Why a place is reported as wrong. */
export const FLAG_REASONS = ["closed", "not_here", "details_wrong", "gone", "duplicate", "other"] as const;

export type FlagReason = (typeof FLAG_REASONS)[number];
