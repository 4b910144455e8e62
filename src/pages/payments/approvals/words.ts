/** The words of the approvals inbox: days and times in a company's zone, roles, and who something waits for. */

import type { InboxCompany, InboxItem } from '#core/payments/inbox/records';
import { dayOf, type TimeZone, timeIn } from '#shared/budget/words/formats';
import { format0250 } from '#shared/budget/words/screen-formats';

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

/** "Mon 19 Oct". A plain day is that day in every zone. */
export function dayShort(iso: string, timeZone?: TimeZone): string {
  return format0250('day_long', iso, undefined, timeZone);
}

/** "Mon 19 Oct 08:30" */
export function dayAndTime(iso: string, timeZone: TimeZone): string {
  return `${dayShort(iso, timeZone)} ${timeIn(iso, timeZone)}`;
}

/** "Mon 19 Oct 2026" */
export function dateWords(iso: string, timeZone: TimeZone): string {
  return format0250('date_long', iso, undefined, timeZone);
}

export function dateTimeChip(iso: string, timeZone: TimeZone): string {
  return `${dateWords(iso, timeZone)} · ${timeIn(iso, timeZone)}`;
}

/** What cannot be read as an instant is taken as it is written. */
export function dayAndMinute(iso: string, timeZone: TimeZone): { day: string; hm: string } {
  if (Number.isNaN(Date.parse(iso))) return { day: iso.slice(0, 10), hm: iso.slice(11, 16) };
  return { day: dayOf(iso, timeZone), hm: timeIn(iso, timeZone) };
}

/** The inbox is as fresh as the company that was read longest ago. */
export function readAtWords(companies: readonly InboxCompany[], timeZone: TimeZone): string | null {
  const [earliest] = companies.flatMap(({ readAt }) => readAt ?? []).sort();
  return earliest ? `Up to date · ${timeIn(earliest, timeZone)}` : null;
}
