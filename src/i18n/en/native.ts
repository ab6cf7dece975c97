export const native = {
  // the lines of the phone's Android settings that hold crew calls and alarms back, opened by a tap, with the tooltip of their button
  "native.openSettings": "Open Android settings",
  "native.fullScreenOff":
    "Calls and alarms can’t light the screen when it’s locked: tap to allow full-screen notifications.",
  "native.quietCalls": "Let crew calls ring during Do Not Disturb",
  // why a spoken word would not be heard, the reason shown by the callouts' switch
  "native.speech.browserCannotSpeak": "This browser cannot speak",
  "native.speech.browserNoVolume": "This browser cannot read the volume",
  "native.speech.engineNotReady": "This device’s speech engine is not ready",
  "native.speech.mediaVolumeOff": "The media volume is off",
  "native.speech.couldNotCheck": "This device’s speech could not be checked",
  // why the anchor alarm cannot run in a browser tab, with its two reasons, and the tab that leaves the watch to another tab
  "native.core.cannotRun": "The anchor alarm can’t run in this browser: {why}",
  "native.core.noStorage": "it has no private file storage (private browsing, or an old browser)",
  "native.core.storageFailed": "it could not open its storage ({error})",
  "native.core.otherTab":
    "The anchor alarm runs in your other Quillomarn tab. This tab shows the chart only; close that tab and this one takes over",
  // the same tab, once the other one has not answered for a minute
  "native.core.silentTab":
    "Your other Quillomarn tab has the anchor alarm and no longer answers. Close that tab and this one takes over",
  // said when an anchor is set on this tab's own positions, and with the chime when they stop while the tab is hidden
  "native.core.keepInFront": "Keep this tab in front: a hidden tab gets no position, and nobody watches.",
  "native.core.bringTabBack": "Bring this tab back to the front: the browser gives a hidden tab no position.",
  // the tab that watches, when the device's storage is full
  "native.core.storageFull": "This device’s storage is full: a reload ends the anchor watch",
  // the one offer to allow location all the time so that the watch goes on after an app update or a restart, with its button
  "native.restartLocation":
    "So the anchor alarm keeps watching after an app update or a restart, allow location all the time.",
  "native.allow": "Allow",
  // the instruments on the phone's Android bridge, in lower case after a dash of the instruments' line, and the title of the share sheet that hands on the latest instrument log
  "native.nmea.needsVessel": "starts once this device is on a vessel",
  "native.nmea.plotterViaApp": "a plotter connects through the desktop application",
  "native.nmea.exportLog": "Export instrument log",
} as const;
