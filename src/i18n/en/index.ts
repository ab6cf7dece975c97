// All English tables. Every key that exists stands in one of them, under its table's name.

import { account } from "./account.ts";
import { anchorConsole } from "./anchorConsole.ts";
import { anchorHelp } from "./anchorHelp.ts";
import { anchorSetup } from "./anchorSetup.ts";
import { anchorTools } from "./anchorTools.ts";
import { boatPage } from "./boatPage.ts";
import { callouts } from "./callouts.ts";
import { calls } from "./calls.ts";
import { cards } from "./cards.ts";
import { chart } from "./chart.ts";
import { chrome } from "./chrome.ts";
import { compute } from "./compute.ts";
import { core } from "./core.ts";
import { crew } from "./crew.ts";
import { crewCore } from "./crewCore.ts";
import { data } from "./data.ts";
import { dataCore } from "./dataCore.ts";
import { format } from "./format.ts";
import { grounding } from "./grounding.ts";
import { instruments } from "./instruments.ts";
import { map } from "./map.ts";
import { marks } from "./marks.ts";
import { menu } from "./menu.ts";
import { messages } from "./messages.ts";
import { native } from "./native.ts";
import { ops } from "./ops.ts";
import { opsCore } from "./opsCore.ts";
import { placeEdits } from "./placeEdits.ts";
import { places } from "./places.ts";
import { plans } from "./plans.ts";
import { posts } from "./posts.ts";
import { readout } from "./readout.ts";
import { rules } from "./rules.ts";
import { searchRows } from "./searchRows.ts";
import { settings } from "./settings.ts";
import { sharing } from "./sharing.ts";
import { social } from "./social.ts";
import { socialCore } from "./socialCore.ts";
import { tracks } from "./tracks.ts";
import { web } from "./web.ts";

/**
 * The tables as one runtime object, keyed by table name through shorthand properties, while
 * English below is the same set as a type that vanishes when compiled. A new table therefore needs
 * an import, an entry here and a typeof member in English: left out of English, its keys are
 * unknown to the type even though the object holds them. The intersection works because keys start
 * with their table's name, so "native.allow" and "menu.notify.ask.allow" can both say Allow
 * without meeting. If two tables gave the same key different texts, the two literal types would
 * intersect to never.
 */
export const NAMESPACES = {
  core,
  anchorSetup,
  anchorConsole,
  anchorTools,
  grounding,
  chart,
  readout,
  cards,
  menu,
  settings,
  format,
  instruments,
  chrome,
  crewCore,
  crew,
  calls,
  messages,
  callouts,
  places,
  placeEdits,
  marks,
  searchRows,
  anchorHelp,
  rules,
  opsCore,
  ops,
  plans,
  native,
  social,
  sharing,
  posts,
  socialCore,
  account,
  boatPage,
  data,
  dataCore,
  map,
  compute,
  tracks,
  web,
} as const;

/** Every key with its English message. */
export type English = typeof core &
  typeof anchorSetup &
  typeof anchorConsole &
  typeof anchorTools &
  typeof grounding &
  typeof chart &
  typeof readout &
  typeof cards &
  typeof menu &
  typeof settings &
  typeof format &
  typeof instruments &
  typeof chrome &
  typeof crewCore &
  typeof crew &
  typeof calls &
  typeof messages &
  typeof callouts &
  typeof places &
  typeof placeEdits &
  typeof marks &
  typeof searchRows &
  typeof anchorHelp &
  typeof rules &
  typeof opsCore &
  typeof ops &
  typeof plans &
  typeof native &
  typeof social &
  typeof sharing &
  typeof posts &
  typeof socialCore &
  typeof account &
  typeof boatPage &
  typeof data &
  typeof dataCore &
  typeof map &
  typeof compute &
  typeof tracks &
  typeof web;
