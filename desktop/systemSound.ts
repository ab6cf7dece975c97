// The system's own programs that play a sound file, speak and ring the bell.
import { hasProgram, type ProgramCommand, powershell, powershellText } from "./shell/system/programs.ts";

type MakeCommand = (what: string) => ProgramCommand;

/** Looked up each time: a program installed meanwhile is used from then on. */
function firstOf(programs: readonly ProgramCommand[]): MakeCommand | undefined {
  // The order of the list is the order of preference.
  const found = programs.find(([name]) => hasProgram(name));
  // What to play or say goes last, after the program's own options.
  return found && ((what) => [...found, what]);
}

/**
 * Without `-autoexit`, ffplay would stay open after the sound has ended.
 */
const PLAYERS: readonly ProgramCommand[] = [
  ["paplay"],
  ["pw-play"],
  ["aplay", "-q"],
  ["ffplay", "-nodisp", "-autoexit", "-loglevel", "quiet"],
];
/**
 * With `-w`, spd-say ends when the text is spoken, not as soon as it is handed over.
 */
const SPEAKERS: readonly ProgramCommand[] = [["spd-say", "-w"], ["espeak-ng"], ["espeak"]];

/** Nothing where no program can play. */
export function systemPlayer(file: string, system: string = process.platform): ProgramCommand | undefined {
  if (system === "win32") {
    // `PlaySync` waits for the end of the sound; with `Play` the process would end at once and cut
    // it off.
    return powershell(`(New-Object System.Media.SoundPlayer ${powershellText(file)}).PlaySync()`);
  }
  return system === "darwin" ? ["afplay", file] : firstOf(PLAYERS)?.(file);
}

export function systemSpeech(text: string, system: string = process.platform): ProgramCommand | undefined {
  if (system === "win32") {
    const speaker = "(New-Object System.Speech.Synthesis.SpeechSynthesizer)";
    return powershell(`Add-Type -AssemblyName System.Speech; ${speaker}.Speak(${powershellText(text)})`);
  }
  return system === "darwin" ? ["say", text] : firstOf(SPEAKERS)?.(text);
}

export function systemBeep(system: string = process.platform): ProgramCommand | undefined {
  // `Play` does not wait, so the process stays a second for the sound to be heard.
  if (system === "win32") return powershell("[System.Media.SystemSounds]::Exclamation.Play(); Start-Sleep 1");
  // `-i` takes the name of a sound from the desktop's theme, here "bell", not a file.
  return system === "darwin" ? ["osascript", "-e", "beep"] : firstOf([["canberra-gtk-play", "-i"]])?.("bell");
}
