// Runs every check and test and ends with the counts.
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { buildForAll } from "./builtPage.ts";
import { installChromium } from "./chromium.ts";
import { runProgram } from "./runProgram.mjs";

interface FileResult {
  readonly name: string;
  readonly status: string;
  readonly assertionResults: readonly { readonly status: string }[];
}

const command = async (name: string) => (await runProgram(process.execPath, ["scripts/run.mjs", name])) === 0;

/** Errors outside every test: the runner fails though each file passed. */
let stray = false;

/** What each test file came to, or nothing when the runner left no report. */
async function runTests(...words: readonly string[]): Promise<readonly FileResult[]> {
  const folder = mkdtempSync(join(tmpdir(), "quillomarn-test-"));
  const report = join(folder, "report.json");
  const options = ["--reporter=default", "--reporter=json", `--outputFile.json=${report}`];
  const status = await runProgram(join("node_modules", ".bin", "vitest"), ["run", ...options, ...words]);
  try {
    const { testResults }: { testResults: readonly FileResult[] } = JSON.parse(readFileSync(report, "utf8"));
    stray = status !== 0 && testResults.every((file) => file.status === "passed");
    return testResults;
  } catch {
    console.error("The test runner left no report.");
    return [];
  } finally {
    rmSync(folder, { recursive: true });
  }
}

const words = process.argv.slice(2);
const page = mkdtempSync(join(tmpdir(), "quillomarn-page-"));
process.on("exit", () => rmSync(page, { recursive: true, force: true }));
const prepared = Promise.all([
  command("check"),
  // Here and not within the time of the tests that read the data.
  command("data"),
  // A few files alone may not need it.
  words.length === 0 && buildForAll(page),
]);
// Tests that find none fail and say so.
installChromium();
const [checked, built, pageBuilt] = await prepared;
// Where it fails, each application says why.
if (pageBuilt) process.env.QM_BUILT_PAGE = page;

const files = new Map((await runTests(...words)).map((file) => [file.name, file]));
const failing = () => [...files.values()].filter(({ status }) => status !== "passed").map(({ name }) => name);

// Browsers, sockets and processes keep real time, and a busy machine can make them late. What fails alone twice, fails.
const again = failing();
if (stray) {
  console.log("\nOnce more, for an error outside every test:");
  for (const file of await runTests(...words)) files.set(file.name, file);
} else if (again.length > 0 && again.length <= 30) {
  console.log(`\nOnce more, one after the other: ${again.map((name) => relative(".", name)).join(", ")}`);
  for (const file of await runTests("--no-file-parallelism", "--retry=1", ...again)) files.set(file.name, file);
}

const countOf = (status: string) =>
  [...files.values()].flatMap((file) => file.assertionResults).filter((result) => result.status === status).length;
const passed = countOf("passed");
const failedFiles = failing();
if (failedFiles.length > 0) console.error(`\nFailed: ${failedFiles.map((name) => relative(".", name)).join(", ")}`);
if (stray) console.error("\nErrors outside every test: see above.");
if (!checked) console.error("\nThe checks (types, lint, format) failed: see above.");
if (!built) console.error("\nThe sample data could not be built: see above.");
// A file that could not even begin has no failed test of its own.
console.log(`\n${passed} passed, ${Math.max(countOf("failed"), failedFiles.length)} failed`);
process.exit(checked && built && !stray && failedFiles.length === 0 && passed > 0 ? 0 : 1);
