/** A personal account: a company that holds one person's own money. Its records, and the words of its refusals. */
import { SERVICE_NAME } from './addresses';

export type PersonalStatus = 'active' | 'deleting';

export interface AccountExport {
  id: string;
  createdAt: string | null;
  bytes: number | null;
  sha256: string | null;
  download: string | null;
}

export interface PersonalAccessRow {
  personUid: string | null;
  name: string;
  role: string | null;
  title: string | null;
  status: 'active' | 'suspended';
  isOwner: boolean;
}

export interface PersonalSummary {
  uid: string;
  name: string;
  kind: 'personal';
  status: PersonalStatus;
  owner: { uid: string; name: string } | null;
  isOwner: boolean;
  origin: 'tagged' | 'opened';
  openedAt: string | null;
  deleteRequestedAt: string | null;
  /** The day after which a deleted account can no longer be restored. */
  deleteAfter: string | null;
  /** The tabs that the account shows. */
  tabs: string[];
  tabsDefault: string[];
  tabsOptional: string[];
  /** The optional tabs that are on. */
  tabsOn: string[];
  export: AccountExport | null;
  /** Owners first, then by name. */
  access: PersonalAccessRow[];
}

/** What is known of every personal account that the person can see. */
export interface PersonalInfo extends Pick<PersonalSummary, 'uid' | 'status' | 'deleteAfter' | 'isOwner'> {
  tabs: string[] | null;
}

export interface PersonalState {
  /** Whether the network service has switched personal accounts on for the person. */
  on: boolean;
  mine: PersonalSummary | null;
  /** By company uid, as are the summaries. */
  accounts: Record<string, PersonalInfo>;
  summaries: Record<string, PersonalSummary>;
  /** The account's uid by its primary managed client. */
  byMc: Record<number, string>;
}

type KnownAccounts = Pick<PersonalState, 'mine' | 'accounts' | 'summaries'>;

/** Null until the account has been read. */
export function summaryOfAccount({ mine, summaries }: KnownAccounts, uid: string): PersonalSummary | null {
  return summaries[uid] ?? (mine?.uid === uid ? mine : null);
}

/** The tabs that the network service gives a personal account; null when it named none. */
export function tabsOfAccount(known: KnownAccounts, uid: string): string[] | null {
  return [summaryOfAccount(known, uid)?.tabs, known.accounts[uid]?.tabs].find((tabs) => tabs?.length) ?? null;
}

export interface PersonalFailure {
  ok: false;
  error: string;
  code: number | null;
  /** 0 when no request was made, or none was answered. */
  status: number;
  stepUpMethods?: string[];
}

export type PersonalResult<Data> = { ok: true; status: number; data: Data } | PersonalFailure;

const WORDS: Record<number, string> = {
  2840: 'Personal accounts aren’t switched on yet.',
  2841: 'Your personal account is being made right now — try again in a moment.',
  2842: 'This app doesn’t know personal accounts yet — update it.',
  2843: 'Confirm it’s you first.',
  2844: 'Only the account’s owner can do this.',
  2845: 'The account can’t do that in its current state — refresh and look again.',
  2847: 'This is not a personal account.',
  2848: `${SERVICE_NAME} did not accept that — check it and try again.`,
  2849: 'Too many personal accounts were opened lately — try again later, or write to Tolvik.',
  2850: 'There is no approved ID check to share yet.',
  2851: 'You are not a member of that company.',
  2852: 'That share is not there any more.',
  2853: `${SERVICE_NAME} could not do it just now — try again.`,
  2854: 'A personal account is deleted only by its owner.',
  2855: 'There is no export yet — make one first.',
  2094: `Your access to this account was removed on ${SERVICE_NAME}.`,
  2095: 'Only the account’s Owners and Managers can do this.',
  2096: 'Enter your authenticator code again to do this.',
};

export function personalWords(status: number, code: number | null): string {
  const known = code === null ? undefined : WORDS[code];
  if (known) return known;
  if (status === 0) return 'No connection — try again once you’re online.';
  if (status === 401) return 'Sign in to Tolvik again.';
  if (status >= 500) return `${SERVICE_NAME} did not answer properly — try again shortly.`;
  if (status === 404) return `${SERVICE_NAME} does not offer personal accounts yet.`;
  return `${SERVICE_NAME} refused it (HTTP ${status}).`;
}
