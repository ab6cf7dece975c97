export const web = {
  // the public page of a person on the web: its states, its title, the person and their boat, the world map and the trips, the boats sailed on, the log and the photos, and the lines that invite the reader to the app
  "web.person.reading": "Reading…",
  "web.person.failed": "Could not read this profile. Try again in a minute.",
  "web.person.none": "There is no profile to show at this address.",
  "web.person.title": "{name} · Quillomarn",
  "web.person.noName": "A sailor",
  "web.person.photo": "Photo of {name}",
  "web.person.aboard": "Aboard {boat}",
  "web.person.boat": "A boat",
  "web.person.map": "World map of {name}'s trips",
  "web.person.trips": {
    one: "{n} trip. It shows once the boat has sailed on.",
    other: "{n} trips. The newest shows once the boat has sailed on.",
  },
  "web.person.tripLine": "{boat} · {dates} · {distance}",
  "web.person.boatsSailed": "Boats sailed on",
  "web.person.log": "Log",
  "web.person.entryPhoto": "A photo from this log entry",
  "web.person.photosOf": "Photos of {name}",
  "web.person.follow": "Follow {name} on Quillomarn",
  "web.person.blurb": "Quillomarn is a chart and anchor alarm app for sailors.",
  "web.person.aboutLink": "About Quillomarn",
} as const;
