/** Which invoices the list shows. */
import type { InvoicesAnswer, SalesInvoice } from '#shared/invoicing/records';
import type { InvoiceContext, InvoiceNode } from '../context';
import { iw } from '../words/fill';
import { stateWord } from '../words/invoice';

/** The order of the groups. */
export const STATES = ['draft', 'sent', 'partial', 'overdue', 'paid', 'canceled'];

export interface ListData extends Pick<InvoicesAnswer, 'list' | 'details' | 'orders' | 'error'> {
  /** "all" or a state. */
  filter: string;
  selected: number | null;
}

/** Sent and part paid invoices both wait for money. */
export function filterOf(items: readonly SalesInvoice[], filter: string): SalesInvoice[] {
  if (filter === 'all') return [...items];
  return items.filter(({ state }) => state === filter || (filter === 'sent' && state === 'partial'));
}

export function tabs({ filter }: ListData, items: readonly SalesInvoice[]): InvoiceNode {
  const present = new Set([filter, ...items.map(({ state }) => state)]);
  const states = STATES.filter((state) => present.has(state)).map((state) => {
    const s = iw('list.tab_count', { state: stateWord(state), n: filterOf(items, state).length });
    return { s, on: state === filter, act: { a: 'filter', state } as const };
  });
  const all = { s: iw('list.all'), on: filter === 'all', act: { a: 'filter', state: 'all' } as const };
  return { k: 'seg', label: 'Show invoices', items: [all, ...states] };
}

/** Said where the service has more invoices than were read now, be it because a later page failed. */
export function leftOutWords({ list }: ListData): string | null {
  return list?.cursor
    ? 'Not all could be read just now: in the lists and sums here, older invoices are as last read or missing.'
    : null;
}

export function emptyNote({ company }: InvoiceContext): string {
  return iw('list.empty_sub', { company });
}
