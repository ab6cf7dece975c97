// The watch core's words in every other language. What a language lacks is English.
import type { Table } from "./catalogue.ts";
import { daData } from "./da/dataCore.ts";
import { daOps } from "./da/opsCore.ts";
import { daSocial } from "./da/socialCore.ts";
import { deData } from "./de/dataCore.ts";
import { deOps } from "./de/opsCore.ts";
import { deSocial } from "./de/socialCore.ts";
import { elData } from "./el/dataCore.ts";
import { elOps } from "./el/opsCore.ts";
import { elSocial } from "./el/socialCore.ts";
import { esData } from "./es/dataCore.ts";
import { esOps } from "./es/opsCore.ts";
import { esSocial } from "./es/socialCore.ts";
import { fiData } from "./fi/dataCore.ts";
import { fiOps } from "./fi/opsCore.ts";
import { fiSocial } from "./fi/socialCore.ts";
import { frData } from "./fr/dataCore.ts";
import { frOps } from "./fr/opsCore.ts";
import { frSocial } from "./fr/socialCore.ts";
import { hrData } from "./hr/dataCore.ts";
import { hrOps } from "./hr/opsCore.ts";
import { hrSocial } from "./hr/socialCore.ts";
import { itData } from "./it/dataCore.ts";
import { itOps } from "./it/opsCore.ts";
import { itSocial } from "./it/socialCore.ts";
import type { Lang } from "./languages.ts";
import { nbData } from "./nb/dataCore.ts";
import { nbOps } from "./nb/opsCore.ts";
import { nbSocial } from "./nb/socialCore.ts";
import { nlData } from "./nl/dataCore.ts";
import { nlOps } from "./nl/opsCore.ts";
import { nlSocial } from "./nl/socialCore.ts";
import { plData } from "./pl/dataCore.ts";
import { plOps } from "./pl/opsCore.ts";
import { plSocial } from "./pl/socialCore.ts";
import { ptData } from "./pt/dataCore.ts";
import { ptOps } from "./pt/opsCore.ts";
import { ptSocial } from "./pt/socialCore.ts";
import { svData } from "./sv/dataCore.ts";
import { svOps } from "./sv/opsCore.ts";
import { svSocial } from "./sv/socialCore.ts";
import { trData } from "./tr/dataCore.ts";
import { trOps } from "./tr/opsCore.ts";
import { trSocial } from "./tr/socialCore.ts";

export const CORE: Readonly<Record<Exclude<Lang, "en" | "xx">, Table>> = {
  es: { ...esOps, ...esSocial, ...esData },
  fr: { ...frOps, ...frSocial, ...frData },
  de: { ...deOps, ...deSocial, ...deData },
  it: { ...itOps, ...itSocial, ...itData },
  pt: { ...ptOps, ...ptSocial, ...ptData },
  nl: { ...nlOps, ...nlSocial, ...nlData },
  el: { ...elOps, ...elSocial, ...elData },
  hr: { ...hrOps, ...hrSocial, ...hrData },
  tr: { ...trOps, ...trSocial, ...trData },
  sv: { ...svOps, ...svSocial, ...svData },
  nb: { ...nbOps, ...nbSocial, ...nbData },
  da: { ...daOps, ...daSocial, ...daData },
  fi: { ...fiOps, ...fiSocial, ...fiData },
  pl: { ...plOps, ...plSocial, ...plData },
};
