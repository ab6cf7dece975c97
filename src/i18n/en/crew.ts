export const crew = {
  // the Crew task's titles and common buttons, the captain's mark beside a name, and the heading of devices signed in to no account
  "crew.title": "Crew",
  "crew.invite": "Invite",
  "crew.joinTitle": "Join crew",
  "crew.back": "Back",
  "crew.close": "Close",
  "crew.done": "Done",
  "crew.save": "Save",
  "crew.skip": "Skip",
  "crew.dismiss": "Dismiss",
  "crew.connecting": "Connecting…",
  "crew.captain": "Captain",
  "crew.notSignedIn": "Not signed in",
  // the crew badge of the task bar, read in its tooltip: this device is the captain or a crew member
  "crew.badge.captain": "CAPTAIN",
  "crew.badge.crew": "CREW",
  // a scanned code refused before anything is sent
  "crew.refused.ownInvite": "That is this device’s own invite",
  // why no crew device can be reached, under the crew list: no shared Wi-Fi and no internet, on an Android phone with the hint of its hotspot and on an iPhone with the hint of its own hotspot setting; no sign-in; the others offline
  "crew.reach.noPath":
    "No crew device on this Wi-Fi and no internet. Join the boat’s Wi-Fi (it works without internet).",
  "crew.reach.noPathHotspot":
    "No crew device on this Wi-Fi and no internet. Join the boat’s Wi-Fi (it works without internet), or turn on this device’s hotspot and join the others to it.",
  "crew.reach.noPathIosHotspot":
    "No crew device on this Wi-Fi and no internet. Join the boat’s Wi-Fi (it works without internet), or turn on Personal Hotspot in Settings and join the others to it.",
  "crew.reach.signIn": "Sign in to reach the crew over the internet, or join the boat’s Wi-Fi.",
  "crew.reach.othersOffline": "The others aren’t online. Join the boat’s Wi-Fi to reach them directly.",
  // the same warning when this device cannot reach the crew
  "crew.cantReach": "This device can’t reach the crew right now.",
  // the label of the icon on a member's row: how this device hears the member
  "crew.heard.wifi": "Heard over Wi-Fi",
  "crew.heard.internet": "Heard over the internet",
  "crew.heard.quiet": "Not heard recently",
  // a member's row, the list and its foot: position states, a member's own anchor tied up stern-to with its alarm on or off, the row's labels for screen readers, a member in another wire format, nobody else in the crew, the buttons of the crew's thread and call
  "crew.positionStale": "Position stale",
  "crew.positionTimeUnreliable": "Position time not reliable",
  "crew.noPositionYet": "No position yet",
  "crew.tiedAlarmOn": "Tied up · alarm on",
  "crew.tiedAlarmOff": "Tied up · alarm off",
  "crew.anchorAlarmOn": "Anchor alarm on",
  "crew.anchorAlarmOff": "Anchor alarm off",
  "crew.showOnChartLabel": "{name}: show on the chart",
  "crew.noPositionLabel": "{name}: no position yet",
  "crew.notHeardFor": "Not heard for {age}",
  "crew.moreFor": "More for {name}",
  "crew.more": "More",
  "crew.otherFormat": "{name} runs a different version: getting its format",
  "crew.alone": "Nobody else in the crew right now. Others need an invite, even if they were aboard before.",
  "crew.outside": "The boat has another crew now. To be in it, you need a new invite.",
  "crew.membersLabel": "Crew members",
  "crew.fed.anchor": "This device’s anchor alarm reads {from}.",
  "crew.fed.grounding": "This device’s grounding alarm reads {from}.",
  "crew.fed.sounder": "This device’s depth alarm reads {from}.",
  "crew.message": "Message",
  "crew.messageCrew": "Message crew",
  "crew.callCrew": "Call crew",
  // the line under the crew that says to whom the boat is shown, by the boat's visibility; a tap opens the sharing settings
  "crew.shown.crew": "{boat} is shown to its crew only",
  "crew.shown.friends": "{boat} is shown to friends",
  "crew.shown.nearby": "{boat} is shown to boats nearby",
  "crew.shown.everyone": "{boat} is shown to all sailors",
  "crew.shown.hidden": "{boat} is hidden from other sailors after reports",
  // a person's row: a message, an in-app call, not a phone call, the emergency contact, and copying a contact's number
  "crew.messagePerson": "Message {name}",
  "crew.callOnQuillomarn": "Call {name} on Quillomarn",
  "crew.quillomarnCall": "Quillomarn call",
  "crew.emergencyContact": "Emergency contact",
  "crew.copyLabel": "Copy {what}",
  "crew.copied": "Copied",
  "crew.copyFailed": "Could not copy",
  "crew.emergencyFor": "{name}, for {person}",
  "crew.emergencyForRelation": "{name} ({relationship}), for {person}",
  // this device's row and the person's own line: editing the device's and the person's names, leaving and disbanding, the Sharing sheet's entry, the second answer of the Disembark question, and the device that the screen just paired with, which an inviter can take back at once
  "crew.deviceNameEditLabel": "This device’s name: {name}. Edit",
  "crew.deviceNameLabel": "This device’s name",
  "crew.saveName": "Save the name",
  "crew.disembark": "Disembark",
  "crew.you": "You",
  "crew.yourNameEditLabel": "Your name: {name}. Edit",
  "crew.addYourName": "Add your name",
  "crew.sharing": "Camera and position",
  "crew.disband": "Disband",
  "crew.removeThisDevice": "Remove this device",
  "crew.connected": "Connected",
  "crew.connectedTo": "Connected to {name}",
  "crew.notThem": "Not them? Remove",
  // the empty screen of a device aboard no boat: its title and its lead, which tells what the devices of a crew do for each other
  "crew.empty.title": "Not aboard a boat",
  "crew.empty.lead":
    "A crew’s devices share their positions, ring together when an anchor alarm goes off, and can call and message each other.",
  // the empty screen's two ways in: boarding a boat and joining by invite
  "crew.chooseBoat": "Choose a boat",
  "crew.chooseBoatSub": "One of yours, or one your devices are aboard",
  "crew.joinByInvite": "Join a crew by invite",
  // the empty screen's note on how the crew is reached
  "crew.empty.note": "Works over the boat’s Wi-Fi or the internet.",
  // a member's sheet: its facts, its menu, reaching the member again, and the questions of making it captain and of removing it
  "crew.position": "Position",
  "crew.positionOfYou": "{where} of you · {age}",
  "crew.heard": "Heard",
  "crew.heardNotYet": "Not yet: connecting…",
  "crew.heardNotFor": "Not for {age}",
  "crew.overWifi": "Over Wi-Fi",
  "crew.overInternet": "Over the internet",
  "crew.showOnChart": "Show on chart",
  "crew.makeCaptain": "Make captain",
  "crew.reconnect": "Reconnect",
  "crew.removeFromCrew": "Remove from crew",
  "crew.tryingToReach": "Trying to reach {name}…",
  "crew.tryingToReachThem": "Trying to reach them…",
  "crew.makeCaptainTitle": "Make {name} captain?",
  "crew.makeCaptainLead": "{name} becomes the crew’s captain. You stay in the crew.",
  "crew.removeTitle": "Remove {name}?",
  "crew.removeLead": "{name} and this device forget each other. To link again, invite it.",
  "crew.remove": "Remove",
  // the notes of the pairing screens: a device already in the crew, clocks far apart, and replacing a crew device by the device that just scanned
  "crew.alreadyInCrew": "That device is already in your crew.",
  "crew.replaceIt": "Replace it",
  "crew.clockGap": "This device’s clock and {name}’s are about {min} min apart: check the date and time on both.",
  "crew.clockGapUnnamed":
    "This device’s clock and the other device’s are about {min} min apart: check the date and time on both.",
  "crew.replaceTitle": "Replace {name}?",
  "crew.replaceTitleUnnamed": "Replace that device?",
  "crew.replaceLead": "The device that just scanned takes {name}’s place in the crew when it scans this code again.",
  "crew.replaceLeadUnnamed":
    "The device that just scanned takes that device’s place in the crew when it scans this code again.",
  "crew.replace": "Replace",
  // the Sharing sheet's lead on contact details, signed in or not
  "crew.contacts.signedIn":
    "Your numbers and emergency contact are on your account, for your crew. Without a number, they call you on Quillomarn.",
  "crew.contacts.signedOut":
    "Sign in to give your crew your numbers and emergency contact. Without a number, they call you on Quillomarn.",
  // the Sharing sheet's contact and camera rows
  "crew.yourContactDetails": "Your contact details",
  "crew.shareCamera": "Share my camera",
  "crew.cameraRestartNote":
    "Turning off camera access in Settings restarts the anchor watch: it is off for a few seconds.",
  // the state of this device's camera share
  "crew.camera.looking": "Looking for cameras…",
  "crew.camera.none": "No camera to share — allow camera access, then try again.",
  "crew.camera.paused": "Paused: it shares again once Quillomarn is open on this device.",
  "crew.camera.streams": "It streams only while someone in the crew watches.",
  // the Sharing sheet's track share switch and its note
  "crew.trackShare": "Use this device’s position for {boat}’s track",
  "crew.trackShareNote":
    "Off, this device’s positions are left out of {boat}’s track. Whoever sees {boat} sees its track. Your crew still sees where you are.",
  // the name sheet: the person's name on the account or on this device only, and who sees it
  "crew.yourName": "Your name",
  "crew.yourNameOnDevice": "Your name on this device",
  "crew.nameLeadAccount":
    "Your crew sees this name next to your position and when you call. It is your account’s name, on every device signed in to it.",
  "crew.nameLead": "Your crew sees this name next to your position and when you call.",
  // pairing: the invite step with its code and notes, the waits of both sides, no path yet, and the code's image
  "crew.makingCode": "Making a code…",
  "crew.inviteLead": "On the other device, open Menu › Vessels › Join a crew by invite, and scan this code.",
  "crew.inviteNote":
    "One code adds one device. The two devices must be together, or on the same Wi-Fi or the internet.",
  "crew.inviteFriends": "Their friends can see {boat} too, unless it is shown only to its crew.",
  "crew.waitingForScan": "Waiting for crew to scan…",
  "crew.connectingTo": "Connecting to {name}…",
  "crew.connectingToCrew": "Connecting to the crew…",
  "crew.joining": "Joining {name}…",
  "crew.joiningCrew": "Joining the crew…",
  "crew.noPath": "No internet and no shared Wi-Fi yet: both devices need one of them.",
  "crew.pairingCode": "Pairing code",
  "crew.copyInviteLink": "Copy link",
  "crew.qrFailed": "Could not draw the QR code.",
  // why a pairing ended without a connection
  "crew.ended.lead": "The devices did not connect.",
  "crew.ended.used": "That code was already used. Ask for a new one.",
  "crew.ended.refused":
    "The inviting device already has a crew member with this device’s identity. Ask them to tap Replace, then scan again.",
  "crew.ended.expiredHost": "That code expired.",
  "crew.ended.expiredJoin": "That pairing timed out. Ask for a new code.",
  "crew.ended.failed": "The devices could not reach each other. Both need the internet or the same Wi-Fi.",
  "crew.ended.failedMaybeExpired":
    "The devices could not reach each other. Both need the internet or the same Wi-Fi. That code may also have expired: ask for a new one.",
  // the ending's button
  "crew.startAgain": "Start again",
  // the scan step: the camera, pasting the link instead, and the codes that do not work
  "crew.scan.point": "Point the camera at the other device’s code",
  "crew.scan.pastePlaceholder": "…or paste the link here",
  "crew.scan.apply": "Apply pasted link",
  "crew.scan.lead": "Scan the invite code on a crew member’s device. They show it from Crew › Invite.",
  "crew.scan.pasteInstead": "Paste a link instead",
  "crew.scan.cameraUnavailable": "Camera unavailable — paste the link instead.",
  "crew.scan.camera": "Scanner camera:",
  "crew.scan.notQuillomarn": "That isn’t a Quillomarn pairing QR. Scan the code from Quillomarn.",
  "crew.scan.codeFailed": "That code didn’t work. Scan it again or ask for a new one.",
  // opening a join link
  "crew.openingLink": "Opening link…",
  "crew.readingInvite": "Reading the crew invite…",
  // the question before joining another crew while in one; the words of what a crew-fed alarm here stops follow its lead
  "crew.switch.title": "Leave this crew and join?",
  "crew.switch.lead":
    "Once the new crew accepts this device, it leaves its current crew and stops sharing their positions, alarms and calls.",
  // in the same questions, where this device’s anchor alarm is on
  "crew.join.anchorAlarm":
    "This device’s anchor alarm is on. If the crew has set or raised an anchor, joining switches the alarm off: switch it on again then.",
  // the answer of the join questions, and a join turned down
  "crew.join": "Join",
  "crew.joinCancelled": "Join cancelled.",
  // the question before joining by a link, with or without the inviter's name
  "crew.linkJoin.title": "Join {name}’s crew?",
  "crew.linkJoin.titleCrew": "Join this crew?",
  "crew.linkJoin.lead": "The crew will see this device’s position and your contact details.",
  // the viewer of a crew device's shared camera
  "crew.cam.camera": "Camera",
  "crew.cam.waiting": "Waiting for camera…",
  "crew.cam.paused": "Camera paused: open Quillomarn on {name}",
  "crew.cam.pausedUnnamed": "Camera paused: open Quillomarn on that device",
  "crew.cam.connecting": "Connecting camera…",
  "crew.cam.device": "Device {number}",
  "crew.cam.ofDevice": "Device",
  "crew.cam.playing": "Live",
  "crew.cam.busy": "Too many watch that camera now. Try again later.",
  "crew.cam.failed": "The camera can’t be reached. Both devices must be on the same network.",
  "crew.cam.again": "Try again",
  "crew.cam.close": "Close",
  // the grounding alarm's mode in the settings prompt: what it watches
  "crew.groundMode.off": "Off",
  "crew.groundMode.chart": "Chart",
  "crew.groundMode.sounder": "Sounder",
  "crew.groundMode.both": "Both",
  // the names of the GPS antenna's offsets in the settings prompt
  "crew.antenna.fromBow": "GPS antenna from bow",
  "crew.antenna.sideways": "GPS antenna sideways",
  "crew.antenna.height": "GPS antenna height",
  // the names of two settings in the prompt
  "crew.setting.groundAlarm": "Grounding alarm",
  "crew.setting.trueWindFrom": "True wind from",
  // where true wind is computed from
  "crew.trueWind.gps": "Over ground (GPS)",
  "crew.trueWind.instruments": "Instruments",
  // the boat's name changed for the crew, in the prompt
  "crew.replacedName": "Name “{from}” → “{to}”",
  // the prompt that offers the captain's settings to this device
  "crew.prompt.keepMine": "Keep mine",
  "crew.prompt.apply": "Apply",
  "crew.prompt.captains": "Captain’s",
  "crew.prompt.mine": "Mine",
  "crew.prompt.boatSettings": "Boat settings",
  "crew.prompt.changed": "The captain changed settings",
  "crew.prompt.useTitle": "Use the captain’s settings?",
  "crew.prompt.onlyThisDevice": "Only this device changes.",
  "crew.prompt.useAll": "Use all the captain’s",
  "crew.prompt.useOne": "Use the captain’s",
  // the question, on joining a crew, whether to turn off this device's own alarms that are on; its rows name those alarms
  "crew.joinAlarms.eyebrow": "Alarms",
  "crew.joinAlarms.title": "Turn this device’s alarms off?",
  "crew.joinAlarms.lead":
    "The captain’s device watches. Two devices sounding one alarm is noise. Only this device changes; Settings turns them back on.",
  "crew.joinAlarms.keep": "Keep them",
  "crew.joinAlarms.off": "Turn them off",
  // the boats of a flotilla: the list's label, this account's boat, the people of a boat, and whether a person's device is on a live boat
  "crew.flotilla.boatsLabel": "Boats in this flotilla",
  "crew.flotilla.yourBoat": "Your boat",
  "crew.flotilla.peopleOn": "People on {boat}",
  "crew.flotilla.aboard": "Aboard",
  "crew.flotilla.ashore": "Ashore",
  // the Disembark question: its title, who leaves and what stops for them, the boat's anchor, whether the devices that stay watch it, alarms that read this device or that this device reads from the crew, a new captain, and the tracks that stay
  "crew.leave.title": "Disembark?",
  "crew.leave.allMineCrew":
    "All your devices leave {vessel}: this device, {devices}. Tracking stops on them until they board again, and they stop sharing positions, alarms and calls with the crew. A device switched off now leaves when it next reaches the internet. Remove this device takes only this one off.",
  "crew.leave.allMine":
    "All your devices leave {vessel}: this device, {devices}. Tracking stops on them until they board again. A device switched off now leaves when it next reaches the internet. Remove this device takes only this one off.",
  "crew.leave.allMineCrewUnnamed":
    "All your devices leave the vessel: this device, {devices}. Tracking stops on them until they board again, and they stop sharing positions, alarms and calls with the crew. A device switched off now leaves when it next reaches the internet. Remove this device takes only this one off.",
  "crew.leave.allMineUnnamed":
    "All your devices leave the vessel: this device, {devices}. Tracking stops on them until they board again. A device switched off now leaves when it next reaches the internet. Remove this device takes only this one off.",
  "crew.leave.oneCrew":
    "{device} leaves {vessel}. Tracking stops: no track records until it boards again, and it stops sharing positions, alarms and calls with the crew.",
  "crew.leave.one": "{device} leaves {vessel}. Tracking stops: no track records until it boards again.",
  "crew.leave.oneCrewUnnamed":
    "{device} leaves the vessel. Tracking stops: no track records until it boards again, and it stops sharing positions, alarms and calls with the crew.",
  "crew.leave.oneUnnamed": "{device} leaves the vessel. Tracking stops: no track records until it boards again.",
  "crew.leave.back": "To come back, board {vessel} again from the Aboard button.",
  "crew.leave.backUnnamed": "To come back, board it again from the Aboard button.",
  "crew.leave.backCrew":
    "To come back, board {vessel} again from the Aboard button, or someone in the crew invites it.",
  "crew.leave.backCrewUnnamed":
    "To come back, board it again from the Aboard button, or someone in the crew invites it.",
  "crew.leave.backInvited": "To come back, you need an invite from the crew.",
  "crew.leave.anchorMine": "Your devices let go of the boat’s anchor: its circle and its anchor alarm stop on them.",
  "crew.leave.anchorThisDevice": "This device lets go of the boat’s anchor: its circle and its anchor alarm stop here.",
  "crew.leave.othersWatch": "The other devices keep their anchor watch as it is.",
  "crew.leave.nobodyWatches": "No other device watches the anchor.",
  "crew.leave.feeds": {
    one: "{names} uses this device’s readings for an alarm and will no longer hear them.",
    other: "{names} use this device’s readings for an alarm and will no longer hear them.",
  },
  "crew.leave.ownAlarm": "This device’s own alarm takes its position or depth from the crew: it stops getting it.",
  "crew.leave.newCaptain": "Another device in the crew becomes captain.",
  "crew.leave.tracksEach": "Tracks already on each device stay on it.",
  "crew.leave.tracksThis": "Tracks already on this device stay on it.",
  // the Disband question: its title, everyone leaving, the anchor circle, and what stays
  "crew.disband.title": "Disband the crew?",
  "crew.disband.everyone":
    "Everyone leaves {vessel}: {devices}, every device of every account. They stop sharing positions, alarms and calls, are no longer aboard and stop recording the track. A device switched off now leaves when it next reaches the internet.",
  "crew.disband.everyoneUnnamed":
    "Everyone leaves the vessel: {devices}, every device of every account. They stop sharing positions, alarms and calls, are no longer aboard and stop recording the track. A device switched off now leaves when it next reaches the internet.",
  "crew.disband.anchor": "The boat’s anchor circle goes from every device.",
  "crew.disband.stays":
    "{vessel} stays in Saved vessels with its track history, and the tracks on each device stay on it. To sail together again, board it and invite them.",
  "crew.disband.staysUnnamed":
    "The boat stays in Saved vessels with its track history, and the tracks on each device stay on it. To sail together again, board it and invite them.",
  // items of the device lists inside these questions, for this device and for devices without a shown name
  "crew.list.thisDevice": "this device",
  "crew.list.aCrewDevice": "a crew device",
  "crew.list.anotherOfYours": "another of your devices",
  // what signing out says of the crew that this device leaves: leaving, the anchor, alarms that read this device, its own alarm fed by the crew, and the two joining words of the possessive list
  "crew.signOut.leaves":
    "This {noun} leaves {boat}’s crew and stops sharing their positions, alarms and calls. Signed in again, it is crew only once it joins again (Crew › Join crew).",
  "crew.signOut.leavesUnnamed":
    "This {noun} leaves the boat’s crew and stops sharing their positions, alarms and calls. Signed in again, it is crew only once it joins again (Crew › Join crew).",
  "crew.signOut.anchor": "This {noun} lets go of the boat’s anchor: its circle and its anchor alarm stop here.",
  "crew.signOut.fed": {
    one: "{names} alarm takes its position or depth from this {noun}: it stops getting it.",
    other: "{names} alarms take its position or depth from this {noun}: it stops getting it.",
  },
  "crew.signOut.whose": "{name}’s",
  "crew.signOut.and": "{a} and {b}",
  "crew.signOut.ownAlarm": "This {noun}’s own alarm takes its position or depth from the crew: it stops getting it.",
} as const;
