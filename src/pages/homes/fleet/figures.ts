/** The figures of the manager's home: what waits, what is missing, what runs over. */
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { cashMoney } from '#pages/kit/format';
import { navigate } from '#pages/navigation/routes';
import { minBy, sumBy } from '#shared/collections';
import { localDay } from '#shared/days';
import { agoWords, localDaysAgo, parseStamp } from '#shared/stamps';
import { capitalize, joinPresent, plural, pluralWord } from '#shared/text';
import { nearDayText } from '#shared/written-days';
import { type KpiCardInput, kpiCard } from '../blocks/cards';
import { NOT_KNOWN_YET } from '../frame/arrivals';
import { billsToPay } from '../frame/to-pay';
import { companiesWords, hasBank } from '../models/day';
import { budgetOver, overPlan } from '../rules/budget';
import { daysLate } from '../rules/due';
import { categoryWords } from '../rules/words';
import { type FleetCompany, largestSum } from './company';
import { fleetTotals } from './rows';

/** A count of nothing says something once the bank has a week behind it. */
const WEEK = 7;
/**
 * How many overruns the budget card names; its figure counts them all.
 */
const TOLD_OVERRUNS = 2;
/**
 * How many currencies the cash card spells out; the rest become a "+1" or the like.
 */
const TOLD_CURRENCIES = 2;

export function figureCards(
  companies: readonly FleetCompany[],
  areOthersArriving: boolean,
  historyFrom: string | null,
  now: number,
): HTMLElement[] {
  // No known start of the history counts as no week. The cards then explain what will appear
  // instead of claiming that nothing is missing.
  const hasWeek = historyFrom !== null && daysLate(historyFrom, now) >= WEEK;
  const figures = [
    ownersFigure(companies, hasWeek, now),
    receiptsFigure(companies, hasWeek, now),
    budgetsFigure(companies),
  ];
  return figures.map((figure) => figureCard(figure, areOthersArriving));
}

/** That nothing waits, is missing or runs over is known once every company is here. */
function figureCard(figure: KpiCardInput, areOthersArriving: boolean): HTMLElement {
  // A ghost card and an `ok` card both say that there is nothing, which a company still to come
  // could disprove. A warning stays true whatever arrives, so it is shown at once.
  const isNothing = figure.ghost || figure.tone === 'ok';
  if (!areOthersArriving || !isNothing) return kpiCard(figure);
  return kpiCard({
    label: figure.label,
    figure: '—',
    sub: NOT_KNOWN_YET,
    chip: 'arriving',
    tone: 'ghost',
    ghost: true,
  });
}

function ownersFigure(companies: readonly FleetCompany[], hasWeek: boolean, now: number): KpiCardInput {
  const label = 'Waiting for owners';
  // Each payment takes its company along, because the line about the oldest one names it after the
  // lists are merged.
  const waiting = companies.flatMap((company) => company.waitingOwner.map((payment) => ({ ...payment, company })));
  if (waiting.length === 0) {
    if (hasWeek) return { label, figure: 'None', sub: 'No payment waits for an owner', chip: 'clear', tone: 'ok' };
    const sub = 'A payment an operator asks the owner about lands here, with who asked and why.';
    return { label, figure: '—', sub, chip: 'none yet', tone: 'ghost', ghost: true };
  }
  // Each payment becomes a balance of one currency, so that amounts are added per currency. The
  // count covers every payment, the sum only the currency that holds the most.
  const sum = largestSum(waiting.map(({ amount, currency }) => ({ [currency]: amount })));
  // Payments without a time of asking cannot be ranked and are left out. If none has one, the line
  // below falls back to the number of payments.
  const oldest = minBy(
    waiting.filter(({ askedAt }) => askedAt),
    ({ askedAt }) => parseStamp(askedAt),
  );
  const days = localDaysAgo(oldest?.askedAt, now);
  const sub =
    oldest && days !== null
      ? `Oldest asked ${agoWords(days)} · ${oldest.company.label}`
      : plural(waiting.length, 'payment');
  return { label, figure: `${waiting.length} · ${sum}`, sub, chip: 'decide', tone: 'warn' };
}

function receiptsFigure(companies: readonly FleetCompany[], hasWeek: boolean, now: number): KpiCardInput {
  const label = 'Receipts missing';
  // Companies with nothing missing are dropped here, so the chip counts only those that have a
  // gap.
  const missing = companies.map(({ undocumented }) => undocumented).filter(({ count }) => count > 0);
  const count = sumBy(missing, (one) => one.count);
  if (count === 0) {
    if (hasWeek) return { label, figure: 'None', sub: 'Every payment has its document', chip: 'clear', tone: 'ok' };
    const sub = 'Card and bank payments without their receipt are counted once the bank has a week behind it.';
    return { label, figure: '—', sub, chip: 'from next week', tone: 'ghost', ghost: true };
  }
  // The narrower wording needs every missing receipt to be a card's: 5 of 5 says "Card payments",
  // 4 of 5 says "Payments".
  const areCards = sumBy(missing, ({ cards }) => cards) === count;
  // A company without an oldest day adds nothing to the list. The plain text sort puts the
  // earliest day first only as long as days are written year first.
  const [oldest] = missing.flatMap((one) => one.oldest ?? []).sort();
  return {
    label,
    figure: `${count} · ${largestSum(missing.map(({ byCurrency }) => byCurrency))}`,
    sub: joinPresent([
      `${areCards ? 'Card payments' : 'Payments'} without a receipt`,
      oldest && `oldest ${nearDayText(oldest, localDay(now))}`,
    ]),
    chip: companiesWords(missing.length),
    tone: 'warn',
  };
}

function budgetsFigure(companies: readonly FleetCompany[]): KpiCardInput {
  const label = 'Budgets';
  const planned = companies.filter(({ budgets }) => budgets.length > 0);
  if (planned.length === 0) {
    // The button leads to the budget of the first company in the list; with no company at all, a
    // press does nothing.
    const [first] = companies;
    return {
      label,
      figure: 'Not set',
      sub: 'A budget per company shows what is over plan, category by category.',
      chip: 'set up',
      tone: 'rose',
      ghost: true,
      action: { label: 'Set a budget', run: () => first && navigate({ mcId: first.mcId, module: 'budget' }) },
    };
  }
  const over = planned
    .flatMap((company) =>
      company.budgets.flatMap((line) => {
        // A line with a state is judged by `budgetOver`, any other by comparing its spent and
        // expected cents. Null means not over, and the empty list drops the line. The sort below
        // puts the largest overrun first.
        const percent = line.state ? budgetOver(line) : overPlan(line.actualCents, line.expectedCents);
        return percent === null ? [] : { company: company.label, category: line.category, percent };
      }),
    )
    .sort((one, other) => other.percent - one.percent);
  const [worst] = over;
  // Without any bank among the planned companies, "None over" would rest on no spending data. An
  // overrun that was found is still told.
  if (!worst && !planned.some(hasBank)) {
    const sub = 'What is spent fills in once a bank is connected.';
    return { label, figure: 'Set', sub, chip: 'no bank yet', tone: 'ghost', ghost: true };
  }
  if (!worst) {
    const have = `${planned.length} ${pluralWord(planned.length, 'company has', 'companies have')} a budget`;
    const sub = `${have} · no category is over where it should be today`;
    return { label, figure: 'None over', sub, chip: 'clear', tone: 'ok' };
  }
  const lines = over.slice(0, TOLD_OVERRUNS).map(({ category, percent }) => {
    return `${capitalize(categoryWords(category))} +${percent}%`;
  });
  const sub = `${lines.join(' · ')}, ${worst.company}`;
  return { label, figure: `${over.length} over plan`, sub, chip: 'look', tone: 'warn' };
}

/** Holds the card of the cash books, once there are any. */
export function cashFleetSlot(mcIds: readonly number[], signal: AbortSignal): HTMLElement {
  // Returned hidden and empty at once, so the page need not wait; it stays that way if the feature
  // is off, a call fails or no book is found.
  const slot = el('div', { hidden: '' });
  async function show(): Promise<void> {
    const switches = await bridge.featureFlags().catch(() => null);
    // The signal is tested again after each wait, since the person may have left in the meantime.
    if (!switches?.cash_book || signal.aborted) return;
    const fleet = await bridge.cashFleet().catch(() => []);
    // Keeps the companies asked for that have at least one box; the first of them is the one the
    // card's button opens.
    const books = fleet.filter(({ mcId, boxes }) => mcIds.includes(mcId) && boxes > 0);
    const [first] = books;
    if (!first || signal.aborted) return;
    fill(slot, kpiCard(booksFigure(books, () => navigate({ mcId: first.mcId, module: 'cash' }))));
    slot.hidden = false;
  }
  void show();
  return slot;
}

interface Book {
  label: string;
  byCurrency: Record<string, number>;
  warning: boolean;
}

function booksFigure(books: readonly Book[], openBook: () => void): KpiCardInput {
  const totals = fleetTotals(books);
  // Cuts a closing ".00" and nothing else: an amount ending in 1,200.00 shows 1,200, while
  // 1,200.50 keeps its cents.
  const sums = totals
    .slice(0, TOLD_CURRENCIES)
    .map(({ minor, currency }) => cashMoney(minor, currency).replace(/\.00$/, ''));
  const others = totals.length - sums.length;
  // One book with a warning turns the whole card: its line names the companies concerned, and chip
  // and tone ask for a count.
  const short = books.filter(({ warning }) => warning).map(({ label }) => label);
  const keep = `${books.length} ${pluralWord(books.length, 'company keeps', 'companies keep')} a cash book`;
  return {
    label: 'Cash onboard across the fleet',
    figure: sums.length > 0 ? `${sums.join(' · ')}${others > 0 ? ` +${others}` : ''}` : '—',
    sub:
      short.length > 0
        ? `${short.join(', ')}: more spent than the book holds — count the box`
        : `${keep} · each currency on its own`,
    chip: short.length > 0 ? 'count' : 'cash',
    tone: short.length > 0 ? 'warn' : 'ok',
    action: { label: 'Open the book', run: openBook },
  };
}

/** Null when no company has To Pay, while it is not known whether a bill waits, and once the person has left. */
export async function toPayFleetCard(
  mcIds: number[],
  areOthersArriving: boolean,
  signal: AbortSignal,
): Promise<HTMLElement | null> {
  const { bills, isUnread } = await billsToPay(mcIds);
  if (!bills || signal.aborted) return null;
  const { open, toReview, askedOfMe, readyToPay, paying, needsInfo, companies, first } = bills;
  const label = 'To Pay across the fleet';
  // Zero open bills prove nothing while some company is unread, so no card is better than "None".
  // Bills that were found are shown even then.
  if (open === 0 && isUnread) return null;
  if (open === 0) {
    const none: KpiCardInput = {
      label,
      figure: 'None',
      sub: 'No bill waits in any company',
      chip: 'clear',
      tone: 'ok',
    };
    return figureCard(none, areOthersArriving);
  }
  // The counts can overlap and need not add up to `open`. When each is zero the text is empty, and
  // the card says that nothing waits for the person.
  const waiting = joinPresent([
    askedOfMe > 0 && `${askedOfMe} asked of you`,
    // Most of what is asked of the person is among them.
    toReview > askedOfMe && `${toReview} to review`,
    readyToPay > 0 && `${readyToPay} ready to pay`,
    paying > 0 && `${paying} being paid`,
    needsInfo > 0 && `${needsInfo} need info`,
  ]);
  return kpiCard({
    label,
    figure: `${open} open`,
    sub: waiting || 'Nothing waits for you',
    chip: companiesWords(companies),
    tone: askedOfMe > 0 ? 'rose' : 'warn',
    action: { label: 'Open To Pay', run: () => navigate({ mcId: first, module: 'topay' }) },
  });
}
