// Runs every check and test and ends with the counts.
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { installChromium } from "./chromium.ts";

const bin = (name: string) => join("node_modules", ".bin", name);
const command = (name: string) =>
  spawnSync(process.execPath, ["scripts/run.mjs", name], { stdio: "inherit" }).status === 0;
const checked = command("check");
// Here and not within the time of the tests that read the data.
const built = command("data");
// Tests that find none fail and say so.
installChromium();

const folder = mkdtempSync(join(tmpdir(), "quillomarn-test-"));
const report = join(folder, "report.json");
const tested = spawnSync(
  bin("vitest"),
  ["run", "--reporter=default", "--reporter=json", `--outputFile.json=${report}`, ...process.argv.slice(2)],
  { stdio: "inherit" },
);
let passed = 0;
let failed = 0;
try {
  const counts: { numPassedTests: number; numFailedTests: number } = JSON.parse(readFileSync(report, "utf8"));
  passed = counts.numPassedTests;
  failed = counts.numFailedTests;
} catch {
  console.error("The test runner left no report.");
} finally {
  rmSync(folder, { recursive: true });
}

const whole = checked && built && tested.status === 0 && passed > 0;
if (!checked) console.error("\nThe checks (types, lint, format) failed: see above.");
if (!built) console.error("\nThe sample data could not be built: see above.");
console.log(`\n${passed} passed, ${failed} failed`);
process.exit(whole ? 0 : 1);
