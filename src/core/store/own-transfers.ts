/**
 * Money that a company moves between its own banks shows up twice, and is neither spending nor income. This finds
 * those pairs among the stored transactions, so that totals can leave them out. Nothing is written.
 */
import { log } from '#core/base/log';
import { atOnce, eachInSteps, type Steps } from '#core/base/steps';
import { chunk, getOrCreate } from '#shared/collections';
import { addDays, DAY_MS, dayStart } from '#shared/days';
import { errorText } from '#shared/errors';
import { toCents } from '#shared/money';
import { collapseSpaces, compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { parseJson, record, text } from '#shared/values';
import { entityOf } from './companies';
import { placeholders, sql } from './db';
import { hasLeftSql } from './has-left';
import { get } from './managed-clients';

export interface Move {
  mc: number;
  id: string;
  direction: 'in' | 'out';
  /** The absolute amount in hundredths. */
  cents: number;
  currency: string;
  date: string;
  /** The counterparty and the narrative, through `normCompanyName`. */
  party: string;
}

interface MoveRow {
  rowid: number;
  managed_client_id: number;
  transfer_id: string;
  direction: 'in' | 'out';
  amount: number | null;
  currency: string | null;
  date: string;
  data: string;
}

type AmountRow = Pick<MoveRow, 'rowid' | 'amount' | 'currency'>;

interface Arrival {
  move: Move;
  namesCompany: boolean;
}

const MAX_DAYS_IN_TRANSIT = 5;
const ROWS_PER_STEP = 500;
const AMOUNTS_PER_STEP = 5000;
const OPEN_END = '9999-99-99';
const MIN_NAME_LENGTH = 3;
const LEGAL_FORMS = /\b(?:LTD|LIMITED|LLC|INC|SA|SAS|SARL|GMBH|BV|NV|SPA|SRL|PLC|CO|COMPANY|HOLDING|HOLDINGS)\b/g;

/** A name without its legal form, case and punctuation. */
export function normCompanyName(name: string | null | undefined): string {
  const withoutForm = (name ?? '').toUpperCase().replace(LEGAL_FORMS, ' ');
  return collapseSpaces(withoutForm.replace(/[^A-Z0-9 ]+/g, ' '));
}

function amountKey(move: Pick<Move, 'cents' | 'currency'>): string {
  return `${move.cents} ${move.currency}`;
}

function dayNumber(move: Move): number {
  return dayStart(move.date) / DAY_MS;
}

/** Takes the arrival that fits soonest after the departure out of those still free, which are kept by day. */
function takeArrival(byDay: Map<number, Arrival[]>, departure: Move, namesCompany: boolean): Move | undefined {
  const firstDay = dayNumber(departure);
  const fits = (arrival: Arrival) => arrival.move.mc !== departure.mc && (namesCompany || arrival.namesCompany);
  for (let day = firstDay; day <= firstDay + MAX_DAYS_IN_TRANSIT; day++) {
    const arrivals = byDay.get(day) ?? [];
    const index = arrivals.findIndex(fits);
    if (index >= 0) return arrivals.splice(index, 1)[0]?.move;
  }
  return undefined;
}

/** Whether the party of a move, through `normCompanyName`, is the company of these names. */
export function namesCompanyTest(companyNames: readonly (string | null | undefined)[]): (party: string) => boolean {
  const names = companyNames.map(normCompanyName).filter((name) => name.length >= MIN_NAME_LENGTH);
  return (party) => names.some((name) => party.includes(name));
}

/** The transaction keys of both sides of every pair: the same amount at two banks, one side naming the company. */
export function matchOwnTransfers(rows: readonly Move[], companyNames: readonly string[]): Set<string> {
  const isCompany = namesCompanyTest(companyNames);
  const namesCompany = (move: Move) => isCompany(move.party);

  const arrivals = new Map<string, Map<number, Arrival[]>>();
  for (const move of rows) {
    if (move.direction !== 'in') continue;
    const byDay = getOrCreate(arrivals, amountKey(move), () => new Map<number, Arrival[]>());
    getOrCreate(byDay, dayNumber(move), () => []).push({ move, namesCompany: namesCompany(move) });
  }

  const keys = new Set<string>();
  const departures = rows.filter((move) => move.direction === 'out' && move.cents !== 0);
  for (const departure of departures.sort((a, b) => compareText(a.date, b.date))) {
    const byDay = arrivals.get(amountKey(departure));
    const arrival = byDay && takeArrival(byDay, departure, namesCompany(departure));
    if (arrival) keys.add(txnKey(departure.mc, departure.id)).add(txnKey(arrival.mc, arrival.id));
  }
  return keys;
}

/** Null leaves that side of the window open. */
function paddedBound(day: string | null | undefined, days: number): string | null {
  if (!day || day < '1000-01-01' || day > '9000-12-31' || Number.isNaN(dayStart(day))) return null;
  return addDays(day, days);
}

function amountOf({ amount, currency }: AmountRow): Pick<Move, 'cents' | 'currency'> {
  return { cents: toCents(Math.abs(amount ?? 0)), currency: currency ?? '' };
}

function toMove(row: MoveRow): Move {
  const { partnerName, narrative, reference } = record(parseJson(row.data));
  return {
    mc: row.managed_client_id,
    id: row.transfer_id,
    direction: row.direction,
    ...amountOf(row),
    date: row.date,
    party: normCompanyName([partnerName, narrative, reference].map(text).join(' ')),
  };
}

/** Only an amount that also went the other way can be half of a pair, so the other rows are never read. */
function* readMoves(mcIds: number[], first: string | null, last: string | null): Steps<Move[]> {
  const amountsGoing = (direction: Move['direction']) =>
    sql<AmountRow>(`
      SELECT rowid, amount, currency FROM bank_transactions
      WHERE managed_client_id IN (${placeholders(mcIds)}) AND direction = ? AND date BETWEEN ? AND ?
    `).iterate(...mcIds, direction, first ?? '', last ?? OPEN_END);
  const found: { rowid: number; move: Move }[] = [];
  try {
    const arrivals = new Map<string, number[]>();
    yield* eachInSteps(amountsGoing('in'), AMOUNTS_PER_STEP, (row) => {
      getOrCreate(arrivals, amountKey(amountOf(row)), () => []).push(row.rowid);
    });
    const departures: number[] = [];
    const matching = new Set<number[]>();
    yield* eachInSteps(amountsGoing('out'), AMOUNTS_PER_STEP, (row) => {
      const sameAmount = arrivals.get(amountKey(amountOf(row)));
      if (!sameAmount) return;
      departures.push(row.rowid);
      matching.add(sameAmount);
    });
    const query = `
      SELECT rowid, managed_client_id, transfer_id, direction, amount, currency, date, data FROM bank_transactions
      WHERE rowid IN (SELECT value FROM json_each(?))${hasLeftSql(mcIds)}`;
    for (const rowids of chunk([...matching, departures].flat(), ROWS_PER_STEP)) {
      const rows = sql<MoveRow>(query).all(JSON.stringify(rowids));
      found.push(...rows.map((row) => ({ rowid: row.rowid, move: toMove(row) })));
      yield;
    }
  } catch (error) {
    log.warn(`[entity] mc=${mcIds[0]}: own transfers not read — ${errorText(error, 200)}`);
    return [];
  }
  // The order decides between equal candidates, so it is fixed here rather than left to the choice of index.
  return found.sort((a, b) => a.rowid - b.rowid).map(({ move }) => move);
}

/** `crossBankOwnTransfers` for a pass that runs `fromSnapshot`. */
export function* ownTransferSteps(mcId: number, from?: string | null, to?: string | null): Steps<Set<string>> {
  const { primaryId, mcIds } = entityOf(mcId);
  const primary = mcIds.length > 1 ? get(primaryId) : null;
  if (!primary) return new Set();
  const moves = yield* readMoves(mcIds, paddedBound(from, -MAX_DAYS_IN_TRANSIT), paddedBound(to, MAX_DAYS_IN_TRANSIT));
  return matchOwnTransfers(moves, [primary.legal_name ?? '', primary.label.replace(/ · .*$/s, '')]);
}

/** The company's own transfers in the period, which is widened so that a pair across either end is found. */
export function crossBankOwnTransfers(mcId: number, from?: string | null, to?: string | null): Set<string> {
  return atOnce(ownTransferSteps(mcId, from, to));
}
