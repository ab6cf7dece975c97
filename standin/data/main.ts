// `npm run data` builds the sample data; with `-- serve`, and a port if one likes, it serves them too.
import { relative } from "node:path";
import { sampleData, sampleDataFolder } from "./sampleData.ts";
import { serveData } from "./server.ts";

const [what, port] = process.argv.slice(2);
const from = performance.now();
const folder = sampleDataFolder();
const files = sampleData();
const megabytes = [...files.values()].reduce((sum, { length }) => sum + length, 0) / 1e6;
const seconds = (performance.now() - from) / 1000;
console.log(
  `${files.size} files, ${megabytes.toFixed(1)} MB, in ${relative(process.cwd(), folder)} (${seconds.toFixed(1)} s)`,
);
if (what === "serve") {
  const { origin } = await serveData(port === undefined ? {} : { port: Number(port) });
  console.log(`Serving them at ${origin}`);
}
