/** A transfer between two connections managed here is stored twice. The pairing pass finds such twins. */

import { emit } from '#bridge/events';
import { background, backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { inTurns, type Steps } from '#core/base/steps';
import { fetchIssuedInvoices } from '#core/payments/issued-invoices';
import { lite, primaryOf } from '#core/store/companies';
import { fromSnapshot, sql, transaction } from '#core/store/db';
import { SERVICE_NAME } from '#shared/addresses';
import { SerialQueues } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { plural } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { syncPairedDocuments } from './documents';
import { type Movement, matchSides, referenceIn, type TransferSide } from './matching';
import type { InternalTransferRow, PairSides, TransferKind } from './pairs';
import { readSides } from './sides';

export interface PairingCounts {
  /**
   * Movements with a twin, each counted once for its two sides. Those of kind `external` are in
   * `logged` only: two twins, one pending and two external give 2, 1 and 5.
   */
  paired: number;
  pending: number;
  /** Rows written. */
  logged: number;
  /** Pairs whose document is being shared from one side to the other. */
  documented: number;
}

type Stamp = Pick<InternalTransferRow, 'doc_invoice_id' | 'doc_synced_at'>;

/**
 * Requests at 0 and 3 seconds share the pass that starts at 6. One at 7 seconds asks for another
 * at 13, even if the first is still running.
 */
const KICK_DELAY_MS = 6 * SECOND_MS;
const NO_STAMP: Stamp = { doc_invoice_id: null, doc_synced_at: null };

/**
 * `isKicked` tells only that a pass is waiting for its delay, not that one is running. Passes
 * asked for directly ignore it, and the queue keeps them all in order.
 */
const state = perRun(() => ({ isKicked: false, passes: new SerialQueues<null>() }));

/** The documents recorded on the pairs are all that outlives a pass. Each is kept under both its sides. */
function stampsBySide(): Map<string, Stamp> {
  // Keyed by company and transaction, since the rows are deleted and inserted without their ids on
  // every pass. A stamp is thus found again even if its transaction has since got another twin or
  // none.
  const stamps = new Map<string, Stamp>();
  for (const row of sql<InternalTransferRow>(
    'SELECT * FROM internal_transfers WHERE doc_invoice_id IS NOT NULL',
  ).all()) {
    const stamp = { doc_invoice_id: row.doc_invoice_id, doc_synced_at: row.doc_synced_at };
    if (row.out_mc && row.out_transfer_id) stamps.set(txnKey(row.out_mc, row.out_transfer_id), stamp);
    if (row.in_mc && row.in_transfer_id) stamps.set(txnKey(row.in_mc, row.in_transfer_id), stamp);
  }
  return stamps;
}

/**
 * Two banks with the same primary are one company: if 1 and 2 both have primary 1, money between
 * them is `own-bank`, while 1 to 3 with primary 3 is `inter-company`. The check for undefined
 * keeps two connections without a known primary from passing as one company.
 */
function kindOf({ side, twin, matchedBy }: Movement, primaries: Map<number, number>): TransferKind {
  if (!twin) return matchedBy === 'counterparty-account' ? 'pending' : 'external';
  const company = primaries.get(side.mcId);
  return company !== undefined && company === primaries.get(twin.mcId) ? 'own-bank' : 'inter-company';
}

/**
 * A movement with a twin has to come with its outgoing side as `side`, because the incoming branch
 * leaves `out_transfer_id` null. For a pending one the partner is known from the account but its
 * transaction is not: 1 paying 2 gives `out_mc` 1, `in_mc` 2 and a null `in_transfer_id`.
 */
function sidesOf({ side, twin, matchedBy }: Movement): PairSides {
  const otherMc = twin?.mcId ?? (matchedBy === 'counterparty-account' ? side.partnerMc : null);
  return side.direction === 'out'
    ? { out_mc: side.mcId, out_transfer_id: side.transferId, in_mc: otherMc, in_transfer_id: twin?.transferId ?? null }
    : { out_mc: otherMc, out_transfer_id: null, in_mc: side.mcId, in_transfer_id: side.transferId };
}

function rowsOf(movements: Movement[]): Omit<InternalTransferRow, 'id'>[] {
  const primaries = new Map(lite().map(({ id }) => [id, primaryOf(id)]));
  // Has to be read before `store` empties the table, or the recorded documents would be lost.
  const stamps = stampsBySide();
  // Gives null without a twin and undefined without a stamp. Both fall through to the next choice,
  // and at last to `NO_STAMP`.
  const stampOf = (side: TransferSide | null) => side && stamps.get(txnKey(side.mcId, side.transferId));
  return movements.map((movement) => {
    const { side, twin, matchedBy } = movement;
    return {
      kind: kindOf(movement, primaries),
      ...sidesOf(movement),
      amount: side.amount,
      currency: side.currency,
      date: side.date,
      reference: referenceIn(side.narrative) ?? referenceIn(twin?.narrative),
      narrative: side.narrative || twin?.narrative || null,
      matched_by: matchedBy,
      ...(stampOf(side) ?? stampOf(twin) ?? NO_STAMP),
    };
  });
}

async function pullIssuedInvoices(): Promise<void> {
  const { stored } = await fetchIssuedInvoices();
  if (stored > 0) log.info(`[internalTransfers] ${plural(stored, 'invoice')} pulled from ${SERVICE_NAME} and linked`);
}

function store(rows: Omit<InternalTransferRow, 'id'>[]): void {
  // Emptying and refilling are one transaction, so a failing insert brings the former rows back
  // instead of leaving half a table.
  transaction(() => {
    sql('DELETE FROM internal_transfers').run();
    const insert = sql(`
      INSERT INTO internal_transfers (kind, out_mc, out_transfer_id, in_mc, in_transfer_id, amount, currency, date,
        reference, narrative, matched_by, doc_invoice_id, doc_synced_at)
      VALUES (@kind, @out_mc, @out_transfer_id, @in_mc, @in_transfer_id, @amount, @currency, @date,
        @reference, @narrative, @matched_by, @doc_invoice_id, @doc_synced_at)
    `);
    for (const row of rows) insert.run(row);
  });
}

function* pairSides(): Steps<PairingCounts> {
  const movements = matchSides(yield* fromSnapshot(readSides()));
  yield;
  // No yield may come between this and `store`. A share left over from an earlier pass could stamp
  // a pair in the gap, and the rows built before would overwrite it.
  const rows = rowsOf(movements);
  store(rows);
  yield;
  // Reads its pairs from the table, so it has to follow `store`. It counts only pairs with a
  // document at exactly one side, not those whose document was found by its number.
  const documented = yield* syncPairedDocuments();
  emit('internalTransfersChanged');
  // Left to the background, so that neither the answer nor the next pass waits for the fetch.
  background('[internalTransfers] issued invoices', pullIssuedInvoices);
  return {
    paired: movements.filter(({ twin }) => twin).length,
    pending: rows.filter(({ kind }) => kind === 'pending').length,
    logged: rows.length,
    documented,
  };
}

/**
 * Builds the whole table anew, for every company, and starts sharing the pairs' documents. One pass follows the other, so that
 * the last one has read the latest.
 */
export function pairInternalTransfers(): Promise<PairingCounts> {
  return state().passes.run(null, () => inTurns(pairSides()));
}

async function runKicked(): Promise<void> {
  // Lowered before the pass, not after it: what changes while the pass runs may come too late for
  // its reading, and must be able to ask for another. A pass that fails does not block later
  // requests either.
  state().isKicked = false;
  const { logged, paired, documented } = await pairInternalTransfers();
  if (paired > 0 || documented > 0) {
    log.info(`[internalTransfers] ${logged} logged · ${paired} paired · ${documented} documents shared`);
  }
}

/** Asks for a pass in a few seconds. Those who ask meanwhile share it. */
export function kickInternalTransfers(): void {
  if (state().isKicked) return;
  state().isKicked = true;
  backgroundAfter(KICK_DELAY_MS, '[internalTransfers] pairing', runKicked);
}
