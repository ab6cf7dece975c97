// The short words with which the backend refuses a write.

export const REFUSALS = [
  "fields",
  "may_exist",
  "stale",
  "gone",
  "unchanged",
  "not_yours",
  "yours",
  "own_place",
  "text_rule",
  "not_available",
  "day_limit",
  "rate_limited",
] as const;

export interface RefusedAnswer {
  /** 0 when no answer came. */
  readonly status: number;
  /** Empty when no answer of the backend's own came. */
  readonly code: string;
  readonly hint: string | null;
}

/** What the same request may still meet with success; among them a sign-in that has expired. */
const PASSING_STATUS = new Set([0, 401, 408, 429]);
const SIGN_IN_CODE = /^PGRST30\d$/;

/** Nothing is won by sending it again as it is. */
export function isFinalRefusal({ status, code, hint }: RefusedAnswer): boolean {
  // Both limits come with the same status: one ends within the minute, the other says so to the user.
  if (hint === "day_limit") return true;
  if (hint === "rate_limited" || code === "" || SIGN_IN_CODE.test(code)) return false;
  return status < 500 && !PASSING_STATUS.has(status);
}
