/** What is left of the operator's day: the lead line, and the five things to clear before evening. */
import type { PayrollGlance, TodayCompanyFacts, VatGlance } from '#core/homes/records';
import type { Balances } from '#shared/balances';
import { minBy, sumBy } from '#shared/collections';
import { localDay } from '#shared/days';
import { capitalize, joinPresent, plural, pluralWord } from '#shared/text';
import { dayAndMonth, monthName } from '#shared/written-days';
import { daysLate, daysUntil, isOpenPayroll, lateWords, PREPARE_DAYS, payrollDue } from '../rules/due';
import { isProfileToConfirm } from '../rules/vat';
import { isToday, wholeSums } from '../rules/words';

export interface LeadPhrase {
  text: string;
  /** Shown after the text, in the warning colour. */
  warn?: string;
}

/**
 * One line of the list. `done` tells whether anything is left to do, and a line that is done
 * carries no `action`.
 */
export interface DayItem {
  key: 'pay' | 'crew' | 'bank' | 'payroll' | 'vat';
  title: string;
  detail: string;
  done: boolean;
  /** The words of its link. */
  action?: string;
  tone?: 'warn';
}

type Told = Omit<DayItem, 'key'>;

/**
 * `vat` may be null here, so each helper has to check it before it reads the quarter.
 */
type DayCompany = Pick<TodayCompanyFacts, 'label' | 'cash' | 'bankAt' | 'crew' | 'payroll' | 'extra'> & {
  vat: VatGlance | null;
};

interface ToPay {
  count: number;
  byCurrency: Balances;
  /** Of them, those that the owner approved and that are still to be sent. */
  approved: number;
  /**
   * The earliest due day among the counted invoices. It says nothing about the bills in To Pay.
   */
  firstDue: string | null;
  /** The bills that wait in To Pay, which are none of these. */
  bills?: number;
  /** Whether some company's To Pay has yet to say how many there are. */
  isUnread?: boolean;
}

/** In place of "nothing", which To Pay may still contradict. */
export const TO_PAY_UNREAD = 'To Pay not read yet';

/** What the homes list themselves, and the bills that To Pay lists. */
function toPayWords(count: number, bills: number, isUnread: boolean): string {
  // Only a total of zero is in doubt. As soon as either number is known to be above zero, it is
  // told even if some company has not answered.
  if (count + bills === 0 && isUnread) return TO_PAY_UNREAD;
  if (bills === 0) return count > 0 ? `${count} to pay` : 'Nothing to pay';
  return count > 0 ? `${count} to pay here, ${bills} in To Pay` : `${plural(bills, 'bill')} in To Pay`;
}

/** "Q2" */
export function quarterWord({ period }: Pick<VatGlance, 'period'>): string {
  // Takes what stands before the first space, or the whole period if it has none.
  return period.split(' ')[0] ?? period;
}

export function hasEnded({ to }: Pick<VatGlance, 'to'>, now: number): boolean {
  // Compares days as text, which works only while both are written year first with padded numbers.
  // The quarter's last day does not count as ended; the day after does.
  return to < localDay(now);
}

/** A company with a bank, whether or not it has ever answered. */
export function hasBank({ cash, bankAt }: Pick<DayCompany, 'cash' | 'bankAt'>): boolean {
  return cash !== null || bankAt !== null;
}

export function leadPhrases(day: {
  toPay: number;
  bills?: number;
  isUnread?: boolean;
  firstDue: string | null;
  /** The week's receipts, and those without their payment. */
  crew: number;
  toMatch: number;
  vat: { quarter: string; toCheck: number } | null;
  payrollDue: string | null;
  now: number;
}): LeadPhrase[] {
  // The pay phrase is present in every case, so the result is never empty. The others join only
  // when they have something to tell.
  const { toPay, bills = 0, isUnread = false, firstDue, crew, toMatch, vat, payrollDue: due, now } = day;
  // The delay is shown only with `toPay` above zero, because `firstDue` belongs to those invoices
  // and not to the bills in To Pay.
  const late = daysLate(firstDue, now);
  const pay = { text: toPayWords(toPay, bills, isUnread) };
  const phrases: LeadPhrase[] = [
    toPay > 0 && late > 0 ? { ...pay, warn: `the first is ${plural(late, 'day')} late` } : pay,
  ];
  // Unmatched receipts come before the week's count. "All matched" can be said only because
  // `toMatch` is zero in the second branch.
  if (toMatch > 0) phrases.push({ text: `${plural(toMatch, 'receipt')} to match` });
  else if (crew > 0) phrases.push({ text: `${plural(crew, 'receipt')} from the crew, all matched` });
  if (vat && vat.toCheck > 0) phrases.push({ text: `${vat.quarter} VAT: ${plural(vat.toCheck, 'document')} to check` });

  // No pay day, or one further off than `PREPARE_DAYS`, adds no phrase. The limit itself still
  // counts as near.
  const days = daysUntil(due, now);
  if (days !== null && days < 0) phrases.push({ text: 'payroll', warn: `${plural(-days, 'day')} late` });
  else if (days === 0) phrases.push({ text: 'payroll today' });
  else if (days !== null && days <= PREPARE_DAYS) phrases.push({ text: `payroll in ${plural(days, 'day')}` });
  return phrases;
}

/**
 * The five lines keep this order and are present even when nothing is left to do. Each helper
 * returns its line without the key, which is added here.
 */
export function dayItems(companies: readonly DayCompany[], toPay: ToPay, now: number): DayItem[] {
  return [
    { key: 'pay', ...payItem(toPay, now) },
    { key: 'crew', ...crewItem(companies) },
    { key: 'bank', ...bankItem(companies, now) },
    { key: 'payroll', ...payrollItem(companies, now) },
    { key: 'vat', ...vatItem(companies, now) },
  ];
}

function payItem({ count, byCurrency, approved, firstDue, bills = 0, isUnread = false }: ToPay, now: number): Told {
  // No invoice is listed here, but To Pay has bills or has not answered, so the line must not
  // count as done. "Open" is offered only when bills are known to wait there.
  if (count === 0 && (bills > 0 || isUnread)) {
    const detail = 'No other invoice due within 45 days';
    return { title: toPayWords(0, bills, isUnread), detail, done: false, action: bills > 0 ? 'Open' : undefined };
  }
  if (count === 0) {
    return { title: 'Nothing to pay', detail: 'No invoice due within 45 days', done: true };
  }
  const item = { title: joinPresent([`${count} to pay`, wholeSums(byCurrency)]), done: false, action: 'Pay' } as const;
  // One detail is chosen by urgency: a late invoice, then approved payments still to be sent, then
  // the first due day. A late invoice therefore hides the approved ones.
  const late = lateWords(firstDue, now);
  if (late) return { ...item, detail: capitalize(late), tone: 'warn' };
  if (approved > 0) {
    const who = approved === 1 ? 'One the owner approved waits' : `${approved} the owner approved wait`;
    return { ...item, detail: `${who} to be sent` };
  }
  // Reached when nothing is late or approved. Without any due day the line only says that the
  // invoices were read.
  return { ...item, detail: firstDue ? `The first is due ${dayAndMonth(firstDue)}` : 'Read and not paid yet' };
}

/**
 * Receipts of all companies are pooled, so one unmatched receipt anywhere keeps the line open.
 * With 5 receipts and 3 matched, the detail reads "3 matched · 2 to match".
 */
function crewItem(companies: readonly DayCompany[]): Told {
  const receipts = companies.flatMap(({ crew }) => crew);
  const matched = receipts.filter((receipt) => receipt.matched).length;
  if (receipts.length === 0) {
    return { title: 'No new receipts', detail: 'Nothing new from the crew this week', done: true };
  }
  const title = `${plural(receipts.length, 'receipt')} from the crew`;
  if (matched === receipts.length) {
    return { title, detail: 'Every one matched to its card payment', done: true };
  }
  const detail = `${matched} matched · ${receipts.length - matched} to match`;
  return { title, detail, done: false, action: 'Match' };
}

function bankItem(companies: readonly DayCompany[], now: number): Told {
  // Companies without a bank are ignored as long as another has one. Only when none has does the
  // line ask to connect one.
  const banked = companies.filter(hasBank);
  if (banked.length === 0) {
    const detail = 'Connect one and its cash shows here';
    return { title: 'No bank connected yet', detail, done: false, action: 'Connect' };
  }
  const stale = banked.filter(({ bankAt }) => !isToday(bankAt, now));
  if (stale.length === 0) {
    return { title: 'Every bank read today', detail: companiesWords(banked.length), done: true };
  }
  // At most two names are written out. Four unread banks give two labels and "+2".
  const names = stale.slice(0, 2).map(({ label }) => label);
  if (stale.length > 2) names.push(`+${stale.length - 2}`);
  const title = `${companiesWords(stale.length)} not read today`;
  return { title, detail: names.join(' · '), done: false, action: 'Open Banking' };
}

export function companiesWords(count: number): string {
  return plural(count, 'company', 'companies');
}

/** Whether it is still to be prepared or, once its day has passed, to be paid. */
function isPayrollToDo(payroll: PayrollGlance, now: number): boolean {
  const days = daysUntil(payrollDue(payroll), now);
  // An approved payroll is work only from the day after its pay day, when the days are -1 or less.
  // Any other open one is work from `PREPARE_DAYS` before. Without a pay day it is never work.
  return isOpenPayroll(payroll) && days !== null && days <= (payroll.run === 'approved' ? -1 : PREPARE_DAYS);
}

/** The company whose pay is due first. One that is on track hides none that has work to do. */
export function nextToPayCrew<Company extends Pick<DayCompany, 'payroll'>>(
  companies: readonly Company[],
  now: number,
): Company | null {
  const unpaid = companies.filter(({ payroll }) => payroll && payroll.run !== 'paid');
  // A payroll on track may be due sooner than one that needs work, so those with work are taken
  // out first and the rest serve only as a fallback.
  const toDo = unpaid.filter(({ payroll }) => payroll && isPayrollToDo(payroll, now));
  // Late days are negative, so the longest overdue comes first. A payroll without a pay day counts
  // as infinitely far off and wins only if no other has one.
  return minBy(toDo.length > 0 ? toDo : unpaid, ({ payroll }) => {
    return daysUntil(payrollDue(payroll), now) ?? Number.POSITIVE_INFINITY;
  });
}

/** The first day on which pay is due. An approved payroll whose day has passed may have been paid elsewhere. */
export function nextPayDay(companies: readonly Pick<DayCompany, 'payroll'>[], now: number): string | null {
  const unpaid = companies.flatMap(({ payroll }) => (payroll && payroll.run !== 'paid' ? payroll : []));
  // A payroll that is no longer open stays while its day has not passed. Once late it is dropped,
  // so it cannot hold back the next company's date.
  const open = unpaid.filter((payroll) => isOpenPayroll(payroll) || daysLate(payrollDue(payroll), now) === 0);
  // Payrolls without a pay day fall out here. The rest are sorted as text, so the first is the
  // earliest as long as days are written year first.
  return open.flatMap((payroll) => payrollDue(payroll) ?? []).sort()[0] ?? null;
}

function payrollItem(companies: readonly DayCompany[], now: number): Told {
  const next = nextToPayCrew(companies, now)?.payroll;
  if (!next) {
    // Nothing unpaid was found. A company that has a payroll at all means it was paid; otherwise
    // none is set up. Both count as done.
    const detail = companies.some(({ payroll }) => payroll) ? 'This month’s is paid' : 'No payroll set up here';
    return { title: 'No payroll due', detail, done: true };
  }
  const due = payrollDue(next);
  const days = daysUntil(due, now);
  const month = monthName(next.period);
  const detail = `${next.crew} crew · ${payDayWords(due, days)}`;
  // Has to come before the check for work to prepare, since a late open payroll would pass that
  // check too and be called one to prepare.
  if (days !== null && days < 0) {
    const state = isOpenPayroll(next) ? `is ${plural(-days, 'day')} late` : 'is not marked as paid';
    const title = `${month} payroll ${state}`;
    return { title, detail, done: false, action: 'Open payroll' };
  }
  if (isPayrollToDo(next, now)) {
    return { title: `${month} payroll to prepare`, detail, done: false, action: 'Prepare' };
  }
  // Also reached by a payroll without a pay day, whose detail then says that none is set.
  return { title: `${month} payroll on track`, detail, done: true };
}

function payDayWords(due: string | null, days: number | null): string {
  if (due === null || days === null) return 'no pay day set';
  if (days < 0) return `was due ${dayAndMonth(due)}`;
  return days === 0 ? 'today' : `in ${plural(days, 'day')}`;
}

function isVatOpen({ kept, prepared }: VatGlance): boolean {
  return !kept && !prepared;
}

/** The company whose VAT the day's list speaks of. */
export function nextVat<Company extends Pick<DayCompany, 'vat' | 'extra'>>(
  companies: readonly Company[],
  now: number,
): Company | undefined {
  // Quarters still running are left out, so a company whose quarter has not ended is never chosen.
  const ended = companies.filter(({ vat }) => vat && hasEnded(vat, now));
  const open = ended.filter(({ vat }) => vat && isVatOpen(vat));
  // Open quarters are searched first, but one already kept or prepared is still found if it has
  // documents to check.
  const toCheck = [...open, ...ended].find(({ vat }) => vat && vat.toCheck > 0);
  // With nothing to check, an open quarter whose profile waits to be confirmed goes before the
  // first open one. The result is undefined when none is open.
  return toCheck ?? open.find(({ extra }) => isProfileToConfirm(extra)) ?? open[0];
}

function doneWords({ kept, prepared, signed }: VatGlance): string {
  // `vatItem` asks for these words only when no quarter is open, so one that is not kept must have
  // been prepared.
  if (!kept) return 'In the accountant’s papers, not kept yet';
  if (signed) return prepared ? 'Signed and with the accountant’s papers' : 'Signed';
  return prepared ? 'With the accountant’s papers' : 'Its figures are kept';
}

/**
 * The steps are told in the order they have to be done: check the documents, confirm the profile,
 * then keep the figures. Only the first that applies is shown.
 */
function vatItem(companies: readonly DayCompany[], now: number): Told {
  const ended = companies.flatMap(({ vat }) => (vat && hasEnded(vat, now) ? [vat] : []));
  // The first ended quarter names the line for all companies.
  const [first] = ended;
  if (!first) return { title: 'VAT', detail: 'Nothing to keep this quarter', done: true };
  const title = `${quarterWord(first)} VAT`;
  const open = ended.filter(isVatOpen);
  if (open.length === 0) {
    const detail = ended.length > 1 ? `${ended.length} accounts` : doneWords(first);
    // "Kept" needs every ended quarter to be kept. A single one that is only prepared turns the
    // title to "prepared".
    return { title: `${title} ${ended.every(({ kept }) => kept) ? 'kept' : 'prepared'}`, detail, done: true };
  }
  // Adds up all ended quarters, also those already kept or prepared, once at least one is open.
  const toCheck = sumBy(ended, (vat) => vat.toCheck);
  if (toCheck > 0) {
    const detail = `${plural(toCheck, 'document')} to check before it can be kept`;
    return { title, detail, done: false, action: 'Check' };
  }
  // Goes back to the companies because the profile is in `extra`, not in the quarter. `includes`
  // compares by identity, which works because `open` holds the same objects.
  if (companies.some(({ vat, extra }) => vat && open.includes(vat) && isProfileToConfirm(extra))) {
    return { title, detail: 'Confirm the VAT profile before it is kept', done: false, action: 'Confirm' };
  }
  const detail = `Ready to keep · ${open.length} ${pluralWord(open.length, 'account')}`;
  return { title, detail, done: false, action: 'Keep' };
}
