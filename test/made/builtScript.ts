// The desktop's scripts, built as for a release. They are gone after the tests of their file.
import { buildScript, type ScriptName } from "../../scripts/buildScript.ts";
import { madeFolder } from "./madeFolder.ts";

/** Answers where it is. */
export const builtScript = (name: ScriptName, outDir = madeFolder()): Promise<string> => buildScript(name, outDir);
