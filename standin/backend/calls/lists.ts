// Lists of places.
import { emptyAnswer, type Feature } from "../feature.ts";

export const lists: Feature = { calls: { my_lists: emptyAnswer([]) } };
