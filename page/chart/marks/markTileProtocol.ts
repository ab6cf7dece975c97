// Answers the map's requests for tiles that the page makes itself: the land's out of the data release, and those of marks,
// names and soundings from their worker.
import { addProtocol } from "maplibre-gl";
import { MARK_SCHEME, publicMarkUrl } from "../../../src/chart/markTiles/markTileUrl.ts";
import { landTile } from "../renderer/landTiles.ts";
import type { MarkTileClient } from "./markTileClient.ts";

/** A scheme has one handler: this one takes the place of the land's own. `isPublic`: nothing of official charts. */
export function serveMarkTiles(client: Pick<MarkTileClient, "tile">, isPublic = false): void {
  addProtocol(MARK_SCHEME, async ({ url }, { signal }) => {
    const land = landTile(url, signal);
    if (land) return land;
    const asked = isPublic ? publicMarkUrl(url) : url;
    return { data: asked === null ? new ArrayBuffer(0) : await client.tile(asked, signal) };
  });
}
