/**
 * One ledger from up to three sources, in order of trust: the statements, the activity feed where Wise refused those,
 * and the list of transfers for whatever is still missing.
 */

import { log } from '#core/base/log';
import { storedRecordOf } from '#core/ledger/transactions';
import { sql } from '#core/store/db';
import { type BankTransaction, hasComeBack } from '#shared/bank-records';
import { now } from '#shared/clock';
import { unique, uniqueBy } from '#shared/collections';
import { addDays, MINUTE_MS } from '#shared/days';
import { errorCode } from '#shared/errors';
import { compareText } from '#shared/text';
import { type JsonRecord, record, text } from '#shared/values';
import { bankStatusOf, hasBankCode, listed, WebbankError } from '../../errors';
import { mapActivities } from '../activity';
import { readActivities } from '../activity/feed';
import { momentsOf, type Period, type WiseApi } from '../api';
import type { WiseBalances } from '../balances';
import { type Balance, balanceForCurrency } from '../balances/balance';
import { profileId } from '../secrets';
import { type ActivitiesReport, type RefreshReport, readLogLine, type StatementsReport } from './report';
import { mapPendingTransfer, mapStatementLine, paidTransferId, transferReference } from './rows';
import { DEAD_TRANSFER_STATUSES, PENDING_TRANSFER_STATUSES, type WiseTransfers } from './transfers';

const STATEMENT_MAX_DAYS = 400;
const QUIET_LOG_MS = 5 * MINUTE_MS;
const UNSETTLED_STATUSES = [...PENDING_TRANSFER_STATUSES, ...DEAD_TRANSFER_STATUSES];

/** One read under way. Each source adds its rows. */
interface Reading {
  mcId: number;
  profile: number;
  period: Period;
  balances: Balance[];
  rows: BankTransaction[];
  statementBalanceIds: Set<string>;
}

function chunks({ from, to }: Period): Period[] {
  const windows: Period[] = [];
  for (let start = from; start <= to; start = addDays(start, STATEMENT_MAX_DAYS)) {
    const end = addDays(start, STATEMENT_MAX_DAYS - 1);
    windows.push({ from: start, to: end < to ? end : to });
  }
  return windows;
}

function statementPath(profile: number, { id, currency }: Balance, window: Period): string {
  const [intervalStart, intervalEnd] = momentsOf(window);
  const query = new URLSearchParams({ currency, intervalStart, intervalEnd, type: 'COMPACT' });
  return `/v1/profiles/${profile}/balance-statements/${encodeURIComponent(id)}/statement.json?${query}`;
}

/** Anything but a refusal ends the whole read. */
function statementRefusal(mcId: number, error: unknown): Omit<StatementsReport, 'lines'> {
  const http = bankStatusOf(error);
  const code = errorCode(error);
  if (http === 403) return { read: false, http, code, sca: hasBankCode(error, 'SCA_REQUIRED', 'SCA_REJECTED') };
  const answer = http === null ? 'no answer' : `HTTP ${http}${code ? ` (${code})` : ''}`;
  log.warn(`[wise] mc=${mcId} statement: ${answer} — the read stops here`);
  throw error;
}

/** The feed and the list of transfers do not say which balance moved. */
function isGuess({ raw }: BankTransaction): boolean {
  return raw.source === 'activity' || raw.provisional === true;
}

/** What is stored of the same movement, under its own balance or another. A refund is another movement. */
function storedMovement({ mcId, balances }: Reading, row: BankTransaction): BankTransaction | undefined {
  const ids = unique([row.id, ...balances.map(({ id }) => `${id}:${row.bankReference}`)]).values();
  const isSame = (txn: BankTransaction | null) =>
    txn !== null && !txn.sameProfile && (txn.direction === row.direction || txn.direction === 'neutral');
  return ids.map((id) => storedRecordOf(mcId, String(id))).find(isSame) ?? undefined;
}

/** A payment that is stored beside its refund. The list of transfers says that it never left, and the refund would be income. */
function paidBesideRefund({ mcId }: Reading, { id, direction, state, raw }: BankTransaction): BankTransaction | null {
  if (direction !== 'neutral' || !hasComeBack(state)) return null;
  const payment = storedRecordOf(mcId, String(id));
  const refund = sql('SELECT 1 FROM bank_transactions WHERE managed_client_id = ? AND transfer_id BETWEEN ? AND ?');
  const isBeside = payment?.direction === 'out' && refund.get(mcId, `${id}:refund:`, `${id}:refund;`);
  return isBeside ? { ...payment, raw: { ...raw, transferStatus: raw.status } } : null;
}

/**
 * A movement that a guess had stored under another balance keeps its id, and so counts once. What a statement said of it
 * stands against a later guess. The list of transfers has a payment that came back as one that never left. So what gives it back
 * counts only where the payment is read as well.
 */
function underStoredIds(reading: Reading): BankTransaction[] {
  const paid = new Set(reading.rows.map(({ direction, bankReference }) => direction === 'out' && bankReference));
  return reading.rows.map((row) => {
    const payment = paidBesideRefund(reading, row);
    if (payment) return payment;
    const stored = row.sameProfile ? undefined : storedMovement(reading, row);
    if (!stored) return row;
    if (row.direction === 'in' && hasComeBack(stored.state) && !paid.has(row.bankReference)) return stored;
    const isElsewhere = stored.id !== row.id || stored.currency !== row.currency;
    return isElsewhere && isGuess(row) && stored.state !== 'PENDING' ? stored : { ...row, id: stored.id };
  });
}

/** A refund may carry the reference of its payment, and would then take that row's id and its place in the ledger. */
function withRefundsApart(mcId: number, rows: BankTransaction[]): BankTransaction[] {
  const debits = new Set(rows.filter(({ direction }) => direction === 'out').map(({ id }) => id));
  const isRefund = ({ id, direction }: BankTransaction) =>
    direction === 'in' && (debits.has(id) || storedRecordOf(mcId, String(id))?.direction === 'out');
  // One payment may be refunded in several parts, some of them alike. The first keeps its id when another follows.
  const idOf = ({ id, date, amount }: BankTransaction) => `${id}:refund:${date}:${amount}`;
  const refunds = rows.filter(isRefund).toSorted((one, other) => compareText(one.time ?? '', other.time ?? ''));
  // The statement and the feed may both tell of one.
  const alike = Map.groupBy(refunds, (row) => `${isGuess(row)} ${idOf(row)}`);
  const ids = new Map(
    [...alike.values()].flatMap((same) =>
      same.map((row, index) => [row, index === 0 ? idOf(row) : `${idOf(row)}:${index + 1}`] as const),
    ),
  );
  return rows.map((row) => ({ ...row, id: ids.get(row) ?? row.id }));
}

export class WiseLedger {
  readonly #refreshReport = new Map<number, RefreshReport>();
  readonly #lastLogged = new Map<number, { line: string; at: number }>();
  readonly #api: WiseApi;
  readonly #balances: WiseBalances;
  readonly #transfers: WiseTransfers;

  constructor(api: WiseApi, balances: WiseBalances, transfers: WiseTransfers) {
    this.#api = api;
    this.#balances = balances;
    this.#transfers = transfers;
  }

  reset(mcId: number): void {
    this.#refreshReport.delete(mcId);
    this.#lastLogged.delete(mcId);
  }

  lastRefresh(mcId: number): RefreshReport | null {
    return this.#refreshReport.get(mcId) ?? null;
  }

  async fetchTransactions(mcId: number, period: Period): Promise<BankTransaction[]> {
    const profile = profileId(mcId);
    const { balances } = await this.#balances.index(mcId);
    const reading: Reading = { mcId, profile, period, balances, rows: [], statementBalanceIds: new Set() };

    const statements = await this.#addStatements(reading);
    const statuses = statements.read ? UNSETTLED_STATUSES : undefined;
    const { transfers, http, ok } = await this.#transfers.listTransfers(mcId, profile, period, statuses);
    const activities = statements.read ? null : await this.#addActivities(reading, transfers);
    await this.#addTransfers(reading, transfers);

    // After a switch these rows are another holder's, and must not reach the ledger.
    if (profileId(mcId) !== profile)
      throw new WebbankError('The Wise profile changed during the read — refresh again.', 409);
    const report = { ...period, statements, activities, transfers: { http, ok, count: transfers.length } };
    this.#refreshReport.set(mcId, report);
    this.#logRead(mcId, report);
    return uniqueBy(withRefundsApart(mcId, underStoredIds(reading)), ({ id }) => id);
  }

  async #addStatements(reading: Reading): Promise<StatementsReport> {
    const { mcId, profile, period, balances } = reading;
    const report: StatementsReport = { read: true, http: null, sca: false, code: null, lines: 0 };
    try {
      for (const balance of balances) {
        for (const window of chunks(period)) {
          const { status, body } = await this.#api.getWithStatus(mcId, statementPath(profile, balance, window));
          const lines = listed(record(body).transactions, 'Wise');
          report.http = status;
          report.lines += lines.length;
          await this.#addLines(reading, balance, lines);
        }
        reading.statementBalanceIds.add(balance.id);
      }
      return report;
    } catch (error) {
      return { ...report, ...statementRefusal(mcId, error) };
    }
  }

  async #addLines({ mcId, rows }: Reading, balance: Balance, lines: JsonRecord[]): Promise<void> {
    for (const line of lines) {
      const transferId = paidTransferId(line);
      const recipient = transferId ? await this.#transfers.recipientForTransfer(mcId, transferId) : null;
      rows.push(mapStatementLine(line, balance, recipient));
    }
  }

  async #addActivities(reading: Reading, transfers: JsonRecord[]): Promise<ActivitiesReport> {
    const { list, ...feed } = await readActivities(this.#api, reading.mcId, reading.profile, reading.period);
    const listedTransferIds = new Set(transfers.map(({ id }) => text(id)));
    const { rows, ...counts } = mapActivities(list, { ...reading, listedTransferIds });
    reading.rows.push(...rows);
    return { ...feed, ...counts, lines: list.length, rows: rows.length };
  }

  /**
   * The list does not say which balance paid, so a transfer that any balance's statement has adds no row. But it tells
   * whether the money has arrived, or came back, of which a statement's line says nothing.
   */
  async #addTransfers({ mcId, balances, rows }: Reading, transfers: JsonRecord[]): Promise<void> {
    const byReference = Map.groupBy(rows, ({ bankReference }) => bankReference);
    for (const transfer of transfers) {
      const balance = balanceForCurrency(balances, text(transfer.sourceCurrency));
      const known = byReference.get(transferReference(transfer));
      for (const row of known ?? []) row.raw.transferStatus = transfer.status;
      if (!balance || known) continue;
      rows.push(mapPendingTransfer(transfer, balance, await this.#transfers.recipient(mcId, transfer)));
    }
  }

  #logRead(mcId: number, report: RefreshReport): void {
    const line = readLogLine(mcId, report);
    const last = this.#lastLogged.get(mcId);
    if (last?.line === line && now() - last.at < QUIET_LOG_MS) return;
    this.#lastLogged.set(mcId, { line, at: now() });
    log.info(line);
    const unknownTypes = report.activities?.unknownTypes.join(', ');
    if (unknownTypes) log.warn(`[wise] mc=${mcId} activity kinds this version does not read yet: ${unknownTypes}`);
  }
}
