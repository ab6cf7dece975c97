/*
 * Holds the Portuguese texts for limits set by the phone or browser: permissions for calls, alarms
 * and location, the state of speech, the anchor alarm in a browser tab, and the instrument link.
 * The tab messages share one story: a single tab keeps the watch, another can take it over once
 * that one is closed, and a hidden tab gets no position. They therefore use the same word,
 * "separador", throughout.
 */
import type { Translation } from "../catalogue.ts";
import type { native } from "../en/native.ts";

/**
 * noStorage and storageFailed are lower-case clauses without a full stop, so that they can
 * complete cannotRun after its colon as {why}. With an {error} of "X" the second reads "não
 * conseguiu abrir o armazenamento (X)". The two texts about another tab must stay distinct:
 * otherTab speaks of one that is working, silentTab of one that has stopped answering, though both
 * ask the user to close it.
 */
export const ptNative: Translation<"pt", typeof native> = {
  "native.openSettings": "Abrir definições do Android",
  "native.fullScreenOff":
    "As chamadas e os alarmes não conseguem acender o ecrã bloqueado: toque para permitir notificações em ecrã inteiro.",
  "native.quietCalls": "Deixar tocar as chamadas da tripulação em Não incomodar",
  "native.speech.browserCannotSpeak": "Este navegador não consegue falar",
  "native.speech.browserNoVolume": "Este navegador não consegue ler o volume",
  "native.speech.engineNotReady": "A voz deste dispositivo não está pronta",
  "native.speech.mediaVolumeOff": "O volume multimédia está desligado",
  "native.speech.couldNotCheck": "Não foi possível verificar a voz deste dispositivo",
  "native.core.cannotRun": "O alarme da âncora não pode funcionar neste navegador: {why}",
  "native.core.noStorage": "não tem armazenamento privado de ficheiros (navegação privada, ou navegador antigo)",
  "native.core.storageFailed": "não conseguiu abrir o armazenamento ({error})",
  "native.core.otherTab":
    "O alarme da âncora funciona no seu outro separador do Quillomarn. Este separador só mostra a carta; feche o outro e este assume",
  "native.core.silentTab":
    "O seu outro separador do Quillomarn tem o alarme da âncora e já não responde. Feche-o e este assume",
  "native.core.keepInFront":
    "Mantenha este separador à frente: um separador escondido não recebe posição, e ninguém vigia.",
  "native.core.bringTabBack":
    "Volte a pôr este separador à frente: o navegador não dá posição a um separador escondido.",
  "native.core.storageFull":
    "O armazenamento deste dispositivo está cheio: recarregar a página termina a vigilância da âncora",
  "native.restartLocation":
    "Para que o alarme da âncora continue a vigiar depois de uma atualização ou de um reinício, permita sempre a localização.",
  "native.allow": "Permitir",
  "native.nmea.needsVessel": "começa quando este dispositivo estiver num barco",
  "native.nmea.plotterViaApp": "um plotter liga-se pela aplicação para computador",
  "native.nmea.exportLog": "Exportar registo dos instrumentos",
};
