/** Small pieces that several invoice screens draw. */
import { chip, link } from '#pages/kit/screens/nodes';
import type { InvoiceCharter, SalesInvoice } from '#shared/invoicing/records';
import type { InvoiceNode, InvoiceNodes } from './context';
import { iw } from './words/fill';
import { stateTone, stateWord } from './words/invoice';

export function stateChip({ state }: Pick<SalesInvoice, 'state'>) {
  return chip(stateWord(state), stateTone(state));
}

/** A client on the service, whose invoices land in its To Pay. */
export function linkedChip() {
  return chip(iw('list.linked'), 'ok');
}

/** A row of facts, left out where there is nothing to say. */
export function fact(k: string, v: InvoiceNode | InvoiceNodes | null | undefined) {
  return v ? { k, v } : null;
}

/** Opens the charter, or all of them where it is not known. */
export function charterLink(words: string, charter: InvoiceCharter | null): InvoiceNode {
  return link(words, charter ? { a: 'apa', period: charter.period } : { a: 'trips' });
}
