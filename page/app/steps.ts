// Every part of the page, in the order in which they join: a new one is a file that joins it and a line here. One that
// fails leaves the others standing.
import { mountMapCredits } from "../chart/hud/mapCredits.ts";
import { whatsNew } from "../notices/whatsNew.ts";
import type { NamedStep } from "../run/namedSteps.ts";
import { joinAboard } from "./joinAboard.ts";
import { joinAccount } from "./joinAccount.ts";
import { joinAis, joinPlainAis } from "./joinAis.ts";
import { joinBoat } from "./joinBoat.ts";
import { joinBoatSize } from "./joinBoatSize.ts";
import { joinBoats } from "./joinBoats.ts";
import { joinCalls } from "./joinCalls.ts";
import { joinCameras } from "./joinCameras.ts";
import { joinChartAnchor } from "./joinChartAnchor.ts";
import { joinChartLook } from "./joinChartLook.ts";
import { joinChartless } from "./joinChartless.ts";
import { joinChartMarks } from "./joinChartMarks.ts";
import { joinChartMenu } from "./joinChartMenu.ts";
import { joinCompose } from "./joinCompose.ts";
import { joinCoreSession } from "./joinCoreSession.ts";
import { joinCrewButton, joinCrewOnChart } from "./joinCrew.ts";
import { joinCrewNews } from "./joinCrewNews.ts";
import { joinCurrents } from "./joinCurrents.ts";
import { joinDepthChart } from "./joinDepthChart.ts";
import { joinDropSound } from "./joinDropSound.ts";
import { joinFlotillas } from "./joinFlotillas.ts";
import { joinFriendLinks, joinFriends } from "./joinFriends.ts";
import { joinGpuLine } from "./joinGpuLine.ts";
import { joinHachures } from "./joinHachures.ts";
import { joinHistorySync } from "./joinHistorySync.ts";
import { joinLinks } from "./joinLinks.ts";
import { joinLog } from "./joinLog.ts";
import { joinMeasure } from "./joinMeasure.ts";
import { joinMessages } from "./joinMessages.ts";
import { joinNotices } from "./joinNotices.ts";
import { joinPeople } from "./joinPeople.ts";
import { joinPeopleNear } from "./joinPeopleNear.ts";
import { joinPhone } from "./joinPhone.ts";
import { joinPhotos } from "./joinPhotos.ts";
import { joinPlaces } from "./joinPlaces.ts";
import { joinPosts } from "./joinPosts.ts";
import { joinReportButton, joinReports } from "./joinReports.ts";
import { joinRoutes } from "./joinRoutes.ts";
import { joinSamples } from "./joinSamples.ts";
import { joinSavedAreas } from "./joinSavedAreas.ts";
import { joinSearch } from "./joinSearch.ts";
import { joinSeats } from "./joinSeats.ts";
import { joinSetNotes } from "./joinSetNotes.ts";
import { joinLook, joinSettingPages } from "./joinSettingPages.ts";
import { joinSharing } from "./joinSharing.ts";
import { joinSocialBoats } from "./joinSocialBoats.ts";
import { joinSocialPage } from "./joinSocialPage.ts";
import { joinTitle } from "./joinTitle.ts";
import { joinTrackRecords } from "./joinTrackRecords.ts";
import { joinTracks } from "./joinTracks.ts";
import { joinVessels } from "./joinVessels.ts";
import { joinPlainNotes } from "./joinWatchNotes.ts";
import { joinWatchSettings } from "./joinWatchSettings.ts";
import { joinWeather } from "./joinWeather.ts";
import { joinWeatherWarning } from "./joinWeatherWarning.ts";
import type { ChartScreen, PageParts } from "./pageParts.ts";

/** On every device. The watch depends on these: none of them may need the chart. */
export const PAGE_STEPS: readonly NamedStep<PageParts>[] = [
  { name: "settings of the watch", run: joinWatchSettings },
  { name: "positions", run: ({ positions }) => positions.start() },
  { name: "look", run: joinLook },
  { name: "pages of settings", run: joinSettingPages },
  { name: "writes and photos that wait", run: joinPhotos },
  { name: "account", run: joinAccount },
  { name: "vessels of the account", run: joinVessels },
  { name: "ways aboard", run: joinSeats },
  { name: "boats of the account", run: joinBoats },
  { name: "readings for others", run: joinSamples },
  { name: "people", run: joinPeople },
  { name: "friends", run: joinFriends },
  { name: "friends afloat", run: joinPeopleNear },
  { name: "recorded positions", run: joinTrackRecords },
  { name: "histories of the crew", run: joinHistorySync },
  { name: "news of the crew", run: joinCrewNews },
  { name: "messages", run: joinMessages },
  { name: "news and notifications", run: joinNotices },
  { name: "problem reports", run: joinReports },
  { name: "sign-in of the core", run: joinCoreSession },
  { name: "size of the boat", run: joinBoatSize },
  { name: "sound of anchorings", run: joinDropSound },
  { name: "calls", run: joinCalls },
  { name: "cameras of the crew", run: joinCameras },
  { name: "weather warnings", run: joinWeatherWarning },
  { name: "phone", run: joinPhone },
  { name: "title", run: joinTitle },
  { name: "changes", run: ({ menu }) => menu.add(whatsNew.menuPage) },
  { name: "aboard", run: joinAboard },
  {
    name: "links to crews",
    run: ({ crewPanel, linkOpeners }) => {
      linkOpeners.crew = (code) => crewPanel.joinByLink(code);
    },
  },
  { name: "menu", run: ({ mainBar, menu }) => mainBar.add(menu.button) },
];

/** Where no chart can be drawn: what the watch has beside its console, and ways to people that lead over the chart. */
export const PLAIN_STEPS: readonly NamedStep<PageParts>[] = [
  { name: "positions", run: ({ plain, positions, settings }) => plain.follow(positions, () => settings.params) },
  { name: "notes about the watch", run: joinPlainNotes },
  { name: "other vessels", run: joinPlainAis },
  { name: "notes at Set", run: joinSetNotes },
  { name: "sharing", run: joinSharing },
  { name: "flotillas", run: joinFlotillas },
  { name: "crew", run: joinCrewButton },
  { name: "friend links", run: joinFriendLinks },
  { name: "what a chart alone shows", run: joinChartless },
  { name: "links", run: joinLinks },
];

/** Where a chart can be drawn. */
export const CHART_STEPS: readonly NamedStep<ChartScreen>[] = [
  { name: "look of the chart", run: joinChartLook },
  { name: "depth chart", run: joinDepthChart },
  { name: "charted marks", run: joinChartMarks },
  { name: "hills of the chart", run: (screen) => void joinHachures(screen) },
  { name: "lost graphics", run: joinGpuLine },
  { name: "boat", run: joinBoat },
  { name: "camera", run: ({ layout, follow }) => layout.onFitted(() => follow.fitted()) },
  { name: "anchoring", run: joinChartAnchor },
  { name: "notes at Set", run: joinSetNotes },
  { name: "plans", run: joinRoutes },
  { name: "tracks", run: joinTracks },
  { name: "writing for others", run: joinCompose },
  { name: "log", run: joinLog },
  { name: "places", run: joinPlaces },
  { name: "posts", run: joinPosts },
  { name: "boats of others", run: joinSocialBoats },
  { name: "other vessels", run: joinAis },
  { name: "tidal currents", run: joinCurrents },
  { name: "weather", run: joinWeather },
  { name: "sharing", run: joinSharing },
  { name: "flotillas", run: joinFlotillas },
  { name: "crew on the chart", run: joinCrewOnChart },
  { name: "Social page", run: joinSocialPage },
  { name: "search", run: joinSearch },
  { name: "measuring", run: joinMeasure },
  { name: "saved areas", run: joinSavedAreas },
  { name: "menu of the chart", run: joinChartMenu },
  { name: "report button", run: joinReportButton },
  { name: "credits", run: ({ chart, layout }) => mountMapCredits(chart, layout) },
  { name: "friend links", run: joinFriendLinks },
  { name: "links", run: joinLinks },
  { name: "frames", run: ({ frames, watch }) => watch.core.onWatchState(() => frames.wake()) },
];
