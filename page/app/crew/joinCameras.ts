// Joins the crew's cameras: this device's own, and the viewer of the others'.
import { CameraSharePerformer } from "../../model/cameras/cameraSharePerformer.ts";
import type { PageParts } from "../pageParts.ts";

export function joinCameras({ cameras, crewActions, wakeLock, watch: { core } }: PageParts): void {
  const { watch, viewer } = cameras;
  // The performer asks for the camera when the core tells it to share.
  crewActions.setCameraShared = (on) => core.command({ type: "crew.camera-share", on });
  crewActions.watchCamera = (device) => viewer.open(device);
  new CameraSharePerformer({ core, wakeLock });
  let shown: unknown;
  core.onWatchState(({ crew }) => {
    if (!crew || crew === shown) return;
    shown = crew;
    watch.sync(crew);
    viewer.sync();
  });
}
