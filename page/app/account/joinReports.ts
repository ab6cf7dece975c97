// Joins problem reports: what waits is sent, the button over the chart, and the menu's page "Issues".
import { regionForTile } from "../../../src/data/bathymetry/tileRouting.ts";
import { lat2tileY, lon2tileX } from "../../../src/data/tiles/tileGrid.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { LogSending } from "../../model/reports/logSending.ts";
import { OwnReportsRead } from "../../model/reports/ownReportsRead.ts";
import { reportDelivery } from "../../model/reports/reportDelivery.ts";
import { reportStore } from "../../model/reports/reportStore.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { nativeHost } from "../../platform/nativeHost.ts";
import { IssuesPage } from "../../screens/reports/issuesPage.ts";
import { reportButton } from "../../screens/reports/reportButton.ts";
import { type ChartFacts, openReportDialog } from "../../screens/reports/reportDialog.ts";
import { ReportThread } from "../../screens/reports/reportThread.ts";
import { joinLogUpload } from "../device/joinLogUpload.ts";
import type { ChartScreen, PageParts } from "../pageParts.ts";

/**
 * Stands in until `joinReportButton` puts the real one in its place. Callers wrap it as `() =>
 * chartFacts()`; passing the variable itself would keep this empty answer for good.
 */
let chartFacts = (): ChartFacts => ({ centre: null, regionId: null });

export function joinReports({ menu, tasks, crew, instrumentParts, watch: { core } }: PageParts): void {
  let account: string | null = null;
  const take = () => {
    const before = account;
    account = accountStore.snapshot.user?.id ?? null;
    // The store tells of other changes too, so the id is compared with the last one. Waiting
    // reports go out when somebody signs in or the account changes, not at a sign-out, where the
    // id is null.
    if (account !== null && account !== before) void reportDelivery.sendAll();
  };
  accountStore.subscribe(take);
  take();
  // What was sent goes with the account; what waits stays until its writer signs in again.
  let leaving: string | null = null;
  // The id is noted before the exit, because `take` may have set `account` to null by the time the
  // tidying runs.
  accountStore.beforeAccountExit(() => {
    leaving = account;
  });
  // Without a noted account there is nothing to tidy. Otherwise the result of `tidy` is handed
  // back to the store.
  accountStore.afterAccountExit(() => (leaving === null ? undefined : reportStore.tidy(leaving)));
  addEventListener("online", () => void reportDelivery.sendAll());

  const reports = new OwnReportsRead(accountStore, reportStore);
  const isDeveloper = () => accountStore.snapshot.developer === true;
  const back = () => void tasks.openPage("issues");
  const thread = new ReportThread({ tasks, reports, isDeveloper, back });
  const write = () => void openReportDialog(() => chartFacts());
  // Without a native host no log sending is made; the page then gets the empty value, and the
  // upload is not joined.
  const sending =
    nativeHost &&
    new LogSending({
      texts: deviceTexts,
      account: () => accountStore.ownerId,
      command: (command) => core.command(command),
    });
  if (nativeHost && sending) joinLogUpload({ crew, instrumentParts }, nativeHost, sending);
  menu.add(new IssuesPage({ reports, isDeveloper, sending, write, open: (id) => thread.open(id) }).menuPage);
}

/** Tiles of ten kilometres tell the chart's regions apart. */
const REGION_ZOOM = 12;

/**
 * Needs a chart, unlike `joinReports`. From here on the reports written from the menu carry the
 * chart's centre and region too.
 */
export function joinReportButton({ chart, compute, layout }: ChartScreen): void {
  chartFacts = () => {
    const { lat, lng } = chart.map.getCenter();
    // Tile indices are whole numbers: a position of 2171.8 lies in column 2171. Rounding would
    // give 2172, the neighbour, and perhaps another region.
    const [x, y] = [Math.floor(lon2tileX(lng, REGION_ZOOM)), Math.floor(lat2tileY(lat, REGION_ZOOM))];
    // While the charts are not there, or no region covers the tile, the region is null and the
    // centre is still reported.
    const region = compute.charts && regionForTile(compute.charts, REGION_ZOOM, x, y);
    return { centre: { lat, lng, zoom: chart.map.getZoom() }, regionId: region?.id ?? null };
  };
  layout.mount(
    "report",
    reportButton(() => void openReportDialog(() => chartFacts())),
    "report",
  );
}
