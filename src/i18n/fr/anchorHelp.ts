/*
 * Explains the anchor watch in French as a series of short help topics. They run from choosing a
 * spot, dropping and setting the anchor, through the alarm and lost positions, to mooring stern-to
 * and watching from ashore. Each topic is a pair: a title under its key, and the body under the
 * same key with "Text" added. The strings have no slots, so they can be shown as they stand.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * Words in « » name controls the reader has to find, so they must match the labels on screen; «
 * Mouiller », « Fixer » and « Amarré » also occur in the titles here. Times are written out as
 * words: the siren stops after two minutes without an answer, and the chime comes after two or
 * three minutes and repeats once at most. A change to those timings needs a change to this text
 * too, since no value is filled in.
 */
export const frAnchorHelp: Translation<"fr", typeof anchorHelp> = {
  "anchorHelp.set-start": "Choisissez votre endroit",
  "anchorHelp.set-startText":
    "Approchez lentement, face au vent, et appuyez sur « Ancre ». La carte dit s’il y a la place d’éviter.",
  "anchorHelp.set-drop": "Mouiller",
  "anchorHelp.set-dropText":
    "Appuyez sur « Mouiller » quand l’ancre descend : sa place est alors connue. Rien n’est encore surveillé.",
  "anchorHelp.set-set": "Reculez, puis « Fixer »",
  "anchorHelp.set-setText":
    "Filez la chaîne et reculez jusqu’à ce que l’ancre tienne. « Fixer » trace le cercle où le bateau peut éviter et lance la surveillance.",
  "anchorHelp.circle": "Dans le cercle",
  "anchorHelp.circleText":
    "La surveillance suit la distance du bateau à son ancre. Tant qu’il reste dans le cercle, elle se tait.",
  "anchorHelp.source": "Quel GPS",
  "anchorHelp.sourceText":
    "Cet appareil, les instruments du bateau ou un appareil de l’équipage peuvent dire où est le bateau. Choisissez-le sous « Position de ».",
  "anchorHelp.sounds": "L’ancre chasse",
  "anchorHelp.soundsText":
    "La sirène sonne quand le bateau est sorti du cercle. Si personne ne répond, elle s’arrête après deux minutes, et sonne de nouveau quand il s’éloigne encore.",
  "anchorHelp.silence": "Silence",
  "anchorHelp.silenceText":
    "La sirène se tait et la surveillance continue : elle sonne de nouveau quand le bateau s’éloigne encore. « Relever » met fin à la surveillance.",
  "anchorHelp.quiet": "Pas de positions",
  "anchorHelp.quietText":
    "Sans positions, personne ne peut dire si l’ancre chasse. La distance est marquée comme périmée, et un carillon vous avertit après deux ou trois minutes. Il est répété une fois au plus.",
  "anchorHelp.gps-quiet": "Un GPS figé",
  "anchorHelp.gps-quietText":
    "Certains appareils gardent longtemps une même position. Si l’ancre chasse, cela ne se voit que lorsqu’elle bouge de nouveau : la carte dit depuis quand elle est figée.",
  "anchorHelp.boat-quiet": "Instruments muets",
  "anchorHelp.boat-quietText":
    "Le GPS du bateau est éteint ou hors de portée. Rallumez-le, ou choisissez une autre position pour la surveillance.",
  "anchorHelp.stern-tight": "Cul à quai",
  "anchorHelp.stern-tightText":
    "Touchez deux points du quai : la carte montre comment le bateau sera placé et où son ancre doit tomber. Reculez lentement : une voix fait le compte à rebours jusqu’au mouillage.",
  "anchorHelp.stern-tied": "Amarré",
  "anchorHelp.stern-tiedText":
    "Appuyez sur « Amarré » quand les amarres tiennent. La surveillance sonne alors si le bateau quitte sa place : l’ancre ou une amarre a lâché.",
  "anchorHelp.remote": "Depuis la terre",
  "anchorHelp.remoteText":
    "Les appareils d’un équipage partagent une même ancre. Laissez-en un à bord et prenez-en un autre avec vous.",
};
