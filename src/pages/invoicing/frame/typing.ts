/** What the person types, taken into the view that asked for it. */
import { isOneOf } from '#shared/values';
import type { InvoiceSheet } from '../detail/sheets';
import { emptyLine, type InvoiceFormState } from '../new/form';
import type { View } from './state';

const PAYMENT_FIELDS = ['amount', 'paid_on', 'method', 'reference'] as const;
const FORM_FIELDS = ['client', 'uid', 'currency', 'issue', 'dueDays', 'note', 'period', 'amount'] as const;
const LINE_FIELD = /^line\.(\d{1,3})\.(name|qty|price|tax|note)$/;
const LINE_KEYS = ['name', 'qty', 'price', 'tax', 'note'] as const;
/** What the button below depends on as they are typed. */
const WATCHED = ['uid', 'amount'];

/** Answers whether the screen has to be drawn again. */
export function takeInput(view: View, name: string, value: string | boolean, final: boolean): boolean {
  if (view.v === 'detail' && view.sheet) return intoSheet(view.sheet, name, value);
  if (view.v !== 'new') return false;
  return intoForm(view.form, name, String(value)) || final || WATCHED.includes(name);
}

function intoSheet(sheet: InvoiceSheet, name: string, value: string | boolean): true {
  if (sheet.kind === 'payment' && isOneOf(name, PAYMENT_FIELDS)) {
    sheet.form[name] = String(value);
    sheet.error = null;
  }
  if (sheet.kind === 'cancel' && name === 'reason') sheet.reason = String(value);
  if (sheet.kind === 'send' && name === 'notify') sheet.notify = value === true;
  return true;
}

/** Answers whether it was a field of a line. */
function intoForm(form: InvoiceFormState, name: string, value: string): boolean {
  const [, place, key] = LINE_FIELD.exec(name) ?? [];
  if (isOneOf(key, LINE_KEYS)) {
    while (form.lines.length <= Number(place)) form.lines.push(emptyLine());
    const line = form.lines[Number(place)];
    if (line) line[key] = value;
    return true;
  }
  if (isOneOf(name, FORM_FIELDS)) form[name] = value;
  return false;
}
