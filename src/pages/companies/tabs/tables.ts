/** Which tabs there are, which company starts with which, and who may see them. */
import type { Ability } from '#shared/abilities';
import type { CompanyKind } from '#shared/company-kind';

/** Every company tab, in the default order. */
export const TAB_UNIVERSE = [
  'dashboard',
  'bank',
  'cash',
  'topay',
  'payments',
  'provisioning',
  'records',
  'documents',
  'income',
  'tax',
  'budget',
  'payroll',
  'statements',
  'company',
  'voyage',
  'ask',
  'automations',
  'people',
  'structure',
  'assets',
] as const;

export type TabId = (typeof TAB_UNIVERSE)[number] | 'invoices' | 'settings';

/** A tab listed here is shown only to a person who holds at least one of its abilities. */
export const SEAT_NEEDS: Partial<Record<TabId, readonly Ability[]>> = {
  bank: ['bank.read'],
  payments: ['payments.draft', 'payments.execute', 'payments.approve'],
  budget: ['budget.read', 'budget.edit'],
  provisioning: ['prov.request', 'prov.receive', 'prov.manage', 'purchases.approve', 'budget.read'],
  tax: ['txn.read'],
  payroll: ['payroll.read', 'crew.read'],
  documents: ['docs.read'],
  company: ['docs.read', 'maint.edit'],
  statements: ['txn.read'],
  automations: ['docs.read', 'txn.read'],
  voyage: ['txn.read'],
  topay: ['docs.read', 'docs.add', 'payments.draft', 'payments.execute', 'payments.approve'],
  records: ['docs.read', 'receipts.add'],
  cash: ['txn.read', 'cash.keep'],
  invoices: ['payments.request', 'sales.read'],
  people: ['people.admin'],
  settings: ['people.admin'],
  assets: ['docs.read', 'txn.read', 'bank.read'],
};

export const BY_TYPE: Record<CompanyKind, readonly TabId[]> = {
  vessel: [
    'dashboard',
    'bank',
    'payments',
    'invoices',
    'provisioning',
    'documents',
    'tax',
    'budget',
    'payroll',
    'statements',
    'company',
    'voyage',
    'ask',
    'automations',
    'people',
    'structure',
    'assets',
    'settings',
  ],
  shore: [
    'dashboard',
    'bank',
    'payments',
    'invoices',
    'documents',
    'tax',
    'budget',
    'payroll',
    'statements',
    'company',
    'ask',
    'automations',
    'people',
    'structure',
    'assets',
    'settings',
  ],
  holding: [
    'dashboard',
    'bank',
    'payments',
    'invoices',
    'documents',
    'tax',
    'budget',
    'statements',
    'company',
    'ask',
    'automations',
    'people',
    'structure',
    'assets',
    'settings',
  ],
  personal: ['dashboard', 'bank', 'payments', 'documents', 'income', 'statements', 'ask', 'structure'],
};

/** A company of a kind that this version does not know counts as shore-based. */
export const NEUTRAL = BY_TYPE.shore;

export const QUENDRILL: readonly TabId[] = [
  'dashboard',
  'bank',
  'payments',
  'documents',
  'tax',
  'budget',
  'payroll',
  'statements',
  'company',
  'ask',
  'automations',
  'people',
];

/** The owner's edition. Its budget and provisioning come with their switches. */
export const LANTERNWICK: readonly TabId[] = [
  'dashboard',
  'bank',
  'payments',
  'documents',
  'statements',
  'company',
  'voyage',
  'structure',
  'assets',
];

export const LANTERNWICK_NEUTRAL: readonly TabId[] = [
  'dashboard',
  'bank',
  'payments',
  'documents',
  'statements',
  'company',
];

export const LANTERNWICK_PERSONAL: readonly TabId[] = ['dashboard', 'bank', 'documents', 'income', 'statements'];

/** The tabs that the network service may name for a personal account. */
export const SERVER_TAB_IDS: readonly TabId[] = TAB_UNIVERSE.filter((id) => id !== 'provisioning' && id !== 'voyage');

/** A read-only copy keeps what can be read on this Mac, and loses what only acts or lives on the network service. */
export const OFF_WHEN_FROZEN: readonly TabId[] = [
  'cash',
  'topay',
  'payments',
  'invoices',
  'ask',
  'automations',
  'payroll',
  'people',
  'settings',
];
