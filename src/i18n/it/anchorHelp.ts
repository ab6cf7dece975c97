/*
 * Italian help for anchoring with the alarm: approaching, dropping and setting the anchor, what
 * the watch circle means, what the siren does, and what happens when positions stop coming or
 * freeze. It also covers mooring stern-to and watching from ashore. The table is plain data; it
 * takes effect when such a table is handed to `setLang` or `setVoice`, and a key it lacked would
 * show the English text.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * Each topic is a pair: a short heading under its key, and the explanation under the same key with
 * `Text` added. Control names such as “Cala”, “Tiene” and “Salpa” are typed into the sentences,
 * not looked up, so a renamed button has to be changed here by hand. The same goes for times such
 * as the two minutes of siren. The accent in “Àncora” marks the anchor, as the same letters also
 * mean "still" or "again". The three `set-` steps build on each other: the watch starts with
 * “Tiene”, not with “Cala”.
 */
export const itAnchorHelp: Translation<"it", typeof anchorHelp> = {
  "anchorHelp.set-start": "Scegli il posto",
  "anchorHelp.set-startText":
    "Avvicinati piano, prua al vento, e premi “Àncora”. La carta dice se c’è spazio per brandeggiare.",
  "anchorHelp.set-drop": "Cala",
  "anchorHelp.set-dropText": "Premi “Cala” quando l’ancora va giù: così si sa dov’è. Nulla sorveglia ancora.",
  "anchorHelp.set-set": "Indietro, poi “Tiene”",
  "anchorHelp.set-setText":
    "Fila la catena e vai indietro finché l’ancora fa presa. “Tiene” traccia il cerchio in cui la barca può brandeggiare e avvia la sorveglianza.",
  "anchorHelp.circle": "Dentro il cerchio",
  "anchorHelp.circleText":
    "La sorveglianza segue quanto la barca è lontana dalla sua ancora. Finché resta dentro, tutto tace.",
  "anchorHelp.source": "Di chi è il GPS",
  "anchorHelp.sourceText":
    "Dove si trova la barca può dirlo questo dispositivo, gli strumenti di bordo o un dispositivo dell’equipaggio. Scegli in “Posizione da”.",
  "anchorHelp.sounds": "L’ancora ara",
  "anchorHelp.soundsText":
    "La sirena suona quando la barca è uscita dal cerchio. Se nessuno risponde, si ferma dopo due minuti e suona di nuovo quando la barca si allontana ancora.",
  "anchorHelp.silence": "Silenzia",
  "anchorHelp.silenceText":
    "La sirena si ferma e la sorveglianza continua: suona di nuovo quando la barca si allontana ancora. “Salpa” la conclude.",
  "anchorHelp.quiet": "Nessuna posizione",
  "anchorHelp.quietText":
    "Senza posizioni nessuno può dire se l’ancora ara. La distanza è segnata come dato vecchio, e dopo due o tre minuti una campanella ti avvisa. Si ripete al massimo una volta.",
  "anchorHelp.gps-quiet": "Un GPS fermo",
  "anchorHelp.gps-quietText":
    "Alcuni dispositivi tengono a lungo la stessa posizione. Un’ancora che ara si vede solo quando il GPS si muove di nuovo: la carta dice da quando è bloccato.",
  "anchorHelp.boat-quiet": "Strumenti muti",
  "anchorHelp.boat-quietText":
    "Il GPS di bordo è spento o fuori portata. Riaccendilo, o scegli un’altra posizione per la sorveglianza.",
  "anchorHelp.stern-tight": "Di poppa in banchina",
  "anchorHelp.stern-tightText":
    "Tocca due punti sulla banchina: la carta mostra come starà la barca e dove deve cadere l’ancora. Vai indietro piano, e una voce conta fino alla calata.",
  "anchorHelp.stern-tied": "Ormeggiati",
  "anchorHelp.stern-tiedText":
    "Premi “Ormeggiati” quando le cime tengono. Da allora la sorveglianza suona se la barca lascia il suo posto: l’ancora o una cima ha ceduto.",
  "anchorHelp.remote": "Da terra",
  "anchorHelp.remoteText":
    "I dispositivi di un equipaggio condividono un’ancora. Lasciane uno a bordo e portane un altro con te.",
};
