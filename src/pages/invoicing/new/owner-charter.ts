/** An invoice to the owner, for their own weeks aboard. */
import { card, kv, p } from '#pages/kit/screens/nodes';
import type { InvoiceFormData } from '#shared/invoicing/records';
import { plural } from '#shared/text';
import type { InvoiceContext, InvoiceNode } from '../context';
import { fact } from '../marks';
import { iw } from '../words/fill';
import {
  currencyField,
  dueField,
  type FormNodes,
  field,
  fields,
  formFoot,
  issueField,
  spanDays,
  taxOptions,
} from './fields';
import type { InvoiceFormState } from './form';

/**
 * Draws the owner form. Owner, period and tax come from different places: the owner from the data,
 * the period from `form.period`, and the rate from the first of the form's lines, the only one
 * used here. The "To" and "Line" inputs are read-only and just display; `createBodyOf` works from
 * the state and the data, not from them.
 */
export function ownerForm(ctx: InvoiceContext, form: InvoiceFormState, data: InvoiceFormData): FormNodes {
  const { company } = ctx;
  const { owner, periods, error } = data;
  // A period that has left the list, perhaps invoiced in the meantime, is not found. The line's
  // text is then empty, and `formOff` asks for a period again.
  const chosen = periods.find(({ qzid }) => qzid === form.period);
  // Each option's value is the period's `qzid`, which is sent as the source. A period from
  // 2026-10-03 to 2026-10-09 without a name reads "Owner trip 3–9 Oct 2026", followed by its
  // nights.
  const options = periods.map(({ qzid, name, starts_on, ends_on, nights }) => {
    const label = `${name || 'Owner trip'} ${spanDays(starts_on, ends_on)} · ${plural(nights, 'night')}`;
    return [qzid, label] as const;
  });
  const linked = 'Linked by his Tolvik UID: once sent it lands in his To Pay.';
  const asClient = 'The owner, as a client of the company.';
  // After a failed read nobody knows what there is.
  const unknown = error ? asClient : `${asClient} He is none yet: invoice him by hand, with his Tolvik UID.`;
  const noTrips = 'No owner trip waits to be invoiced. They are added in the apps.';
  const line = chosen ? `Owner charter ${spanDays(chosen.starts_on, chosen.ends_on)}` : '';
  // The hint under the period appears only when the list was read and is empty; with periods to
  // choose from, or after an error, there is none. The tax input is named `line.0.tax` so that it
  // edits the same state as a manual line and `formOff` can check it there.
  const main: InvoiceNode = card('Owner charter', [
    p(`${company} → ${owner?.name ?? 'the owner'}`, 'sub'),
    kv([fact('Next number', data.next ?? '—')]),
    p(iw('numbering.from_tolvik'), 'note'),
    fields(
      field('To', 'to', { t: 'text', value: owner?.name ?? '', readonly: true }, owner ? linked : unknown),
      currencyField(form, data),
      issueField(form),
      dueField(form),
    ),
    field(
      'Owner-use period',
      'period',
      { t: 'select', value: form.period, options: [['', 'Choose a period'], ...options] },
      periods.length > 0 || error ? undefined : noTrips,
    ),
    p('Line 1 · one line per owner-use period', 'lbl'),
    fields(
      field('Line', 'line', { t: 'text', value: line, readonly: true }),
      field('Amount', 'amount', { t: 'money', value: form.amount }, 'Entered by the manager'),
      field('Tax', 'line.0.tax', { t: 'select', value: form.lines[0]?.tax ?? '', options: taxOptions(data) }),
    ),
    ...formFoot(ctx, form, data),
  ]);
  // Repeats the parties from the data alone, so it stays the same while the form is being filled
  // in. Without an owner the name falls back to a dash.
  const who: InvoiceNode = card('Who', [
    kv([fact('From', `${company} · vessel`), fact('To', owner?.name ?? '—'), fact('Tolvik UID', owner?.tolvik_uid)]),
    p('An owner charter invoices the owner for his own use of the yacht. The amount is the manager’s to set.', 'note'),
  ]);
  return { main: [main], side: [who] };
}
