/*
 * Collects the French text for crew features: device names, refused actions, account problems,
 * calls, chat, battery and weather warnings, notices and background status lines. Variants of one
 * message differ by what is known, such as whether a boat or device has a name, so the caller must
 * choose the key whose slots it can fill. Counted items hold "one", "many" and "other" forms
 * instead of a single string. Some short entries exist as sentence parts, which is why their
 * capitals differ: "Appareil" can stand alone, while "appareil" and "un autre appareil" fit inside
 * a sentence.
 */
import type { Translation } from "../catalogue.ts";
import type { crewCore } from "../en/crewCore.ts";

/**
 * Each "NoVessel" or "Unnamed" variant drops the name slot, so the sentence still reads without
 * it. A battery "line" is its title plus the matching "body": "Tablette : batterie 12 %" followed
 * by "Branchez le chargeur." and the reason between them, so reword all three together.
 * "weather.points" packs 16 compass names into one string, clockwise from north with O for west;
 * at 22.5° a step, 225° is index 10, "SO". Keep the order and the single spaces. Several notices,
 * such as "A accepté votre demande d’ami.", lack a subject and need a name shown before them. The
 * 15 minutes in "audioLine" are fixed text.
 */
export const frCrew: Translation<"fr", typeof crewCore> = {
  "crewCore.name.sailor": "Marin",
  "crewCore.name.phone": "Téléphone",
  "crewCore.name.tablet": "Tablette",
  "crewCore.name.laptop": "Ordinateur portable",
  "crewCore.name.device": "Appareil",
  "crewCore.name.deviceNoun": "appareil",
  "crewCore.name.personsDevice": "{person} ({device})",
  "crewCore.name.via": "{label} · par {name}",
  "crewCore.name.crew": "équipage",
  "crewCore.thatDevice": "Cet appareil-là",
  "crewCore.anotherDevice": "un autre appareil",
  "crewCore.anchorRaised": "Ancre relevée",
  "crewCore.refuse.trackMoved": "La trace du bateau a changé entre-temps : son début n’a pas été déplacé.",
  "crewCore.refuse.trackNoCrew":
    "Cet appareil n’est plus dans aucun équipage : lancez une trace depuis la page des traces.",
  "crewCore.refuse.trackOn": "Cette trace ne peut pas continuer ici : la trace du bateau est déjà active.",
  "crewCore.refuse.ownersDevice":
    "{device} est un appareil du propriétaire du bateau {vessel} : seul le propriétaire peut le retirer.",
  "crewCore.refuse.ownersDeviceNoVessel":
    "{device} est un appareil du propriétaire du bateau : seul le propriétaire peut le retirer.",
  "crewCore.refuse.disband":
    "Seul le propriétaire du bateau {vessel} peut dissoudre son équipage. « Débarquer » retire vos appareils du bateau.",
  "crewCore.refuse.disbandNoVessel":
    "Seul le propriétaire du bateau peut dissoudre son équipage. « Débarquer » retire vos appareils du bateau.",
  "crewCore.refuse.gone": "{device} n’est plus dans l’équipage.",
  "crewCore.refuse.noCrew.captain":
    "Cet appareil n’est plus dans aucun équipage : il ne peut pas nommer un autre appareil capitaine.",
  "crewCore.refuse.noCrew.settings":
    "Cet appareil n’est plus dans aucun équipage : il ne peut pas donner ses réglages à l’équipage.",
  "crewCore.refuse.notCaptain.captain":
    "Seul le capitaine peut nommer un autre appareil capitaine : {captain} est capitaine maintenant.",
  "crewCore.refuse.notCaptain.settings":
    "Seul le capitaine peut donner ses réglages à l’équipage : {captain} est capitaine maintenant.",
  "crewCore.refuse.vesselNoCrew":
    "Cet appareil n’est plus dans aucun équipage : la modification du bateau reste sur cet appareil.",
  "crewCore.refuse.vesselChanged": "Le bateau de l’équipage a changé : cette modification reste sur cet appareil.",
  "crewCore.refuse.vesselOwner":
    "Seuls les appareils du propriétaire du bateau le modifient pour l’équipage : cette modification reste sur cet appareil.",
  "crewCore.refuse.vesselCaptain":
    "Seul le capitaine modifie le bateau de l’équipage ({captain} est capitaine maintenant) : cette modification reste sur cet appareil.",
  "crewCore.refuse.cameraGone": "{device} n’est plus dans l’équipage : impossible de voir sa caméra.",
  "crewCore.refuse.callNoCrew": "Cet appareil n’est plus dans aucun équipage : l’appel n’a pas été passé.",
  "crewCore.refuse.callBusy": "Un appel est déjà en cours : raccrochez d’abord.",
  "crewCore.refuse.callNobody": "Personne à appeler : cet appareil-là n’est plus dans l’équipage.",
  "crewCore.problem.saveSignIn": "Cet appareil n’a pas pu enregistrer sa connexion au compte.",
  "crewCore.problem.signInAgain": "Reconnectez-vous pour joindre l’équipage par internet.",
  "crewCore.problem.notSignedIn": "Non connecté à un compte : l’équipage n’est joint que sur ce Wi-Fi.",
  "crewCore.problem.saveCrew": "Cet appareil n’a pas pu enregistrer les données de son équipage.",
  "crewCore.disband.anchorSelf": "L’alarme de mouillage de cet appareil est activée : elle s’arrêtera.",
  "crewCore.disband.anchor": "{name} : son alarme de mouillage est activée ; elle s’arrêtera.",
  "crewCore.disband.anchorUnnamed": "L’alarme de mouillage d’un appareil de l’équipage est activée : elle s’arrêtera.",
  "crewCore.disband.depthSelf":
    "L’alarme sondeur de cet appareil utilise les mesures d’un autre appareil de l’équipage : elle ne les recevra plus.",
  "crewCore.disband.depth":
    "{name} : son alarme sondeur utilise les mesures d’un autre appareil de l’équipage ; elle ne les recevra plus.",
  "crewCore.disband.depthUnnamed":
    "L’alarme sondeur d’un appareil de l’équipage utilise les mesures d’un autre appareil de l’équipage : elle ne les recevra plus.",
  "crewCore.camera.back": "Caméra arrière",
  "crewCore.camera.front": "Caméra avant",
  "crewCore.camera.numbered": "Caméra {n}",
  "crewCore.call.someone": "Quelqu’un",
  "crewCore.call.ended": "Cet appel est terminé.",
  "crewCore.call.failed": "Cet appel n’a pas abouti.",
  "crewCore.chat.photo": "Photo",
  "crewCore.chat.video": "Vidéo",
  "crewCore.chat.photos": { one: "{n} photo", many: "{n} photos", other: "{n} photos" },
  "crewCore.chat.videos": { one: "{n} vidéo", many: "{n} vidéos", other: "{n} vidéos" },
  "crewCore.chat.attachments": { one: "{n} pièce jointe", many: "{n} pièces jointes", other: "{n} pièces jointes" },
  "crewCore.chat.newMessages": {
    one: "{n} nouveau message",
    many: "{n} nouveaux messages",
    other: "{n} nouveaux messages",
  },
  "crewCore.chat.crewOf": "Équipage du bateau {boat}",
  "crewCore.chat.boatCrew": "Équipage du bateau",
  "crewCore.chat.formerMember": "Ancien équipier",
  "crewCore.chat.member": "Équipier",
  "crewCore.chat.post": "Publication",
  "crewCore.chat.flotilla": "Flottille",
  "crewCore.chat.newMessage": "Nouveau message",
  "crewCore.chat.newComment": "Nouveau commentaire",
  "crewCore.chat.fromName": "{name} : {text}",
  "crewCore.battery.title": "{name} : batterie {pct} %",
  "crewCore.battery.line.gps":
    "{name} : batterie {pct} %. L’alarme de mouillage utilise son GPS. Branchez le chargeur.",
  "crewCore.battery.line.position":
    "{name} : batterie {pct} %. L’alarme de mouillage utilise sa position. Branchez le chargeur.",
  "crewCore.battery.line.runs":
    "{name} : batterie {pct} %. Son alarme de mouillage tourne dessus. Branchez le chargeur.",
  "crewCore.battery.body.gps": "L’alarme de mouillage utilise son GPS. Branchez le chargeur.",
  "crewCore.battery.body.position": "L’alarme de mouillage utilise sa position. Branchez le chargeur.",
  "crewCore.battery.body.runs": "Son alarme de mouillage tourne dessus. Branchez le chargeur.",
  "crewCore.weather.points": "N NNE NE ENE E ESE SE SSE S SSO SO OSO O ONO NO NNO",
  "crewCore.weather.squall": {
    one: "Ligne de grains à {where}, en approche. Arrivée prévue dans environ {n} minute.",
    many: "Ligne de grains à {where}, en approche. Arrivée prévue dans environ {n} minutes.",
    other: "Ligne de grains à {where}, en approche. Arrivée prévue dans environ {n} minutes.",
  },
  "crewCore.weather.squallOverhead": {
    one: "Ligne de grains au-dessus du bateau, en approche. Arrivée prévue dans environ {n} minute.",
    many: "Ligne de grains au-dessus du bateau, en approche. Arrivée prévue dans environ {n} minutes.",
    other: "Ligne de grains au-dessus du bateau, en approche. Arrivée prévue dans environ {n} minutes.",
  },
  "crewCore.follow.title": "{name} est près de vous",
  "crewCore.follow.aSailor": "Un navigateur",
  "crewCore.follow.aBoat": "Un bateau",
  "crewCore.follow.body": "À bord de {boat}, à {distance}.",
  "crewCore.notice.friendRequest": "Vous a envoyé une demande d’ami.",
  "crewCore.notice.friendAccepted": "A accepté votre demande d’ami.",
  "crewCore.notice.photoTag": "Vous a identifié(e) sur une photo.",
  "crewCore.notice.photoTagBoat": "A identifié {boat} sur une photo.",
  "crewCore.notice.placeSuggestion": "Un marin a suggéré une modification.",
  "crewCore.notice.placeApproved": "Est maintenant sur la carte.",
  "crewCore.notice.placeDeclined": "N’a pas été ajouté à la carte.",
  "crewCore.notice.placeMerged": "Est déjà sur la carte.",
  "crewCore.notice.changeApproved": "Votre modification est maintenant sur la carte.",
  "crewCore.notice.changeDeclined": "Votre modification n’a pas été faite.",
  "crewCore.notice.suggestionAccepted": "Votre suggestion a été acceptée.",
  "crewCore.notice.suggestionDeclined": "Votre suggestion a été refusée.",
  "crewCore.post.nearby": "{kind} : publication à {distance}",
  "crewCore.post.nearbyBody": "Ouvrez Quillomarn pour la lire.",
  "crewCore.power.instrumentsTitle": "Instruments Quillomarn",
  "crewCore.power.instrumentsLine": "Lecture des données des instruments.",
  "crewCore.power.audioTitle": "Mémoire audio Quillomarn",
  "crewCore.power.audioLine": "Les 15 dernières minutes d’audio du mouillage sont gardées sur cet appareil.",
  "crewCore.power.crewTitle": "Liaison avec l’équipage active",
  "crewCore.power.crewLine": "Quillomarn reste en contact avec l’équipage pendant que l’écran est verrouillé.",
  "crewCore.power.onCall": "Appel de l’équipage en cours.",
  "crewCore.power.cameraNeedsApp": "Ouvrez Quillomarn pour partager à nouveau votre caméra.",
};
