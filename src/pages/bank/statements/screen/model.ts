/** What the home screen and the issued documents say. */

import type { IssuedDocument } from '#core/archive/statements';
import type { DocumentKind as IssuedKind } from '#core/statements/vocabulary';
import type { Tone } from '#pages/kit/tone';
import type { StoredDay } from '#shared/bank-records';
import { minBy, unique } from '#shared/collections';
import { daysBetween } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { joinPresent } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { monthName } from '#shared/written-days';
import { counted, formatCount } from '#shared/written-money';
import type { DocumentKind } from '../documents';
import { hasSameDays, type Period, suggestions } from '../periods';
import type { StatementBank } from '../records';
import { bankDataWords, bothDaysWords, dayOf, dayWords, shortDay } from '../words';

/** For how many whole days after its end a period is offered. */
const PACK_OFFER_DAYS = 31;
/**
 * Shorter than the quarter's span. April ends on the 30th, so its statement is offered up to and
 * including 11 May.
 */
const MONTH_OFFER_DAYS = 10;

const STATEMENT_TYPES: readonly IssuedKind[] = ['bank', 'company_statement'];
/**
 * Any one of these, issued for exactly the quarter's days, ends the offer of the pack. A VAT
 * statement alone is enough.
 */
const PACK_TYPES: readonly IssuedKind[] = [...STATEMENT_TYPES, 'vat', 'account_certificate'];
/**
 * Records of these kinds can carry a from and a to, but their title and facts leave the period
 * out.
 */
const UNDATED_TYPES: readonly IssuedKind[] = ['account_certificate', 'account_card'];

/**
 * Typed as a full Record, so a new kind without a name here fails to compile.
 */
const ISSUED_NAME: Record<IssuedKind, string> = {
  bank: 'Bank statement',
  cash_book: 'Cash book statement',
  company_statement: 'Bank statement · all banks',
  vat: 'VAT statement',
  account_certificate: 'Account certificate',
  account_card: 'Account card',
  payment_confirmation: 'Payment confirmation',
  payslip: 'Payslip',
  payroll_settlement: 'Payroll settlement',
  tax_pack: 'Tax pack',
  vat_return: 'VAT return',
};

export interface Offer {
  kind: DocumentKind;
  period: Period;
  title: string;
  text: string;
  action: string;
}

/**
 * The second chip speaks for the bank that was read longest ago, so one fresh bank cannot hide a
 * stale one. Banks with no reading are left out of the comparison, and if none has one, the names
 * stand alone.
 */
export function headChips(banks: readonly StatementBank[], today: string): { text: string; tone: Tone }[] {
  const names = { text: joinPresent(banks.map(({ name }) => name)) || 'No bank yet', tone: 'neutral' } as const;
  const oldest = minBy(
    banks.flatMap(({ bankAt }) => bankAt ?? []),
    parseStamp,
  );
  if (!oldest) return [names];
  return [names, { text: bankDataWords(oldest, today), tone: dayOf(oldest) === today ? 'ok' : 'warn' }];
}

/** The document that is due: the pack of a quarter that has just ended, else the statement of such a month. */
export function readyNow(days: readonly StoredDay[], issued: readonly IssuedDocument[], today: string): Offer | null {
  const { lastQuarter, lastMonth } = suggestions(days, today);
  // Due means that the period has movements, ended recently enough, and has no record of a
  // matching type for the same days. One day is subtracted because the day after the end counts as
  // zero whole days: from 31 March to 2 May is 32 days, so 31, the last day on which the pack is
  // offered.
  const isDue = (period: typeof lastQuarter, offeredFor: number, types: readonly IssuedKind[]) =>
    period.count > 0 &&
    daysBetween(period.to, today) - 1 <= offeredFor &&
    !issued.some((record) => types.includes(record.docType) && hasSameDays(period, record));

  if (isDue(lastQuarter, PACK_OFFER_DAYS, PACK_TYPES)) {
    const { label, to } = lastQuarter;
    // The title counts from the last day itself, without that subtraction, so on 1 April it says 1
    // day ago. The action keeps the first word of the label: "Q1 2026" gives "Q1".
    return {
      kind: 'pack',
      period: lastQuarter,
      title: `${label} ended ${counted(daysBetween(to, today), 'day')} ago — make the close pack`,
      text: `The bank statement, the VAT report and the account certificate for ${label}, with the payments still missing a document — one folder for your accountant.`,
      action: `Make the ${label.split(' ')[0]} pack`,
    };
  }
  // Reached only when no pack is due. Early in April, with the quarter's pack already made, March
  // can still be offered unless its own statement exists.
  if (!isDue(lastMonth, MONTH_OFFER_DAYS, STATEMENT_TYPES)) return null;
  return {
    kind: 'bank',
    period: lastMonth,
    title: `${lastMonth.label} has closed — issue its statement`,
    text: `${counted(lastMonth.count, 'movement')} in ${lastMonth.label}, signed, with the QR anyone can check.`,
    action: `Issue the ${monthName(lastMonth.from)} statement`,
  };
}

/**
 * A record may hold a kind that the table does not know, and then gets the general word.
 */
function typeName({ docType }: IssuedDocument): string {
  return isKeyOf(docType, ISSUED_NAME) ? ISSUED_NAME[docType] : 'Document';
}

function periodOf({ docType, from, to }: IssuedDocument): string | null {
  return from && to && !UNDATED_TYPES.includes(docType) ? bothDaysWords(from, to) : null;
}

/**
 * Takes a file name or a bare format, which is why the patterns ask for no dot. Whatever is
 * neither xlsx nor csv counts as PDF.
 */
function fileKind(name: string): string {
  if (/xlsx$/i.test(name)) return 'Excel';
  return /csv$/i.test(name) ? 'CSV' : 'PDF';
}

export function issuedTitle(record: IssuedDocument): string {
  return record.label || joinPresent([typeName(record), periodOf(record)]);
}

/**
 * Falls back to the record's format when it lists no files. Duplicates are removed after the names
 * are turned into kinds, so a.pdf, a.XLSX and b.pdf give PDF and Excel.
 */
export function issuedByline({ issuedAt, issuedBy, files, format }: IssuedDocument, today: string): string {
  const kinds = unique((files.length > 0 ? files : [format]).map(fileKind));
  return joinPresent([shortDay(issuedAt, today), issuedBy, ...kinds]);
}

export function sealedFacts(record: IssuedDocument): [string, string][] {
  const { docType, holder, movements, ref, issuedAt, issuedBy } = record;
  // Null or empty values drop their line at the end. The reference has a dash to fall back on, so
  // its line stays. Movements are compared with null, so that a count of zero is still written
  // out.
  const facts = {
    Document: typeName(record),
    Period: periodOf(record),
    Holder: holder,
    Movements: movements !== null && STATEMENT_TYPES.includes(docType) ? formatCount(movements) : null,
    Reference: ref || '—',
    Issued: joinPresent([dayWords(issuedAt), issuedBy]),
  };
  return Object.entries(facts).flatMap(([name, value]) => (value ? [[name, value]] : []));
}

/** For a document of which this Mac knows no file. */
export function noFileWords({ docType, issuedBy, verifyUrl }: IssuedDocument): string {
  // Payroll kinds are settled before the issuer is looked at, so a payslip that names its issuer
  // is still sent to Payroll.
  if (docType === 'payslip' || docType === 'payroll_settlement') return 'Its file is kept in Payroll.';
  if (issuedBy || verifyUrl) return 'Its file is on the Mac that issued it — get it there, or issue it again here.';
  return 'Issued before Tolvik kept where files go — issue it again for a copy with its place remembered.';
}
