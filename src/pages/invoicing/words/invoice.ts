/** What the screens say of an invoice: its state, where it came from, its kind and the tax of its lines. */
import type { Tone } from '#pages/kit/tone';
import type { InvoiceLine, SalesInvoice } from '#shared/invoicing/records';
import { isKeyOf, isOneOf } from '#shared/values';
import { money2 } from '#shared/written-money';
import { iw } from './fill';
import { INVOICE_WORDS } from './table';

const TONES: Record<keyof typeof INVOICE_WORDS.states, Tone> = {
  draft: 'neutral',
  sent: 'busy',
  partial: 'warn',
  paid: 'ok',
  overdue: 'bad',
  canceled: 'neutral',
};

const KINDS = {
  apa_topup: 'APA top-up',
  apa: 'APA deposit · from the Charter module',
  bills: 'From bills · re-invoice at cost',
  owner_charter: 'Owner charter',
};

const COMPANY_KINDS = { vessel: 'vessel', supplier: 'supplier', shore: 'shore company' };

/** A state that only a newer version knows is said as it is. */
export function stateWord(state: string): string {
  return isKeyOf(state, INVOICE_WORDS.states) ? INVOICE_WORDS.states[state] : state;
}

export function stateTone(state: string): Tone {
  return isKeyOf(state, TONES) ? TONES[state] : 'neutral';
}

export function clientName({ client }: Pick<SalesInvoice, 'client'>): string {
  return client?.name || 'No client';
}

export function kindLabel(companyKind: string): string {
  return isKeyOf(companyKind, COMPANY_KINDS) ? COMPANY_KINDS[companyKind] : COMPANY_KINDS.shore;
}

/** Where it came from. Null for one that was written by hand. */
export function sourceWords({ source }: Pick<SalesInvoice, 'source'>): string | null {
  switch (source?.type) {
    case 'order':
      return iw('source.line', { source: source.order?.number || source.label || 'an order' });
    case 'apa_topup':
      return iw('source.apa_topup', { name: source.label || 'charter' });
    case 'apa':
      return iw('source.charter', { charter: source.label ?? '' }).trimEnd();
    case 'bills':
      return 'From bills · re-invoice';
    case 'owner_charter':
      return 'From Tolvik · Owner charter';
    default:
      return null;
  }
}

export function kindWords({ source }: Pick<SalesInvoice, 'source'>): string | null {
  return isKeyOf(source?.type, KINDS) ? KINDS[source.type] : null;
}

/** Why a line has no tax, in a table's cell. */
function untaxedCell(note: string, short: boolean): string {
  if (/^APA advance/i.test(note)) return iw('tax.apa_cell');
  if (/^Disbursement at cost/i.test(note)) return iw('tax.disbursement');
  if (/art\.\s*148\s*\(a\)/i.test(note)) return short ? '0%' : iw('tax.cell_short_148a');
  const isPlainZero = note === '' || /^0(\.0+)?\s*%$/.test(note);
  return isPlainZero || short ? '0%' : `0% · ${note.replace(/\s+—.*$/s, '')}`;
}

export function taxCell(
  { tax, tax_minor }: Pick<InvoiceLine, 'tax' | 'tax_minor'>,
  currency = 'EUR',
  { short = false } = {},
): string {
  if (!tax) return short ? '0%' : 'No VAT';
  if (tax.rate_bp === 0) return untaxedCell((tax.exempt_note || tax.name).trim(), short);
  const rate = `${Number(tax.rate_percent)}%`;
  return short ? rate : `${rate} · ${money2(tax_minor, currency)}`;
}

const MENU_FORMS = ['order', 'apa_topup', 'owner_charter', 'bills', 'manual'] as const;

/** The kinds of new invoice: those that the service offers, else those of the company's kind. */
export function menuOf(companyKind: string, served: readonly string[] = []) {
  const { menu } = INVOICE_WORDS.new;
  const usual: readonly string[] = isKeyOf(companyKind, menu) ? menu[companyKind] : ['bills', 'manual'];
  const forms = (served.length > 0 ? served : usual).filter((type) => isOneOf(type, MENU_FORMS));
  return forms.map((type) => {
    const isYachts = type === 'apa_topup' && companyKind === 'vessel';
    const sub = isYachts ? 'to a charterer or a broker, no VAT · made from the charter’s APA' : iw(`new.${type}_sub`);
    return { type, title: iw(`new.${type}`), sub };
  });
}
