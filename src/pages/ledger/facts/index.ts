/** What the ledger and the wallet strip say about the company on screen. */
import { bankState, complianceMap, rowKey } from '#pages/bank/state';
import { bridge } from '#pages/kit/bridge';
import { keyValues } from '#pages/kit/key-values';
import type { StoredTransaction } from '#shared/bank-records';
import { type LineVat, lineVatOf } from './line-vat';
import { factsBlock, factsPane } from './lines';
import { txnPanes } from './panes';

let standardVat: Awaited<ReturnType<typeof bridge.vatStandardRates>> = { rates: {}, names: {} };

/** Until the rates are in, no VAT is estimated. */
export async function loadVatRates(): Promise<void> {
  standardVat = await bridge.vatStandardRates().catch(() => standardVat);
}

export function vatCountryNames(): Readonly<Record<string, string>> {
  return standardVat.names;
}

export function resolveLineVat(txn: StoredTransaction): LineVat {
  const key = rowKey(txn);
  const documents = bankState.vatByTransfer.get(key);
  return lineVatOf(txn, { status: complianceMap.get(key), documents, rates: standardVat.rates });
}

/** Null when nothing is known of the transaction. */
export function buildTxnDetailInfo(txn: StoredTransaction, feeKnown: boolean): HTMLElement | null {
  const panes = txnPanes(txn, feeKnown).map(({ label, facts }) => factsPane(label, keyValues(facts)));
  return panes.length > 0 ? factsBlock(panes) : null;
}
