/** The words of the approvals inbox: days and times in a company's zone, roles, and who something waits for. */

import type { InboxCompany, InboxItem } from '#core/payments/inbox/records';
import { dateLong, upToDateWords } from '#shared/written-days';
import { type TimeZone, timeIn } from '#shared/zones';

type Words = Readonly<Partial<Record<string, string>>>;

const FILTER_WORDS: Words = { all: 'All', orders: 'Orders', bills: 'Bills', moves: 'Moves', budgets: 'Budgets' };

const LEVEL_WORDS: Words = {
  captain: 'the captain',
  manager: 'the manager',
  'manager+second': 'the manager and a second approver',
  owner: 'the owner',
};

/** What the head of each department is called. */
export const POSTS: Words = {
  galley: 'chef',
  interior: 'chief stew',
  engineering: 'chief engineer',
  deck: 'bosun',
  bridge: 'first officer',
};

export function filterWord(filter: string): string {
  return FILTER_WORDS[filter] ?? filter;
}

export function levelWords(level: string): string {
  return LEVEL_WORDS[level] ?? level;
}

export function roleWords(role: string | null, dept: string | null, lead: boolean): string {
  if (lead && dept) return POSTS[dept] ?? `head of ${dept}`;
  return role === 'operator' ? 'manager' : role || 'member';
}

export function waitingChip({ waiting_for, needs, waiting_for_name }: InboxItem): string {
  const level = waiting_for ?? needs ?? 'someone else';
  const isOnePerson = level === 'captain' || level === 'owner';
  return `Waiting for ${(isOnePerson && waiting_for_name) || levelWords(level)}`;
}

/** A head of department, who asks for orders and moves but does not read the whole budget. */
export function isHod({ abilities, lead, dept }: InboxCompany): boolean {
  return !abilities.includes('budget.read') && abilities.includes('prov.request') && lead && Boolean(dept);
}

export function dateTimeChip(iso: string, timeZone: TimeZone): string {
  return `${dateLong(iso, timeZone)} · ${timeIn(iso, timeZone)}`;
}

/** The inbox is as fresh as the company that was read longest ago. */
export function readAtWords(companies: readonly InboxCompany[]): string | null {
  const [earliest] = companies.flatMap(({ readAt }) => readAt ?? []).sort();
  return earliest ? upToDateWords(earliest) : null;
}
