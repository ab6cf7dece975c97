/**
 * Holds the English help for anchoring, from choosing a spot through the watch and its alarms to
 * berthing stern-to and watching from ashore. Each heading's key is paired with the same key plus
 * "Text" for its body, so "anchorHelp.set-drop" goes with "anchorHelp.set-dropText"; renaming one
 * alone breaks the pair. The bodies are fixed strings without placeholders: control names such as
 * Drop, Set, Raise and "Position from", and times such as the siren's two minutes, are written out
 * here and do not follow a change made elsewhere. The const assertion keeps the keys and texts as
 * readonly literal types.
 */
export const anchorHelp = {
  // each picture of the anchoring's help: its heading, and what it says
  "anchorHelp.set-start": "Choose your spot",
  "anchorHelp.set-startText":
    "Come up to it slowly, bow to the wind, and press Anchor. The chart says whether there is room to swing.",
  "anchorHelp.set-drop": "Drop",
  "anchorHelp.set-dropText": "Press Drop as the anchor goes down: that tells its place. Nothing is watched yet.",
  "anchorHelp.set-set": "Back down, then Set",
  "anchorHelp.set-setText":
    "Let out the chain and back down until the anchor holds. Set draws the circle that the boat may swing in, and begins the watch.",
  "anchorHelp.circle": "Inside the circle",
  "anchorHelp.circleText":
    "The watch follows how far the boat lies from her anchor. While she stays inside, it is quiet.",
  "anchorHelp.source": "Whose GPS it is",
  "anchorHelp.sourceText":
    "This device, the boat’s instruments or a device of the crew can tell where the boat is. Choose it at “Position from”.",
  "anchorHelp.sounds": "She drags",
  "anchorHelp.soundsText":
    "The siren sounds when the boat has left the circle. If nobody answers, it stops after two minutes, and sounds again when she moves further out.",
  "anchorHelp.silence": "Silence",
  "anchorHelp.silenceText":
    "The siren stops and the watch goes on: it sounds again when the boat moves further out. Raise ends the watch.",
  "anchorHelp.quiet": "No positions",
  "anchorHelp.quietText":
    "Without positions nobody can tell whether she drags. The distance is marked as stale, and a chime warns you after two or three minutes. It is repeated once at most.",
  "anchorHelp.gps-quiet": "A GPS that stands still",
  "anchorHelp.gps-quietText":
    "Some devices hold one position for a long time. A drag shows only when it moves again: the chart says since when it is stuck.",
  "anchorHelp.boat-quiet": "Silent instruments",
  "anchorHelp.boat-quietText":
    "The boat’s GPS is switched off or out of reach. Switch it on again, or choose another position to watch by.",
  "anchorHelp.stern-tight": "Stern to a quay",
  "anchorHelp.stern-tightText":
    "Tap two points on the quay: the chart shows how the boat will lie, and where her anchor must fall. Back in slowly, and a voice counts down to the drop.",
  "anchorHelp.stern-tied": "Tied up",
  "anchorHelp.stern-tiedText":
    "Press Tied up once the lines hold. The watch then sounds when the boat leaves her berth: the anchor or a line has given way.",
  "anchorHelp.remote": "From ashore",
  "anchorHelp.remoteText": "The devices of a crew share one anchor. Leave one aboard, and take another one with you.",
} as const;
