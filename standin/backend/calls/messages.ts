// Messages between people, crews and flotillas.
import { emptyAnswer, type Feature } from "../feature.ts";

export const messages: Feature = {
  calls: { chat_threads: emptyAnswer([]), chat_since: emptyAnswer({ reads: [], messages: [] }) },
};
