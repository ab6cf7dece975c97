// Answers the map's requests for tiles that the page makes itself: the land's out of the data release, and those of marks,
// names and soundings from their worker.
import { addProtocol } from "maplibre-gl";
import { MARK_SCHEME } from "../../../src/chart/markTiles/markTileUrl.ts";
import { landTile } from "../renderer/landTiles.ts";
import type { MarkTileClient } from "./markTileClient.ts";

/** A scheme has one handler: this one takes the place of the land's own. */
export function serveMarkTiles(client: Pick<MarkTileClient, "tile">): void {
  addProtocol(MARK_SCHEME, async (request, { signal }) => {
    return landTile(request.url, signal) ?? { data: await client.tile(request.url, signal) };
  });
}
