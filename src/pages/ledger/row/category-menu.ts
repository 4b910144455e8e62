/*
 * Lets the user pick a category for a ledger row or hand the choice back to the classifier. A
 * choice is stored through the bridge first; its answer is then written into the transactions held
 * in memory, and the row is repainted from them. Clearing a pick also sends a signal once the row
 * shows that it is waiting.
 */
import { bankSignals } from '#pages/bank/signals';
import { bankState, rowHeadRepaint, rowKey, rowMc } from '#pages/bank/state';
import { bridge } from '#pages/kit/bridge';
import { openMenu } from '#pages/kit/menu';
import type { StoredTransaction } from '#shared/bank-records';
import { CATEGORIES } from '#shared/categories';
import { text } from '#shared/values';

/** Opens from the category chip of a ledger row. */
export function openCategoryMenu(anchor: HTMLElement, txn: StoredTransaction): void {
  const transferId = text(txn.id);
  // Without an id the choice could not be stored, so no menu opens.
  if (!transferId) return;

  async function choose(wanted: string | null): Promise<void> {
    // What is shown afterwards is the stored answer and not the wish, which matters when null was
    // sent to clear the pick.
    const category = await bridge.bankSetCategory(rowMc(txn), transferId, wanted);
    // The ledger may have been read again while the menu was open.
    const key = rowKey(txn);
    // Both the transaction the menu was opened for and any newer copy with the same key are
    // updated, so the repaint finds the new category whichever of them it reads.
    for (const held of [txn, ...bankState.loadedTxns.filter((other) => rowKey(other) === key)]) {
      held.category = category;
      held.categorySource = wanted === null ? null : 'manual';
    }
    // The key is escaped because it goes into a quoted attribute selector. The row may be gone by
    // now, and then only the data changes.
    const line = document.querySelector(`.txn-row[data-txn-key="${CSS.escape(key)}"]`);
    if (line) rowHeadRepaint.get(line)?.();
    if (wanted !== null) return;
    // Comes after the repaint, which could otherwise draw over this text. The waiting words appear
    // only when the answer holds no category.
    line?.querySelector('.cat-chip > span')?.replaceChildren(category ?? 'Categorizing…');
    await bankSignals().categoryCleared();
  }

  // Ticked only when the category has a source other than a manual pick; a transaction with no
  // source yet leaves it unticked.
  const auto = {
    label: 'Auto (classifier)',
    title: 'Clear the manual pick and let the classifier decide',
    checked: Boolean(txn.categorySource) && txn.categorySource !== 'manual',
    onSelect: () => choose(null),
  };
  const categories = CATEGORIES.map((name) => ({
    label: name,
    checked: name === txn.category,
    onSelect: () => choose(name),
  }));
  openMenu(anchor, [{ heading: 'Category' }, ...categories, 'separator', auto], { label: 'Category' });
}
