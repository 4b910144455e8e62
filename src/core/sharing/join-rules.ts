/** How the rows of each log type are joined when two people changed one. A type that is not listed has plain fields. */
import type { JoinRules } from './join';

/** What the envelope of a record says of its writing. */
const AUTHORSHIP = [
  'author_kind',
  'author_label',
  'device_label',
  'client_created_at',
  'client_updated_at',
  'offline',
  'rev',
];

const RECORD: JoinRules = { inner: ['body'], stamps: AUTHORSHIP };

/** An account at a bank. A new IBAN with the old BIC would send money astray. */
export const BANK_DETAILS = ['iban', 'bic', 'bank', 'bank_name', 'intermediary_bic'];

const PAID: JoinRules = { ...RECORD, together: [BANK_DETAILS] };

/** How a budget line comes to its figures. */
const LINE_FIGURES = [
  'method',
  'annual_minor',
  'monthly_minor',
  'dated',
  'driver',
  'pct',
  'phasing_bp',
  'pinned_months',
  'shape',
  'source',
  'market',
  'set_total',
];

/** The steps of a budget are the service's. */
const PLAN_STEPS = [
  'status',
  'version',
  'approved_version',
  'proposed',
  'proposed_first',
  'changes_asked',
  'approved',
  'revision',
];

/** The figures that a person types of a document. They travel in its reading. */
export const DOCUMENT_FIGURES = 'doc.figures';

const RULES: Readonly<Record<string, JoinRules>> = {
  [DOCUMENT_FIGURES]: { together: [['total', 'vatAmount', 'currency']] },
  'rec.account_profile': { ...RECORD, together: [['entityType', 'provenBy']] },
  'rec.relation': {
    ...RECORD,
    together: [
      ['kind', 'shareBp', 'roles'],
      ['toMc', 'toUid', 'toLabel'],
    ],
  },
  'rec.vessel_particulars': { inner: ['body', 'sources'], stamps: [...AUTHORSHIP, 'sources'] },
  'rec.asset': { ...RECORD, together: [['valueCents', 'currency']] },
  'rec.dashboard_layout': {
    ...RECORD,
    stamps: [...AUTHORSHIP, 'known'],
    lists: { widgets: 'id' },
    ordered: ['widgets'],
  },
  'rec.payroll_person': PAID,
  'rec.beneficiary': PAID,
  'rec.category': { together: [['category', 'category_source']], stamps: ['connection_uid'], emptiable: true },
  'rec.link': { ...RECORD, emptiable: true },

  'rec.budget': {
    together: [
      PLAN_STEPS,
      ['phasing_bp', 'phasing_from', 'season', 'seasons'],
      ['set_total', 'total_set'],
      ['annualCents', 'monthlyCents'],
    ],
    inner: ['plan', 'profile', 'use', 'done'],
    lists: { lines: 'category' },
    // A line is added first, and its figure typed then.
    blanks: { annualCents: 0 },
    stamps: AUTHORSHIP,
  },
  'rec.budget_line': { inner: ['match'], together: [LINE_FIGURES, ['bucket', 'head', 'category', 'parent']] },
  'rec.period': {
    together: [
      ['starts_on', 'ends_on'],
      ['fee_minor', 'currency'],
    ],
    inner: ['charter'],
  },
  'rec.alloc': { together: [['amount_minor', 'currency', 'parts', 'rule', 'by']], emptiable: true },
  'rec.reserve': {
    together: [
      ['target_annual_minor', 'basis', 'monthly_minor'],
      ['opening_minor', 'opening_on'],
    ],
  },
  'prov.item': { inner: ['par'] },
  'prov.location': { inner: ['count'] },
  'prov.supplier': { together: [['terms', 'payment_days', 'terms_days']] },
  'prov.prefs': { lists: { allergies: 'allergen' } },
  'prov.order': { together: [['lines', 'est_minor', 'fees_minor', 'currency']] },
};

export function joinRulesOf(type: string): JoinRules {
  if (Object.hasOwn(RULES, type)) return RULES[type] ?? {};
  return type.startsWith('rec.') ? RECORD : {};
}

/** Of two changes that cross, the first to arrive stands whole, and whoever made the other is asked. */
const ASKED_ABOUT = ['prov.order', 'rec.budget', 'rec.budget_line', 'rec.period'];

export function isJoined(type: string): boolean {
  return !ASKED_ABOUT.includes(type);
}
