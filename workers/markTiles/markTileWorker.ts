// The page's worker for marks, names and soundings.
import type { MarkTileMessage } from "../../src/chart/markTiles/markTileMessage.ts";
import { onSkippedRow } from "../../src/data/skippedRows.ts";
import { data } from "../../src/i18n/en/data.ts";
import { map } from "../../src/i18n/en/map.ts";
import { useEnglish } from "../../src/i18n/index.ts";
import { blockClient } from "../../storage/blocks/blockClient.ts";
import { loadBank } from "../../storage/lettering/glyphBankFile.ts";
import { CoastTiles } from "../land/coastTiles.ts";
import { LandTiles } from "../land/landTiles.ts";
import { expectTransfers } from "../run/expectTransfers.ts";
import { installErrorHooks } from "../run/workerErrors.ts";
import { markTileBuilder } from "./buildMarkTile.ts";
import { chartedFeaturesIn } from "./chartedFeaturesIn.ts";
import { decorationJudge } from "./decoration/decorationJudge.ts";
import { placeDecorations } from "./decoration/placeDecorations.ts";
import { islandsIn } from "./islandsIn.ts";
import { drawPicture, warmUpDrawing } from "./labels/drawPicture.ts";
import { LabelTiles } from "./labels/labelTiles.ts";
import { makeMarkReaders } from "./markReaders.ts";
import { MarkTileService } from "./markTileService.ts";
import { officialChartDetailAt } from "./officialSpotAt.ts";

// These calls run before the service and its message listener exist, so error hooks, row warnings
// and English texts are in place when the first request is answered.
expectTransfers();
installErrorHooks("mark tile worker");
onSkippedRow((line) => console.warn(line));
useEnglish([data, map]);

/**
 * One set of readers serves the tiles, the labels, the feature and island lookups, the official
 * spot and the credits.
 */
const readers = makeMarkReaders();
const land = { tiles: new LandTiles(blockClient()), coast: new CoastTiles(blockClient()) };
/**
 * The tile builder draws labels from this object and `makeRoomFor` speaks to the same one, so both
 * must keep sharing one instance.
 */
const labels = new LabelTiles(readers, land, loadBank);
const service = new MarkTileService({
  // What is listed in `transfer` moves to the page and can no longer be used here after the post.
  post: (answer, transfer = []) => postMessage(answer, transfer),
  build: markTileBuilder(readers, labels),
  picture: (name, pixelRatio) => drawPicture(loadBank, name, pixelRatio),
  decorate: (request) => {
    const { room, roseSizes, cartSizes, current, parts } = request;
    return placeDecorations(room, roseSizes, cartSizes, current, decorationJudge(request), parts);
  },
  featuresIn: (box, zoom) => chartedFeaturesIn(readers, box, zoom),
  islandsIn: (box, zoom) => islandsIn(readers, land.coast, box, zoom),
  officialSpotAt: ({ lon, lat }, signal) => officialChartDetailAt(readers, lon, lat, signal),
  makeRoomFor: (signs) => labels.makeRoomFor(signs),
  // Without a manifest the list of credits is empty, not an error.
  credits: async () => [...((await readers.features.manifest())?.meta.srcNames.values() ?? [])],
});

let followed: string | undefined;
// Only a change of version is told to the page. Adopting A, then A again, then B posts one
// "release", at B.
blockClient().adopted.add(({ manifest }) => {
  // The first one is no news.
  if (followed !== undefined && followed !== manifest.version) postMessage({ type: "release" });
  // Set after the comparison above, which would otherwise find the two versions equal and stay
  // silent.
  followed = manifest.version;
});

// Added after `service` is built, since each message goes straight to its `take`.
addEventListener("message", ({ data: message }: MessageEvent<MarkTileMessage>) => service.take(message));
// While the first tiles' data is still on its way.
warmUpDrawing();
