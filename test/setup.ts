// Every test words its texts from all English tables.
import { NAMESPACES } from "../src/i18n/en/index.ts";
import { useEnglish } from "../src/i18n/index.ts";

useEnglish(Object.values(NAMESPACES));
