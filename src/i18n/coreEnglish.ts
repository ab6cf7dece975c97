// The English tables that the watch core's script carries.
import { account } from "./en/account.ts";
import { core } from "./en/core.ts";
import { crewCore } from "./en/crewCore.ts";
import { dataCore } from "./en/dataCore.ts";
import { instruments } from "./en/instruments.ts";
import { opsCore } from "./en/opsCore.ts";
import { socialCore } from "./en/socialCore.ts";

/** `account` comes for the words of an emergency contact's kinds. */
export const CORE_ENGLISH = [core, instruments, crewCore, opsCore, socialCore, dataCore, account];
