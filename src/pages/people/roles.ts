/** What the people screens offer and say about roles. The network service decides on every change. */

import { ABILITIES, type Ability, ROLES, type Role, roleDefaults, selfOnly } from '#shared/abilities';
import { withArticle } from '#shared/activity-words';
import { SUPPORT_EMAIL } from '#shared/addresses';
import { roleWord } from '#shared/role-words';
import { capitalize, joinWords } from '#shared/text';
import type { Member, Switch } from './members';

export const ABILITY_LABEL = new Map(ABILITIES.map(({ id, label }) => [id, label]));

/** Those that say most about a role come first. */
const KEY_ABILITIES: readonly Ability[] = [
  'people.admin',
  'bank.hold',
  'payments.execute',
  'payments.approve',
  'payroll.run',
  'budget.edit',
  'owner_funding.read',
  'payments.draft',
  'docs.add',
  'txn.read',
];

const EVERYTHING: readonly Ability[] = ['bank.read', 'txn.read', 'docs.read', 'payroll.read', 'budget.read'];

const AREAS: readonly [Ability, string][] = [
  ['people.admin', 'people'],
  ['payroll.run', 'payroll'],
  ['docs.add', 'documents'],
  ['budget.edit', 'budget'],
];

export function roleLabel(role: string | null): string {
  return role ? capitalize(roleWord(role)) : '—';
}

/** The roles that somebody with these abilities may give. */
export function assignableRoles(held: readonly string[]): Role[] {
  if (!held.includes('people.admin')) return [];
  return ROLES.filter((role) => roleDefaults(role).every((ability) => selfOnly(ability) || held.includes(ability)));
}

/** Names those who may give the role, to somebody with these abilities. They may only lack a switch of their own. */
export function giversOf(role: string, members: readonly Member[], held: readonly string[]): string {
  const lacking = roleDefaults(role).filter((ability) => !selfOnly(ability) && !held.includes(ability));
  if (held.includes('people.admin') && lacking.every((ability) => maySwitchOn(held, ability))) {
    const switches = lacking.map((ability) => `“${ABILITY_LABEL.get(ability)}”`);
    return `you (once you switch on ${joinWords(switches)} for yourself)`;
  }
  const active = members.filter(({ status }) => status === 'active');
  const holding = active.filter(({ abilities }) => assignableRoles(abilities).some((given) => given === role));
  const givers = holding.length > 0 ? holding : active.filter(({ abilities }) => mayComeToGive(role, abilities));
  const names = givers.map(({ person }) => person.name || (person.emails[0]?.email ?? ''));
  return joinWords(names, 'or') || `Tolvik (${SUPPORT_EMAIL})`;
}

/**
 * Names those who could give somebody their role again, once `changer` has given them `chosen`, or none; null where the changer
 * could. Whoever changes their own role keeps only what the new one and their switches give.
 */
export function restorersOf(
  { membershipUid, role, switches }: Member,
  chosen: string | null,
  changer: { abilities: readonly string[]; isThem: boolean },
  members: readonly Member[],
): string | null {
  const isOff = (ability: string) => switches.some((own) => own.ability === ability && !own.allow);
  const inRole = chosen === null ? [] : [...roleDefaults(chosen), ...switches.map(({ ability }) => ability)];
  const held = changer.isThem ? inRole.filter((ability) => !isOff(ability)) : changer.abilities;
  if (chosen === role || assignableRoles(held).some((given) => given === role)) return null;
  const others = members.filter((each) => each.membershipUid !== membershipUid);
  return giversOf(role, others, held);
}

/** Whether they lack at most a switch of their own. The invitation then tells them which. */
function mayComeToGive(role: string, held: readonly string[]): boolean {
  return held.includes('people.admin') && roleDefaults(role).every((ability) => maySwitchOn(held, ability));
}

/** Names, for each role that somebody with these abilities may not give, those who may. */
export function otherGivers(held: readonly string[], members: readonly Member[]): string {
  const own = assignableRoles(held);
  const byGivers = Map.groupBy(
    ROLES.filter((role) => !own.includes(role)),
    (role) => giversOf(role, members, held),
  );
  const sentences = [...byGivers].map(([givers, roles]) => {
    return `${capitalize(givers)} can invite ${joinWords(
      roles.map((role) => withArticle(roleWord(role).toLowerCase())),
      'or',
    )}.`;
  });
  return sentences.join(' ');
}

export const ONLY_YOUR_OWN = 'You can only switch on what you have yourself';

export function maySwitchOn(held: readonly string[], ability: string): boolean {
  return selfOnly(ability) || held.includes(ability) || (ability === 'prov.prefs' && held.includes('people.admin'));
}

/** A stored switch that agrees with the role does not count. */
export function differing({ role, switches }: Pick<Member, 'role' | 'switches'>): Switch[] {
  const defaults = roleDefaults(role);
  return switches.filter(({ ability, allow }) => allow !== defaults.includes(ability));
}

export function roleSummary(role: Role): string {
  const defaults = roleDefaults(role).filter((ability) => !selfOnly(ability));
  if (defaults.length === 0) return 'Their own payslips and certificates only';
  const named = KEY_ABILITIES.filter((ability) => defaults.includes(ability)).slice(0, 3);
  if (named.length === 0) return 'Receipts, and their own payslips and certificates';
  const labels = named.map((ability) => ABILITY_LABEL.get(ability)?.toLowerCase()).join(', ');
  return `${defaults.length} abilities · ${labels}${defaults.length > named.length ? ' …' : ''}`;
}

/** What somebody with these abilities can do, in a few words. */
export function canSummary(abilities: readonly string[]): string {
  const has = (ability: Ability) => abilities.includes(ability);
  const [pays, approves] = [has('payments.execute'), has('payments.approve')];
  if (approves && !pays && EVERYTHING.every(has)) return 'Approve payments · see everything';

  const asksOwner = pays && !approves;
  const parts: string[] = pays ? ['pay'] : [];
  if (approves) parts.push(pays ? 'approve' : 'approve payments');
  else if (!pays && has('payments.draft')) parts.push('prepare payments');
  const areas = AREAS.filter(([ability]) => has(ability)).map(([, word]) => word);
  parts.push(...areas.slice(0, (asksOwner ? 3 : 4) - parts.length));
  if (!has('docs.add') && has('receipts.add')) parts.push('send receipts');
  if (has('payslips.own')) parts.push('own payslips');
  const hasRoomForBank = parts.length === 0 || (parts.length < 3 && has('txn.read') && !pays);
  if (has('bank.read') && hasRoomForBank) parts.push('see the bank');
  if (asksOwner) parts.push('ask the owner');
  return capitalize(parts.join(' · ')) || 'See who works here';
}
