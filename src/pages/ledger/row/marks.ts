/** The chips of a line that come from the company's books rather than from the bank. */
import { ReceiptText } from 'lucide';
import type { NoteCount } from '#core/reconcile/events';
import type { VatLineAnswer } from '#core/vat/passes/line-answers';
import { fmtMoney } from '#pages/kit/format';
import type { Icon } from '#pages/kit/icon';
import type { Tone } from '#pages/kit/tone';
import { feeExemptWord } from '#shared/categories';
import { capitalize, joinPresent, plural } from '#shared/text';
import { isKeyOf } from '#shared/values';
import type { LineVat } from '../facts/line-vat';
import type { Hinted } from './words';

export interface DocsMark extends Hinted {
  icon?: Icon;
  /** Follows the text where there is room. */
  detail?: string;
  /**
   * When false, the chip is shown without a click action.
   */
  opensDocuments: boolean;
}

/**
 * Serves both as the base for the exempt entries below and as the fallback for a status that the
 * table does not know.
 */
const EXEMPT = { glyph: '–', label: 'Exempt', meaning: 'Exempt from documentation', tone: 'neutral' } as const;

const DOCUMENTATION = {
  complete: { glyph: '●', label: 'Complete', meaning: 'Fully documented', tone: 'ok' },
  partial: { glyph: '◐', label: 'Partial', meaning: 'Partially documented — final document pending', tone: 'warn' },
  missing: { glyph: '○', label: 'Missing', meaning: 'Documentation pending', tone: 'bad' },
  unverified: { glyph: '◌', label: 'Unverified', meaning: 'Documents present — verification needed', tone: 'warn' },
  exempt_own_funds: { ...EXEMPT, label: 'Own funds' },
  exempt_fee: EXEMPT,
} as const;

/** A refund is good news that is still under way; in the accent it would read as an error. */
const ANSWER_TONES: Record<VatLineAnswer['tone'], Tone> = { ok: 'ok', warn: 'warn', rose: 'busy', line: 'neutral' };

/**
 * The status decides first and the count of linked invoices second. With no status, the count
 * alone is shown, and with no linked invoice either there is no mark at all.
 */
export function docsMark(
  status: string | undefined,
  linked: number,
  primaryWords?: string,
  category?: string | null,
): DocsMark | null {
  if (status === 'not_required') {
    return { text: '– Not required', title: 'No documentation required', opensDocuments: false };
  }
  if (!status) {
    if (linked === 0) return null;
    // A single invoice shows only the icon, with the number left to the hint; from two upwards the
    // number is written out.
    return {
      icon: ReceiptText,
      text: linked > 1 ? String(linked) : '',
      title: plural(linked, 'linked invoice'),
      opensDocuments: false,
    };
  }
  // An unfamiliar status reads “– Exempt” and still opens the documents, rather than breaking the
  // line.
  const { glyph, label, meaning, tone } = isKeyOf(status, DOCUMENTATION) ? DOCUMENTATION[status] : EXEMPT;
  // The count is told only for a complete payment with more than one document: complete with 3 and
  // “Invoice 7” gives “3 docs · Invoice 7”, while partial with 2 gives no count.
  const detail = joinPresent([status === 'complete' && linked > 1 && `${linked} docs`, primaryWords]);
  // Only the fee exemption takes its word from the category, so “Cash & ATM” reads “– Cash” and
  // “Banking fees” reads “– Fee”.
  return {
    text: `${glyph} ${status === 'exempt_fee' ? capitalize(feeExemptWord(category)) : label}`,
    detail,
    title: `${meaning} — click to open documents`,
    tone,
    opensDocuments: true,
  };
}

export function notesMark({ count, unread }: NoteCount): Hinted | null {
  // Falls back to the unread number when the count is zero, so unread notes are not hidden. With a
  // count of 3 and 1 unread, the chip shows 3 in the accent tone.
  const shown = count || unread;
  if (shown === 0) return null;
  const title = `${joinPresent([plural(shown, 'note'), unread > 0 && `${unread} unread`])} — click to open`;
  return { text: String(shown), title, tone: unread > 0 ? 'accent' : 'neutral' };
}

export function vatAnswerMark({ label, title, tone }: VatLineAnswer): Hinted {
  return { text: label, title, tone: ANSWER_TONES[tone] };
}

/**
 * Any status other than claimable or pending counts as not reclaimable and gets no tone. A given
 * reason replaces the standard hint, except for claimable VAT.
 */
function claimOf({ status, reason }: LineVat): Omit<Hinted, 'text'> {
  if (status === 'claimable') return { title: 'Reclaimable input VAT', tone: 'ok' };
  if (status === 'pending') return { title: reason || 'Pending fiscal-invoice confirmation', tone: 'warn' };
  return { title: reason || 'Not reclaimable' };
}

export function lineVatMark(line: LineVat, countryNames: Readonly<Record<string, string>>): Hinted & { dot?: boolean } {
  const { source, country } = line;
  if (source === 'exempt') {
    return { text: 'No VAT', title: 'Own funds, internal move, fee, cash or conversion — no VAT applies' };
  }
  // The line's own currency comes first and the others follow, so 10 EUR with 7 GBP reads “€10.00
  // · £7.00”. Amounts are never added across currencies. A missing otherCurrencies spreads to
  // nothing.
  const amounts = Object.entries({ [line.currency]: line.vat, ...line.otherCurrencies });
  const money = joinPresent(amounts.map(([currency, amount]) => fmtMoney(amount, currency)));
  const text = joinPresent([country, `VAT ${money}`], ' ');
  if (source === 'invoice') return { text, dot: true, ...claimOf(line) };
  // An estimate without a country cannot name the rate it rests on, so it falls through to the
  // unknown mark below.
  if (source === 'estimate' && country) {
    const name = countryNames[country] ?? country;
    const title = `Estimated from ${name} standard rate ${line.rate}% — attach the invoice for the exact figure`;
    return { text, title, dot: true };
  }
  return { text: 'VAT —', title: 'No VAT country could be determined — attach the invoice to record VAT' };
}
