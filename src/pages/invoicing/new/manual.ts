/** An invoice by hand, line by line. */
import { card, chip, kv, link, p } from '#pages/kit/screens/nodes';
import type { InvoiceFormData } from '#shared/invoicing/records';
import type { InvoiceContext, InvoiceNode, InvoiceNodes } from '../context';
import { numberAfter } from '../derived-facts';
import { fact } from '../marks';
import { iw } from '../words/fill';
import {
  clientField,
  currencyField,
  dueField,
  type FormNodes,
  field,
  fields,
  formFoot,
  issueField,
  schemeWords,
  taxOptions,
} from './fields';
import type { FormLine, InvoiceFormState } from './form';

/**
 * Draws the form for invoices typed line by line. It is also what `newScreen` uses for a type
 * without a form of its own, just as `formOff` falls back to the manual checks. The null side
 * gives it the whole width, which the five fields of each line need.
 */
export function manualForm(ctx: InvoiceContext, form: InvoiceFormState, data: InvoiceFormData): FormNodes {
  const hint =
    ctx.kind === 'supplier'
      ? 'A Cadrelane client, or paste a Tolvik UID: a Tolvik UID links the client and the invoice lands in its To Pay.'
      : 'A Tolvik UID links the client: the invoice then lands in its To Pay.';
  // "Remove" is offered only while there is more than one line, so this screen gives no way to
  // delete the last one.
  const lines = form.lines.flatMap((line, index) => lineFields(line, index, form.lines.length > 1, data));
  const main: InvoiceNode = card(
    ['By hand ', chip(iw('list.draft_unnumbered'), 'line')],
    [
      kv([fact('Next number', data.next ?? '—')]),
      p(numberingNote(ctx, data.next), 'note'),
      fields(...clientField(form, data, hint), currencyField(form, data), issueField(form), dueField(form)),
      ...lines,
      link('Add a line', { a: 'add-line' }),
      field('Note', 'note', { t: 'textarea', value: form.note }),
      ...formFoot(ctx, form, data),
    ],
  );
  return { main: [main], side: null };
}

/**
 * Says where the number will come from. A supplier gets a fixed sentence. Others are told the next
 * number and the one after it: with "AUR-0008" next, the draft holds that until it is issued, then
 * "AUR-0009" follows. If no following number can be worked out, the general wording is used. The
 * scheme sentence goes in front only when `schemeWords` has one.
 */
function numberingNote({ kind, company }: InvoiceContext, next: string | null): string {
  const scheme = schemeWords(company, next);
  const after = numberAfter(next);
  const then = after && `${next} until that draft is issued, then ${after}. Numbers come from Tolvik.`;
  const given = kind === 'supplier' ? 'Tolvik gives the number when the draft is created.' : then;
  return `${scheme && `${scheme}. `}${given || iw('numbering.from_tolvik')}`;
}

/**
 * Draws one line's inputs with the text as typed, so a price that cannot be read stays visible for
 * correction. The price has two meanings: with a quantity of one, or none, it is sent as the whole
 * amount, and otherwise as the price of a unit.
 */
function lineFields(line: FormLine, index: number, isRemovable: boolean, data: InvoiceFormData): InvoiceNodes {
  // Gives paths such as `line.0.qty`. Typing the key as `keyof FormLine` makes a misspelt or
  // renamed field a compile error. The index is the line's current position, so it shifts when an
  // earlier line is removed.
  const named = (key: keyof FormLine) => `line.${index}.${key}`;
  const note = { t: 'text', value: line.note, placeholder: 'Exempt, art. 148(a)' } as const;
  const heading: InvoiceNode = p(
    [`Line ${index + 1} `, isRemovable && link('Remove', { a: 'remove-line', line: index })],
    'lbl',
  );
  return [
    heading,
    fields(
      field('Name', named('name'), { t: 'text', value: line.name }),
      field('Qty', named('qty'), { t: 'qty', value: line.qty }),
      field('Unit price or amount', named('price'), { t: 'money', value: line.price }),
      field('Tax', named('tax'), { t: 'select', value: line.tax, options: taxOptions(data) }),
      field('Exemption note', named('note'), note, 'A 0% line needs its exemption note (2921).'),
    ),
  ];
}
