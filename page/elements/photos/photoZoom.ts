// How large the viewer shows a picture, and which part of it.
import { ZOOM_MAX } from "./cropView.ts";

export interface PhotoZoom {
  /** 1: the whole picture fits the frame. */
  readonly zoom: number;
  /** How far the picture's middle lies from the frame's, in pixels. */
  readonly x: number;
  readonly y: number;
}

export const WHOLE: PhotoZoom = { zoom: 1, x: 0, y: 0 };

interface Point {
  readonly x: number;
  readonly y: number;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

/** Enlarged about a point, from the frame's middle, and moved. It stops where the picture ends. */
export function zoomed(
  { zoom, x, y }: PhotoZoom,
  { by = 1, about = WHOLE, moved = WHOLE }: { readonly by?: number; readonly about?: Point; readonly moved?: Point },
  picture: Size,
  frame: Size,
): PhotoZoom {
  const next = Math.min(ZOOM_MAX, Math.max(1, zoom * by));
  const grown = next / zoom;
  const whole = Math.min(frame.width / picture.width, frame.height / picture.height);
  const along = (middle: number, point: number, move: number, length: number, room: number) => {
    const most = Math.max(0, (length * whole * next - room) / 2);
    return Math.min(most, Math.max(-most, point + (middle - point) * grown + move));
  };
  return {
    zoom: next,
    x: along(x, about.x, moved.x, picture.width, frame.width),
    y: along(y, about.y, moved.y, picture.height, frame.height),
  };
}
