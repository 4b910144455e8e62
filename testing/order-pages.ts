/** An order's page as the core answers it, for the tests of what the screens say. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { receivedFigures } from '#shared/provisioning/receiving';
import type { OrderBody, OrderLine } from '#shared/provisioning/records';
import { orderBody } from './order-rows';

type Answer = OrderDetail['answer'];
/**
 * Picks from the union the supplier that has a `qzid` of type string, so that SUPPLIER is checked
 * against that form alone.
 */
type Supplier = Extract<Answer['supplier'], { qzid: string }>;

interface PageFacts extends Partial<Omit<Answer, 'order' | 'supplier' | 'approver'>> {
  /**
   * A number makes one line of quantity 1000 (in thousandths) at that price: 100_000 is one line
   * at 1,000.00. In a list, each entry is laid over the tomatoes of `orderedLine`.
   */
  lines?: number | Partial<OrderLine>[];
  order?: Partial<OrderBody>;
  /**
   * Left out, the page has the whole of SUPPLIER; fields given replace its own; null leaves the
   * page without a supplier.
   */
  supplier?: Partial<Supplier> | null;
  /**
   * Unlike the supplier, an approver appears only when asked for: left out or null gives null, and
   * `{}` gives APPROVER as it stands.
   */
  approver?: Partial<NonNullable<Answer['approver']>> | null;
  detail?: Partial<Omit<OrderDetail, 'answer'>>;
}

const SUPPLIER: Supplier = {
  qzid: 'qz:prov:market',
  name: 'Marché',
  types: ['provisioner'],
  country: 'FR',
  currency: 'EUR',
  language: 'fr',
  whatsapp: null,
  email: 'orders@marche.example',
  lead_days: null,
  terms: null,
  on_tolvik: null,
};

const APPROVER: NonNullable<Answer['approver']> = {
  needs: 'captain',
  rule: 'Up to €15,000 the captain',
  needs_reason: false,
  top_up: false,
  notify_manager: false,
  limit_minor: null,
  can_decide: false,
  can_refuse: false,
  approved_by: [],
  quotes: { applies: false, wanted: 0, needs_reason: false, received: 0 },
};

function person(name: string, role: string, dept: string | null = null, lead = false) {
  return { name, role, dept, lead };
}

/**
 * `person` takes only a string as name, so `nobody` sets its null over the result.
 */
export const PEOPLE = {
  before: { ...person('Paul Grey', 'captain'), standing: 'left' as const },
  chef: person('Ana Costa', 'crew', 'galley', true),
  captain: person('James Reed', 'captain'),
  manager: person('Mia Borg', 'manager'),
  nobody: { ...person('', 'crew'), name: null },
};

/**
 * Only what the order itself carries is derived here. Supplier, receipts and approval stay null
 * even when the page has them, so a test that reads them from the summary must pass its own
 * `summary`.
 */
function summaryOf(order: Answer['order']): Answer['summary'] {
  const { state, dept, kind, funding, currency, est_minor, qzid, rev } = order;
  const status_facts = {
    state,
    returned: false,
    level: null,
    funding,
    arrives_at: null,
    via: [],
    received_at: null,
    difference: false,
    reapproval: false,
  };
  return {
    order: qzid,
    rev,
    number: order.number ?? null,
    state,
    review: null,
    dept,
    kind,
    funding,
    pay_by: null,
    supplier: null,
    for: null,
    from_sheets: false,
    est_minor,
    received_minor: null,
    est_open_minor: null,
    credit: null,
    currency,
    lines: order.lines.length,
    deliver: null,
    submitted: null,
    approved: null,
    sent: null,
    check: null,
    allergen_lines: 0,
    difference: null,
    reapproval: null,
    status_facts,
    status_words: '',
  };
}

/** An order of the chef's, of one line unless told otherwise. */
export function orderPage(facts: PageFacts = {}): OrderDetail {
  // What remains in `answer` is spread last and replaces whole fields: a `summary` or `received`
  // given there wins over the computed one and is not merged with it.
  const { lines = 100_000, order, supplier, approver, detail, receipts = [], ...answer } = facts;
  // The body is built once, so that the summary and the received figures agree with the order
  // shown. Fields in `order` win over these defaults, `qzid`, `rev` and `made` included.
  const body = { qzid: 'qz:prov:order', rev: 1, ...orderBody(lines, { made: { by: 'chef' }, ...order }) };
  return {
    answer: {
      order: body,
      check: null,
      approver: approver ? { ...APPROVER, ...approver } : null,
      supplier: supplier === null ? null : { ...SUPPLIER, ...supplier },
      quotes: [],
      receipts,
      received: receipts.length > 0 ? receivedFigures(body, receipts) : null,
      bills: [],
      billed_in_part: 0,
      readiness: null,
      allergens: [],
      knows_guests: true,
      landed: null,
      fingerprint: '',
      read_only: false,
      taken_over: false,
      send_on_approve: false,
      summary: summaryOf(body),
      ...answer,
    },
    line: null,
    moves_from: [],
    moves_asked: [],
    fiscal_year: 2026,
    rules: null,
    stale: false,
    queued: false,
    people: PEOPLE,
    critical: [],
    ...detail,
  };
}
