/*
 * Turns access records and ability names into the words of the You room. `workRows` picks and
 * orders the records, `workRow` words each one, and `abilitySentence` translates its abilities
 * through the tables below. The functions keep no state and ask nothing, so the same input gives
 * the same words.
 */
import type { AccessRecord } from '#core/identity/access';
import type { SignInStatus } from '#core/sign-in/session';
import { SERVICE_NAME } from '#shared/addresses';
import { roleWord } from '#shared/role-words';
import { capitalize, joinPresent, joinWords, plural } from '#shared/text';

/**
 * The order of the entries here is the order in the sentence, whatever order the abilities come
 * in. An ability found in no table and not asked for by name adds nothing.
 */
const DOES = {
  'payments.approve': 'approves payments',
  'docs.add': 'adds documents',
  'payroll.run': 'runs payroll',
  'people.admin': 'manages people',
};
const SEES = { 'docs.read': 'documents', 'budget.read': 'the budget', 'payroll.read': 'payroll' };
const OWN = { 'receipts.add': 'sends receipts', 'payslips.own': 'sees their own payslips' };

export interface WorkRow {
  company: string;
  role: string;
  can: string;
}

/** What a person may do in a company; what they may only see is said when there is nothing else. */
export function abilitySentence(abilities: readonly string[]): string {
  const has = (ability: string) => abilities.includes(ability);
  const held = (words: Record<string, string>) =>
    Object.entries(words).flatMap(([ability, word]) => (has(ability) ? word : []));

  const paying = joinWords(held({ 'payments.draft': 'prepares', 'payments.execute': 'sends' }));
  // Someone who prepares or sends payments but may not approve them needs the owner. Without a
  // paying ability nothing is said about asking.
  const asksOwner = paying && !has('payments.approve') && 'asks the owner';
  const does = joinPresent([paying && `${paying} payments`, ...held(DOES), asksOwner]);
  // Either right is told as "the bank", and holding both does not say it twice.
  const seen = joinWords([...(has('bank.read') || has('txn.read') ? ['the bank'] : []), ...held(SEES)]);
  const sees = joinPresent([seen && `sees ${seen}`, ...held(OWN)]);
  // `does` hides `sees`: with `payments.draft` and `docs.read` the result is "Prepares payments ·
  // asks the owner", and the documents go unmentioned.
  return capitalize(does || sees) || `Nothing yet — a manager sets it on ${SERVICE_NAME}`;
}

export function workRows(
  status: Pick<SignInStatus, 'godmode' | 'godmodeReady'>,
  access: readonly AccessRecord[],
): WorkRow[] {
  // Records held through godmode are left out here and summed up in one row below, and so are
  // records without a role. The sort works on the filtered copy, so the caller's list keeps its
  // order.
  const memberships = access
    .filter(({ via, role }) => via !== 'godmode' && role)
    .sort((left, right) => (left.companyName ?? '').localeCompare(right.companyName ?? ''))
    .map(workRow);
  if (!status.godmode) return memberships;
  const listed = access.filter(({ via }) => via === 'godmode').length;
  const sees = `Sees every company as Tolvik support${listed > 0 ? ` — ${listed} listed` : ''}`;
  // The reminder about the authenticator app is added while `godmodeReady` is false.
  const can = joinPresent([sees, !status.godmodeReady && 'needs a sign-in with your authenticator app']);
  return [...memberships, { company: 'Tolvik', role: 'Tolvik admin', can }];
}

function workRow({ companyName, companyUid, state, title, role, abilities }: AccessRecord): WorkRow {
  const company = companyName || companyUid;
  // A frozen record still carries its title and abilities. They are passed over, so that the row
  // does not promise what is no longer allowed.
  return state === 'frozen'
    ? { company, role: 'No access', can: 'Access removed — a read-only copy stays on this Mac' }
    : { company, role: title || roleWord(role), can: abilitySentence(abilities) };
}

export function signedInOnWords(email: string, devices: number): string {
  return joinPresent([email, devices > 0 && `signed in on ${plural(devices, 'device')}`]);
}

/**
 * Keeps four characters from each end: "ab12cd34ef56" becomes "AB12…EF56". Below eight characters
 * the ends overlap, so "abcdef" gives "ABCD…CDEF".
 */
export function shortUid(uid: string): string {
  return `${uid.slice(0, 4)}…${uid.slice(-4)}`.toUpperCase();
}
