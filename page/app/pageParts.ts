// What the parts of the page find when they join, and what they add to.
import type { LatLon } from "../../src/geo.ts";
import type { SearchSource } from "../../src/search/searchItem.ts";
import type { SavedAreas } from "../../storage/savedAreas.ts";
import type { AnchorOverlay } from "../chart/anchor/anchorOverlay.ts";
import type { DepthChartLayer } from "../chart/depth/depthChartLayer.ts";
import type { FrameScheduler } from "../chart/frame/frameScheduler.ts";
import type { FrameStep } from "../chart/frame/frameTick.ts";
import type { ShownBoat } from "../chart/frame/shownBoat.ts";
import type { ChartMap } from "../chart/map/chartMap.ts";
import type { MarkTileClient } from "../chart/marks/markTileClient.ts";
import type { MeasureTool } from "../chart/measure/measureTool.ts";
import type { OwnVessel } from "../chart/ownShip/ownVessel.ts";
import type { ViewedTrack } from "../chart/people/viewedTrack.ts";
import type { PageWatch } from "../core/openWatch.ts";
import type { LinkOpeners } from "../elements/productLinks.ts";
import type { MainBar } from "../layout/mainBar.ts";
import type { PageLayout } from "../layout/pageLayout.ts";
import type { StatusStack } from "../layout/statusStack.ts";
import type { TaskPanel } from "../layout/tasks.ts";
import type { Toaster } from "../layout/toast.ts";
import type { AisPicture } from "../model/ais/aisPicture.ts";
import type { BoatRegistry } from "../model/boats/boatRegistry.ts";
import type { BoatSharingState } from "../model/boats/boatSharingState.ts";
import type { LiveBoatsOnChart } from "../model/boats/liveBoatsOnChart.ts";
import type { SocialCache } from "../model/boats/socialCache.ts";
import type { Callouts } from "../model/callouts.ts";
import type { PageCalls } from "../model/calls/pageCalls.ts";
import type { CameraWatch } from "../model/cameras/cameraWatch.ts";
import type { ChartMenuEntry, NamedSpot } from "../model/chartMenuEntry.ts";
import type { PageChatStore } from "../model/chat/pageChatStore.ts";
import type { ThreadOpener } from "../model/chat/threadOpener.ts";
import type { CrewActions } from "../model/crew/crewActions.ts";
import type { CrewViewSource } from "../model/crew/crewViewSource.ts";
import type { DropAudio } from "../model/dropAudio/dropAudio.ts";
import type { FlotillaService } from "../model/flotillas/flotillaService.ts";
import type { FollowMode } from "../model/followMode.ts";
import type { FollowsService } from "../model/friends/followsService.ts";
import type { FriendsService } from "../model/friends/friendsService.ts";
import type { InstrumentLink } from "../model/instruments/instrumentLink.ts";
import type { PageSettings } from "../model/pageSettings.ts";
import type { BoatSource } from "../model/position/boatSource.ts";
import type { PagePositions } from "../model/position/pagePositions.ts";
import type { ShownTime } from "../model/shownTime.ts";
import type { MapPosts } from "../model/social/mapPosts.ts";
import type { SocialOpeners } from "../model/social/socialOpeners.ts";
import type { UnsentWrites } from "../model/social/unsentWrites.ts";
import type { Notices } from "../notices/startNotices.ts";
import type { ThemeMode } from "../platform/themeMode.ts";
import type { WakeLockKeeper } from "../platform/wakeLockKeeper.ts";
import type { CameraViewer } from "../screens/cameras/cameraViewer.ts";
import type { DestinationCard } from "../screens/compose/destinationCard.ts";
import type { PostComposer } from "../screens/compose/postComposer.ts";
import type { CrewPanel } from "../screens/crew/panel/crewPanel.ts";
import type { PlainScreen } from "../screens/plainScreen/plainScreen.ts";
import type { MenuPages } from "../screens/settings/menuPages.ts";
import type { SetNotes } from "../screens/watchNotes/setNotes.ts";
import type { ChartWorkers } from "../start/earlyChart.ts";
import type { PlotOpener } from "./device/plotOpener.ts";
import type { PageRecords } from "./pageRecords.ts";
import type { ComputeLink } from "./surroundings/joinComputeWorker.ts";
import type { ChartTide } from "./surroundings/joinTide.ts";
import type { AccountTracks } from "./tracks/accountTracks.ts";

/** What the application hands over. */
export interface GivenParts {
  readonly layout: PageLayout;
  readonly watch: PageWatch;
  readonly theme: ThemeMode;
  readonly status: StatusStack;
  /** What shows the watch where no chart can be drawn. */
  readonly plain: PlainScreen;
  readonly records: PageRecords;
  readonly workers: ChartWorkers;
  readonly notices: Notices;
  /** Brings a conversation onto the screen. */
  readonly threads: ThreadOpener;
}

/** What is there on every device, also where no chart can be drawn. */
export interface PageParts extends GivenParts {
  readonly settings: PageSettings;
  readonly positions: PagePositions;
  /** What corrects the chart's depths, for the settings of the boat. */
  readonly depthCorrections: HTMLElement[];
  /** What else there is about the instruments, for their page. */
  readonly instrumentParts: HTMLElement[];
  /** What the core is told of the vessels on the chart. */
  readonly aisPicture: AisPicture;
  readonly instruments: InstrumentLink;
  readonly tasks: TaskPanel;
  readonly mainBar: MainBar;
  readonly toaster: Toaster;
  readonly menu: MenuPages;
  /** Shows somebody as others see them. */
  readonly openPerson: (id: string, name: string) => void;
  readonly crew: CrewViewSource;
  /** What can be done with the people of the crew: messages and calls write theirs into it. */
  readonly crewActions: CrewActions;
  /** The boats that the account sees, and the one that this device is aboard. */
  readonly boats: BoatRegistry;
  /** Who sees the account's boats. */
  readonly boatSharing: BoatSharingState;
  readonly social: SocialCache;
  /** Boats of other sailors: those in the chart's view, and those nearby while somebody asks for them. */
  readonly publicBoats: LiveBoatsOnChart;
  readonly flotillas: FlotillaService;
  readonly friends: FriendsService;
  /** Whom the account follows. */
  readonly follows: FollowsService;
  /** The account's conversations. */
  readonly chat: PageChatStore;
  /** What sailors posted on the chart. */
  readonly posts: MapPosts;
  /** What this device has not sent yet. */
  readonly unsent: UnsentWrites;
  /** Who shows a post, a log entry or a boat: a card of one joins here. */
  readonly openers: SocialOpeners;
  /** Who opens the product's own links: a kind joins here. */
  readonly linkOpeners: LinkOpeners;
  readonly crewPanel: CrewPanel;
  readonly tracks: AccountTracks;
  /** Voice calls: `controller.startCall` with the ids of crew members calls them. */
  readonly calls: PageCalls;
  /** `viewer.open` with a member's id shows the camera that its device shares. */
  readonly cameras: { readonly watch: CameraWatch; readonly viewer: CameraViewer };
  /** One serves the whole page. */
  readonly wakeLock: WakeLockKeeper;
  readonly dropAudio: DropAudio;
  readonly openPlots: PlotOpener;
  /** What of the chart stays on this device. */
  readonly savedAreas: SavedAreas;
  /** What is said aloud as it changes. */
  readonly callouts: Callouts;
  /** What is said once an anchor is set. */
  readonly setNotes: SetNotes;
}

/** What the chart's steps find, and what they add to. */
export interface ChartScreen extends PageParts {
  readonly chart: ChartMap;
  readonly depth: DepthChartLayer;
  readonly boatSource: BoatSource;
  readonly boat: ShownBoat;
  readonly vessel: OwnVessel;
  /** A way of the past: whoever shows one clears it. */
  readonly viewedTrack: ViewedTrack;
  readonly anchor: AnchorOverlay;
  readonly compute: ComputeLink;
  /** The time that pictures and words are for: the user may look ahead. */
  readonly shownTime: ShownTime;
  /** Shows the tide of a place, along which the user looks ahead. */
  readonly tide: ChartTide;
  readonly follow: FollowMode;
  readonly frames: FrameScheduler;
  /** Run on each display frame, in this order. */
  readonly frameSteps: FrameStep[];
  /** When something that a part shows changes by its age: wall-clock milliseconds in and out. */
  readonly nextChanges: ((nowMs: number) => number)[];
  /** Who else answers a search: a source joins here. */
  readonly searchSources: SearchSource[];
  /** The worker that reads what is charted. */
  readonly markTiles: MarkTileClient;
  /** Work on the chart that others borrow or end: a tool writes itself into it. */
  readonly chartTools: { measure?: MeasureTool; spot?: { hide(): void } };
  /** What the chart's menu offers at a place, in this order. */
  readonly menuEntries: ((at: LatLon) => readonly ChartMenuEntry[])[];
  /** What the card of a tapped spot offers, in this order. */
  readonly spotActions: ((at: LatLon) => readonly ChartMenuEntry[])[];
  /** What the card of a thing on the chart offers, such as a place's, in this order. */
  readonly thingActions: ((thing: NamedSpot) => readonly ChartMenuEntry[])[];
  /** Whether work goes on over which nothing may open by itself, such as placing the anchor. */
  readonly occupied: (() => boolean)[];
  /** Forms about a spot on the chart. */
  readonly form: DestinationCard;
  /** Writes what others see; a kind of it joins in `kinds`. */
  readonly composer: PostComposer;
}
