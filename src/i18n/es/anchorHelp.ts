/*
 * Words the anchor help in Spanish as pairs: a key such as "anchorHelp.circle" holds the title,
 * and the same key with Text added holds the explanation. The entries follow an anchoring from
 * choosing the spot through dropping and setting to the alarm, then cover lost positions, mooring
 * stern-to and watching from ashore. Both imports are type-only and erased, so loading this table
 * doesn't load the English one.
 */
import type { Translation } from "../catalogue.ts";
import type { anchorHelp } from "../en/anchorHelp.ts";

/**
 * Buttons are named by their label and marked only by a capital, as in "Pulsa Soltar", so the
 * capital has to stay in mid-sentence and a renamed button has to be renamed here too. Silenciar
 * and Levar must stay distinct: the first stops the siren while the watch goes on, the second ends
 * the watch. The three quiet entries tell separate causes apart: no positions at all, a GPS
 * repeating one position, and the boat's instruments being off or out of range. The two minutes of
 * siren and the two or three before the bell describe how the alarm behaves and must change with
 * it.
 */
export const esAnchorHelp: Translation<"es", typeof anchorHelp> = {
  "anchorHelp.set-start": "Elige tu sitio",
  "anchorHelp.set-startText":
    "Acércate despacio, proa al viento, y pulsa Fondear. La carta dice si hay sitio para bornear.",
  "anchorHelp.set-drop": "Soltar",
  "anchorHelp.set-dropText": "Pulsa Soltar cuando el ancla baje: así se sabe dónde está. Todavía no se vigila nada.",
  "anchorHelp.set-set": "Da atrás y pulsa Fijar",
  "anchorHelp.set-setText":
    "Fila la cadena y da atrás hasta que el ancla agarre. Fijar traza el círculo en el que el barco puede bornear y empieza la vigilancia.",
  "anchorHelp.circle": "Dentro del círculo",
  "anchorHelp.circleText":
    "La vigilancia sigue a qué distancia está el barco de su ancla. Mientras siga dentro, no suena nada.",
  "anchorHelp.source": "De quién es el GPS",
  "anchorHelp.sourceText":
    "Este dispositivo, los instrumentos del barco o un dispositivo de la tripulación pueden decir dónde está el barco. Elígelo en “Posición de”.",
  "anchorHelp.sounds": "El ancla garrea",
  "anchorHelp.soundsText":
    "La sirena suena cuando el barco ha salido del círculo. Si nadie responde, calla a los dos minutos y vuelve a sonar cuando el barco se aleja más.",
  "anchorHelp.silence": "Silenciar",
  "anchorHelp.silenceText":
    "La sirena calla y la vigilancia sigue: vuelve a sonar cuando el barco se aleja más. Levar termina la vigilancia.",
  "anchorHelp.quiet": "Sin posiciones",
  "anchorHelp.quietText":
    "Sin posiciones nadie puede saber si el ancla garrea. La distancia se marca como obsoleta, y una campanilla te avisa a los dos o tres minutos. Se repite una vez como mucho.",
  "anchorHelp.gps-quiet": "Un GPS que no se mueve",
  "anchorHelp.gps-quietText":
    "Algunos dispositivos repiten la misma posición durante mucho tiempo. El garreo no se ve hasta que vuelve a moverse: la carta dice desde cuándo está bloqueado.",
  "anchorHelp.boat-quiet": "Instrumentos mudos",
  "anchorHelp.boat-quietText":
    "El GPS del barco está apagado o fuera de alcance. Vuelve a encenderlo o elige otra posición para la vigilancia.",
  "anchorHelp.stern-tight": "De popa al muelle",
  "anchorHelp.stern-tightText":
    "Toca dos puntos del muelle: la carta muestra cómo quedará el barco y dónde debe caer el ancla. Entra despacio dando atrás, y una voz hace la cuenta atrás hasta soltar.",
  "anchorHelp.stern-tied": "Amarrado",
  "anchorHelp.stern-tiedText":
    "Pulsa Amarrado cuando los cabos aguanten. La vigilancia suena entonces si el barco deja su atraque: ha cedido el ancla o un cabo.",
  "anchorHelp.remote": "Desde tierra",
  "anchorHelp.remoteText":
    "Los dispositivos de una tripulación comparten una misma ancla. Deja uno a bordo y llévate otro.",
};
