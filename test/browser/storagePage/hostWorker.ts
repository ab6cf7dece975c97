// The host of the data blocks, on the data server that the page names.
import { startBlockHost } from "../../../workers/blockHost/startBlockHost.ts";

addEventListener("message", ({ data: manifestUrl }: MessageEvent<string>) => {
  startBlockHost({ manifestUrl });
});
