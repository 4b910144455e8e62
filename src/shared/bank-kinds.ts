/** The banks that the app can connect: their names, how each is set up, and which hosts are theirs. */
import {
  MAKER_DOMAIN,
  MAKER_PORTAL_HOST,
  MAKER_PORTAL_URL,
  PARTNER_DOMAIN,
  PARTNER_PORTAL_HOST,
  PARTNER_PORTAL_URL,
  REVOLUT_HOSTS,
  WISE_HOSTS,
} from './addresses';
import { unique } from './collections';

export type BankKind = 'tolvik' | 'corvane' | 'revolut' | 'wise';

export const PORTAL_CAPS = {
  cards: true,
  cardOps: true,
  attachments: true,
  transactionDetail: true,
  holderIdentity: true,
  fundingInstructions: true,
} as const;

interface Bank {
  /** What a managed client stores in `bank_kind`. */
  kind: BankKind;
  name: string;
  label: string;
  /** The bank's domains and hosts: links to them are trusted. */
  hosts: readonly string[];
  beta: boolean;
  /** One sentence on how the bank is connected. */
  blurb: string;
  /** For "generic" the pages show the name as a word mark. */
  logo: 'tolvik' | 'generic';
}

/** Runs the maker's portal software, and is signed in to through a pop-up window. */
interface PortalBank extends Bank {
  family: 'portal';
  setup: 'portal-login';
  portalUrl: string;
  portalCapabilities: typeof PORTAL_CAPS;
}

interface ApiBank extends Bank {
  family: 'api';
  setup: 'oauth-consent' | 'api-token';
  connector: 'revolut' | 'wise';
}

export type BankSpec = PortalBank | ApiBank;

/** A kind as it is stored or sent: it may be missing, or one that a later version added. */
type StoredKind = string | null | undefined;

export const DEFAULT_PORTAL_URL = MAKER_PORTAL_URL;

/** In the order in which every list shows them. */
export const BANKS: readonly BankSpec[] = [
  {
    kind: 'tolvik',
    name: 'Tolvik',
    label: 'Tolvik portal',
    family: 'portal',
    setup: 'portal-login',
    portalUrl: DEFAULT_PORTAL_URL,
    portalCapabilities: PORTAL_CAPS,
    hosts: [MAKER_DOMAIN, MAKER_PORTAL_HOST],
    beta: false,
    blurb: 'The Tolvik portal — sign in with the bank’s username, password and one-time code.',
    logo: 'tolvik',
  },
  {
    kind: 'corvane',
    name: 'Corvane Money',
    label: 'Corvane Money',
    family: 'portal',
    setup: 'portal-login',
    portalUrl: PARTNER_PORTAL_URL,
    portalCapabilities: PORTAL_CAPS,
    hosts: [PARTNER_DOMAIN, PARTNER_PORTAL_HOST],
    beta: false,
    blurb: 'Corvane Money — the same portal sign-in, at Corvane Money’s own address.',
    logo: 'generic',
  },
  {
    kind: 'revolut',
    name: 'Revolut Business',
    label: 'Revolut Business (beta)',
    family: 'api',
    setup: 'oauth-consent',
    connector: 'revolut',
    hosts: REVOLUT_HOSTS,
    beta: true,
    blurb: 'Revolut Business — a certificate made here, approved once in Revolut.',
    logo: 'generic',
  },
  {
    kind: 'wise',
    name: 'Wise Business',
    label: 'Wise Business (beta)',
    family: 'api',
    setup: 'api-token',
    connector: 'wise',
    hosts: WISE_HOSTS,
    beta: true,
    blurb: 'Wise Business — an API token from Wise, then choose which company it is.',
    logo: 'generic',
  },
];

const BANKS_BY_KIND = new Map<StoredKind, BankSpec>(BANKS.map((bank) => [bank.kind, bank]));

export function bankSpec(kind: StoredKind): BankSpec | null {
  return BANKS_BY_KIND.get(kind) ?? null;
}

export function isKnownBankKind(value: unknown): value is BankKind {
  return typeof value === 'string' && BANKS_BY_KIND.has(value);
}

/** Whether the value could be stored as a kind, even one that this version does not know. */
export function isBankKindShape(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9_]{1,32}$/.test(value);
}

/** A bank that this version does not know goes by the network service's label for it. */
export function bankName(kind: StoredKind, networkLabel?: string | null): string {
  return bankSpec(kind)?.name || networkLabel?.trim() || (kind ? `Bank (${kind})` : 'Bank');
}

/** A managed client without a kind is on the maker's portal. */
export function isPortalKind(kind: StoredKind): boolean {
  return !kind || bankSpec(kind)?.family === 'portal';
}

export function isBetaBank(kind: StoredKind): boolean {
  return bankSpec(kind)?.beta ?? false;
}

export function portalUrlOf(kind: StoredKind): string | null {
  const bank = bankSpec(kind);
  return bank?.family === 'portal' ? bank.portalUrl : null;
}

export function portalKindForUrl(url: string | null | undefined): BankKind | null {
  const hostname = URL.parse(url ?? '')?.hostname.toLowerCase();
  if (!hostname) return null;
  const covers = (host: string): boolean => hostname === host || hostname.endsWith(`.${host}`);
  return BANKS.find((bank) => bank.family === 'portal' && bank.hosts.some(covers))?.kind ?? null;
}

export function allBankHosts(): string[] {
  return unique(BANKS.flatMap((bank) => bank.hosts));
}

/** How a sentence names the bank. "Tolvik" alone would read as the maker. */
export function bankPhrase(name: string | null | undefined): string {
  const trimmed = name?.trim();
  if (!trimmed) return 'the bank';
  return trimmed === 'Tolvik' ? 'the Tolvik bank' : trimmed;
}
