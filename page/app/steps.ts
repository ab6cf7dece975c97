// Every part of the page, in the order in which they join: a new one is a file that joins it and a line here. One that
// fails leaves the others standing.
import { whatsNew } from "../notices/whatsNew.ts";
import type { NamedStep } from "../run/namedSteps.ts";
import { joinAccount } from "./account/joinAccount.ts";
import { joinCoreSession } from "./account/joinCoreSession.ts";
import { joinLinks } from "./account/joinLinks.ts";
import { joinPhotos } from "./account/joinPhotos.ts";
import { joinReportButton, joinReports } from "./account/joinReports.ts";
import { joinChartAnchor } from "./anchoring/joinChartAnchor.ts";
import { joinDropSound } from "./anchoring/joinDropSound.ts";
import { joinPhone } from "./anchoring/joinPhone.ts";
import { joinSetNotes } from "./anchoring/joinSetNotes.ts";
import { joinPlainNotes } from "./anchoring/joinWatchNotes.ts";
import { joinWatchSettings } from "./anchoring/joinWatchSettings.ts";
import { joinAboard } from "./boats/joinAboard.ts";
import { joinBoatSize } from "./boats/joinBoatSize.ts";
import { joinBoats } from "./boats/joinBoats.ts";
import { joinFlotillas } from "./boats/joinFlotillas.ts";
import { joinSamples } from "./boats/joinSamples.ts";
import { joinSeats } from "./boats/joinSeats.ts";
import { joinSharing } from "./boats/joinSharing.ts";
import { joinSocialBoats } from "./boats/joinSocialBoats.ts";
import { joinVessels } from "./boats/joinVessels.ts";
import { joinBoat } from "./chart/joinBoat.ts";
import { joinChartLook } from "./chart/joinChartLook.ts";
import { joinChartless } from "./chart/joinChartless.ts";
import { joinChartMarks } from "./chart/joinChartMarks.ts";
import { joinChartMenu } from "./chart/joinChartMenu.ts";
import { joinCollisionRules } from "./chart/joinCollisionRules.ts";
import { joinDepthChart } from "./chart/joinDepthChart.ts";
import { joinGpuLine } from "./chart/joinGpuLine.ts";
import { joinHachures } from "./chart/joinHachures.ts";
import { joinMeasure } from "./chart/joinMeasure.ts";
import { joinSavedAreas } from "./chart/joinSavedAreas.ts";
import { joinSearch } from "./chart/joinSearch.ts";
import { joinCalls } from "./crew/joinCalls.ts";
import { joinCameras } from "./crew/joinCameras.ts";
import { joinCrewButton, joinCrewOnChart } from "./crew/joinCrew.ts";
import { joinCrewNews } from "./crew/joinCrewNews.ts";
import { joinHistorySync } from "./crew/joinHistorySync.ts";
import { joinMessages } from "./crew/joinMessages.ts";
import { joinCredits, joinMapCredits } from "./device/joinCredits.ts";
import { joinNotices } from "./device/joinNotices.ts";
import { joinLook, joinSettingPages } from "./device/joinSettingPages.ts";
import { joinTitle } from "./device/joinTitle.ts";
import type { ChartScreen, PageParts } from "./pageParts.ts";
import { joinCompose } from "./people/joinCompose.ts";
import { joinFriendLinks, joinFriends } from "./people/joinFriends.ts";
import { joinLog } from "./people/joinLog.ts";
import { joinPeople } from "./people/joinPeople.ts";
import { joinPeopleNear } from "./people/joinPeopleNear.ts";
import { joinPlaces } from "./people/joinPlaces.ts";
import { joinPosts } from "./people/joinPosts.ts";
import { joinSocialPage } from "./people/joinSocialPage.ts";
import { joinRoutes } from "./routes/joinRoutes.ts";
import { joinAis, joinPlainAis } from "./surroundings/joinAis.ts";
import { joinCurrents } from "./surroundings/joinCurrents.ts";
import { joinWeather } from "./surroundings/joinWeather.ts";
import { joinWeatherWarning } from "./surroundings/joinWeatherWarning.ts";
import { joinTrackRecords } from "./tracks/joinTrackRecords.ts";
import { joinTracks } from "./tracks/joinTracks.ts";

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
  { name: "page of credits", run: joinCredits },
  { name: "aboard", run: joinAboard },
  {
    name: "links to crews",
    // Opens nothing by itself: it only leaves a function in the shared set of link openers, to be
    // called with a code when a link to a crew turns up. The step stands in the list for every
    // device, so the opener is there with a chart and without one, while the steps called "links"
    // stand near the end of the two other lists. The panel of the crew must exist when this step
    // runs, since it is taken from the parts here and not at the time of the link.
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
  { name: "rules of the road", run: joinCollisionRules },
  { name: "saved areas", run: joinSavedAreas },
  { name: "menu of the chart", run: joinChartMenu },
  { name: "report button", run: joinReportButton },
  { name: "credits", run: joinMapCredits },
  { name: "friend links", run: joinFriendLinks },
  { name: "links", run: joinLinks },
  { name: "frames", run: ({ frames, watch }) => watch.core.onWatchState(() => frames.wake()) },
];
