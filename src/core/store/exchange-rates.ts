/** The European Central Bank's daily reference rates, kept for all companies, so that converting needs no connection. */
import { perRun } from '#core/base/lifecycle';
import { convertHundredths, type Exchange, type RateTables } from '#shared/budget/engine/convert';
import { nowIso } from '#shared/clock';
import { compareText } from '#shared/text';
import { isRecord, textOrNull } from '#shared/values';
import { bestEffort, jsonSetting } from './settings';

export interface RatesAnswer {
  latest: string | null;
  tables: RateTables;
}

interface KeptRates extends RatesAnswer {
  fetched_at: string | null;
  /** The earliest day that has been asked for. */
  since: string | null;
}

const stored = () => bestEffort(jsonSetting<KeptRates>('budget2:fx:ecb'));

const held = perRun(() => ({ rates: read() }));

function read(): KeptRates {
  const rates = stored().get();
  const tables = rates && isRecord(rates.tables) ? rates.tables : {};
  const since = textOrNull(rates?.since) ?? Object.keys(tables).sort()[0] ?? null;
  return { fetched_at: textOrNull(rates?.fetched_at), latest: textOrNull(rates?.latest), since, tables };
}

export function ecbRates(): Readonly<KeptRates> {
  return held().rates;
}

export function ecbTables(): RateTables {
  return ecbRates().tables;
}

export function latestDay(): string | null {
  return ecbRates().latest;
}

export function fetchedAt(): string | null {
  return ecbRates().fetched_at;
}

/** Hundredths in the plan's or another currency, and the day of the rate; null when no rate is near enough. */
export function toPlan(hundredths: number, from: string, to: string, day: string): [number, string | null] | null {
  const found = convertHundredths(hundredths, from.toUpperCase(), to.toUpperCase(), day.slice(0, 10), ecbTables());
  return found.unconverted ? null : [found.amount_minor, found.rate_date];
}

export const exchange: Exchange = (hundredths, from, to, day) => toPlan(hundredths, from, to, day)?.[0] ?? null;

/** A day of the answer replaces that whole day. No day is ever dropped. */
export function keep(answer: RatesAnswer, since = ecbRates().since): void {
  const days = Object.entries({ ...ecbTables(), ...answer.tables }).sort(([a], [b]) => compareText(a, b));
  const latest = days.at(-1)?.[0] ?? answer.latest ?? latestDay();
  held().rates = { fetched_at: nowIso(), latest, since, tables: Object.fromEntries(days) };
  stored().set(held().rates);
}
