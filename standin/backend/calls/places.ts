// Places on the chart that sailors told of, and what they say about them.
import { emptyAnswer, type Feature } from "../feature.ts";

export const places: Feature = {
  calls: {
    places_index: emptyAnswer({ built: null, cells: {}, flags: { sailor_places_need_chart: false } }),
    my_contributions: emptyAnswer([]),
  },
};
