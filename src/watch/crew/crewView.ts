// What the page and the core read of the crew: the crew link's view of it. Ages in it are as of its `at`.
import type { Contacts } from "../../contacts.ts";
import type { CrewInstrumentsView, MemberInstrumentsView } from "../../crew/crewInstrumentStore.ts";
import type { AisOwnIdentity, AisTarget } from "../../data/ais/aisTarget.ts";
import type { CrewAboard } from "../../position/aboard/crewAboard.ts";
import type { CrewFix, CrewPosition } from "../../position/boatPosition.ts";
import type { AlarmSources } from "../alarms/crewFeeds.ts";
import type { SharedAnchor } from "../anchor/sharedAnchor.ts";
import type { Session } from "./account/session.ts";
import type {
  AlarmCell,
  CameraCell,
  CaptainSettings,
  FromBow,
  OfferedCamera,
  SettingValue,
} from "./document/crewDoc.ts";
import type { CrewSilence } from "./document/silenceRecords.ts";

export type { MemberInstrumentsView };

/** The same object until something shown changes. */
export interface CrewView extends CrewInstrumentsView {
  /** Another one for each start of the crew link: its numbers begin anew. */
  readonly startId: string;
  readonly self: SelfView;
  /** Null in no crew, and while this device leaves it. */
  readonly crew: OwnCrewView | null;
  /** All active members but this device, in the order in which they joined. */
  readonly members: readonly CrewMemberView[];
  readonly ais: readonly MemberAisView[];
  readonly pairing: PairingView;
  /** The newest last. They stay until newer ones push them out: their ids tell which are new. */
  readonly notices: readonly CrewNotice[];
  /** What came for the cameras that this device watches, until the page has seen it. */
  readonly signals: readonly CameraSignal[];
  /** The call with other devices of the crew. */
  readonly call: CallView | null;
  /** Some way to another device is open now. */
  readonly reachable: boolean;
  /** Null before the host has said. */
  readonly internetOnline: boolean | null;
  readonly internet: InternetView;
  /** The sign-in that the link uses; null while signed out. */
  readonly session: Session | null;
  /** The lineage of the sign-in that the server refused. */
  readonly sessionRefused: string | null;
  /** Why the crew cannot be reached or kept, in words. */
  readonly problem: string | null;
}

export interface SelfView {
  readonly id: string;
  /** The person's. */
  readonly name: string;
  /** The person was asked for it once. */
  readonly nameAsked: boolean;
  /** The device's own name; may be empty. */
  readonly label: string;
  readonly contacts: Contacts;
  readonly kind: string;
  readonly trackShare: boolean;
  readonly captain: boolean;
  /** The id of the account that is signed in. */
  readonly account: string | null;
  readonly camera: CameraShareView;
}

export interface CameraShareView {
  /** The owner's choice. */
  readonly on: boolean;
  readonly cameras: readonly OfferedCamera[];
  readonly problem: "open-app" | "no-camera" | null;
  /** It is on, and the host has yet to take it over. */
  readonly waiting: boolean;
}

export interface OwnCrewView {
  readonly crewId: string;
  /** The number of the crew's key; it grows with each new one. */
  readonly epoch: number;
  /** Proves to the server that this device is of the crew. */
  readonly boatProof: string;
  readonly captainId: string;
  readonly captainSettings: {
    readonly values: CaptainSettings;
    readonly by: string;
    /** Wall ms. */
    readonly at: number;
  } | null;
  readonly vessel: CrewVesselView | null;
  /** Some member is heard now. */
  readonly anyPathUp: boolean;
  readonly anchor: SharedAnchor | null;
  /** A live alarm of this device rests on what this crew sends. */
  readonly watchFromCrew: boolean;
  /** What ending the crew would stop, a line each. */
  readonly disbandStops: readonly string[];
  readonly mayDisband: boolean;
  /** The other devices of this account: they leave together with this one. */
  readonly disembarks: readonly string[];
  /** Members that run another version, whose format is being fetched. Null: it is not known whose it is. */
  readonly otherFormats: readonly { readonly from: string | null }[];
}

export interface CrewVesselView {
  readonly id: string;
  readonly name: string;
  readonly values: Readonly<Record<string, SettingValue>>;
  /** Another text whenever the vessel is edited. */
  readonly edit: string;
  /** This device may edit her. */
  readonly editable: boolean;
  /** She belongs to an account. */
  readonly owned: boolean;
  /** As the page gave it with the edit. */
  readonly at?: string;
}

export interface InternetView {
  /** The host's word for the way to the internet: "wifi", "cellular", …; null while it gives none. */
  readonly internetPath: string | null;
  /** On a Wi-Fi without internet. */
  readonly localWifiOffline: boolean;
  /** What goes that way may cost the user money; null while the host does not say. */
  readonly metered: boolean | null;
  /** The crew is joined on the relay. */
  readonly relaying: boolean;
  readonly relayNeeded: boolean;
}

export interface CrewMemberView extends CrewPosition {
  readonly contacts: Contacts;
  readonly captain: boolean;
  readonly account: string | null;
  /** This device may remove it. */
  readonly removable: boolean;
  /** Its own GPS. Null when none came, or nobody knows how old it is. */
  readonly fix: (CrewFix & { readonly ageMs: number }) | null;
  readonly alarm: AlarmCell;
  readonly alarmSources?: AlarmSources;
  readonly fromBow?: FromBow;
  readonly aboard?: CrewAboard;
  readonly trackShare: boolean;
  readonly camera: CameraCell | null;
  /** How it was last heard; null: never. */
  readonly path: "lan" | "relay" | null;
  /** Since it was last heard. */
  readonly quietMs: number | null;
  readonly live: boolean;
  /** Its screen is off and it watches nothing through the crew: it speaks every 25 s only. */
  readonly quiet?: true;
  /** Its screen is off. */
  readonly locked?: true;
  /** How far its wall clock is from this one; null below a minute. */
  readonly skewMs: number | null;
}

/** What one member's AIS receiver hears. */
export interface MemberAisView {
  readonly from: string;
  readonly name: string;
  readonly targets: readonly Omit<AisTarget, "source">[];
  /** The own boat's numbers. */
  readonly own: readonly AisOwnIdentity[];
}

/** The invite on show, or the join under way. */
export interface PairingView {
  /** Grows with each invite and each join. */
  readonly attempt: number;
  readonly phase: "idle" | "inviting" | "joining";
  readonly code: string | null;
  /** The other device's id. */
  readonly with: string | null;
  /** Its person's name. */
  readonly withName: string | null;
  /** The id of the device that this one paired with. */
  readonly joined: string | null;
  /** How the last attempt failed. */
  readonly end: PairingEnd | null;
  /** The id of a member that came back as another device: the user may let it take its place. */
  readonly refused: string | null;
  readonly looksExpired: boolean;
  readonly answered: boolean;
}

export type PairingEnd = "failed" | "own-invite" | "expired" | "used" | "refused";

/** Something that the user is told once. Member names are null where a member has none. */
export type CrewNotice = { readonly id: string } & NoticeBody;

export type NoticeBody =
  | {
      readonly kind: "raised";
      readonly from: string;
      readonly name: string | null;
      /** Wall ms. */
      readonly at: number;
    }
  | {
      readonly kind: "silenced";
      readonly from: string;
      readonly name: string | null;
      readonly silence: CrewSilence;
    }
  /** A command given here cannot be carried out. `why`: in words. */
  | { readonly kind: "refused"; readonly command: string; readonly why: string }
  /** `automatic`: the captain left, and the next one took over. */
  | { readonly kind: "captain"; readonly captainId: string; readonly automatic: boolean }
  /** `by`: who ended the crew, in words; null: this device. `anchor`: her anchor was set. */
  | { readonly kind: "disbanded"; readonly by: string | null; readonly boat: string; readonly anchor?: true }
  /** Somebody took this device out of the crew. */
  | { readonly kind: "removed"; readonly anchor?: true };

/** An answer of a device whose camera is watched here. */
export interface CameraSignal {
  readonly n: number;
  readonly from: string;
  readonly signal:
    | { readonly t: "cam-answer"; readonly id: string; readonly answer: string }
    | { readonly t: "cam-close"; readonly id: string; readonly why: CameraEnd };
}

export type CameraEnd = "not-shared" | "paused" | "busy" | "failed" | "gone";

export interface CallView {
  readonly id: string;
  readonly phase: CrewCallPhase;
  readonly role: "caller" | "callee";
  /** The caller's id. */
  readonly from: string;
  readonly fromName: string;
  /** Everyone in the call, the caller first. */
  readonly members: readonly string[];
  /** All but this device. */
  readonly peers: readonly CallPeerView[];
  /** When it was first answered, wall ms. */
  readonly startedAt: number | null;
  readonly endedReason: string | null;
  /** The member whose build takes no calls. */
  readonly updateRequired: { readonly id: string; readonly name: string } | null;
  /** Signals for the page's media, until it has seen them. */
  readonly media: readonly { readonly id: string; readonly from: string; readonly media: MediaSignal }[];
  /** The page makes the media offer. */
  readonly makeOffer: boolean;
}

export type CrewCallPhase = "dialing" | "ringing" | "answered" | "ended";

export interface CallPeerView {
  readonly id: string;
  readonly name: string;
  readonly state: "invited" | "ringing" | "answered" | "left" | "busy" | "no-answer" | "failed";
}

/** A media signal from page to page. Nobody between them reads it. */
export interface MediaSignal {
  readonly t: string;
  readonly [field: string]: unknown;
}
