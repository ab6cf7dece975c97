// Boats: their settings, and where those of others are.
import { emptyAnswer, type Feature } from "../feature.ts";

export const boats: Feature = {
  calls: {
    my_boat_settings: emptyAnswer([]),
    social_sync: emptyAnswer({ shared: [], chart: [], near: [], follow: [], follows: [] }),
  },
};
