/** The fields that the forms of a new invoice share. */
import { acts, btn, type FieldInput, p } from '#pages/kit/screens/nodes';
import { uniqueBy } from '#shared/collections';
import { dayParts } from '#shared/days';
import type { InvoiceFormData } from '#shared/invoicing/records';
import { dayAndMonth } from '#shared/written-days';
import {
  canIssue,
  type InvoiceContext,
  type InvoiceNode,
  type InvoiceNodes,
  type InvoicesAct,
  SERVICE_ADDS_UP,
} from '../context';
import { numberAfter, prefixOf } from '../derived-facts';
import { iw } from '../words/fill';
import { currencyOf, formOff, type InvoiceFormState } from './form';

/** What a form draws beside the menu of kinds. */
export interface FormNodes {
  /**
   * Goes under the card of kinds in `newScreen`.
   */
  main: InvoiceNodes;
  /** Null for a form that takes the whole width. */
  side: InvoiceNodes | null;
}

/**
 * `name` says which part of the form state the input edits: a key such as `dueDays`, or a dotted
 * path such as `line.0.tax` for a field of one line. Renaming one here without its counterpart in
 * the state breaks the link between them.
 */
export function field(label: string, name: string, input: FieldInput, hint?: string): InvoiceNode {
  return { k: 'field', label, name, input, hint: [hint] };
}

export function fields(...c: InvoiceNodes): InvoiceNode {
  return { k: 'fields', c };
}

/**
 * Gives one field, or two once "uid" is selected; otherwise the second entry is `false`, so
 * callers spread the result into a list of nodes. The values here are the ones `clientReady` and
 * `clientOf` tell apart: digits for a known client, "uid" for a pasted one, and empty for none.
 */
export function clientField(
  { client, uid }: InvoiceFormState,
  { clients }: InvoiceFormData,
  hint: string,
): InvoiceNodes {
  const known = clients.map(
    ({ id, name, tolvik_uid }) => [String(id), tolvik_uid ? `${name} · linked` : name] as const,
  );
  const options = [['', 'Choose a client'] as const, ...known, ['uid', 'Paste a Tolvik UID…'] as const];
  const pasted = { t: 'text', value: uid, placeholder: 'e8a1c0de-5a17-4c2b-9f3e-2c6b9d1a0e26' } as const;
  return [
    field('Client', 'client', { t: 'select', value: client, options }, hint),
    client === 'uid' && field('Tolvik UID', 'uid', pasted),
  ];
}

/**
 * Shows the result of `currencyOf`, not the raw `form.currency`, because the request uses the same
 * function. With a form at "EUR" and currencies `['USD']`, both the field and the request say USD.
 * With no currencies listed, the value becomes its own single option.
 */
export function currencyField(form: InvoiceFormState, data: InvoiceFormData): InvoiceNode {
  const value = currencyOf(form, data);
  const codes = data.currencies.length > 0 ? data.currencies : [value];
  return field('Currency', 'currency', { t: 'select', value, options: codes.map((code) => [code, code]) });
}

export function issueField({ issue }: InvoiceFormState): InvoiceNode {
  return field('Issue date', 'issue', { t: 'date', value: issue });
}

/**
 * The values are strings of days that `createBodyOf` adds to the issue date; "0" makes the invoice
 * due on the day of issue. "30" must stay among them, since a new form starts with it.
 */
export function dueField({ dueDays }: InvoiceFormState): InvoiceNode {
  const terms = ['30', '14', '7'].map((days) => [days, `${days} days after issue`] as const);
  return field('Due', 'dueDays', { t: 'select', value: dueDays, options: [...terms, ['0', 'On issue']] });
}

/** Each rate once, the highest first. */
export function taxOptions({ taxes }: InvoiceFormData): [value: string, label: string][] {
  // Rates arrive as text, and `Number` turns "5.50" into 5.5, which gives the label "5.5%". Zero
  // rates are dropped because the fixed "0" option below stands for them: it leads to an exemption
  // note instead of a tax id.
  const rated = taxes
    .map(({ id, rate_percent }) => ({ id, rate: Number(rate_percent) }))
    .filter(({ rate }) => rate > 0);
  // Two taxes with the same rate would look identical in the list, so one is kept: of ids 2 and 3,
  // both at 20%, id 2 is offered.
  const rates = uniqueBy(rated, ({ rate }) => rate).sort((a, b) => b.rate - a.rate);
  return [
    ['', 'Choose a rate'],
    ...rates.map(({ id, rate }): [string, string] => [String(id), `${rate}%`]),
    ['0', '0%'],
  ];
}

/** How the company numbers its invoices. */
export function schemeWords(company: string, next: string | null): string {
  // Works out the first number of the series from the next one. "AUR-0128" has the prefix "AUR-";
  // the digits after it become "0000", and the number after "AUR-0000" is "AUR-0001". Only the
  // part behind the prefix is zeroed, which also keeps its width. Without a next number the result
  // is empty, and callers leave the sentence out.
  const prefix = prefixOf(next);
  const first = next && numberAfter(prefix + next.slice(prefix.length).replace(/\d/g, '0'));
  return first ? `${company} numbers its invoices from ${first}` : '';
}

/** "3–9 Oct 2026" or "28 Dec – 3 Jan 2027" */
export function spanDays(from: string, to: string): string {
  if (!from || !to) return '';
  const [start, end] = [dayParts(from), dayParts(to)];
  // The year is compared too, or a span from October to the next October would be shortened as if
  // it lay in one month.
  const isOneMonth = start.month === end.month && start.year === end.year;
  const span = isOneMonth ? `${start.date}–${dayAndMonth(to)}` : `${dayAndMonth(from)} – ${dayAndMonth(to)}`;
  return `${span} ${end.year}`;
}

/** What ends every form. */
export function formFoot(ctx: InvoiceContext, form: InvoiceFormState, data: InvoiceFormData): InvoiceNodes {
  // The role comes before the form's gaps: someone who may not issue is told so, whatever is
  // filled in. `off` is null when the draft can be created; otherwise it holds the reason shown
  // with the button.
  const off = canIssue(ctx) ? formOff(form, data) : 'Your role reads invoices';
  return [
    p(SERVICE_ADDS_UP, 'note'),
    data.error && p(data.error, 'warn'),
    acts<InvoicesAct>([
      btn('Cancel', { a: 'drop' }),
      btn(iw('new.create_draft'), { a: 'create' }, { primary: true, off }),
    ]),
  ];
}
