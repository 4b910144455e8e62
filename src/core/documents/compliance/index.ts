/** Keeps the documentation status of every transaction current. A status that a person set is left alone. */

import { emit } from '#bridge/events';
import { backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { atOnce, eachInSteps, inTurns, type Steps } from '#core/base/steps';
import type { TransactionRow } from '#core/ledger/transactions';
import { entityMcIds, primaryOf } from '#core/store/companies';
import { databaseNow, fromSnapshot, sql, transaction } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { ownTransferSteps } from '#core/store/own-transfers';
import { OF_EU_INVOICES } from '#core/vat/fiscal-validity';
import { lookupVatCountry, VAT_CURRENCIES } from '#core/vat/law/countries';
import { vatCountryOf } from '#core/vat/law/territories';
import { SerialQueues } from '#shared/async';
import type { ComplianceStatus } from '#shared/bank-records';
import type { Cancel } from '#shared/clock';
import { chunk, getOrCreate, sumBy } from '#shared/collections';
import { txnKey } from '#shared/txn-key';
import { parseJson, records, text, texts, trimmedOrNull } from '#shared/values';
import { type PaidSum, totalAsPaid } from '../as-paid';
import { setLinksChangedListener } from '../links/notices';
import { type VerdictColumns, verdictOfRow } from '../links/verdict';
import type { DocumentRow, LinkRow } from '../rows';
import { advancePayments } from './advances';
import { type Case, type Cover, decide, isOverAllocated, TXN_FACTS, type TxnFacts } from './decide';
import { applyMarks, markPayment } from './marks';
import {
  buildOwnFundsCtx,
  compactAccount,
  knownAccountsMark,
  listOwnCounterparties,
  type OwnCounterparty,
  type OwnCounterpartyEntry,
} from './own-funds';
import { getTxnCompliance, type TxnCompliance } from './reports';

const RECOMPUTE_DELAY_MS = 500;
const ROWS_PER_STEP = 1000;

type CoverRow = VerdictColumns &
  PaidSum &
  Pick<LinkRow, 'transfer_id' | 'invoice_id' | 'role' | 'allocated_amount' | 'verify_status'> &
  Pick<DocumentRow, 'fiscal_flags' | 'ai_discrepancies' | 'supplier_country'> & { merchant_country: string | null };

type JudgedRow = Case['row'] &
  Pick<TransactionRow, 'transfer_id' | 'compliance_status' | 'compliance_detail'> & {
    rowid: number;
    facts: string | null;
  };

type Change = [status: ComplianceStatus, detail: string, rowid: number, transferId: string];

const state = perRun(() => ({
  /** The waiting recomputation of each company, by its primary managed client. */
  timers: new Map<number, Cancel>(),
  queues: new SerialQueues<number>(),
  /** A mark of each bank's latest run at once. */
  runsAtOnce: new Map<number, symbol>(),
  knownAccounts: '',
}));

export function installCompliance(): void {
  state().knownAccounts = knownAccountsMark();
  setLinksChangedListener(scheduleComplianceRecompute);
}

function findOverAllocatedInvoices(mcId: number): Set<number> {
  const documents = sql<{ id: number; total: number; allocated: number }>(`
    SELECT doc.id, doc.total, sum(abs(link.allocated_amount)) AS allocated
    FROM document_links AS link JOIN parsed_invoices AS doc ON doc.id = link.invoice_id
    WHERE link.managed_client_id = ? AND link.status = 'active'
      AND link.allocated_amount IS NOT NULL AND doc.total IS NOT NULL
      AND (link.allocated_currency = doc.currency) IS NOT FALSE
    GROUP BY doc.id
  `).all(mcId);
  return new Set(documents.filter(({ allocated, total }) => isOverAllocated(allocated, total)).map(({ id }) => id));
}

const isOutsideVat = (country: string | null) => Boolean(country) && !lookupVatCountry(vatCountryOf(country));

/**
 * Shops in Antigua or Florida have no VAT number, and nobody gets their sales tax back. So their slips need not be VAT invoices. Of one
 * that the crew has sent by phone only the bank and the currency tell where it is from.
 */
function isFromOutsideVat(row: CoverRow): boolean {
  const { supplier_country, merchant_country, currency } = row;
  const isOutside = supplier_country
    ? isOutsideVat(supplier_country)
    : isOutsideVat(merchant_country) || (currency && !VAT_CURRENCIES.has(currency));
  if (!isOutside || !row.fiscal_verdict) return false;
  return texts(parseJson(row.fiscal_flags)).every((flag) => OF_EU_INVOICES.has(flag));
}

function* loadActiveLinks(mcId: number): Steps<Map<string, Cover[]>> {
  const overAllocated = findOverAllocatedInvoices(mcId);
  const rows = sql<CoverRow>(`
    SELECT link.transfer_id, link.invoice_id, link.role, link.allocated_amount, link.verify_status,
      doc.total, doc.document_type, doc.fiscal_valid, doc.fiscal_verdict, doc.fiscal_flags,
      doc.supplier_vat_id, doc.invoice_number, doc.vat_claim_status, doc.ai_discrepancies, doc.currency,
      doc.supplier_country, txn.amount AS paid, txn.currency AS paid_in, txn.date AS paid_on,
      CASE WHEN doc.supplier_country IS NULL AND json_valid(txn.data) THEN txn.data ->> 'merchantCountry' END AS merchant_country
    FROM document_links AS link JOIN parsed_invoices AS doc ON doc.id = link.invoice_id
    LEFT JOIN bank_transactions AS txn USING (managed_client_id, transfer_id)
    WHERE link.managed_client_id = ? AND link.status = 'active'
  `).iterate(mcId);
  const byTransfer = new Map<string, Cover[]>();
  yield* eachInSteps(rows, ROWS_PER_STEP, (row) => {
    getOrCreate(byTransfer, row.transfer_id, () => []).push({
      role: row.role,
      allocated: row.allocated_amount,
      total: totalAsPaid(row) ?? row.total,
      verdict: isFromOutsideVat(row) ? 'valid' : verdictOfRow(row, row.fiscal_flags),
      failed: row.verify_status === 'failed' || overAllocated.has(row.invoice_id),
      hasHighDiscrepancy: records(parseJson(row.ai_discrepancies)).some(({ severity }) => severity === 'high'),
    });
  });
  return byTransfer;
}

/** The database picks them out of the record, as a JSON list in the order of `TXN_FACTS`. Parsing it whole costs far more. */
function txnFactsOf(json: string): TxnFacts {
  const [partnerName, merchant, partnerAccount, sameProfile, type, typeLabel, narrative, reference, state, fee] =
    JSON.parse(json);
  return { partnerName, merchant, partnerAccount, sameProfile, type, typeLabel, narrative, reference, state, fee };
}

/** Decides every transaction of one bank, and answers those that came out differently. */
function* findChanges(mcId: number): Steps<Change[]> {
  const own = buildOwnFundsCtx(mcId);
  const covers = yield* loadActiveLinks(mcId);
  const ownBankTransfers = yield* ownTransferSteps(mcId);
  const advances = advancePayments(mcId, ownBankTransfers);
  const paths = TXN_FACTS.map((name) => `'$.${name}'`);
  // By row id the table is read in its own order, in which it is also quickest to write.
  const rows = sql<JudgedRow>(`
    SELECT rowid AS rowid, transfer_id, amount, direction, wallet_kind, category, category_source,
      compliance_status, compliance_detail, CASE WHEN json_valid(data) THEN json_extract(data, ${paths.join(', ')}) END AS facts
    FROM bank_transactions
    WHERE rowid IN (SELECT rowid FROM bank_transactions WHERE managed_client_id = ?) AND compliance_source IS NOT 'manual'
  `);
  const changes: Change[] = [];
  yield* eachInSteps(rows.iterate(mcId), ROWS_PER_STEP, (row) => {
    const facts: Case = {
      row,
      txn: row.facts === null ? null : txnFactsOf(row.facts),
      covers: covers.get(row.transfer_id) ?? [],
      isOwnBankTransfer: ownBankTransfers.has(txnKey(mcId, row.transfer_id)),
      isAdvance: advances.has(txnKey(mcId, row.transfer_id)),
    };
    const { status, detail } = decide(facts, own);
    const json = JSON.stringify(detail);
    if (status !== row.compliance_status || json !== row.compliance_detail) {
      changes.push([status, json, row.rowid, row.transfer_id]);
    }
  });
  return changes;
}

/** A row that has gone since it was decided, or was set by hand, is left alone. */
function* storeChanges(mcId: number, changes: Change[], isOvertaken = () => false): Steps<number> {
  const store = `
    UPDATE bank_transactions
    SET compliance_computed_at = ?, compliance_source = 'auto', compliance_status = ?, compliance_detail = ?
    WHERE rowid = ? AND transfer_id = ? AND compliance_source IS NOT 'manual'
  `;
  const at = databaseNow();
  let written = 0;
  try {
    for (const slice of chunk(changes, ROWS_PER_STEP)) {
      if (isOvertaken()) break;
      written += transaction(() => sumBy(slice, (change) => sql(store).run(at, ...change).changes));
      yield;
    }
  } finally {
    // Whoever recomputes first has to say so: a scheduled run after it finds nothing left to report.
    if (written > 0) emit('complianceChanged', mcId);
  }
  return written;
}

/** Recomputes one bank at once, and answers how many statuses changed. */
export function recomputeCompliance(mcId: number): number {
  applyMarks(mcId);
  const written = atOnce(storeChanges(mcId, atOnce(findChanges(mcId))));
  state().runsAtOnce.set(mcId, Symbol());
  return written;
}

/** For the background, one run of a bank after the other. What a run at once has overtaken is not stored. */
export function recomputeComplianceInTurns(mcId: number): Promise<void> {
  const { queues, runsAtOnce } = state();
  return queues.run(mcId, async () => {
    if (applyMarks(mcId) > 0) emit('complianceChanged', mcId);
    const before = runsAtOnce.get(mcId);
    const changes = await inTurns(fromSnapshot(findChanges(mcId)));
    await inTurns(storeChanges(mcId, changes, () => runsAtOnce.get(mcId) !== before));
  });
}

/** One company's accounts exempt the others' transfers with it, and a new device reads its companies in any order. */
function followNewAccounts(primaryId: number): void {
  const mark = knownAccountsMark();
  if (mark === state().knownAccounts) return;
  state().knownAccounts = mark;
  for (const { id } of managed.list()) if (primaryOf(id) !== primaryId) scheduleComplianceRecompute(id);
}

async function recomputeCompany(primaryId: number): Promise<void> {
  state().timers.delete(primaryId);
  followNewAccounts(primaryId);
  for (const mcId of entityMcIds(primaryId)) {
    await recomputeComplianceInTurns(mcId).catch((error: unknown) => log.error('[compliance] recompute failed', error));
  }
}

/** Recomputes the whole company once the requests for it have paused. */
export function scheduleComplianceRecompute(mcId: number): void {
  const primaryId = primaryOf(mcId);
  state().timers.get(primaryId)?.();
  const timer = backgroundAfter(RECOMPUTE_DELAY_MS, '[compliance] recompute', () => recomputeCompany(primaryId));
  state().timers.set(primaryId, timer);
}

/** Sets a status by hand or, without one, hands the transaction back to the rules. */
export function setComplianceOverride(
  mcId: number,
  transferId: string,
  status: ComplianceStatus | null,
): TxnCompliance {
  const isHere = sql('SELECT 1 FROM bank_transactions WHERE managed_client_id = ? AND transfer_id = ?');
  if (status && !isHere.get(mcId, transferId)) {
    throw new Error('This payment is not on this Mac, so its status was not changed.');
  }
  markPayment(mcId, transferId, status);
  if (status) applyMarks(mcId);
  else recomputeCompliance(mcId);
  emit('complianceChanged', mcId);
  return getTxnCompliance(mcId, transferId);
}

/** An entry with neither a name nor an account is not stored. */
export function addOwnCounterparty(mcId: number, entry: OwnCounterpartyEntry): OwnCounterparty[] {
  const namePattern = trimmedOrNull(entry.namePattern);
  const iban = compactAccount(entry.iban) || null;
  if (namePattern || iban) {
    sql(`
      INSERT INTO own_counterparties (managed_client_id, kind, name_pattern, iban, label, notes)
      VALUES (?, ?, ?, ?, ?, ?)
    `).run(mcId, text(entry.kind) || 'owner', namePattern, iban, text(entry.label) || null, text(entry.notes) || null);
    scheduleComplianceRecompute(mcId);
  }
  return listOwnCounterparties(mcId);
}

export function removeOwnCounterparty(mcId: number, id: number): OwnCounterparty[] {
  sql('DELETE FROM own_counterparties WHERE managed_client_id = ? AND id = ?').run(mcId, id);
  scheduleComplianceRecompute(mcId);
  return listOwnCounterparties(mcId);
}
