// A chart with as many boats of others as a busy coast has, each answer of the backend with all of them moved on.
import "../../../page/chart/chart.css";
import { ChartMap } from "../../../page/chart/map/chartMap.ts";
import { type SharedBoat, SocialBoats } from "../../../page/chart/people/socialBoats.ts";
import { LiveBoatsOnChart } from "../../../page/model/boats/liveBoatsOnChart.ts";
import { SocialCache } from "../../../page/model/boats/socialCache.ts";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { boatLiveness, parseLiveBoatRow } from "../../../src/social/liveBoat.ts";

useEnglish(Object.values(NAMESPACES));

const [SHARED, PUBLIC] = [300, 1000];
const MIDDLE = { lon: -29.99, lat: 46.83 };
const PAN_MS = 3000;
const container = document.querySelector<HTMLElement>(".qm-chart");
if (!container) throw new Error("no place for the chart");
const chart = new ChartMap(container, "day", { view: { ...MIDDLE, zoom: 11 } });
const marks = chart.add(new SocialBoats());

let answers = 0;
/**
 * The count is part of the id, so "300 5" and "1000 5" stay two boats although they share a place.
 * Columns repeat after 37 boats and rows after 29, thus a place only after 1,073: no two boats of
 * one list coincide. Each seventh, from boat 0 on, is not live and has a fix an hour old.
 */
const rows = (count: number) =>
  Array.from({ length: count }, (_, i) => ({
    ...{ vessel_id: `${count} ${i}`, name: `Boat ${i}`, heading: i % 360, speed: 2, live: i % 7 > 0 },
    lon: MIDDLE.lon + ((i % 37) - 18) * 0.004 + answers * 1e-4,
    lat: MIDDLE.lat + ((i % 29) - 14) * 0.003,
    fixed_at: new Date(Date.now() - (i % 7 > 0 ? 0 : 3_600_000)).toISOString(),
    ...{ friend_ids: [`friend ${i}`], flotilla_ids: [], crew: [`Sailor ${i}`], aboard: [{ id: `${i}`, name: "Ann" }] },
  }));
const newAnswer = (): string => {
  // Moves every boat of the next answer east by 0.0001 degrees, so that no answer repeats the
  // places of the one before.
  answers += 1;
  return JSON.stringify({ shared: rows(SHARED), chart: rows(PUBLIC), near: [], follow: [], follows: [] });
};
let answer = newAnswer();
/**
 * Reads the variable when it is called, so an answer assigned later is what the next request gets.
 */
const social = new SocialCache(async () => ({ data: JSON.parse(answer), problem: null }));
social.start(() => "", "");
const boats = new LiveBoatsOnChart(social);

const page = {
  ready: new Promise<void>((resolve) => chart.onReady(resolve)),
  /** The script's milliseconds for one answer, from the text that came to what stands on the chart. */
  async answer(): Promise<number> {
    // Made before the clock starts: writing 1,300 boats as text is the backend's work, while
    // parsing them is the page's.
    answer = newAnswer();
    social.invalidate();
    const from = performance.now();
    await social.tick(true);
    const now = Date.now();
    const common = { placed: false, track: [] };
    marks.setSocialBoats([
      ...boats.list.map(
        ({ id, lat, lon, name, heading, live }): SharedBoat => ({
          ...{ id, lat, lon, heading, live, kind: "public", caption: name, ...common },
        }),
      ),
      ...social.select("shared").flatMap((row): readonly SharedBoat[] => {
        const boat = parseLiveBoatRow(row, now);
        // A row that cannot be parsed adds no boat, and the others still reach the chart.
        if (!boat) return [];
        const { id, lat, lon, name, heading } = boat;
        const { live } = boatLiveness(boat, now);
        return [{ ...common, id, lat, lon, heading, live, kind: "friend", caption: name }];
      }),
    ]);
    // Counts until the marks have taken the boats. Frames that the map draws later are not in it.
    return performance.now() - from;
  },
  /** Slides the chart there and back. */
  pan: (px: number) =>
    new Promise<void>((resolve) => {
      // Listens before the move starts, and once only, so each pan resolves its own promise.
      chart.map.once("moveend", () => resolve());
      // An even speed gives all frames the same share of the way: 600 pixels in 3 seconds are 200
      // a second.
      chart.map.panBy([px, 0], { duration: PAN_MS, easing: (part) => part });
    }),
};
/**
 * The bench imports this module for its types alone, and through this declaration can call the
 * page's functions with their types checked.
 */
declare global {
  interface Window {
    boatsOfOthers: typeof page;
  }
}
window.boatsOfOthers = page;
