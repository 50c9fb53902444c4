/** The agencies: their ids, names, spellings and addresses. Paths inside a portal lie with the agency's own code. */

/** The agencies that tell what became of a file. */
export const TRACKED_AGENCIES = ['adobe', 'shutterstock', 'getty'] as const;

/** Those that never do, in the order in which they are shown. */
export const UNTRACKED_AGENCIES = ['pond5', 'dreamstime', 'depositphotos'] as const;

export type TrackedAgency = (typeof TRACKED_AGENCIES)[number];
export type UntrackedAgency = (typeof UNTRACKED_AGENCIES)[number];
export type AgencyId = TrackedAgency | UntrackedAgency;

interface AgencyFacts {
  name: string;
  /** How settings, tables and reports spell it. */
  key: string;
  website: string;
  /** Where files go by FTP, FTPS or SFTP. */
  transferHost?: string;
  /** The domains whose cookies hold a sign-in. */
  cookieDomains: readonly string[];
  /** For the CSV export, where it is not `name`. */
  csvName?: string;
}

/** What a tracked agency is called where `name` does not fit. */
interface Spellings {
  /** In sentences. */
  shortName: string;
  /** Where room is scarcest: on buttons, in group headers and in the report. */
  shortestName: string;
  phoneName: string;
  phoneTab: string;
  /** Marks a file. */
  letter: string;
  /** In the events of an approval check. */
  stamp: string;
  /** In the program's own log. */
  logTag: string;
  /** Ends the keys of its name among the page's texts. */
  textKey: string;
}

export const AGENCIES = {
  adobe: {
    name: 'Adobe Stock',
    key: 'adobe',
    shortName: 'Adobe',
    shortestName: 'Adobe',
    phoneName: 'Adobe',
    phoneTab: 'Adobe',
    letter: 'A',
    stamp: 'AS',
    logTag: 'AdobeStock',
    textKey: 'adobeStock',
    website: 'https://contributor.stock.adobe.com',
    transferHost: 'sftp.contributor.adobestock.com',
    cookieDomains: ['adobe.com'],
  },
  shutterstock: {
    name: 'Shutterstock',
    key: 'shutter',
    shortName: 'Shutterstock',
    shortestName: 'Shutter',
    phoneName: 'ShutterStock',
    phoneTab: 'Shutter',
    letter: 'S',
    stamp: 'SS',
    logTag: 'ShutterStock',
    textKey: 'shutterStock',
    website: 'https://submit.shutterstock.com',
    transferHost: 'ftps.shutterstock.com',
    cookieDomains: ['shutterstock.com'],
  },
  getty: {
    name: 'Getty / iStock',
    key: 'getty',
    shortName: 'Getty',
    shortestName: 'Getty',
    phoneName: 'Getty',
    phoneTab: 'Getty/iStock',
    letter: 'G',
    stamp: 'GT',
    logTag: 'Getty/Istock',
    textKey: 'gettyIstock',
    csvName: 'Getty Images',
    website: 'https://esp.gettyimages.com',
    cookieDomains: ['gettyimages.com', 'istockphoto.com'],
  },
  pond5: {
    name: 'Pond5',
    key: 'pond5',
    website: 'https://www.pond5.com',
    cookieDomains: ['pond5.com'],
  },
  dreamstime: {
    name: 'Dreamstime',
    key: 'dreamstime',
    website: 'https://www.dreamstime.com',
    transferHost: 'upload.dreamstime.com',
    cookieDomains: [],
  },
  depositphotos: {
    name: 'Depositphotos',
    key: 'depositphotos',
    website: 'https://depositphotos.com',
    transferHost: 'ftp.depositphotos.com',
    cookieDomains: ['depositphotos.com'],
  },
} as const satisfies Record<TrackedAgency, AgencyFacts & Spellings> & Record<UntrackedAgency, AgencyFacts>;

/** A tracked agency as its switch, its tables and the report spell it. */
export type AgencyKey = (typeof AGENCIES)[TrackedAgency]['key'];

export const AGENCY_KEYS: readonly AgencyKey[] = TRACKED_AGENCIES.map(agencyKey);

export function agencyKey(agency: TrackedAgency): AgencyKey {
  return AGENCIES[agency].key;
}

/** A table of the tracked agencies, read from their facts. */
export function byTrackedAgency<Value>(
  read: (agency: (typeof AGENCIES)[TrackedAgency]) => Value,
): Record<TrackedAgency, Value> {
  const { adobe, shutterstock, getty } = AGENCIES;
  return { adobe: read(adobe), shutterstock: read(shutterstock), getty: read(getty) };
}

export function isTrackedAgency(value: unknown): value is TrackedAgency {
  return TRACKED_AGENCIES.some((agency) => agency === value);
}

export function isUntrackedAgency(value: unknown): value is UntrackedAgency {
  return UNTRACKED_AGENCIES.some((agency) => agency === value);
}
