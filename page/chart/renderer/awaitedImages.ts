// Tiles wait for the pictures that are drawn for them: the renderer would lay each out at once without them, and once more
// whenever some have come.
import type { Map as MapRenderer } from "maplibre-gl";
import { insideOf } from "./rendererInside.ts";

/** `drawn`: nothing, or what a tile with these pictures waits for. */
export function awaitImages(map: MapRenderer, drawn: (names: readonly string[]) => Promise<unknown> | undefined): void {
  const images = insideOf(map).style?.imageManager;
  const getImages = images?.getImages;
  if (!images || !getImages) return;
  images.getImages = async (names) => {
    await drawn(names);
    return getImages.call(images, names);
  };
}
