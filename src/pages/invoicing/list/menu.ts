/** The kinds of invoice that the company may make. */
import { card, p, span } from '#pages/kit/screens/nodes';
import type { InvoiceKind, InvoiceList, InvoiceOrder } from '#shared/invoicing/records';
import { joinPresent } from '#shared/text';
import { canIssue, type InvoiceContext, type InvoiceNode } from '../context';
import { iw } from '../words/fill';
import { menuOf } from '../words/invoice';

/**
 * Builds the card from which a new invoice is started. menuOf works out the kinds from the
 * company's kind and the menu in the list, and canIssue then picks the form: options that carry a
 * "new" act, or plain lines with the manager's name for a person who may only look. The note under
 * the options comes from this record, keyed by the company's kind.
 */
const MENU_NOTES: Record<InvoiceKind, string> = {
  supplier: 'The menu follows the company: a supplier never sees APA top-up or Owner charter.',
  vessel:
    'The menu follows the company kind. From an order addressed to you is for suppliers, so a vessel does not see it.',
  shore: iw('new.menu_shore_note'),
};

export function menuCard(
  ctx: InvoiceContext,
  list: InvoiceList | null,
  title: string,
  orders: readonly InvoiceOrder[] | null,
): InvoiceNode {
  const kinds = menuOf(ctx.kind, list?.menu);
  if (!canIssue(ctx)) {
    const { issuer } = ctx;
    const who = issuer ? `${issuer}, manager,` : 'The manager';
    return card(joinPresent(['New invoices · issued by the manager', issuer], ' '), [
      p(`${who} issues the yacht’s invoices. The menu follows the company kind; you see what each one makes.`, 'note'),
      ...kinds.map((kind): InvoiceNode => p([span(kind.title, 'nm'), ' ', span(kind.sub, 'cd')])),
    ]);
  }
  // Null orders leave this undefined, so orders that were not read do not mark the option. An
  // empty array gives true, as does one where each order is invoiced.
  const hasNoOrder = orders?.every(({ invoiced }) => invoiced);
  const options = kinds.map((kind): InvoiceNode => {
    const off = kind.type === 'order' && hasNoOrder ? iw('orders.empty') : null;
    return { k: 'opt', title: kind.title, sub: kind.sub, act: { a: 'new', type: kind.type }, off };
  });
  return card(title, [...options, p(MENU_NOTES[ctx.kind], 'note')]);
}
