/** Transactions become statement rows: joined with their documents, marked, and put in order. */
import { type Likeness, likenessTest, mayBeOwn, mayBePair } from '#core/store/own-transfers';
import { getOrCreate, minBy } from '#shared/collections';
import { DAY_MS, dayStart } from '#shared/days';
import { compactIban } from '#shared/iban';
import { roundMoney, toCents, toMinor } from '#shared/money';
import { categoryParts, isOwnMove } from '#shared/spending';
import { compareText, joinPresent } from '#shared/text';
import { text } from '#shared/values';
import type { StatementData, StatementRequest, StatementRow, StatementTransaction } from './records';
import { absoluteAmount, byCurrency, currencyOf, isCompany, txnRef } from './vocabulary';

/** Money in and money out, both without sign. */
export interface Flow {
  in: number;
  out: number;
}

export interface OwnMovements extends Flow {
  /** How many rows, neutral ones included. */
  n: number;
}

export function enrichRow(data: StatementData, txn: StatementTransaction, key: string): StatementRow {
  const lookUp = <Value>(map?: ReadonlyMap<string, Value>) => (key ? map?.get(key) : undefined);
  const links = lookUp(data.linksByTransfer) ?? [];
  const attached = links.filter((link) => link.link_type !== 'crm_invoice');
  return {
    txn,
    links,
    invoiceNumber: links.find((link) => link.link_type === 'crm_invoice')?.crm_invoice_number ?? null,
    attachments: joinPresent(attached.map((link) => link.display_name)),
    capabilityUrl: lookUp(data.capabilityUrlByTransfer) ?? null,
    docs: lookUp(data.docsByTransfer) ?? [],
    parts: lookUp(data.partsByTransfer) ?? [{ category: txn.category || 'Other', amount: absoluteAmount(txn) }],
    internal: false,
    kept: lookUp(data.returned) ?? null,
    compliance: lookUp(data.complianceByTransfer) ?? null,
  };
}

interface Leg {
  row: StatementRow;
  place: number;
  day: number;
  wallet: string;
  money: string;
  likeness: Likeness;
}

/** Whether the other party is the holder, by name or by one of the statement's own accounts. */
function holderTest({ accountHolder, accounts }: StatementRequest): (txn: StatementTransaction) => Likeness {
  const likenessOf = likenessTest([text(accountHolder?.name), text(accountHolder?.companyName)]);
  const numbers = new Set((accounts ?? []).flatMap(({ number, iban }) => [number, iban]).map(compactIban));
  numbers.delete('');
  return (txn) => (numbers.has(compactIban(txn.partnerAccount)) ? 2 : likenessOf(txn));
}

function unmarkedLegs(rows: readonly StatementRow[], request: StatementRequest): Leg[] {
  const likenessOf = holderTest(request);
  return rows.flatMap((row, place) => {
    const { txn } = row;
    const day = dayStart(text(txn.date)) / DAY_MS;
    const likeness = likenessOf(txn);
    const hasPaper = row.docs.some(({ role }) => role !== 'payment_proof');
    // A pair is a guess, and whoever has filed one of its sides knows better.
    const isGuessable = !row.internal && txn.categorySource !== 'manual' && mayBeOwn(likeness, hasPaper);
    if (!isGuessable || Number.isNaN(day)) return [];
    const wallet = [txn.walletKind, txn.walletLabel || txn.accountName].join('|');
    // What moved between two banks is known already.
    const money = [txn.bankMc, txn.currency, toCents(absoluteAmount(txn))].join('|');
    return { row, place, day, wallet, money, likeness };
  });
}

/**
 * Money that leaves one wallet and reaches another within a day, where one side names the holder: two strangers may pay
 * and be paid the same sum. Each payment out takes the first arrival that fits.
 */
function markPairs(legs: readonly Leg[]): void {
  const arrivals = new Map<string, Leg[]>();
  for (const leg of legs) {
    if (leg.row.txn.direction === 'in') getOrCreate(arrivals, `${leg.money}|${leg.day}`, () => []).push(leg);
  }
  for (const out of legs) {
    if (out.row.txn.direction !== 'out') continue;
    const fits = (leg: Leg) => !leg.row.internal && leg.wallet !== out.wallet && mayBePair(leg.likeness, out.likeness);
    const nearby = [-1, 0, 1].flatMap((days) => arrivals.get(`${out.money}|${out.day + days}`)?.find(fits) ?? []);
    const arrival = minBy(nearby, (leg) => leg.place);
    if (!arrival) continue;
    arrival.row.internal = true;
    out.row.internal = true;
  }
}

export function markInternalMovements(
  rows: readonly StatementRow[],
  ownBankKeys: readonly string[] | undefined,
  request: StatementRequest,
): void {
  const betweenBanks = new Set(ownBankKeys);
  for (const row of rows) {
    row.internal = isOwnMove({ ...row.txn, crossBank: betweenBanks.has(txnRef(request, row.txn)) });
  }
  markPairs(unmarkedLegs(rows, request));
}

function newestFirst({ txn: left }: StatementRow, { txn: right }: StatementRow): number {
  return compareText(right.date ?? '', left.date ?? '') || compareText(right.time ?? '', left.time ?? '');
}

/** Rows of the same minute keep the request's order, so that one request always gives one fingerprint. */
export function statementRows(request: StatementRequest, data: StatementData): StatementRow[] {
  const rows = request.transactions.map((txn) => enrichRow(data, txn, txnRef(request, txn)));
  markInternalMovements(rows, isCompany(request) ? data.ownTransfers : undefined, request);
  return rows.sort(newestFirst);
}

/** The rows must be of one currency. */
export function flowOf(rows: readonly { txn: StatementTransaction }[]): Flow {
  const flow = { in: 0, out: 0 };
  for (const { txn } of rows) {
    if (txn.direction === 'in' || txn.direction === 'out') flow[txn.direction] += absoluteAmount(txn);
  }
  return flow;
}

export function ownRows(rows: readonly StatementRow[]): StatementRow[] {
  return rows.filter((row) => row.internal);
}

export function externalRows(rows: readonly StatementRow[]): StatementRow[] {
  return rows.filter((row) => !row.internal);
}

function ofAmount(row: StatementRow, amount: number): StatementRow {
  const { txn } = row;
  const { currency = null } = txn;
  const split = row.parts.map((part) => ({ category: part.category, cents: toMinor(part.amount, currency) }));
  const parts = categoryParts({ category: 'Other', categorySource: null, amount, currency }, split);
  return { ...row, txn: { ...txn, amount }, parts };
}

/** What is income or spending: no movement between own accounts, and of a payment that came back only what the banks kept. */
export function countedRows(rows: readonly StatementRow[]): StatementRow[] {
  return externalRows(rows).flatMap((row) => {
    if (row.kept === null) return row;
    return row.kept > 0 ? ofAmount(row, row.kept) : [];
  });
}

/** What that leaves out of the payments that came back, and of the rows by which they did. */
export function returnedRows(rows: readonly StatementRow[]): StatementRow[] {
  return externalRows(rows).flatMap((row) =>
    row.kept === null ? [] : ofAmount(row, roundMoney(absoluteAmount(row.txn) - row.kept, row.txn.currency)),
  );
}

export function internalTotals(rows: readonly StatementRow[]): Map<string, OwnMovements> {
  const groups = byCurrency(ownRows(rows), (row) => currencyOf(row.txn));
  return new Map(groups.map(([currency, own]) => [currency, { ...flowOf(own), n: own.length }]));
}
