// Builds the sample data into the folder that it is told.
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { OBJECTS } from "./area.ts";
import { DepthEncoder } from "./depths.ts";
import { searchFiles } from "./places.ts";
import { readBack, readWeather } from "./readBack.ts";
import { buildRelease, lastingSources, type ReleaseFiles } from "./release.ts";
import { RELEASES } from "./sampleData.ts";
import { MadeSquall } from "./weather.ts";

/** Throws when the product would refuse anything in it. */
function build(): ReleaseFiles {
  const encoder = new DepthEncoder();
  const lasting = lastingSources();
  const files: ReleaseFiles = searchFiles(RELEASES.first.built);
  for (const release of Object.values(RELEASES)) {
    const built = buildRelease(release, encoder, lasting);
    readBack(built, `blocks/v1/${release.manifest}`);
    for (const [path, bytes] of built) files.set(path, bytes);
  }
  // The weather is made when it is asked for, in a tile on each side of the area's middle.
  const { westBay, theLedge } = OBJECTS;
  for (const place of [westBay, theLedge]) readWeather(new MadeSquall(0), 0, place);
  return files;
}

const [folder] = process.argv.slice(2);
if (!folder) throw new Error("Name the folder to build them into");
for (const [path, bytes] of build()) {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), bytes);
}
