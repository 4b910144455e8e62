/** Roles, the abilities that a membership grants, and the words for both. */
import { SERVICE_NAME } from './addresses';
import { uncapitalize } from './text';
import { isKeyOf, isOneOf } from './values';

/** To a person who has no part in a company that a colleague's sign-in brought to this Mac. */
export const NOT_LISTED = `This company is not in your ${SERVICE_NAME} access.`;

/** To anybody who opens, after a sign-out, what the sign-in had brought to this Mac. */
export const SIGNED_OUT = `This company is locked until you sign in to ${SERVICE_NAME} again.`;

/** In the order of the people screens. */
export const ROLES = ['owner', 'manager', 'captain', 'crew', 'accountant', 'operator'] as const;

export type Role = (typeof ROLES)[number];

interface AbilitySpec {
  /** The words on the ability's switch. */
  label: string;
  hint?: string;
  /** The roles that have the ability unless the company switches it off. */
  roles: readonly Role[];
}

const ALL_BUT_CREW = ['owner', 'manager', 'captain', 'accountant', 'operator'] as const;

const SWITCHES = {
  'bank.read': { label: 'See bank balances', roles: ALL_BUT_CREW },
  'txn.read': { label: 'See transactions', roles: ALL_BUT_CREW },
  'owner_funding.read': {
    label: 'See owner funding & shareholder loans',
    hint: 'Whoever sees transactions sees these among them',
    roles: ['owner', 'manager', 'accountant', 'operator'],
  },
  'payments.execute': { label: 'Execute payments (Pay)', roles: ['manager', 'operator'] },
  'payments.approve': { label: 'Approve payments', roles: ['owner', 'manager'] },
  'payments.draft': { label: 'Prepare payment drafts', roles: ['manager', 'captain', 'accountant', 'operator'] },
  'payments.request': {
    label: 'Ask to be paid',
    hint: 'Payment requests, Tolvik invoices and their QR',
    roles: ['manager', 'captain', 'accountant', 'operator'],
  },
  'bank.hold': {
    label: 'Hold the bank connection',
    hint: 'Connects the bank on this company’s behalf · one connection per company',
    roles: ['manager', 'operator'],
  },
  'budget.read': { label: 'See the budget', roles: ALL_BUT_CREW },
  'budget.edit': { label: 'Edit the budget', roles: ['owner', 'manager', 'operator'] },
  'budget.approve': { label: 'Approve the budget', hint: 'The owner’s; a manager only by switch', roles: ['owner'] },
  'purchases.approve': { label: 'Approve purchases', roles: ['owner', 'manager', 'captain'] },
  'prov.request': { label: 'Order provisions and stores', roles: ['manager', 'captain'] },
  'prov.receive': { label: 'Receive deliveries and count stock', roles: ['manager', 'captain'] },
  'prov.manage': { label: 'Manage the catalogue, places and suppliers', roles: ['manager', 'captain'] },
  'prov.prefs': {
    label: 'See guest preference sheets',
    hint: 'Allergies and diets — the captain, the chef and the chief stew',
    roles: ['captain'],
  },
  'apa.close': { label: 'Close a charter’s APA', roles: ['manager', 'captain'] },
  'maint.edit': { label: 'Keep the maintenance plan', roles: ['manager', 'captain'] },
  'cash.keep': { label: 'Keep the cash book', roles: ['manager', 'captain', 'operator'] },
  'payroll.read': {
    label: 'See payroll',
    hint: 'Pay: contracts, wages, payslips',
    roles: ['owner', 'manager', 'accountant', 'operator'],
  },
  'crew.read': {
    label: 'See the crew and their certificates',
    hint: 'Profiles and certificates — never pay',
    roles: ALL_BUT_CREW,
  },
  'payroll.run': { label: 'Run payroll', roles: ['manager', 'operator'] },
  'payslips.own': {
    label: 'See their own payslips',
    hint: 'Once payroll is linked to their Tolvik UID',
    roles: ['crew'],
  },
  'docs.read': { label: 'See documents', roles: ALL_BUT_CREW },
  'docs.add': { label: 'Add documents', roles: ALL_BUT_CREW },
  'receipts.add': {
    label: 'Send receipts (Mossbinder)',
    hint: 'Receipts only — the ledger stays closed',
    roles: ROLES,
  },
  'certs.own': {
    label: 'See their own certificates',
    hint: 'Once crew certificates are linked to their Tolvik UID',
    roles: ['crew'],
  },
  'sales.read': { label: 'See sales', hint: 'The till’s sales and Tolvik invoices', roles: ['manager', 'operator'] },
  'access_register.read': { label: 'See the access register', roles: ['owner', 'manager', 'operator'] },
  'log.read': { label: 'Read the company log', roles: ['owner', 'manager', 'accountant'] },
  'people.admin': {
    label: 'Manage people',
    hint: 'Invite, change roles and switches, departments, move and remove people',
    roles: ['owner', 'manager'],
  },
} satisfies Record<string, AbilitySpec>;

/** These come with a role and have no switch of their own. */
const PHONE_ABILITIES = {
  'phone.read': ['owner', 'manager', 'captain'],
  'phone.send': ['owner', 'manager', 'captain'],
  'phone.manage': ['owner', 'manager'],
} satisfies Record<string, Role[]>;

export type Ability = keyof typeof SWITCHES | keyof typeof PHONE_ABILITIES;

/** What an action needs: one ability, or `member` for any access to the company. */
export type NeededAbility = Ability | 'member';

export interface AbilitySwitch extends AbilitySpec {
  id: string;
}

/** The abilities that a company can switch per person, in the order the people screens list them. */
export const ABILITIES: readonly AbilitySwitch[] = Object.entries(SWITCHES).map(([id, spec]) => ({ id, ...spec }));

/** Whether an ability concerns only the person's own records. Anyone who manages people may give it. */
export function selfOnly(ability: string): boolean {
  return ability.endsWith('.own');
}

/** The ability ids that a role has until the company switches some. An unknown role has none. */
export function roleDefaults(role: string): string[] {
  const phone = Object.entries<readonly Role[]>(PHONE_ABILITIES).map(([id, roles]) => ({ id, roles }));
  return [...ABILITIES, ...phone].filter(({ roles }) => isOneOf(role, roles)).map(({ id }) => id);
}

/** Where a switch's own words would not complete "Your role doesn’t allow you to …". */
const ABILITY_WORDS: Partial<Record<NeededAbility, string>> = {
  'bank.hold': 'hold this company’s bank connection',
  'payments.execute': 'make payments',
  'payments.draft': 'prepare payments',
  'payroll.run': 'run payroll',
  'budget.edit': 'edit the budget',
  'docs.add': 'add or change documents and records',
  'receipts.add': 'send receipts',
  'people.admin': 'manage people',
};

/** Completes "Your role doesn’t allow you to …". */
export function abilityWords(ability: NeededAbility): string {
  const words = ABILITY_WORDS[ability];
  return words ?? (isKeyOf(ability, SWITCHES) ? uncapitalize(SWITCHES[ability].label) : ability);
}

const ADMIN_KINDS = new Set(['account_profile', 'relation', 'vessel_particulars', 'asset']);

/** The ability needed to write a shared record of a kind. */
export function recordWriteAbility(kind: string): NeededAbility {
  if (kind.startsWith('payroll_') || kind === 'crew_profile' || kind === 'crew_certificate') return 'payroll.run';
  if (kind === 'payment' || kind === 'beneficiary') return 'payments.draft';
  if (kind === 'approval') return 'payments.approve';
  if (kind === 'dashboard_layout') return 'member';
  return ADMIN_KINDS.has(kind) ? 'people.admin' : 'docs.add';
}
