/*
 * Turns a payment and the line's handlers into the entries of its menu, with the copy entries
 * last, behind a separator.
 */
import { cashRowAction } from '#pages/cash/book/bank-rows';
import { copyAndTell } from '#pages/kit/copy-button';
import type { MenuEntry } from '#pages/kit/menu';
import type { StoredTransaction } from '#shared/bank-records';
import type { HeadActions } from './head';
import { transferIdOf } from './words';

interface RowHandlers extends HeadActions {
  detailsOpen: boolean;
  toggleDetails(): Promise<void>;
}

export function rowMenuEntries(txn: StoredTransaction, handlers: RowHandlers): MenuEntry[] {
  const copyable = {
    'bank reference': txn.bankReference,
    'transaction id': transferIdOf(txn),
    'counterparty account': txn.partnerAccount,
  };
  // An empty or missing value yields an empty list, which flatMap drops, so a payment with only an
  // id offers just “Copy transaction id”. With nothing to copy, the separator is left out too.
  const copies = Object.entries(copyable).flatMap(([what, value]) =>
    value ? { label: `Copy ${what}`, onSelect: () => copyAndTell(what, value) } : [],
  );
  return [
    { label: handlers.detailsOpen ? 'Hide details' : 'Show details', onSelect: handlers.toggleDetails },
    { label: 'Documents…', onSelect: handlers.showDocuments },
    { label: 'Change category…', onSelect: handlers.changeCategory },
    cashRowAction(txn),
    copies.length > 0 && 'separator',
    ...copies,
  ];
}
