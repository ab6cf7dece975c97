// Which part of a picture shows in a frame, as the user moves and enlarges it.
import type { PhotoCrop } from "../../model/photos/photoEncoder.ts";

export const ZOOM_MAX = 5;

export interface CropView {
  /** What lies in the middle of the frame, as a share of the picture's width and height. */
  readonly x: number;
  readonly y: number;
  /** 1: the picture just fills the frame. */
  readonly zoom: number;
}

export const CENTRE: CropView = { x: 0.5, y: 0.5, zoom: 1 };

/** `picture` and `frame`: width over height. */
export function cropOf({ x, y, zoom }: CropView, picture: number, frame: number): PhotoCrop {
  const width = Math.min(1, frame / picture) / zoom;
  const height = Math.min(1, picture / frame) / zoom;
  return { width, height, left: within(x - width / 2, 1 - width), top: within(y - height / 2, 1 - height) };
}

/** Moved by shares of the frame, and enlarged. It stops where the picture ends. */
export function moved(
  view: CropView,
  by: { readonly x?: number; readonly y?: number; readonly zoom?: number },
  picture: number,
  frame: number,
): CropView {
  const { width, height } = cropOf(view, picture, frame);
  const zoom = Math.min(ZOOM_MAX, Math.max(1, view.zoom * (by.zoom ?? 1)));
  const next = cropOf({ zoom, x: view.x - (by.x ?? 0) * width, y: view.y - (by.y ?? 0) * height }, picture, frame);
  return { zoom, x: next.left + next.width / 2, y: next.top + next.height / 2 };
}

const within = (value: number, most: number): number => Math.min(Math.max(0, value), Math.max(0, most));
