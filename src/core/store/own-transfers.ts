/**
 * Money that a company moves between its own banks shows up twice, and is neither spending nor income. This finds
 * those pairs among the stored transactions, so that totals can leave them out. Nothing is written.
 */
import { log } from '#core/base/log';
import { atOnce, eachInSteps, type Steps } from '#core/base/steps';
import type { BankTransaction } from '#shared/bank-records';
import { chunk, getOrCreate } from '#shared/collections';
import { addDays, DAY_MS, dayStart, OPEN_END } from '#shared/days';
import { errorText } from '#shared/errors';
import { compactIban } from '#shared/iban';
import { toCents } from '#shared/money';
import { MARKED_OWN, OWN_MOVE_CATEGORIES } from '#shared/spending';
import { namesSupplier, readName, supplierKey } from '#shared/supplier-names';
import { compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { parseJson, record, text } from '#shared/values';
import { entityOf } from './companies';
import { storedAccountNumbers } from './companies/placing';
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
  party: Party;
  /** Whether it went to, or came from, the very account of another of the company's banks. */
  isWithOwnBank?: boolean;
  /** Whether an invoice or the like is matched to it. */
  hasPaper?: boolean;
}

/** What a bank says of whom a payment was with. */
type Party = Partial<Pick<BankTransaction, 'partnerName' | 'narrative' | 'reference'>>;
type Facts = Party & Partial<Pick<BankTransaction, 'partnerAccount'>>;

interface MoveRow {
  managed_client_id: number;
  transfer_id: string;
  direction: 'in' | 'out';
  amount: number | null;
  currency: string | null;
  date: string;
  data: string;
  hasPaper: number;
}

type AmountRow = Pick<MoveRow, 'amount' | 'currency'>;

/** The company's account numbers, each with its bank. */
type OwnNumbers = readonly (readonly [number: string, bank: number])[];

interface Side {
  move: Move;
  likeness: Likeness;
}

/** Whether a payment was with the company itself: no, nothing says, by a name that holds the company’s, or yes. */
export type Likeness = 0 | 0.5 | 1 | 2;

const MAX_DAYS_IN_TRANSIT = 5;
const ROWS_PER_STEP = 500;
const AMOUNTS_PER_STEP = 5000;
/** A pair is a guess. A person who has filed one of its sides knows better, and so does a bank that has both. */
const MAY_BE_OWN = `(category_source IS NOT 'manual' OR category IN (${OWN_MOVE_CATEGORIES.map((name) => `'${name}'`).join(', ')}))
  AND (${MARKED_OWN}) IS NOT 1`;
const HAS_PAPER = `EXISTS (SELECT 1 FROM document_links AS link
  WHERE link.managed_client_id = txn.managed_client_id AND link.transfer_id = txn.transfer_id
    AND link.status = 'active' AND link.role <> 'payment_proof')`;

/**
 * A supplier’s name may hold the company’s. Only without a name do a payment's words tell: charterers and suppliers write of
 * the company too.
 */
export function likenessTest(companyNames: readonly string[]): (party: Party) => Likeness {
  const keys = companyNames.map(supplierKey).filter(Boolean);
  const legalForms = companyNames.map((name) => readName(name).legalForm).filter(Boolean);
  // Many banks leave out the legal form. Another one is that of a sister.
  const mayHaveForm = (partner: string) =>
    legalForms.length === 0 || ['', ...legalForms].includes(readName(partner).legalForm);
  const isNamedIn = (words: string) => companyNames.some((name) => namesSupplier(words, name));
  return ({ partnerName, narrative, reference }) => {
    const partner = text(partnerName).trim();
    if (keys.includes(supplierKey(partner)) && mayHaveForm(partner)) return 2;
    if (partner) return isNamedIn(partner) ? 1 : 0;
    return isNamedIn([narrative, reference].map(text).join(' ')) ? 2 : 0.5;
  };
}

function amountKey(move: Pick<Move, 'cents' | 'currency'>): string {
  return `${move.cents} ${move.currency}`;
}

function dayNumber(move: Move): number {
  return dayStart(move.date) / DAY_MS;
}

/** One side is the company, or both names hold the company’s. */
export function mayBePair(one: Likeness, other: Likeness): boolean {
  return one + other >= 2;
}

/** What has an invoice went to its supplier, unless the bank names the company itself. */
export function mayBeOwn(likeness: Likeness, hasPaper: boolean): boolean {
  return likeness === 2 || !hasPaper;
}

/** Takes the arrival that fits soonest after the departure out of those still free, which are kept by day. */
function takeArrival(byDay: Map<number, Side[]>, departure: Side, least: number): Move | undefined {
  const firstDay = dayNumber(departure.move);
  const fits = ({ move, likeness }: Side) =>
    move.mc !== departure.move.mc && likeness >= least && mayBePair(likeness, departure.likeness);
  for (let day = firstDay; day <= firstDay + MAX_DAYS_IN_TRANSIT; day++) {
    const arrivals = byDay.get(day) ?? [];
    const index = arrivals.findIndex(fits);
    if (index >= 0) return arrivals.splice(index, 1)[0]?.move;
  }
  return undefined;
}

/** The transaction keys of both sides of every pair: the same amount at two banks, by `mayBePair`. */
export function matchOwnTransfers(rows: readonly Move[], companyNames: readonly string[]): Set<string> {
  const likenessOf = likenessTest(companyNames);
  const all = rows.map((move): Side => ({ move, likeness: move.isWithOwnBank ? 2 : likenessOf(move.party) }));
  const sides = all.filter(({ move, likeness }) => mayBeOwn(likeness, Boolean(move.hasPaper)));

  const arrivals = new Map<string, Map<number, Side[]>>();
  for (const side of sides) {
    if (side.move.direction !== 'in') continue;
    const byDay = getOrCreate(arrivals, amountKey(side.move), () => new Map<number, Side[]>());
    getOrCreate(byDay, dayNumber(side.move), () => []).push(side);
  }

  const keys = new Set<string>();
  const departures = sides
    .filter(({ move }) => move.direction === 'out' && move.cents !== 0)
    .sort((a, b) => compareText(a.move.date, b.move.date));
  // The likeliest come first: a charterer or a supplier may have paid or got the same sum meanwhile.
  for (const least of [2, 1, 0.5, 0]) {
    for (const departure of departures) {
      const { mc, id } = departure.move;
      const byDay = arrivals.get(amountKey(departure.move));
      if (!byDay || departure.likeness < least || keys.has(txnKey(mc, id))) continue;
      const arrival = takeArrival(byDay, departure, least);
      if (arrival) keys.add(txnKey(mc, id)).add(txnKey(arrival.mc, arrival.id));
    }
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

/** The company's banks that hold the account. Some list it without its IBAN, which has its number in it. */
function banksWith(account: unknown, ownNumbers: OwnNumbers): number[] {
  const compact = compactIban(text(account));
  return ownNumbers.flatMap(([number, bank]) => (compact.includes(number) ? bank : []));
}

function numbersOf(mcIds: readonly number[]): OwnNumbers {
  return mcIds.flatMap((id) => [...storedAccountNumbers(id)].map((number) => [number, id] as const));
}

export function isOwnAccount(mcId: number, account: string): boolean {
  return banksWith(account, numbersOf(entityOf(mcId).mcIds)).length > 0;
}

function toMove(row: MoveRow, ownNumbers: OwnNumbers): Move {
  const { partnerName, partnerAccount, narrative, reference }: Facts = record(parseJson(row.data));
  return {
    mc: row.managed_client_id,
    id: row.transfer_id,
    direction: row.direction,
    ...amountOf(row),
    date: row.date,
    party: { partnerName, narrative, reference },
    isWithOwnBank: banksWith(partnerAccount, ownNumbers).some((bank) => bank !== row.managed_client_id),
    hasPaper: row.hasPaper === 1,
  };
}

/** Only an amount that also went the other way can be half of a pair, so the other rows are never read. */
function* readMoves(mcIds: number[], first: string | null, last: string | null): Steps<Move[]> {
  const amountsGoing = (direction: Move['direction']) =>
    sql<AmountRow & { rowid: number }>(`
      SELECT rowid, amount, currency FROM bank_transactions
      WHERE managed_client_id IN (${placeholders(mcIds)}) AND direction = ? AND date BETWEEN ? AND ?
        AND ${MAY_BE_OWN}
    `).iterate(...mcIds, direction, first ?? '', last ?? OPEN_END);
  const found: Move[] = [];
  try {
    // Banks go on calling a renamed company by its old name, and some call it by a short one.
    const ownNumbers = numbersOf(mcIds);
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
      SELECT managed_client_id, transfer_id, direction, amount, currency, date, data, ${HAS_PAPER} AS hasPaper
      FROM bank_transactions AS txn
      WHERE rowid IN (SELECT value FROM json_each(?))${hasLeftSql(mcIds)}`;
    for (const rowids of chunk([...matching, departures].flat(), ROWS_PER_STEP)) {
      const rows = sql<MoveRow>(query).all(JSON.stringify(rowids));
      found.push(...rows.map((row) => toMove(row, ownNumbers)));
      yield;
    }
  } catch (error) {
    log.warn(`[entity] mc=${mcIds[0]}: own transfers not read — ${errorText(error, 200)}`);
    return [];
  }
  // The order decides between equal candidates, so it has to be the same on every device.
  return found.sort((a, b) => compareText(a.id, b.id));
}

/** What its banks may call the company, and whether there are several here. */
export function holderOf(mcId: number): { holder: string[]; hasSeveralBanks: boolean } {
  const { primaryId, mcIds } = entityOf(mcId);
  const { legal_name = '', label = '' } = get(primaryId) ?? {};
  return { holder: [legal_name ?? '', label.replace(/ · .*$/s, '')], hasSeveralBanks: mcIds.length > 1 };
}

/** `crossBankOwnTransfers` for a pass that runs `fromSnapshot`. */
export function* ownTransferSteps(mcId: number, from?: string | null, to?: string | null): Steps<Set<string>> {
  const { mcIds } = entityOf(mcId);
  if (mcIds.length < 2) return new Set();
  const moves = yield* readMoves(mcIds, paddedBound(from, -MAX_DAYS_IN_TRANSIT), paddedBound(to, MAX_DAYS_IN_TRANSIT));
  return matchOwnTransfers(moves, holderOf(mcId).holder);
}

/** The company's own transfers in the period, which is widened so that a pair across either end is found. */
export function crossBankOwnTransfers(mcId: number, from?: string | null, to?: string | null): Set<string> {
  return atOnce(ownTransferSteps(mcId, from, to));
}
