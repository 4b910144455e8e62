/** The words, labels and colours that printed pages share. */
import { INCOME_SLOTS, type Slot, SPEND_SLOTS } from '#shared/chart-series/categories';
import { makeDay } from '#shared/days';
import { joinPresent } from '#shared/text';
import { isKeyOf, text } from '#shared/values';
import { shortDayText } from '#shared/written-days';
import type { StatementMeta, StatementRequest } from '../records';
import { DASH, fmtNum, upTo, withoutSpaces } from '../vocabulary';
import { block, type Content, Html, html } from './html';

/** The period key of rows without a date. */
export const UNDATED = '~undated';

export const ACCENT = '#7B2342';

const PRINT_SLOT = {
  1: '#a8436a',
  2: '#2a78d6',
  3: '#c4501f',
  4: '#138a5f',
  5: '#a56b00',
  6: '#6250d6',
  7: '#008300',
  other: '#767676',
};

export const CASH_VAT_NOTE =
  'From the receipts kept with the cash spent from this box in this period — nothing else of the company. Input = VAT paid on purchases; Output = VAT charged on sales; Deductible = what the company’s own returns deduct; Net VAT due = output − deductible.';

export const SEAL_SVG = new Html(
  `<svg width="58" height="58" viewBox="0 0 60 60" fill="none" stroke="${ACCENT}" aria-hidden="true">
    <circle cx="30" cy="30" r="27" stroke-width="2"/>
    <circle cx="30" cy="30" r="22" stroke-width="0.75" opacity="0.45"/>
    <path d="M20.5 30.5 26.7 36.7 39.5 22.7" stroke-width="3" stroke-linecap="round" stroke-linejoin="round"/>
  </svg>`,
);

/** What can be wrong with an entry of a tax pack. A `bad` one is printed as a problem. */
export const ISSUE_LABEL = {
  no_invoice_number: { label: 'no invoice no.', bad: false },
  no_supplier_vat_id: { label: 'no supplier VAT id', bad: false },
  fiscal_pending: { label: 'fiscal check pending', bad: false },
  fiscal_invalid: { label: 'not a valid VAT invoice', bad: true },
  fiscal_review: { label: 'VAT invoice to check', bad: true },
  not_read: { label: 'not read from its file yet', bad: false },
  not_hosted: { label: 'document not hosted', bad: false },
  unlinked: { label: 'not linked to a transaction', bad: false },
  no_date: { label: 'no date', bad: true },
  no_vat_breakdown: { label: 'no VAT breakdown', bad: false },
  proforma_only: { label: 'pro-forma', bad: true },
  missing_document: { label: 'no document', bad: true },
  partial_document: { label: 'partially documented', bad: false },
  unverified_document: { label: 'unverified document', bad: false },
  country_inferred: { label: 'country inferred from card narrative — confirm', bad: false },
};

export function issueChips(codes: readonly string[]): Html {
  const issues = codes.map((code) => (isKeyOf(code, ISSUE_LABEL) ? ISSUE_LABEL[code] : { label: code, bad: false }));
  return html`${issues.map(({ label, bad }) => html`<span class="${bad ? 'chip bad' : 'chip'}">${label}</span>`)}`;
}

/** "2025-Q2" */
export function quarterKey(day: string): string {
  return `${day.slice(0, 4)}-Q${Math.ceil(Number(day.slice(5, 7)) / 3)}`;
}

/** "Q2 2025" */
export function quarterLabel(key: string): string {
  return `${key.slice(5)} ${key.slice(0, 4)}`;
}

/** When the balances of a statement were so. `latest` stands for those that the bank reports now. */
export function balancesAsAt({ balancesAt, dataUntil, leftBanks = [] }: StatementRequest, latest?: string): string {
  const present = latest ?? (!dataUntil && 'the issue date');
  const when = balancesAt ? `the end of ${shortDayText(balancesAt)}` : present;
  const dataUpTo = (until: string) => `from bank data ${upTo(until)}`;
  const left = leftBanks.map((bank) => `${bank.name}’s ${dataUpTo(bank.dataUntil)}`);
  return joinPresent([when && `as at ${when}`, dataUntil && dataUpTo(dataUntil), ...left], ', ');
}

/** "1 Mar 2025 – 31 Mar 2025", or "1 Mar 2025" for a single day. */
export function periodWords({ from, to }: StatementRequest): string {
  return from === to ? shortDayText(to) : `${shortDayText(from)} – ${shortDayText(to)}`;
}

/** A cash book of the running month closes on the day it is issued. */
export function cashClosing(request: StatementRequest, meta: StatementMeta): { label: string; day: string } {
  const [, date, month, year] = /^(\d{1,2})\/(\d{1,2})\/(\d{4})/.exec(meta.issuedAt) ?? [];
  const issueDay = year && makeDay(Number(year), Number(month), Number(date));
  if (issueDay && issueDay < request.to) return { label: 'Balance at issue', day: issueDay };
  return { label: 'Closing balance', day: request.to };
}

/** The amount without its sign. With it, see `signed`. */
export function unsigned(amount: number, currency?: string | null): string {
  return fmtNum(Math.abs(amount), currency);
}

/** Some banks put the holder's name before the product's. The page names the holder already. */
export function accountProductLabel(name: string | null | undefined, holder: string | null | undefined): string {
  const label = text(name).trim();
  const prefix = text(holder).trim();
  const product = label.toLowerCase().startsWith(prefix.toLowerCase()) ? label.slice(prefix.length).trim() : '';
  return product || label || DASH;
}

export function groupDigits(number: string | null | undefined): string {
  return withoutSpaces(number).replace(/(.{4})(?=.)/g, '$1 ');
}

export function slotPrintColor(slot: Slot | undefined): string {
  return isKeyOf(slot, PRINT_SLOT) ? PRINT_SLOT[slot] : PRINT_SLOT.other;
}

export function categoryColor(category: string): string {
  return slotPrintColor(SPEND_SLOTS[category] ?? INCOME_SLOTS[category]);
}

export function countryFlag(code: string | null | undefined): string {
  const letters = text(code).toUpperCase();
  if (!/^[A-Z]{2}$/.test(letters) || letters === 'UN') return '';
  const offset = 0x1f1e6 - 'A'.charCodeAt(0);
  return String.fromCodePoint(...[...letters].map((letter) => letter.charCodeAt(0) + offset));
}

/** A titled section. Its note may be empty, and so may its body. */
export function section(title: string, note: Content, body: Content = null): Html {
  return html`<section><h2>${title}</h2>${block('note', note)}${body}</section>`;
}

/** A titled section around a container of that class, or nothing when the body is empty. */
export function sectionWrap(title: string, innerClass: string, body: Content): Html | null {
  const inner = block(innerClass, body);
  return inner && section(title, null, inner);
}

/** One labelled line of a party's identifiers, or nothing when the value is blank. */
export function partyKv(key: string, value: string | number | null | undefined): Html | null {
  const shown = text(value).trim();
  return shown ? html`<div class="party-kv"><span>${key}</span> ${shown}</div>` : null;
}
