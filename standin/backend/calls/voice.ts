// Ringing other people.
import { emptyAnswer, type Feature } from "../feature.ts";

export const voice: Feature = { calls: { call_rings_open: emptyAnswer([]) } };
