/** A company's balance over twelve weeks, and what went in and out over two. */
import type { Steps } from '#core/base/steps';
import { mayRead } from '#core/identity/access';
import { changesBeside } from '#core/ledger/past-balances';
import { guarded, guardedSteps } from '#core/store/guarded';
import type { Balances } from '#shared/balances';
import { type Values, walkBack } from '#shared/chart-series/cash';
import { getOrCreate, range } from '#shared/collections';
import { addDays, dayRange, OPEN_END } from '#shared/days';
import { roundMoney } from '#shared/money';
import { eachMove, flowsOf, historyStart, type MoveRow, WITHIN_DAYS } from '../reads/transactions';
import type { HomeCash, HomeCompany, HomeSeries } from '../records';

/**
 * The three spans all end today. The shorter two are cut from the end of the longest, so their
 * days always line up.
 */
const SERIES_DAYS = 84;
const FLOW_DAYS = 14;
const PAID_DAYS = 7;

export interface RecentMoney {
  series: HomeSeries;
  /** Of the last seven days. */
  paid: Balances;
  /**
   * How many payments make up `paid`, over all currencies together.
   */
  paidCount: number;
}

/**
 * Changes `totals` in place. Rounding after each addition keeps binary fractions from piling up:
 * 0.1 and 0.2 euros give 0.3.
 */
export function addAmount(totals: Balances, currency: string, amount: number): void {
  totals[currency] = roundMoney((totals[currency] ?? 0) + amount, currency);
}

/** Moves within the company, and what came back, change the balances, but neither came in nor went out. */
export function* recentMoneyOf(company: HomeCompany, cash: HomeCash | null, today: string): Steps<RecentMoney> {
  // Both ends are included, hence the 1: going back 83 days from today gives 84 days.
  const days = dayRange(addDays(today, 1 - SERIES_DAYS), today);
  const flowDays = days.slice(-FLOW_DAYS);
  // With today the 20th, the first paid day is the 14th.
  const [firstPaidDay = today] = days.slice(-PAID_DAYS);
  const [firstDay = today, firstFlowDay = today] = [days[0], flowDays[0]];
  const historyFrom = historyStart(company.ids);
  // Must be ready before the rows are read, since `count` calls it for each move in the flow days.
  const sizeOf = yield* flowsOf(company, { from: firstFlowDay, to: today });
  const nets = new Map<string, Map<string, number>>();
  const flows = new Map<string, HomeSeries['flow'][string]>();
  const paid: Balances = {};
  let paidCount = 0;

  // Adds to the day's net change, which `walkBack` needs later. Incoming amounts are positive and
  // outgoing ones negative.
  const change = (currency: string, day: string, amount: number) => {
    const net = getOrCreate(nets, currency, () => new Map<string, number>());
    net.set(day, (net.get(day) ?? 0) + amount);
  };
  // Each move changes the balance line first. Only then do the returns below leave out what is no
  // flow or no payment of the last week.
  const count = (move: MoveRow) => {
    const { currency, direction } = move;
    const day = move.date.slice(0, 10);
    // What banks to the east date tomorrow has left or reached today's balance.
    change(currency, day < today ? day : today, direction === 'in' ? move.amount : -move.amount);
    // A move dated after today has already changed today's balance above, but is not shown as a
    // flow.
    const amount = firstFlowDay <= day && day <= today ? sizeOf(move) : 0;
    if (amount === 0) return;
    const flow = getOrCreate(flows, currency, () => ({ in: range(FLOW_DAYS).fill(0), out: range(FLOW_DAYS).fill(0) }));
    // Place 0 is the oldest of the flow days and 13 is today.
    const place = flowDays.indexOf(day);
    flow[direction][place] = roundMoney((flow[direction][place] ?? 0) + amount, currency);
    if (direction === 'in' || day < firstPaidDay) return;
    addAmount(paid, currency, amount);
    paidCount += 1;
  };
  // The span has an open end so that rows dated after today are read too.
  yield* guardedSteps('the latest transactions', () => eachMove(company.ids, WITHIN_DAYS, [firstDay, OPEN_END], count));
  const seen = company.ids.filter((id) => mayRead(id, 'txn.read'));
  const beside = guarded('what the rows leave out', () => changesBeside(seen, firstDay, today));
  // These changes must be in the nets before the walk back begins, or the earlier balances would
  // be off by them.
  for (const row of beside ?? []) change(row.currency, row.day, row.change);

  // Starts from what is held now: with 1,000 held and a net of 200 today, yesterday ended at 800.
  // Without `cash` there are no balance lines, but the flows remain.
  const balance: Record<string, Values> = {};
  for (const [currency, held] of Object.entries(cash?.byCurrency ?? {})) {
    balance[currency] = walkBack(days, held, nets.get(currency) ?? new Map(), historyFrom);
  }
  return { series: { days, balance, flowDays, flow: Object.fromEntries(flows), historyFrom }, paid, paidCount };
}
