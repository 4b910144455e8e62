/** What each row of the ledger shows of its documents, notes and VAT, and the count of it in the Account drawer. */

import { controls, showText } from '#pages/bank/frame/markup';
import {
  bankState,
  banksInView,
  complianceMap,
  inScopeId,
  noteCountMap,
  primaryDocMap,
  rowHeadRepaint,
  vatAnswerMap,
} from '#pages/bank/state';
import { bridge } from '#pages/kit/bridge';
import { coalesced } from '#pages/kit/lifetime';
import { getOrCreate } from '#shared/collections';
import { beginRead } from './read-span';
import { documentationWords } from './words';

/** A pass over the documents reports a change many times a second. */
const mapReads = new Map<number, () => Promise<void>>();

/**
 * Each bank keeps one coalesced reader for good. A new wrapper on every call would have no earlier
 * call to merge with.
 */
export function refreshComplianceMap(mcId: number): Promise<void> {
  return getOrCreate(mapReads, mcId, () => coalesced(() => readMaps(mcId)))();
}

export async function refreshComplianceMaps(): Promise<void> {
  await Promise.all(bankState.scope.ids.map(refreshComplianceMap));
}

/**
 * Without the statuses nothing is replaced and the old maps stay. A failure of the labels, notes
 * or VAT answers empties just that map. The scope is checked after the wait, as the bank may have
 * left it meanwhile.
 */
async function readMaps(mcId: number): Promise<void> {
  // Also records the day for `uncoveredBanks`, before any answer has arrived.
  const since = beginRead(mcId);
  const [statuses, labels, notes, vatAnswers] = await Promise.all([
    bridge.complianceSummaries(mcId, since).catch(() => null),
    bridge.complianceDocLabels(mcId, since).catch(() => ({})),
    bridge.notesCounts(mcId).catch(() => ({})),
    bridge.vatLineAnswers(mcId, since).catch(() => ({})),
  ]);
  if (!statuses || !inScopeId(mcId)) return;
  repaintChangedRows(() => {
    complianceMap.set(mcId, statuses);
    primaryDocMap.set(mcId, labels);
    noteCountMap.set(mcId, notes);
    vatAnswerMap.set(mcId, vatAnswers);
  });
  void updateComplianceHeader();
}

/**
 * A failed read gives null rather than an empty object, so the counts already shown are kept.
 */
export async function refreshNoteCounts(mcId: number): Promise<void> {
  const notes = await bridge.notesCounts(mcId).catch(() => null);
  if (notes && inScopeId(mcId)) repaintChangedRows(() => noteCountMap.set(mcId, notes));
}

function rowsOnScreen(): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>('#txn-list .txn-row[data-txn-key]')];
}

/**
 * Compared as text, because a new read brings new objects even where their content is the same.
 */
function factsOf({ dataset: { txnKey: key = '' } }: HTMLElement): string {
  return JSON.stringify([complianceMap, primaryDocMap, noteCountMap, vatAnswerMap].map((map) => map.get(key)));
}

/**
 * `change` must write the maps synchronously: the rows are compared as soon as it returns. Only
 * rows whose facts differ are repainted, and a row without a registered repaint is passed over.
 */
function repaintChangedRows(change: () => void): void {
  const before = new Map(rowsOnScreen().map((row) => [row, factsOf(row)]));
  change();
  for (const [row, facts] of before) {
    if (factsOf(row) !== facts) rowHeadRepaint.get(row)?.();
  }
}

/**
 * A bank that fails counts as null and is left out of the sum.
 */
export async function updateComplianceHeader(): Promise<void> {
  const { scope } = bankState;
  const summaries = await Promise.all(banksInView().map((id) => bridge.complianceSummary(id).catch(() => null)));
  // Compared by identity: an answer that arrives after the scope was replaced must not overwrite
  // the line of the new one.
  if (scope !== bankState.scope) return;
  showText(
    controls().complianceLine,
    documentationWords(summaries),
    'Documentation status — click for the full report',
  );
}
