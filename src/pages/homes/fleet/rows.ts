/** What needs someone today, company by company, and how that is put to the people who should act. */
import type { BudgetLineUse, CrewReceipt, FleetCompanyFacts, PayrollGlance, RenewalDue } from '#core/homes/records';
import { wholeMoney } from '#pages/charts/words';
import { payeeWords } from '#pages/payments/approval-cards/words';
import { sumBy } from '#shared/collections';
import { dayParts, daysBetween, localDay } from '#shared/days';
import { capitalize, joinPresent, plural, pluralWord } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { dayAndMonth, longWeekdayText, monthName, nearDayText } from '#shared/written-days';
import { budgetOver, isPlural, V2_OVER } from '../rules/budget';
import { daysUntil, dueDate, isOpenPayroll, ordinalDay } from '../rules/due';
import { categoryWords, dayOf, saidWords, shortWhen, wholeSums } from '../rules/words';

/** A bank whose last answer is this many days old needs someone. */
const BANK_LATE_DAYS = 2;
/** The home's facts have none that ends later. */
const RENEW_DAYS = 30;
/**
 * A pay day exactly this far ahead is still listed; one day more is not.
 */
const PAYROLL_DAYS = 30;

/**
 * The words for `approved` hold only while something is left to pay, so `payrollNeeds` replaces
 * them otherwise. It returns before it could use those for `paid`.
 */
export const RUN_WORD: Record<PayrollGlance['run'], string> = {
  none: 'draft not started',
  draft: 'draft not approved yet',
  approved: 'approved · not all paid',
  paid: 'paid',
};

/** In the order in which they are listed. */
const KINDS = ['bank', 'owner', 'budget', 'renewal', 'payroll', 'receipts'] as const;

/**
 * One need of one company, ready to be shown. Title and sub are finished text; `kind` and `isLate`
 * decide the place in the list.
 */
export interface FleetRow {
  kind: (typeof KINDS)[number];
  mcId: number;
  company: string;
  title: string;
  sub: string;
  /** Who should act, and their name where it is known. */
  whoRole: 'bank' | 'owner' | 'you' | 'captain' | 'payroll' | 'operator';
  /**
   * Null leaves the name to be looked up from `whoRole`. Among the needs built here, only those
   * about the bank can bring a name.
   */
  whoName: string | null;
  /** Of wages: they go first, however many banks were not read over the holidays. */
  isLate?: boolean;
}

/**
 * A row before `fleetRows` adds the company to it. The functions below return lists of these,
 * empty where nothing is needed, so that they can be spread together.
 */
type Need = Pick<FleetRow, 'kind' | 'title' | 'sub' | 'whoRole' | 'isLate'> & { whoName?: string | null };

/**
 * Just the facts that the rows are made from; a need that reads another fact has to add it here.
 */
export type NeedyCompany = Pick<
  FleetCompanyFacts,
  | 'mcId'
  | 'label'
  | 'cash'
  | 'bankAt'
  | 'bankHolder'
  | 'holdsBank'
  | 'waitingOwner'
  | 'ownerSaid'
  | 'budgets'
  | 'renewals'
  | 'payroll'
  | 'undocumented'
  | 'isArriving'
>;

/**
 * Companies still arriving are left out first, because their gaps would read as needs: a null
 * `cash` would claim that the bank was never read. The sort works on the new array from `flatMap`,
 * so the caller's list keeps its order. It is stable, so rows of the same kind and company stay as
 * `needsOf` lists them.
 */
export function fleetRows(companies: readonly NeedyCompany[], now: number): FleetRow[] {
  return companies
    .filter(({ isArriving }) => !isArriving)
    .flatMap((company) =>
      needsOf(company, now).map((need): FleetRow => {
        // The null has to come before the spread, so that a name from `bankNeeds` replaces it.
        return { whoName: null, ...need, mcId: company.mcId, company: company.label };
      }),
    )
    .sort((a, b) => rankOf(a) - rankOf(b) || a.company.localeCompare(b.company));
}

/**
 * Late wages get -1, ahead of the bank at 0; the others get their place in `KINDS`, up to 5 for
 * receipts. Reordering `KINDS` therefore reorders the page.
 */
const rankOf = ({ kind, isLate }: FleetRow) => (isLate ? -1 : KINDS.indexOf(kind));

/**
 * `rankOf` settles the order between kinds, but what the owner has said and what still waits for
 * the owner are both `owner`: their order here is the order on the page.
 */
function needsOf(company: NeedyCompany, now: number): Need[] {
  return [
    ...bankNeeds(company, now),
    ...company.ownerSaid.map((said): Need => ({ kind: 'owner', ...saidWords(said), whoRole: 'you' })),
    ...company.waitingOwner.map((payment) => ownerNeed(payment, now)),
    ...company.budgets.flatMap(budgetNeeds),
    ...company.renewals.flatMap((renewal) => renewalNeeds(renewal, now)),
    ...payrollNeeds(company.payroll, now),
    ...receiptNeeds(company.undocumented, now),
  ];
}

function bankNeeds({ bankAt, cash, bankHolder, holdsBank }: NeedyCompany, now: number): Need[] {
  // Where the person who looks holds the bank, the task is theirs and the holder's name is left
  // out.
  const who = { kind: 'bank', whoRole: holdsBank ? 'you' : 'bank', whoName: holdsBank ? null : bankHolder } as const;
  const day = dayOf(bankAt);
  // With no day on record, only a missing `cash` proves that nothing was read, so known cash keeps
  // the row away.
  if (day === null) {
    if (cash !== null) return [];
    return [{ ...who, title: 'The bank has not been read yet', sub: 'Nothing from the bank is in Tolvik yet' }];
  }
  const days = daysBetween(day, localDay(now));
  // An answer from yesterday is still fine. As at least 2 days have passed below this line, "days"
  // needs no singular; a limit of 1 would break that wording.
  if (days < BANK_LATE_DAYS) return [];
  const sub = 'Payments made since then are not in Tolvik yet';
  return [{ ...who, title: `The bank last answered ${days} days ago`, sub }];
}

function ownerNeed(payment: FleetCompanyFacts['waitingOwner'][number], now: number): Need {
  const { amount, currency, beneficiaryName, reference, askedAt, askNote, firstToPayee } = payment;
  const since = askedAt ? ` since ${shortWhen(askedAt, now)}` : '';
  // The reference is added only beside a beneficiary's name. Without one, `payeeWords` already
  // shows the reference, and it would appear twice. A first payment to a payee outranks both the
  // note and the reference.
  const note = askNote ? `“${askNote}”` : beneficiaryName && reference;
  return {
    kind: 'owner',
    title: `${wholeMoney(amount, currency)} waits for the owner${since}`,
    sub: joinPresent([payeeWords(payment), firstToPayee ? 'first payment to this payee' : note]),
    whoRole: 'owner',
  };
}

/**
 * Lines that `budgetOver` answers with null give no row. The others come in two forms: without a
 * `state`, spending is held against what was expected by now; with one, the projection is held
 * against the whole year.
 */
function budgetNeeds(line: BudgetLineUse): Need[] {
  const over = budgetOver(line);
  if (over === null) return [];
  const { category, currency, state, actualCents, expectedCents, annualCents, projectedCents = 0 } = line;
  const name = capitalize(categoryWords(category));
  // Budgets are kept in cents while `wholeMoney` takes whole units: 12,000 becomes €120.
  const money = (cents: number) => wholeMoney(cents / 100, currency);
  const need = { kind: 'budget', whoRole: 'you' } as const;
  if (!state) {
    const title = `${name} ${isPlural(category) ? 'are' : 'is'} ${over}% over budget`;
    return [{ ...need, title, sub: `${money(actualCents)} spent of ${money(expectedCents)} expected by now` }];
  }
  // A state that `V2_OVER` does not know still gets a row, in general words.
  const how = isKeyOf(state, V2_OVER) ? V2_OVER[state] : 'over plan';
  const spent = `${money(actualCents)} spent and committed of a ${money(annualCents)} budget`;
  return [
    {
      ...need,
      title: `${name}: ${how} · ${over}% over at year end`,
      sub: `${spent} · projected ${money(projectedCents)}`,
    },
  ];
}

function renewalNeeds({ name, expiresOn }: RenewalDue, now: number): Need[] {
  const days = daysUntil(expiresOn, now);
  // There is no lower limit: a renewal that has ended keeps its row for as long as the facts list
  // it. A null count of days gives none.
  if (days === null || days > RENEW_DAYS) return [];
  const sub = `${days < 0 ? 'Ended' : 'Ends'} ${dayAndMonth(expiresOn)} · the renewal is not on file yet`;
  return [{ kind: 'renewal', title: `${name} ${endWords(days)}`, sub, whoRole: 'captain' }];
}

/**
 * Takes whole days, negative once the date has passed: 30 gives "ends in 30 days", -1 "ended
 * yesterday", -5 "ended 5 days ago".
 */
function endWords(days: number): string {
  if (days > 0) return `ends in ${plural(days, 'day')}`;
  if (days === 0) return 'ends today';
  return days === -1 ? 'ended yesterday' : `ended ${-days} days ago`;
}

function payrollNeeds(payroll: PayrollGlance | null, now: number): Need[] {
  if (!payroll || payroll.run === 'paid') return [];
  const due = dueDate(payroll);
  const days = daysUntil(due, now);
  // A payroll without a pay day has null days and passes on purpose, to be listed as "no pay day
  // set".
  if (days !== null && days > PAYROLL_DAYS) return [];
  // On the pay day itself `days` is 0, which is not late yet.
  const isLate = days !== null && days < 0;
  const verb = isLate ? 'was' : 'is';
  const when = due ? `payroll ${verb} due on the ${ordinalDay(dayParts(due).date)}` : 'payroll · no pay day set';
  // Paid runs have left above, so a payroll that is not open here is an approved one with nothing
  // left to pay. That does not prove that the wages went out, hence the other words.
  const state = isOpenPayroll(payroll) ? RUN_WORD[payroll.run] : 'approved · not marked as paid';
  const sub = `${payroll.crew} crew · ${state}`;
  return [{ kind: 'payroll', title: `${monthName(payroll.period)} ${when}`, sub, whoRole: 'payroll', isLate }];
}

function receiptNeeds({ count, byCurrency, cards, oldest }: FleetCompanyFacts['undocumented'], now: number): Need[] {
  if (count === 0) return [];
  // Cards are named only when they are more than half: 2 of 3 qualify, 2 of 4 do not. Parts that
  // are false or null drop out of the joined text.
  const sub = joinPresent([
    wholeSums(byCurrency),
    cards * 2 > count && 'mostly crew cards',
    oldest && `oldest ${nearDayText(oldest, localDay(now))}`,
  ]);
  return [{ kind: 'receipts', title: `${plural(count, 'receipt')} missing`, sub, whoRole: 'operator' }];
}

/** While companies still arrive, nobody knows that there is nothing. */
export function fleetLead(rows: readonly unknown[], now: number, areArriving = false): string {
  const things = `${rows.length} ${pluralWord(rows.length, 'thing needs', 'things need')} someone today`;
  // With no rows and companies still arriving, the date stands alone.
  return joinPresent([
    longWeekdayText(localDay(now)),
    rows.length > 0 ? things : !areArriving && 'nothing needs anyone today',
  ]);
}

type Told = Pick<FleetRow, 'title' | 'sub'>;

/** A note that reminds someone of one row. */
export function reminderText({ title, sub }: Told, to: string | null): string {
  // The full stop is added here, so title and sub come without one.
  return `${to ? `For ${to}: ` : ''}${title}${sub ? ` — ${sub}` : ''}.`;
}

/** A note that tells a company's people all that it needs today. */
export function teamSummary(company: string, rows: readonly Told[], now: number): string {
  const lines = rows.map(({ title, sub }) => `• ${title}${sub ? ` (${sub})` : ''}`);
  return [`${company} · ${longWeekdayText(localDay(now))}`, ...lines].join('\n');
}

/** The line under the crew's receipts of the week. */
export function crewLine(receipts: readonly Pick<CrewReceipt, 'matched'>[]): string {
  const matched = receipts.filter((receipt) => receipt.matched).length;
  const left = receipts.length - matched;
  // Has to be caught apart: with both counts at 0, the line below would have no words.
  if (receipts.length === 0) return 'No receipts from the crew this week.';
  return joinPresent([matched > 0 && `${matched} matched automatically`, left > 0 && `${left} to look at`]);
}

/** What the fleet's cash books hold: euros first, then the largest. */
export function fleetTotals(
  books: readonly { byCurrency: Readonly<Record<string, number>> }[],
): { currency: string; minor: number }[] {
  const entries = books.flatMap(({ byCurrency }) => Object.entries(byCurrency));
  // Amounts are added up per currency before they are compared, and never across currencies. Size
  // ignores the sign, so an overdrawn -5,000 comes before 4,000; equal sizes go by currency code.
  return [...Map.groupBy(entries, ([currency]) => currency)]
    .map(([currency, amounts]) => ({ currency, minor: sumBy(amounts, ([, minor]) => minor) }))
    .sort(
      (a, b) =>
        Number(b.currency === 'EUR') - Number(a.currency === 'EUR') ||
        Math.abs(b.minor) - Math.abs(a.minor) ||
        a.currency.localeCompare(b.currency),
    );
}
