/** The order and the words of the two people tables. */

import { whenWords } from '#pages/sync/time-words';
import { ROLES } from '#shared/abilities';
import { unique } from '#shared/collections';
import { localDay, MINUTE_MS } from '#shared/days';
import { isoUtc } from '#shared/stamps';
import { joinPresent } from '#shared/text';
import { dayLong } from '#shared/written-days';
import type { Invitation, Member, PeopleList } from '../members';
import { roleLabel } from '../roles';
import { displayName, timeOf } from '../words';

/**
 * Works out the order and the wording of both people tables from a list already read; it makes no
 * calls and keeps no state. `managersRows` joins members to their open invitations and settles
 * each one's status, on which the ranking and the line under the name then depend. `activeMembers`
 * serves the shorter table. Both sort a new array, so the list passed in keeps its order.
 */
const SEEN_NOW_MS = 5 * MINUTE_MS;
/**
 * Active members rank by their role's index, the invited at 9, the suspended at 20 plus the index.
 * A suspended member with an unknown role gets 20 - 1 = 19 and still follows the invited. The
 * groups stay apart only while `ROLES` has at most nine entries.
 */
const INVITED_RANK = 9;
const SUSPENDED_RANK = 20;

const APP_NAMES = new Map([
  ['lanternwick', 'Lanternwick'],
  ['thistlecomb', 'Thistlecomb'],
  ['quendrill', 'Quendrill'],
  ['varnholt', 'Mossbinder'],
  ['ios', 'iPhone'],
  ['iphone', 'iPhone'],
]);

export interface PersonRow {
  member: Member;
  status: 'active' | 'invited' | 'suspended';
  invitation: Invitation | undefined;
}

/** -1 for a role that this version does not know. */
function roleRank({ role }: Member): number {
  const roles: readonly string[] = ROLES;
  return roles.indexOf(role);
}

function rank({ member, status }: PersonRow): number {
  return status === 'invited' ? INVITED_RANK : roleRank(member) + (status === 'suspended' ? SUSPENDED_RANK : 0);
}

/** The active by role, then the invited, then the suspended by role. */
export function managersRows({ members, invitations }: PeopleList): PersonRow[] {
  // Addresses are compared in lower case on both sides. If two invitations share an address, the
  // later one in the list wins.
  const open = new Map(invitations.map((invitation) => [invitation.email.toLowerCase(), invitation]));
  const rows = members.map((member): PersonRow => {
    const invitation = member.person.emails.map(({ email }) => open.get(email.toLowerCase())).find(Boolean);
    // Checked first, so an open invitation does not turn a suspended member into an invited one.
    if (member.status === 'suspended') return { member, invitation, status: 'suspended' };
    return { member, invitation, status: invitation ? 'invited' : 'active' };
  });
  return rows.sort((a, b) => rank(a) - rank(b) || displayName(a.member).localeCompare(displayName(b.member)));
}

export function activeMembers({ members }: PeopleList): Member[] {
  return members.filter(({ status }) => status === 'active').sort((a, b) => roleRank(a) - roleRank(b));
}

/** The line under a person's name. */
export function standingWords({ member, status, invitation }: PersonRow): string {
  if (status !== 'invited') return joinPresent([member.person.emails[0]?.email, status === 'suspended' && status]);
  // Without a readable date the line is just "invited".
  const sent = timeOf(invitation?.createdAt ?? null);
  if (sent === null) return 'invited';
  const day = localDay(sent);
  return `invited ${dayLong(day)}`;
}

export function deviceWords({ devices }: Member): string {
  // The device's own label wins over the app's name, and equal words are said once.
  return joinPresent(unique(devices.map(({ label, app }) => label.trim() || APP_NAMES.get(app.toLowerCase()))));
}

export function lastSeenWords({ lastSeenAt }: Member, at: number): string {
  const seen = timeOf(lastSeenAt);
  // Exactly five minutes is no longer "now". A time slightly ahead of this clock gives a negative
  // difference and still counts as "now".
  if (seen !== null && at - seen < SEEN_NOW_MS) return 'now';
  return whenWords(isoUtc(lastSeenAt), at) ?? '—';
}

export function whomToAsk({ members }: PeopleList, company: string): string {
  const first = members.find(({ status, role }) => status === 'active' && (role === 'manager' || role === 'owner'));
  const ask = first ? ` — ask ${first.person.name || 'a manager'} (${roleLabel(first.role)})` : '';
  // Ends in a space because the table puts a link straight after it.
  return `Only Owners and Managers change who has access to ${company}${ask}. `;
}
