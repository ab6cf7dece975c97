// A chart with as many boats of others as a busy coast has, each answer of the backend with all of them moved on.
import "../../../page/chart/chart.css";
import { ChartMap } from "../../../page/chart/map/chartMap.ts";
import { type SharedBoat, SocialBoats } from "../../../page/chart/people/socialBoats.ts";
import { LiveBoatsOnChart } from "../../../page/model/boats/liveBoatsOnChart.ts";
import { SocialCache } from "../../../page/model/boats/socialCache.ts";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";

useEnglish(Object.values(NAMESPACES));

const [SHARED, PUBLIC] = [300, 1000];
const MIDDLE = { lon: -29.99, lat: 46.83 };
const container = document.querySelector<HTMLElement>(".qm-chart");
if (!container) throw new Error("no place for the chart");
const chart = new ChartMap(container, "day", { view: { ...MIDDLE, zoom: 11 } });
const marks = chart.add(new SocialBoats());

let answers = 0;
const rows = (count: number) =>
  Array.from({ length: count }, (_, i) => ({
    ...{ vessel_id: `${count} ${i}`, name: `Boat ${i}`, heading: i % 360, speed: 2, live: i % 7 > 0 },
    lon: MIDDLE.lon + ((i % 37) - 18) * 0.004 + answers * 1e-5,
    lat: MIDDLE.lat + ((i % 29) - 14) * 0.003,
    fixed_at: new Date().toISOString(),
  }));
const social = new SocialCache(async () => {
  answers += 1;
  return { data: { shared: rows(SHARED), chart: rows(PUBLIC), near: [], follow: [], follows: [] }, problem: null };
});
social.start(() => "", "");
const boats = new LiveBoatsOnChart(social);

const drawn = (kind: string, { id, lat, lon, name, heading, live }: (typeof boats.list)[number]): SharedBoat => ({
  ...{ id, kind, lat, lon, heading, live, placed: false, caption: name, track: [] },
});

const page = {
  ready: new Promise<void>((resolve) => chart.onReady(resolve)),
  /** The script's milliseconds for one answer, from the backend's rows to what stands on the chart. */
  async answer(): Promise<number> {
    social.invalidate();
    await social.tick(true);
    const from = performance.now();
    marks.setSocialBoats([
      ...boats.list.map((boat) => drawn("public", boat)),
      ...boats.list.slice(0, SHARED).map((boat) => drawn("friend", { ...boat, id: `friend ${boat.id}` })),
    ]);
    return performance.now() - from;
  },
};
declare global {
  interface Window {
    boatsOfOthers: typeof page;
  }
}
window.boatsOfOthers = page;
