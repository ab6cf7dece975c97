// Where the boats are that an account may see.
import { emptyAnswer, type Feature } from "../../feature.ts";

export const socialSync: Feature = {
  calls: {
    social_sync: emptyAnswer({ shared: [], chart: [], near: [], follow: [], follows: [] }),
  },
};
