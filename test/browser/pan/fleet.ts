// Put into the running application: as many vessels about the middle of its chart as it ever shows.
import type { ChartMap } from "../../../page/chart/map/chartMap.ts";
import { type SharedBoat, SocialBoats } from "../../../page/chart/people/socialBoats.ts";

const COUNT = 512;
const IN_A_ROW = 32;
const KINDS = ["friend", "flotilla", "public"];

const { chart } = Reflect.get(window, "__quillomarn") as { readonly chart: ChartMap };
const { lng, lat } = chart.map.getCenter();
const fleet = Array.from({ length: COUNT }, (_, i): SharedBoat => {
  const [column, row] = [i % IN_A_ROW, Math.floor(i / IN_A_ROW)];
  return {
    id: String(i),
    kind: KINDS[i % KINDS.length] ?? "",
    lon: lng + (column - IN_A_ROW / 2) * 0.0012,
    lat: lat + (row - COUNT / IN_A_ROW / 2) * 0.0009,
    heading: i % 5 === 0 ? null : (i * 37) % 360,
    live: i % 7 > 0,
    placed: false,
    caption: `Boat ${i}`,
    track: [],
  };
});

// The application's own boats, read again and again, would take the places of these.
const put = chart.put.bind(chart);
let isFleet = true;
chart.put = (sourceId, ...rest) => {
  return (isFleet || !sourceId.startsWith("social-")) && put(sourceId, ...rest);
};
chart.add(new SocialBoats()).setSocialBoats(fleet);
isFleet = false;
