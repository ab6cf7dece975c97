// The watch core's words in every other language. What a language lacks is English.
import type { Table } from "./catalogue.ts";
import { da } from "./da/core.ts";
import { daCrew } from "./da/crewCore.ts";
import { daData } from "./da/dataCore.ts";
import { daInst } from "./da/instruments.ts";
import { daOps } from "./da/opsCore.ts";
import { daSocial } from "./da/socialCore.ts";
import { de } from "./de/core.ts";
import { deCrew } from "./de/crewCore.ts";
import { deData } from "./de/dataCore.ts";
import { deInst } from "./de/instruments.ts";
import { deOps } from "./de/opsCore.ts";
import { deSocial } from "./de/socialCore.ts";
import { el } from "./el/core.ts";
import { elCrew } from "./el/crewCore.ts";
import { elData } from "./el/dataCore.ts";
import { elInst } from "./el/instruments.ts";
import { elOps } from "./el/opsCore.ts";
import { elSocial } from "./el/socialCore.ts";
import { es } from "./es/core.ts";
import { esCrew } from "./es/crewCore.ts";
import { esData } from "./es/dataCore.ts";
import { esInst } from "./es/instruments.ts";
import { esOps } from "./es/opsCore.ts";
import { esSocial } from "./es/socialCore.ts";
import { fi } from "./fi/core.ts";
import { fiCrew } from "./fi/crewCore.ts";
import { fiData } from "./fi/dataCore.ts";
import { fiInst } from "./fi/instruments.ts";
import { fiOps } from "./fi/opsCore.ts";
import { fiSocial } from "./fi/socialCore.ts";
import { fr } from "./fr/core.ts";
import { frCrew } from "./fr/crewCore.ts";
import { frData } from "./fr/dataCore.ts";
import { frInst } from "./fr/instruments.ts";
import { frOps } from "./fr/opsCore.ts";
import { frSocial } from "./fr/socialCore.ts";
import { hr } from "./hr/core.ts";
import { hrCrew } from "./hr/crewCore.ts";
import { hrData } from "./hr/dataCore.ts";
import { hrInst } from "./hr/instruments.ts";
import { hrOps } from "./hr/opsCore.ts";
import { hrSocial } from "./hr/socialCore.ts";
import { it } from "./it/core.ts";
import { itCrew } from "./it/crewCore.ts";
import { itData } from "./it/dataCore.ts";
import { itInst } from "./it/instruments.ts";
import { itOps } from "./it/opsCore.ts";
import { itSocial } from "./it/socialCore.ts";
import type { Lang } from "./languages.ts";
import { nb } from "./nb/core.ts";
import { nbCrew } from "./nb/crewCore.ts";
import { nbData } from "./nb/dataCore.ts";
import { nbInst } from "./nb/instruments.ts";
import { nbOps } from "./nb/opsCore.ts";
import { nbSocial } from "./nb/socialCore.ts";
import { nl } from "./nl/core.ts";
import { nlCrew } from "./nl/crewCore.ts";
import { nlData } from "./nl/dataCore.ts";
import { nlInst } from "./nl/instruments.ts";
import { nlOps } from "./nl/opsCore.ts";
import { nlSocial } from "./nl/socialCore.ts";
import { pl } from "./pl/core.ts";
import { plCrew } from "./pl/crewCore.ts";
import { plData } from "./pl/dataCore.ts";
import { plInst } from "./pl/instruments.ts";
import { plOps } from "./pl/opsCore.ts";
import { plSocial } from "./pl/socialCore.ts";
import { pt } from "./pt/core.ts";
import { ptCrew } from "./pt/crewCore.ts";
import { ptData } from "./pt/dataCore.ts";
import { ptInst } from "./pt/instruments.ts";
import { ptOps } from "./pt/opsCore.ts";
import { ptSocial } from "./pt/socialCore.ts";
import { sv } from "./sv/core.ts";
import { svCrew } from "./sv/crewCore.ts";
import { svData } from "./sv/dataCore.ts";
import { svInst } from "./sv/instruments.ts";
import { svOps } from "./sv/opsCore.ts";
import { svSocial } from "./sv/socialCore.ts";
import { tr } from "./tr/core.ts";
import { trCrew } from "./tr/crewCore.ts";
import { trData } from "./tr/dataCore.ts";
import { trInst } from "./tr/instruments.ts";
import { trOps } from "./tr/opsCore.ts";
import { trSocial } from "./tr/socialCore.ts";

/**
 * One flat table for each language, merged once when the module loads. Where two tables share a
 * key, the later spread wins: a key in both `es` and `esData` takes its text from `esData`. The
 * record type demands an entry for each `Lang` but "en" and "xx", for which `tableOf` in
 * coreLangs.ts answers undefined before it looks here. `Table` accepts any string key, so a
 * forgotten spread passes the type check and shows only as English words. The same entry can serve
 * as the shown language's table and as the voice's.
 */
export const CORE: Readonly<Record<Exclude<Lang, "en" | "xx">, Table>> = {
  es: { ...es, ...esInst, ...esCrew, ...esOps, ...esSocial, ...esData },
  fr: { ...fr, ...frInst, ...frCrew, ...frOps, ...frSocial, ...frData },
  de: { ...de, ...deInst, ...deCrew, ...deOps, ...deSocial, ...deData },
  it: { ...it, ...itInst, ...itCrew, ...itOps, ...itSocial, ...itData },
  pt: { ...pt, ...ptInst, ...ptCrew, ...ptOps, ...ptSocial, ...ptData },
  nl: { ...nl, ...nlInst, ...nlCrew, ...nlOps, ...nlSocial, ...nlData },
  el: { ...el, ...elInst, ...elCrew, ...elOps, ...elSocial, ...elData },
  hr: { ...hr, ...hrInst, ...hrCrew, ...hrOps, ...hrSocial, ...hrData },
  tr: { ...tr, ...trInst, ...trCrew, ...trOps, ...trSocial, ...trData },
  sv: { ...sv, ...svInst, ...svCrew, ...svOps, ...svSocial, ...svData },
  nb: { ...nb, ...nbInst, ...nbCrew, ...nbOps, ...nbSocial, ...nbData },
  da: { ...da, ...daInst, ...daCrew, ...daOps, ...daSocial, ...daData },
  fi: { ...fi, ...fiInst, ...fiCrew, ...fiOps, ...fiSocial, ...fiData },
  pl: { ...pl, ...plInst, ...plCrew, ...plOps, ...plSocial, ...plData },
};
