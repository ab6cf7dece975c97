/*
 * Italian words for what a crew's devices tell each other and their users: names for people and
 * devices, refused actions with the reason, calls, chat, low batteries, squalls, friend and place
 * notices, and the lines shown while the app works in the background. Most entries are whole
 * sentences with named gaps. Those that count something are objects with plural forms, from which
 * `read` chooses by `n`. A key known only at run time, such as one taken from a record, can be
 * worded through `wordsOf`, so renaming a key may also affect stored data.
 */
import type { Translation } from "../catalogue.ts";
import type { crewCore } from "../en/crewCore.ts";

/**
 * Variants ending in `NoVessel` or `Unnamed` avoid a name, since a placeholder without a value
 * would show its braces. Each `battery.line` text is the title plus the matching `battery.body`
 * text, so change them together. `weather.points` is one string of sixteen names, clockwise from
 * north and split by single spaces: position alone gives the direction, so the fourth after N is
 * E, at 90°. A squall 1 minute away reads "circa 1 minuto", one 20 away "circa 20 minuti". "Foto"
 * and "video" don't change in the plural, so their forms are equal.
 */
export const itCrew: Translation<"it", typeof crewCore> = {
  "crewCore.name.sailor": "Marinaio",
  "crewCore.name.phone": "Telefono",
  "crewCore.name.tablet": "Tablet",
  "crewCore.name.laptop": "Portatile",
  "crewCore.name.device": "Dispositivo",
  "crewCore.name.deviceNoun": "dispositivo",
  "crewCore.name.personsDevice": "{person} ({device})",
  "crewCore.name.via": "{label} · tramite {name}",
  "crewCore.name.crew": "equipaggio",
  "crewCore.thatDevice": "Quel dispositivo",
  "crewCore.anotherDevice": "un altro dispositivo",
  "crewCore.refuse.trackMoved": "La traccia della barca è cambiata nel frattempo: il suo inizio non è stato spostato.",
  "crewCore.refuse.trackNoCrew":
    "Questo dispositivo ora non è in nessun equipaggio: avvia una traccia dalla pagina delle tracce.",
  "crewCore.refuse.trackOn": "Quella traccia non può continuare qui: la traccia della barca è già attiva.",
  "crewCore.refuse.ownersDevice":
    "{device} è un dispositivo del proprietario di {vessel}: solo il proprietario può rimuoverlo.",
  "crewCore.refuse.ownersDeviceNoVessel":
    "{device} è un dispositivo del proprietario dell’imbarcazione: solo il proprietario può rimuoverlo.",
  "crewCore.refuse.disband":
    "Solo il proprietario di {vessel} può sciogliere il suo equipaggio. “Sbarca” toglie i tuoi dispositivi dall’imbarcazione.",
  "crewCore.refuse.disbandNoVessel":
    "Solo il proprietario dell’imbarcazione può sciogliere il suo equipaggio. “Sbarca” toglie i tuoi dispositivi dall’imbarcazione.",
  "crewCore.refuse.gone": "{device} non è più nell’equipaggio.",
  "crewCore.refuse.noCrew.captain":
    "Questo dispositivo ora non è in nessun equipaggio: non può nominare comandante un altro dispositivo.",
  "crewCore.refuse.noCrew.settings":
    "Questo dispositivo ora non è in nessun equipaggio: non può dare le sue impostazioni all’equipaggio.",
  "crewCore.refuse.notCaptain.captain":
    "Solo il comandante può nominare comandante un altro dispositivo: ora il comandante è {captain}.",
  "crewCore.refuse.notCaptain.settings":
    "Solo il comandante può dare le sue impostazioni all’equipaggio: ora il comandante è {captain}.",
  "crewCore.refuse.vesselNoCrew":
    "Questo dispositivo ora non è in nessun equipaggio: la modifica dell’imbarcazione resta su questo dispositivo.",
  "crewCore.refuse.vesselChanged":
    "L’imbarcazione dell’equipaggio è cambiata: questa modifica resta su questo dispositivo.",
  "crewCore.refuse.vesselOwner":
    "Solo i dispositivi del proprietario dell’imbarcazione la modificano per l’equipaggio: questa modifica resta su questo dispositivo.",
  "crewCore.refuse.vesselCaptain":
    "Solo il comandante modifica l’imbarcazione dell’equipaggio (ora il comandante è {captain}): questa modifica resta su questo dispositivo.",
  "crewCore.refuse.cameraGone": "{device} non è più nell’equipaggio: non è possibile vedere la sua fotocamera.",
  "crewCore.refuse.callNoCrew": "Questo dispositivo ora non è in nessun equipaggio: la chiamata non è stata fatta.",
  "crewCore.refuse.callBusy": "C’è già una chiamata in corso: prima riaggancia.",
  "crewCore.refuse.callNobody": "Nessuno da chiamare: quel dispositivo non è più nell’equipaggio.",
  "crewCore.problem.saveSignIn": "Questo dispositivo non ha potuto salvare il suo accesso.",
  "crewCore.problem.signInAgain": "Accedi di nuovo per raggiungere l’equipaggio via internet.",
  "crewCore.problem.notSignedIn": "Accesso non effettuato: l’equipaggio si raggiunge solo su questo Wi-Fi.",
  "crewCore.problem.saveCrew": "Questo dispositivo non ha potuto salvare i dati del suo equipaggio.",
  "crewCore.disband.anchorSelf": "L’allarme dell’ancora di questo dispositivo è attivo: si fermerà.",
  "crewCore.disband.anchor": "{name}: il suo allarme dell’ancora è attivo; si fermerà.",
  "crewCore.disband.anchorUnnamed": "L’allarme dell’ancora di un dispositivo dell’equipaggio è attivo: si fermerà.",
  "crewCore.disband.depthSelf":
    "L’allarme ecoscandaglio di questo dispositivo usa le letture di un altro dispositivo dell’equipaggio: non le riceverà più.",
  "crewCore.disband.depth":
    "{name}: il suo allarme ecoscandaglio usa le letture di un altro dispositivo dell’equipaggio; non le riceverà più.",
  "crewCore.disband.depthUnnamed":
    "L’allarme ecoscandaglio di un dispositivo dell’equipaggio usa le letture di un altro dispositivo dell’equipaggio: non le riceverà più.",
  "crewCore.camera.back": "Fotocamera posteriore",
  "crewCore.camera.front": "Fotocamera anteriore",
  "crewCore.camera.numbered": "Fotocamera {n}",
  "crewCore.call.someone": "Qualcuno",
  "crewCore.call.ended": "La chiamata è terminata.",
  "crewCore.call.failed": "La chiamata non è andata a buon fine.",
  "crewCore.chat.photo": "Foto",
  "crewCore.chat.video": "Video",
  "crewCore.chat.photos": { one: "{n} foto", many: "{n} foto", other: "{n} foto" },
  "crewCore.chat.videos": { one: "{n} video", many: "{n} video", other: "{n} video" },
  "crewCore.chat.attachments": { one: "{n} allegato", many: "{n} allegati", other: "{n} allegati" },
  "crewCore.chat.newMessages": { one: "{n} nuovo messaggio", many: "{n} nuovi messaggi", other: "{n} nuovi messaggi" },
  "crewCore.chat.crewOf": "Equipaggio di {boat}",
  "crewCore.chat.boatCrew": "Equipaggio della barca",
  "crewCore.chat.formerMember": "Ex membro dell’equipaggio",
  "crewCore.chat.member": "Membro dell’equipaggio",
  "crewCore.chat.post": "Post",
  "crewCore.chat.flotilla": "Flottiglia",
  "crewCore.chat.newMessage": "Nuovo messaggio",
  "crewCore.chat.newComment": "Nuovo commento",
  "crewCore.chat.fromName": "{name}: {text}",
  "crewCore.battery.title": "{name}: batteria {pct}%",
  "crewCore.battery.line.gps": "{name}: batteria {pct}%. L’allarme dell’ancora usa il suo GPS. Mettilo in carica.",
  "crewCore.battery.line.position":
    "{name}: batteria {pct}%. L’allarme dell’ancora usa la sua posizione. Mettilo in carica.",
  "crewCore.battery.line.runs":
    "{name}: batteria {pct}%. Il suo allarme dell’ancora funziona su di esso. Mettilo in carica.",
  "crewCore.battery.body.gps": "L’allarme dell’ancora usa il suo GPS. Mettilo in carica.",
  "crewCore.battery.body.position": "L’allarme dell’ancora usa la sua posizione. Mettilo in carica.",
  "crewCore.battery.body.runs": "Il suo allarme dell’ancora funziona su di esso. Mettilo in carica.",
  "crewCore.weather.points": "N NNE NE ENE E ESE SE SSE S SSW SW WSW W WNW NW NNW",
  "crewCore.weather.squall": {
    one: "Linea di groppo a {where}, in avvicinamento. Arrivo previsto tra circa {n} minuto.",
    many: "Linea di groppo a {where}, in avvicinamento. Arrivo previsto tra circa {n} minuti.",
    other: "Linea di groppo a {where}, in avvicinamento. Arrivo previsto tra circa {n} minuti.",
  },
  "crewCore.weather.squallOverhead": {
    one: "Linea di groppo sopra la barca, in avvicinamento. Arrivo previsto tra circa {n} minuto.",
    many: "Linea di groppo sopra la barca, in avvicinamento. Arrivo previsto tra circa {n} minuti.",
    other: "Linea di groppo sopra la barca, in avvicinamento. Arrivo previsto tra circa {n} minuti.",
  },
  "crewCore.follow.title": "{name} è vicino a te",
  "crewCore.follow.aSailor": "Un velista",
  "crewCore.follow.aBoat": "Una barca",
  "crewCore.follow.body": "A bordo di {boat}, a {distance}.",
  "crewCore.notice.friendRequest": "Ti ha inviato una richiesta di amicizia.",
  "crewCore.notice.friendAccepted": "Ha accettato la tua richiesta di amicizia.",
  "crewCore.notice.photoTag": "Ti ha taggato in una foto.",
  "crewCore.notice.photoTagBoat": "Ha taggato {boat} in una foto.",
  "crewCore.notice.placeSuggestion": "Un velista ha suggerito una modifica.",
  "crewCore.notice.placeApproved": "Ora è sulla carta.",
  "crewCore.notice.placeDeclined": "Non è stato aggiunto alla carta.",
  "crewCore.notice.placeMerged": "È già sulla carta.",
  "crewCore.notice.changeApproved": "La tua modifica ora è sulla carta.",
  "crewCore.notice.changeDeclined": "La tua modifica non è stata fatta.",
  "crewCore.notice.suggestionAccepted": "La modifica che hai suggerito è stata accettata.",
  "crewCore.notice.suggestionDeclined": "La modifica che hai suggerito è stata rifiutata.",
  "crewCore.post.nearby": "{kind}: post a {distance} da qui",
  "crewCore.post.nearbyBody": "Apri Quillomarn per leggerlo.",
  "crewCore.power.instrumentsTitle": "Strumenti Quillomarn",
  "crewCore.power.instrumentsLine": "Lettura dei dati degli strumenti.",
  "crewCore.power.audioTitle": "Memoria audio Quillomarn",
  "crewCore.power.audioLine": "Gli ultimi 15 minuti di audio dell’ancoraggio restano su questo dispositivo.",
  "crewCore.power.crewTitle": "Collegamento con l’equipaggio attivo",
  "crewCore.power.crewLine": "Quillomarn resta in contatto con l’equipaggio mentre lo schermo è bloccato.",
  "crewCore.power.onCall": "In una chiamata dell’equipaggio.",
  "crewCore.power.cameraNeedsApp": "Apri Quillomarn per condividere di nuovo la tua fotocamera.",
};
