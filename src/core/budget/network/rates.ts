/** The European Central Bank's daily reference rates, kept for all companies, so that converting needs no connection. */
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { budgetParts } from '#core/identity/features';
import { listEntities, primaryOf } from '#core/store/companies';
import { bestEffort, jsonSetting } from '#core/store/settings';
import { withTimeout } from '#shared/async';
import { convertHundredths, RATE_LOOKBACK_DAYS, type RateTables } from '#shared/budget/engine/convert';
import type { MoneyItem } from '#shared/budget/report/records';
import { isRecent, now, nowIso } from '#shared/clock';
import { addDays, DAY_MS, HOUR_MS, localDay, MINUTE_MS, makeDay, SECOND_MS } from '#shared/days';
import type { Exchange } from '#shared/provisioning/order/billed';
import { parseStamp } from '#shared/stamps';
import { compareText } from '#shared/text';
import { isRecord, textOrNull } from '#shared/values';
import { budgetChanged } from '../change-notice';
import { forgetSharedReads } from '../inputs/shared-reads';
import { yearsOf } from '../store';
import { type RatesAnswer, rates } from './client';
import { pilotOn } from './pilot';

/** The longest window that is asked for, today included. */
const MAX_DAYS = 400;
const EVERY_MS = HOUR_MS;
const FIRST_EVERY_MS = MINUTE_MS;
const FIRST_WAIT_MS = 10 * SECOND_MS;

interface RatesStore extends RatesAnswer {
  fetched_at: string | null;
  /** The earliest day that has been asked for. */
  since: string | null;
}

const kept = () => bestEffort(jsonSetting<RatesStore>('budget2:fx:ecb'));

const state = perRun(() => ({ store: read(), lastTry: 0, fetching: null as Promise<boolean> | null }));

function read(): RatesStore {
  const stored = kept().get();
  const tables = stored && isRecord(stored.tables) ? stored.tables : {};
  const since = textOrNull(stored?.since) ?? Object.keys(tables).sort()[0] ?? null;
  return { fetched_at: textOrNull(stored?.fetched_at), latest: textOrNull(stored?.latest), since, tables };
}

export function ecbTables(): RateTables {
  return state().store.tables;
}

export function latestDay(): string | null {
  return state().store.latest;
}

export function fetchedAt(): string | null {
  return state().store.fetched_at;
}

/** Hundredths in the plan's currency and the day of the rate; null when no rate is near enough. */
export function toPlan(
  hundredths: number,
  currency: string,
  planCurrency: string,
  day: string,
): [number, string | null] | null {
  const found = convertHundredths(
    hundredths,
    currency.toUpperCase(),
    planCurrency.toUpperCase(),
    day.slice(0, 10),
    ecbTables(),
  );
  return found.unconverted ? null : [found.amount_minor, found.rate_date];
}

/** As `toPlan`, without the day of the rate. */
export const exchange: Exchange = (hundredths, from, to, day) => toPlan(hundredths, from, to, day)?.[0] ?? null;

/** Brings money into the plan's currency at the rate of its day. Without a rate it keeps its own amount, and says so. */
export function inPlan(
  item: MoneyItem,
  ownCurrency: string | null,
  planCurrency: string,
  rateDay = item.date,
): MoneyItem {
  const currency = (ownCurrency || planCurrency).toUpperCase();
  if (currency === planCurrency.toUpperCase()) return item;
  const original = { minor: item.amount_minor, currency };
  const [converted] = toPlan(item.amount_minor, currency, planCurrency, rateDay) ?? [];
  return converted === undefined
    ? { ...item, original, unconverted: true }
    : { ...item, original, amount_minor: converted };
}

/** A day of the answer replaces that whole day. No day is ever dropped. */
export function keep(answer: RatesAnswer, at = nowIso(), since = state().store.since): void {
  const days = Object.entries({ ...ecbTables(), ...answer.tables }).sort(([a], [b]) => compareText(a, b));
  const latest = days.at(-1)?.[0] ?? answer.latest ?? latestDay();
  state().store = { fetched_at: at, latest, since, tables: Object.fromEntries(days) };
  kept().set(state().store);
  forgetSharedReads();
}

function pilotCompanies(): number[] {
  return listEntities().flatMap(({ id }) => (pilotOn(id) ? [id] : []));
}

async function fetchSpan(primary: number, from: string, to: string): Promise<boolean> {
  const answer = await rates(primary, from, to);
  if (answer.ok) keep(answer, nowIso(), [from, state().store.since ?? from].sort()[0]);
  else if (!answer.offline) log.info(`[budget] FX rates: ${answer.error}`);
  return answer.ok;
}

/** Payments of every planned year are converted, however long ago they were made. */
function firstNeeded(): string | null {
  const [firstYear] = pilotCompanies()
    .flatMap((id) => yearsOf(id).slice(0, 1))
    .sort();
  return firstYear === undefined ? null : addDays(makeDay(firstYear, 1, 1), -RATE_LOOKBACK_DAYS);
}

async function fetchEarlier(primary: number): Promise<void> {
  const first = firstNeeded();
  let { since } = state().store;
  while (first && since && first < since) {
    const [, from = first] = [first, addDays(since, -MAX_DAYS)].sort();
    if (!(await fetchSpan(primary, from, addDays(since, -1)))) return;
    since = from;
  }
}

/** The last kept day is read again, since the service may have completed its table since. */
async function fetchMissing(primary: number, today: string): Promise<boolean> {
  const earliest = addDays(today, 1 - MAX_DAYS);
  const before = Object.keys(ecbTables()).length;
  const latest = latestDay();
  const from = latest && latest > earliest ? latest : earliest;
  // After so long away there is a gap before these days, which is read with the earlier ones.
  if (from === earliest) state().store.since = null;
  if (from > today || !(await fetchSpan(primary, from, today))) return false;
  await fetchEarlier(primary);
  if (Object.keys(ecbTables()).length !== before) for (const id of pilotCompanies()) budgetChanged(id);
  return true;
}

/** Whether tables were fetched. There is one fetch at a time, whichever company asks. */
export function refresh(mcId: number, today = localDay()): Promise<boolean> {
  const fx = state();
  if (fx.fetching) return fx.fetching;
  fx.lastTry = now();
  fx.fetching = fetchMissing(primaryOf(mcId), today)
    .catch(() => false)
    .finally(() => {
      fx.fetching = null;
    });
  return fx.fetching;
}

/** Whether some of a year's money would be missing, since the rates are too old or the plan came after them. */
function lacksRates(): boolean {
  const { fetched_at, since } = state().store;
  if (!isRecent(parseStamp(fetched_at), RATE_LOOKBACK_DAYS * DAY_MS)) return true;
  return since !== null && (firstNeeded() ?? since) < since;
}

function isDue(at = now()): boolean {
  const waited = at - state().lastTry;
  return waited >= EVERY_MS || (waited >= FIRST_EVERY_MS && lacksRates());
}

/** On a new Mac the first figures wait for the rates. Without them, money in other currencies would be missing. */
export async function firstRates(mcId: number): Promise<void> {
  // The plan may be here before the service has said that the company has budget v2.
  const isPlanned = fetchedAt() === null && yearsOf(mcId).length > 0;
  if (isPlanned && (state().fetching || isDue())) await withTimeout(refresh(mcId), FIRST_WAIT_MS, () => false);
}

/** Through the first company that has budget v2, and at most once an hour. */
export async function refreshAfterSync(at = now()): Promise<boolean> {
  if (!budgetParts().budgetV2 || !isDue(at)) return false;
  const [company] = pilotCompanies();
  return company === undefined ? false : refresh(company);
}
