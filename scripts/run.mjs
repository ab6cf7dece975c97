// Runs one of the project's commands, on a fresh clone too: installs the packages first when they are missing or outdated.
import { existsSync, readFileSync, statSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { runProgram } from "./runProgram.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));

process.chdir(root);

/** Ends this program like the one that failed. */
async function run(program, args) {
  const status = await runProgram(program, args);
  if (status !== 0) process.exit(status);
}

const installed = `${root}node_modules/.package-lock.json`;
if (!existsSync(installed) || statSync(installed).mtimeMs < statSync(`${root}package-lock.json`).mtimeMs) {
  await run("npm", ["ci", "--no-fund", "--no-audit", "--loglevel=error"]);
}

const build = [
  ...["core", "internet", "loss", "lan", "log", "service", "bridge", "main"].map((script) => [
    "vite",
    "build",
    "--config",
    "vite.scripts.config.ts",
    "--mode",
    script,
  ]),
  ["vite", "build", "--config", "vite.page.config.ts"],
  ["vite", "build", "--config", "vite.offline.config.ts"],
];

const check = (...how) => [
  ["tsc", "-b", ...how],
  ["biome", "check", "--error-on-warnings", "."],
];

/** What each command runs, in order. Words after the command's name are handed to its last program. */
const commands = {
  start: [["tsx", "scripts/start.ts"]],
  crew: [["tsx", "scripts/crew.ts"]],
  phone: [["tsx", "scripts/phone.ts"]],
  build,
  desktop: [["tsx", "scripts/desktop.ts"]],
  check: check(),
  // Several threads are done sooner, but each reads the types anew: a third more of the processor, which the tests want.
  checkBeside: check("--singleThreaded"),
  test: [["tsx", "scripts/test.ts"]],
  bench: [["tsx", "scripts/bench.ts"]],
  simulate: [["tsx", "test/simulation/simulate.ts"]],
  data: [["tsx", "standin/data/main.ts"]],
  boat: [["tsx", "standin/boat/main.ts"]],
};

const [name, ...rest] = process.argv.slice(2);
const steps = Object.hasOwn(commands, name) ? commands[name] : undefined;
if (!steps) {
  const { scripts } = JSON.parse(readFileSync(`${root}package.json`, "utf8"));
  console.error(`Unknown command "${name}". There are: ${Object.keys(scripts).join(", ")}`);
  process.exit(2);
}
for (const [i, [program, ...args]] of steps.entries()) {
  await run(
    program === "node" ? process.execPath : `${root}node_modules/.bin/${program}`,
    i === steps.length - 1 ? [...args, ...rest] : args,
  );
}
