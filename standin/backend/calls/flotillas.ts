// Boats that sail together.
import { emptyAnswer, type Feature } from "../feature.ts";

export const flotillas: Feature = { calls: { my_flotillas: emptyAnswer([]) } };
