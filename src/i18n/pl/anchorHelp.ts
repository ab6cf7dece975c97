/*
 * Teaches anchoring and the anchor watch in Polish, from picking a spot to leaving one device
 * aboard while ashore. The entries follow the order of use: approach, drop and back down, then
 * what the siren and a silent watch mean, and last stern-to mooring and shared crew devices. A
 * short heading and its longer "Text" partner share a key stem, and neither holds a placeholder.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * Button names stand between Polish quotation marks and keep the form shown on the button instead
 * of being declined, so „Rzuć” and „Zacumowano” match the headings in this table. The watch circle
 * is "krąg" wherever it appears; a second word for it would suggest a second circle. The siren
 * text makes two promises that belong together: it falls silent after two minutes if nobody
 * reacts, and sounds again once the boat moves further off. The warning bell for missing positions
 * is different, as it repeats at most once.
 */
export const plAnchorHelp: Translation<"pl", typeof anchorHelp> = {
  "anchorHelp.set-start": "Wybierz miejsce",
  "anchorHelp.set-startText":
    "Podejdź powoli, dziobem pod wiatr, i naciśnij „Kotwica”. Mapa powie, czy jacht ma miejsce, by się obracać.",
  "anchorHelp.set-drop": "Rzuć",
  "anchorHelp.set-dropText":
    "Naciśnij „Rzuć”, gdy kotwica idzie w dół: stąd znane jest jej miejsce. Nic jeszcze nie jest nadzorowane.",
  "anchorHelp.set-set": "Cofnij, potem „Trzyma”",
  "anchorHelp.set-setText":
    "Wydaj łańcuch i cofaj, aż kotwica złapie. „Trzyma” rysuje krąg, w którym jacht może się obracać, i zaczyna nadzór.",
  "anchorHelp.circle": "W kręgu",
  "anchorHelp.circleText": "Nadzór śledzi, jak daleko jacht leży od kotwicy. Dopóki jest w kręgu, panuje cisza.",
  "anchorHelp.source": "Czyj GPS",
  "anchorHelp.sourceText":
    "Gdzie jest jacht, może podawać to urządzenie, przyrządy jachtu albo urządzenie załogi. Wybierz to przy „Pozycja z”.",
  "anchorHelp.sounds": "Kotwica nie trzyma",
  "anchorHelp.soundsText":
    "Syrena dzwoni, gdy jacht opuści krąg. Jeśli nikt nie zareaguje, cichnie po dwóch minutach i dzwoni znowu, gdy jacht odsunie się dalej.",
  "anchorHelp.silence": "Wycisz",
  "anchorHelp.silenceText":
    "Syrena cichnie, a nadzór trwa: zadzwoni znowu, gdy jacht odsunie się dalej. „Podnieś” kończy nadzór.",
  "anchorHelp.quiet": "Brak pozycji",
  "anchorHelp.quietText":
    "Bez pozycji nikt nie wie, czy kotwica trzyma. Odległość jest oznaczona jako nieaktualna, a po dwóch lub trzech minutach ostrzega dzwonek. Powtarza się najwyżej raz.",
  "anchorHelp.gps-quiet": "GPS, który stoi w miejscu",
  "anchorHelp.gps-quietText":
    "Niektóre urządzenia długo trzymają jedną pozycję. Dryf widać dopiero, gdy znów się zmieni: mapa podaje, od kiedy stoi w miejscu.",
  "anchorHelp.boat-quiet": "Przyrządy milczą",
  "anchorHelp.boat-quietText":
    "GPS jachtu jest wyłączony lub poza zasięgiem. Włącz go albo wybierz inną pozycję do nadzoru.",
  "anchorHelp.stern-tight": "Rufą do kei",
  "anchorHelp.stern-tightText":
    "Dotknij dwóch punktów na kei: mapa pokaże, jak jacht stanie i gdzie musi paść kotwica. Cofaj powoli, a głos odliczy do rzucenia.",
  "anchorHelp.stern-tied": "Zacumowano",
  "anchorHelp.stern-tiedText":
    "Naciśnij „Zacumowano”, gdy cumy trzymają. Nadzór zadzwoni, gdy jacht opuści swoje miejsce: puściła kotwica albo cuma.",
  "anchorHelp.remote": "Z lądu",
  "anchorHelp.remoteText": "Urządzenia załogi mają wspólną kotwicę. Zostaw jedno na pokładzie, a drugie weź ze sobą.",
};
