/** A new invoice: the kinds that the company may make, beside the form of the chosen one. */
import { card, link, p, type Screen } from '#pages/kit/screens/nodes';
import type { InvoiceFormData } from '#shared/invoicing/records';
import { isKeyOf } from '#shared/values';
import { crumbsOf, footWords, type InvoiceContext, type InvoiceNode, type InvoicesAct, statusWords } from '../context';
import { iw } from '../words/fill';
import { kindLabel, menuOf } from '../words/invoice';
import { billsForm } from './bills';
import type { InvoiceFormState } from './form';
import { manualForm } from './manual';
import { ownerForm } from './owner-charter';

/**
 * Only the kinds whose form differs from the manual one. A type without an entry gets
 * `manualForm`, so a new kind needs an entry here and its own checks in `formOff`, or the screen
 * and the checks will disagree.
 */
const FORMS = { bills: billsForm, owner_charter: ownerForm };

const SHORE_NOTE =
  'A management company invoices from its own bills or by hand; APA top-up and Owner charter belong to a vessel, From an order addressed to you to a supplier.';

/**
 * Picks the form by type and lays it out under the card of kinds. A null `side` puts everything in
 * one column; an array, even an empty one, gives a grid. The manual form is the plain case, so its
 * title is left out of the crumbs.
 */
export function newScreen(ctx: InvoiceContext, form: InvoiceFormState, data: InvoiceFormData): Screen<InvoicesAct> {
  const { type } = form;
  const title = iw(`new.${type}`);
  const { main, side } = (isKeyOf(type, FORMS) ? FORMS[type] : manualForm)(ctx, form, data);
  const kinds = kindsCard(ctx, type);
  return {
    crumbs: crumbsOf(ctx, 'New invoice', ...(type === 'manual' ? [] : [title])),
    title: 'New invoice',
    chips: [title, iw('list.draft_unnumbered')],
    actions: [link('‹ Invoices', { a: 'back' })],
    status: statusWords(ctx),
    body: side ? [{ k: 'grid', main: [kinds, ...main], side }] : [kinds, ...main],
    foot: footWords(ctx),
  };
}

/**
 * Offers the kinds that `menuOf` lists for this sort of company and marks the current one. "order"
 * leads to the orders instead of opening a form, because such an invoice starts from an existing
 * order.
 */
function kindsCard({ company, kind }: InvoiceContext, current: string): InvoiceNode {
  const cols = menuOf(kind).map(({ type, title, sub }): InvoiceNode[] => {
    const act: InvoicesAct = type === 'order' ? { a: 'orders' } : { a: 'new', type };
    return [{ k: 'opt', title, sub, on: type === current, act }];
  });
  return card(`${company} · ${kindLabel(kind)}`, [{ k: 'cols', cols }, kind === 'shore' && p(SHORE_NOTE, 'note')]);
}
