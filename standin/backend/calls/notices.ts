// News for an account.
import { emptyAnswer, type Feature } from "../feature.ts";

export const notices: Feature = { calls: { notices: emptyAnswer([]), notices_read: emptyAnswer(null) } };
