/** The islands and mainlands as polygons of Mapbox Vector Tiles, whose single layer is named `COAST_LAYER`. */
export const COAST_SOURCE = "coast/v1/c";
export const COAST_LAYER = "coast";
export const COAST_MAX_ZOOM = 10;
