/** The form of a new invoice: what was typed, whether it will do, and what is asked of the service. */

import { unique } from '#shared/collections';
import { addDays, isDay } from '#shared/days';
import type { BillToInvoice, InvoiceForm, InvoiceFormData } from '#shared/invoicing/records';
import { refusalOfAmount, typedHundredths } from '#shared/typed-amount';

/** As typed. `tax` is a tax's id, "0" for 0%, or empty while none is chosen. */
export interface FormLine {
  name: string;
  qty: string;
  price: string;
  tax: string;
  /** Why it has no tax. */
  note: string;
}

export interface InvoiceFormState {
  /** "order" and "apa_topup" have screens of their own. */
  type: InvoiceForm;
  /** A client's id, "uid" for a pasted Tolvik UID, or empty. */
  client: string;
  uid: string;
  currency: string;
  /** The day of issue. */
  issue: string;
  dueDays: string;
  lines: FormLine[];
  note: string;
  /** The ids of the chosen bills. */
  bills: string[];
  /** The id of the chosen owner-use period. */
  period: string;
  amount: string;
}

const USUAL_TERMS = '30';
const UUID = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i;
const QUANTITY = /^\d+(\.\d{1,3})?$/;

export function emptyLine(): FormLine {
  return { name: '', qty: '1', price: '', tax: '', note: '' };
}

export function emptyForm(type: InvoiceForm, today: string): InvoiceFormState {
  return {
    type,
    client: '',
    uid: '',
    currency: 'EUR',
    issue: today,
    dueDays: USUAL_TERMS,
    lines: [emptyLine()],
    note: '',
    bills: [],
    period: '',
    amount: '',
  };
}

/** In hundredths; null for what is no amount. */
function amountOf(typed: string, currency: string): number | null {
  return typedHundredths(typed, currency, { allowZero: true, allowSign: true });
}

function isQuantity(typed: string): boolean {
  return !typed.trim() || QUANTITY.test(typed.trim());
}

function isBlank({ name, price }: FormLine): boolean {
  return !name.trim() && !price.trim();
}

/** Whether all but the line's tax can be read. */
function linePriced({ name, qty, price }: FormLine, currency: string): boolean {
  return name.trim() !== '' && amountOf(price, currency) !== null && isQuantity(qty);
}

function lineReady(line: FormLine, currency: string): boolean {
  return linePriced(line, currency) && (line.tax === '0' ? line.note.trim() !== '' : line.tax !== '');
}

export function clientReady({ client, uid }: InvoiceFormState): boolean {
  return client === 'uid' ? UUID.test(uid.trim()) : /^\d+$/.test(client);
}

/** Not every company invoices in euros. */
export function currencyOf({ currency }: InvoiceFormState, { currencies }: InvoiceFormData): string {
  return currencies.includes(currency) ? currency : (currencies[0] ?? currency);
}

export function chosenBills({ bills: ids }: InvoiceFormState, { bills }: InvoiceFormData): BillToInvoice[] {
  return bills.filter(({ bill }) => ids.includes(bill));
}

/** What is missing, in the order in which the form asks for it. */
export function formOff(form: InvoiceFormState, data: InvoiceFormData): string | null {
  const missing = MISSING[form.type === 'bills' || form.type === 'owner_charter' ? form.type : 'manual'];
  return missing(form, data) ?? (isDay(form.issue) ? null : 'Choose the issue date');
}

const MISSING = {
  manual(form: InvoiceFormState, data: InvoiceFormData): string | null {
    const currency = currencyOf(form, data);
    const unready = form.lines.filter((line) => !lineReady(line, currency));
    const [first] = unready;
    if (form.lines.every(isBlank)) return 'Add a line first';
    if (first && !isQuantity(first.qty)) return 'Write the quantity like 2.5';
    if (first && linePriced(first, currency) && !first.tax) return 'Choose a rate';
    if (first) return refusalOfAmount('Finish each line or remove it', first.price);
    return clientReady(form) ? null : 'Choose the client first';
  },
  bills(form: InvoiceFormState, data: InvoiceFormData): string | null {
    const chosen = chosenBills(form, data);
    if (chosen.length === 0) return 'Choose a bill first';
    if (unique(chosen.map(({ currency }) => currency)).length > 1) return 'Choose bills in one currency';
    return clientReady(form) ? null : 'Choose the client first';
  },
  owner_charter(form: InvoiceFormState, data: InvoiceFormData): string | null {
    if (!data.periods.some(({ qzid }) => qzid === form.period)) return 'Choose the period first';
    if (!amountOf(form.amount, currencyOf(form, data))) return refusalOfAmount('Enter an amount first', form.amount);
    if (!form.lines[0]?.tax) return 'Choose a rate';
    return data.owner ? null : 'The owner is not a client yet';
  },
};

type Created = { ok: true; body: object } | { ok: false; error: string };

/** What the service is asked to make. A form that is not ready gives what it lacks. */
export function createBodyOf(form: InvoiceFormState, data: InvoiceFormData): Created {
  const error = formOff(form, data);
  if (error) return { ok: false, error };
  const { issue, dueDays, type } = form;
  const note = form.note.trim();
  const terms = {
    currency: currencyOf(form, data),
    issue_date: issue,
    due: addDays(issue, Number(dueDays || USUAL_TERMS)),
    ...(note && { note }),
  };
  const content = type === 'bills' ? billsBody : type === 'owner_charter' ? ownerBody : manualBody;
  return { ok: true, body: { ...terms, ...content(form, data) } };
}

function clientOf({ client, uid }: InvoiceFormState): object {
  return client === 'uid' ? { tolvik_uid: uid.trim().toLowerCase() } : { id: Number(client) };
}

function taxOf(tax: string, exempt_note: string): object {
  return tax === '0' ? { exempt_note } : { tax_id: Number(tax) };
}

/** The bills decide the currency: the form has no field for it. */
function billsBody(form: InvoiceFormState, data: InvoiceFormData): object {
  const chosen = chosenBills(form, data);
  const source = { type: 'bills', bills: chosen.map(({ bill }) => bill) };
  return { source, client: clientOf(form), currency: chosen[0]?.currency };
}

function ownerBody(form: InvoiceFormState, data: InvoiceFormData): object {
  const { period, amount, lines } = form;
  const { owner } = data;
  return {
    source: { type: 'owner_charter', period, amount_minor: amountOf(amount, currencyOf(form, data)) },
    client: owner?.tolvik_uid ? { tolvik_uid: owner.tolvik_uid } : clientOf(form),
    ...taxOf(lines[0]?.tax ?? '', 'Owner charter · no VAT'),
  };
}

function manualBody(form: InvoiceFormState, data: InvoiceFormData): object {
  const lines = form.lines.map((line) => lineBody(line, currencyOf(form, data)));
  return { source: { type: 'manual' }, client: clientOf(form), lines };
}

function lineBody({ name, qty, price, tax, note }: FormLine, currency: string): object {
  const qty_milli = qty.trim() ? Math.round(Number(qty) * 1000) : 1000;
  const minor = amountOf(price, currency);
  const priced = qty_milli === 1000 ? { amount_minor: minor } : { qty_milli, unit_price_minor: minor };
  return { name: name.trim(), ...priced, ...taxOf(tax, note.trim()) };
}
