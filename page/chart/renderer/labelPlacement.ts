// Labels keep their places while the chart is panned a little: placing them anew costs most of a frame.
import type { Map as MapRenderer } from "maplibre-gl";
import { mercX, mercY } from "../../../src/geo.ts";
import { isLoose, showLooseIcons, withoutLoose } from "./looseIcons.ts";
import { isCameraMoving } from "./movingCamera.ts";
import { classOf, type InnerCamera, type InnerStyle, insideOf, wrapOnce } from "./rendererInside.ts";

/** A label this far from where it was placed may meet another one by as much. */
const PAN_PX = 96;

/** Of the placement's arguments after the camera. */
const FADE_MS = 1;

interface PlacedView {
  readonly shape: string;
  readonly x: number;
  readonly y: number;
  readonly offsetX: number;
  readonly offsetY: number;
}

interface PlacementRecord {
  readonly isMoving: () => boolean;
  args?: readonly unknown[];
  camera?: InnerCamera;
  view?: PlacedView;
  inputs?: string;
  needsRender: boolean;
  /** A placement was left out since, and the view is another one. */
  stale: boolean;
  /** The last placement held the loose icons too. */
  isWhole: boolean;
}

/** Of the styles of chart maps alone. */
const records = new WeakMap<InnerStyle, PlacementRecord>();

export function deferLabelPlacement(map: MapRenderer): boolean {
  const { style } = insideOf(map);
  const shared = classOf(style, "_updatePlacement", "queryRenderedFeatures");
  if (!style || !shared) return false;
  if (wrapOnce(shared, "labels")) wrap(shared);
  const record: PlacementRecord = {
    isMoving: () => isCameraMoving(map),
    needsRender: true,
    stale: false,
    isWhole: false,
  };
  records.set(style, record);
  map.on("moveend", () => {
    if (record.stale) map.triggerRepaint();
  });
  return true;
}

function wrap(shared: InnerStyle): void {
  const { _updatePlacement: place, queryRenderedFeatures: query } = shared;
  shared._updatePlacement = function (camera, ...args) {
    const record = records.get(this);
    if (!record) return place.call(this, camera, ...args);
    showLooseIcons(this, false);
    const view = viewOf(camera);
    const inputs = inputsOf(this);
    const isSame =
      !record.needsRender && inputs === record.inputs && args.every((argument, i) => argument === record.args?.[i]);
    const panned = isSame && record.view?.shape === view.shape ? panBetween(record.view, view) : Infinity;
    if (panned === 0 || (panned <= PAN_PX && record.isMoving())) {
      record.stale = panned !== 0;
      return false;
    }
    const { _order } = this;
    this._order = withoutLoose(this);
    let needsRender = false;
    try {
      // Without fading all labels are placed at once: another frame would only place them again.
      needsRender = place.call(this, camera, ...args) && args[FADE_MS] !== 0;
    } finally {
      this._order = _order;
    }
    Object.assign(record, { args, camera, view, inputs, needsRender, stale: false, isWhole: false });
    return needsRender;
  };
  // Whoever asks what lies at a point hears of all that is drawn, and of labels where they belong now.
  shared.queryRenderedFeatures = function (...args) {
    const record = records.get(this);
    if (record?.camera && (record.stale || !record.isWhole)) {
      place.call(this, record.camera, ...(record.args ?? []));
      showLooseIcons(this, true);
      Object.assign(record, { view: viewOf(record.camera), stale: false, isWhole: true });
    }
    return query.call(this, ...args);
  };
}

function viewOf({ zoom, bearing, pitch, width, height, center, worldSize, centerOffset }: InnerCamera): PlacedView {
  return {
    shape: [zoom, bearing, pitch, width, height].join(),
    x: mercX(center.lng) * worldSize,
    y: mercY(center.lat) * worldSize,
    offsetX: centerOffset.x,
    offsetY: centerOffset.y,
  };
}

const panBetween = (from: PlacedView, to: PlacedView): number =>
  Math.max(
    Math.abs(to.x - from.x) + Math.abs(to.offsetX - from.offsetX),
    Math.abs(to.y - from.y) + Math.abs(to.offsetY - from.offsetY),
  );

/** Which labels there are to place: the layers that show, and the tiles that they come from as they last landed. */
function inputsOf({ _order, _layers, _layerOrderChanged, tileManagers }: InnerStyle): string {
  const inputs: unknown[] = [_layerOrderChanged];
  const sources = new Set<string>();
  for (const id of _order) {
    const layer = _layers[id];
    if (layer?.type !== "symbol" || layer.source === undefined || isLoose(layer)) continue;
    inputs.push(id, layer.visibility);
    sources.add(layer.source);
  }
  for (const source of sources) {
    const tiles = tileManagers[source];
    for (const key of tiles?.getRenderableIds(true) ?? []) inputs.push(key, tiles?.getTileByID(key)?.timeAdded);
  }
  return inputs.join();
}
