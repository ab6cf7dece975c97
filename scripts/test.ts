// Runs every check and test and ends with the counts.
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { installServer } from "../test/signalk/realSignalKServer.ts";
import { installChromium } from "./chromium.ts";
import { beginForAll } from "./localApplication.ts";
import { runProgram } from "./runProgram.mjs";

interface FileResult {
  readonly name: string;
  readonly status: string;
  readonly assertionResults: readonly { readonly status: string }[];
}

const command = async (name: string) => (await runProgram(process.execPath, ["scripts/run.mjs", name])) === 0;

interface Results {
  /** Of each test file, or none when the runner left no report. */
  readonly files: readonly FileResult[];
  /** Errors outside every test: the runner fails though each file passed, or left no report. */
  readonly isStray: boolean;
}

async function runTests(words: readonly string[], how: { readonly givesWay?: boolean } = {}): Promise<Results> {
  const folder = mkdtempSync(join(tmpdir(), "quillomarn-test-"));
  const report = join(folder, "report.json");
  const options = ["--reporter=default", "--reporter=json", `--outputFile.json=${report}`];
  const vitest = join("node_modules", ".bin", "vitest");
  const status = await runProgram(vitest, ["run", ...options, ...words], process.env, how);
  try {
    const { testResults }: { testResults: readonly FileResult[] } = JSON.parse(readFileSync(report, "utf8"));
    return { files: testResults, isStray: status !== 0 && testResults.every((file) => file.status === "passed") };
  } catch {
    console.error("The test runner left no report.");
    return { files: [], isStray: true };
  } finally {
    rmSync(folder, { recursive: true });
  }
}

/**
 * All at once, for whole programs wait much. Those that wait for clocks are the first to get the processor when theirs is
 * up: else a busy machine makes them late. Unit tests need nothing that is built first, and do not wait for it.
 */
async function runAll(words: readonly string[]): Promise<Results> {
  // Three runners print at once: none may draw over another.
  process.env.CI ??= "1";
  // Unit tests and browsers share the cores so that neither waits for the other in the end.
  const run = (project: string, cores = "63%") =>
    runTests(["--passWithNoTests", `--maxWorkers=${cores}`, `--project=${project}`, ...words], {
      givesWay: project !== "waiting",
    });
  const programs = async () => {
    await prepared;
    return run("programs");
  };
  const waiting = async () => {
    await Promise.all([prepared, serverInstalled]);
    return run("waiting", "50%");
  };
  const all = await Promise.all([run("code"), programs(), waiting()]);
  return { files: all.flatMap(({ files }) => files), isStray: all.some(({ isStray }) => isStray) };
}

const words = process.argv.slice(2);
const folder = mkdtempSync(join(tmpdir(), "quillomarn-begun-"));
process.on("exit", () => rmSync(folder, { recursive: true, force: true }));
const accounts = join(folder, "accounts");
// Once for all who need it, while other tests run. Where it fails, theirs say why.
const serverInstalled = words.length === 0 && installServer().catch(() => {});
// Types and lint are judged while the first tests wait for their programs.
const checking = command("checkBeside");
// Once and not within the time of the tests that read the data: who wants them meanwhile waits for them.
const building = command("data");

/** What whole programs begin with. */
async function prepare(): Promise<void> {
  // A few files alone may not need them.
  const [allBuilt, accountsBegun] = await Promise.all([
    words.length === 0 && runProgram(process.execPath, ["--import", "tsx", "scripts/buildForAll.ts", folder]),
    words.length === 0 &&
      beginForAll(accounts).then(
        () => true,
        () => false,
      ),
    building,
  ]);
  // Where it fails, each application says why.
  if (allBuilt === 0) {
    process.env.QM_BUILT_PAGE = join(folder, "page");
    process.env.QM_BUILT_SCRIPTS = join(folder, "scripts");
    process.env.QM_BUILT_TEST_PAGES = join(folder, "testPages");
  }
  if (accountsBegun) process.env.QM_BEGUN_ACCOUNTS = accounts;
}
const prepared = prepare();
const running = runAll(words);
// Tests that find none fail and say so.
installChromium();

const first = await running;
let stray = first.isStray;
const files = new Map(first.files.map((file) => [file.name, file]));
const failing = () => [...files.values()].filter(({ status }) => status !== "passed").map(({ name }) => name);

// Browsers, sockets and processes keep real time, and a busy machine can make them late. What fails alone twice, fails.
const again = failing();
if (stray) {
  console.log("\nOnce more, for an error outside every test:");
  const second = await runAll(words);
  stray = second.isStray;
  for (const file of second.files) files.set(file.name, file);
} else if (again.length > 0 && again.length <= 30) {
  console.log(`\nOnce more, one after the other: ${again.map((name) => relative(".", name)).join(", ")}`);
  const second = await runTests(["--no-file-parallelism", "--isolate", "--retry=1", ...again]);
  stray = second.isStray;
  for (const file of second.files) files.set(file.name, file);
}
const [checked, built] = await Promise.all([checking, building]);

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
