/**
 * Sales invoices as the network service gives them, and what the core tells the screens about them. Money is in
 * hundredths, quantities in thousandths, shares in basis points, and a day is written "YYYY-MM-DD".
 */

export const INVOICE_FORMS = ['manual', 'bills', 'order', 'apa_topup', 'owner_charter'] as const;
export type InvoiceForm = (typeof INVOICE_FORMS)[number];

export const INVOICE_KINDS = ['vessel', 'supplier', 'shore'] as const;
/** What a company is when it issues invoices. */
export type InvoiceKind = (typeof INVOICE_KINDS)[number];

/** Why a line to a yacht in commercial use has 0% VAT. */
export const EXEMPT_148A = 'Exempt, art. 148(a) — supplies to a vessel used for commercial navigation';

/** The forms for each kind of company. Only a supplier gets orders; only a vessel has charters. */
export const FORMS_OF_KIND: Record<InvoiceKind, readonly InvoiceForm[]> = {
  vessel: ['apa_topup', 'owner_charter', 'bills', 'manual'],
  supplier: ['order', 'manual'],
  shore: ['bills', 'manual'],
};

export interface InvoiceClient {
  id: number;
  name: string;
  /** Set for a company on the service, whose invoices land in its To Pay. */
  tolvik_uid: string | null;
  email?: string | null;
  /** Of the documents that it gets. */
  language?: string | null;
}

export interface InvoiceTax {
  id: number | null;
  name: string;
  rate_bp: number;
  /** "20.00" */
  rate_percent: string;
  exempt_note?: string | null;
}

export interface InvoiceLine {
  n: number;
  name: string;
  summary: string | null;
  quantity: number;
  unit: string | null;
  unit_price_minor: number;
  amount_minor: number;
  tax_minor: number;
  tax: InvoiceTax | null;
}

export interface InvoicePayment {
  amount_minor: number;
  paid_on: string;
  at: string | null;
  by_label: string | null;
  /** "Offline" for money that reached the company outside the service. */
  gateway: string | null;
  reference: string | null;
  /** Made through the invoice's own pay request, and matched by the service. */
  tolvik: boolean;
}

export interface InvoiceSource {
  /** One of the forms, or "apa" for a charter's advance. */
  type: string;
  label: string | null;
  order: { order: string; number: string | null } | null;
}

/** Who did something at the service. */
export interface InvoiceAct {
  at: string;
  by_label: string | null;
}

export interface SalesInvoice {
  id: number;
  number: string;
  /** "draft", "sent", "partial", "overdue", "paid" or "canceled". */
  state: string;
  /** Moves with every change. */
  updated_at: string;
  currency: string;
  total_minor: number;
  sub_total_minor: number;
  due_minor: number;
  paid_minor: number;
  issue_date: string;
  due_date: string | null;
  paid_at: string | null;
  sent: boolean;
  client: InvoiceClient | null;
  client_email: string | null;
  source: InvoiceSource | null;
  request: {
    request: string;
    reference: string | null;
    /** "QZ-" and six digits. */
    qz_ref: string | null;
    pay_link: string | null;
    state: string;
  } | null;
  created: InvoiceAct | null;
  sent_act: InvoiceAct | null;
  /** From here on, the `DETAIL_FIELDS`: a list's rows lack them. */
  lines?: InvoiceLine[];
  payments?: InvoicePayment[];
  /** The bill that the invoice became in its client's To Pay. */
  mirror?: { company: string; bill_state: string } | null;
  /** A cancellation adds a line that begins with "Cancelled by ". */
  note?: string | null;
  tax_minor?: number;
  hash?: string;
}

export const DETAIL_FIELDS = [
  'lines',
  'payments',
  'mirror',
  'note',
  'tax_minor',
  'hash',
] as const satisfies (keyof SalesInvoice)[];

/** Sent, and not yet paid in full. */
export function isOpen({ state }: Pick<SalesInvoice, 'state'>): boolean {
  return state === 'sent' || state === 'partial' || state === 'overdue';
}

export interface InvoiceList {
  items: SalesInvoice[];
  cursor: string | null;
  /** The forms that the service offers the company. */
  menu: string[];
  kind: InvoiceKind;
  next_number: string | null;
}

export interface InvoiceOrderLine {
  n: number;
  text: string;
  unit: string | null;
  qty_milli: number;
  ordered_milli: number;
  received_milli: number | null;
  price_minor: number | null;
  unit_price_minor?: number | null;
  price_to_confirm?: boolean;
  outcome?: string | null;
  substitution?: {
    new: { name: string | null; qty_milli: number | null; unit_price_minor: number | null };
  } | null;
}

/** An order that a yacht has sent to this company. */
export interface InvoiceOrder {
  order: string;
  number: string | null;
  title?: string | null;
  yacht: { uid: string; name: string };
  /** It has been received on board, and is invoiced with those quantities. */
  as_received: boolean;
  received_at: string | null;
  sent?: { at: string | null; via: string[] } | null;
  invoiced: { id: number; number: string } | null;
  lines: InvoiceOrderLine[];
  currency: string;
  est_minor: number;
  fees_minor: number | null;
  deliver: { from?: string | null; to?: string | null; place?: string | null; berth?: string | null } | null;
  vat?: { treatment: string } | null;
}

interface ActNoted {
  id: number;
  number: string;
  at: string;
  by: string | null;
}

/** One act that was done from this Mac. */
export type InvoiceJournalEntry = ActNoted &
  (
    | { act: 'created' | 'sent' | 'cancelled'; note: string | null }
    | { act: 'payment'; amount_minor: number; paid_on: string; method: string; reference: string | null }
  );

/** The journal holds one entry for each key: an invoice is sent once, and paid once a day with one amount. */
export function journalKey(entry: InvoiceJournalEntry): string {
  const { id, act } = entry;
  return entry.act === 'payment' ? `${id} ${act} ${entry.paid_on} ${entry.amount_minor}` : `${id} ${act}`;
}

export interface InvoiceRights {
  issue: boolean;
  read: boolean;
  record: boolean;
  cancel: boolean;
  topup: boolean;
}

export interface InvoiceCharter {
  name: string | null;
  starts_on: string;
  ends_on: string;
  /** The id of its period in the budget. */
  period: string;
}

export interface InvoiceFacts {
  company: string;
  kind: InvoiceKind;
  /** The company's time zone, and the day that it is there. */
  tz: string;
  today: string;
  now: string;
  me: string | null;
  role: string | null;
  can: InvoiceRights;
  /** The company's manager, who issues its invoices. */
  issuer: string | null;
  /** The oldest first. */
  journal: InvoiceJournalEntry[];
  /** By number, and by name. */
  charters: Record<string, InvoiceCharter>;
}

export interface InvoicesAnswer {
  ok: true;
  list: InvoiceList | null;
  /** By id. */
  details: Record<string, SalesInvoice>;
  /** Null for a company that invoices no orders. */
  orders: InvoiceOrder[] | null;
  readAt: string | null;
  /** The list is a kept copy, or there is none and no connection. */
  offline: boolean;
  error: string | null;
  facts: InvoiceFacts;
}

export interface BillToInvoice {
  bill: string;
  payee: string;
  reference: string | null;
  date: string | null;
  line: string | null;
  amount_minor: number;
  currency: string;
  /** The number of the invoice that has passed it on. */
  invoiced: string | null;
}

export interface OwnerCharterPeriod {
  qzid: string;
  name: string | null;
  starts_on: string;
  ends_on: string;
  nights: number;
}

export interface InvoiceFormData {
  next: string | null;
  clients: InvoiceClient[];
  taxes: Pick<InvoiceTax, 'id' | 'rate_percent' | 'name'>[];
  currencies: string[];
  bills: BillToInvoice[];
  periods: OwnerCharterPeriod[];
  owner: { name: string; tolvik_uid: string } | null;
  error: string | null;
}

export interface InvoiceTopupData {
  period: string;
  name: string | null;
  starts_on: string;
  ends_on: string;
  /** The charterer's broker. */
  to: string | null;
  received_minor: number;
  spent_minor: number;
  /** What went back to the charterer before. */
  refunded_minor: number;
  /** What is to ask for. */
  topup_minor: number;
  /** What is still to come of earlier top-ups that asked for less than is due. */
  asked_minor: number;
  currency: string;
  next: string | null;
  /** The invoice that has asked for all of it already. */
  invoice: SalesInvoice | null;
}

export interface InvoiceRefusal {
  ok: false;
  error: string;
  code: number | null;
  offline?: true;
  /** The person dismissed the confirmation. */
  canceled?: true;
  /** What was wrong with the confirmation. */
  why?: string;
  details?: Record<string, unknown> | null;
  /** The invoices that already ask for it. Whoever asks all the same sends this back. */
  told?: string[];
}
