// Builds what the whole programs of a test run share, into the folder that it is told: each thing once, by one process.
import { join } from "node:path";
import { buildPagesForAll } from "../test/browser/buildPages.ts";
import { buildScriptsForAll } from "./buildScript.ts";
import { buildPageForAll } from "./builtPage.ts";

const [folder] = process.argv.slice(2);
if (!folder) throw new Error("Name the folder to build them into");
await buildScriptsForAll(join(folder, "scripts"));
await buildPagesForAll(join(folder, "testPages"));
// The last one: it is told of services that the others do not know.
await buildPageForAll(join(folder, "page"));
