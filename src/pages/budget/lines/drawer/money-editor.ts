/** Sets a line's yearly figure, or the quantities and rates that drive it. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import type { Content } from '#pages/kit/el';
import { amountInput, field, onEnterKey, select } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import type { DriverComponent, LineBody } from '#shared/budget/plan/records';
import type { ReportLine } from '#shared/budget/report/records';
import { joinPresent } from '#shared/text';
import { refusalOfAmount } from '#shared/typed-amount';
import { isKeyOf } from '#shared/values';
import { formatCount, plainHundredths, trimmedNumber } from '#shared/written-money';
import { saveComponents } from '../../draft/driver-save';
import { typedMoney, typedPrice, typedQuantity } from '../../draft/typed';
import type { YearContext } from '../../frame/context';
import { bodyOf } from '../../frame/plan-lines';
import { note } from '../../parts/text';
import { aLitre, screenMoney0, screenMoney2 } from '../../words/money';
import { driverKeyWords } from '../../words/projection';
import { editable } from '../edit-rules';
import { NOT_SET, saved, sayAndReload, typedIn } from '../saving';
import { box } from './boxes/box';

/**
 * `yearlyEditor` reads the choice back by its index in this list, so the options of the select
 * must keep this order.
 */
const SPREADS = [
  { value: 'annual_spread', label: 'By the plan’s month curve' },
  { value: 'monthly_fixed', label: 'The same every month' },
] as const;

/** The methods whose figures come from the line's own months. */
const OWN_MONTHS = {
  dated: 'Dated items: their months are kept; a new yearly figure is spread over them by the plan’s curve.',
  monthly: 'Entered month by month.',
};

/** Fields on one line with their button, which Enter in any of them presses. */
function fieldsRow(fields: HTMLElement[], action: HTMLButtonElement): HTMLElement {
  // Enter clicks the button and does not call the handler itself, so the key and the mouse take
  // one path, and a disabled button stops both.
  for (const input of fields.flatMap((each) => [...each.querySelectorAll('input')])) {
    onEnterKey(input, () => action.click());
    // Only typing fires `input`. A value put in by code leaves the field without the mark, so the
    // mark tells a figure that was typed from one that was drawn.
    input.addEventListener('input', () => input.setAttribute(NOT_SET, ''));
  }
  return row({ align: 'end', class: 'b2-money-row' }, fields, action);
}

/** Saves a change of the line as the person has seen it. After a refusal, that is how it stands by then. */
function lineSaver(ctx: YearContext, { qzid }: ReportLine, body: LineBody) {
  // Each saver holds its own copy, and it outlives a single press: every further try from the same
  // row or editor starts from what the last one left here.
  let opened = body;
  return async (save: (opened: LineBody) => Parameters<typeof saved>[0]): Promise<boolean> => {
    // The request is built anew on each try, because `opened` may have changed since the last one.
    if (await saved(save(opened))) return true;
    // The context is read only after the refusal has come back. Where it has no body for the line,
    // the last known one stays, so the next try still has something to send.
    opened = bodyOf(ctx, qzid) ?? opened;
    return false;
  };
}

/**
 * Draws one component of a driver line. The component's place in the list is all that ties the row
 * to its record, so two components with the same key stay apart, and the list must be drawn in its
 * stored order.
 */
function componentRow(
  ctx: YearContext,
  line: ReportLine,
  body: LineBody,
  component: DriverComponent,
  place: number,
): HTMLElement {
  const save = lineSaver(ctx, line, body);
  // The factor is held in thousandths, so a missing one counts as 1000, that is, a factor of one.
  const { key, sub, unit, factor_milli = 1000 } = component;
  const ccy = ctx.ccy();
  const counted = key ? driverKeyWords(key) : '';
  const quantity = amountInput({ value: String(component.qty), label: 'Quantity' });
  const rate = amountInput({ value: plainHundredths(component.rate_minor), label: 'Rate' });
  async function set(): Promise<void> {
    // Null means that a field could not be read as a figure. The test is for null and not for
    // falsy, since a quantity or rate of 0 is a valid entry.
    const [qty, rate_minor] = [typedQuantity(typedIn(quantity)), typedPrice(typedIn(rate), unit, ccy)];
    if (qty === null || rate_minor === null) {
      return toast(refusalOfAmount('Whole quantities and a rate of zero or more', rate.value));
    }
    // The new list is made from the body that the saver hands in, not from the one this row was
    // drawn with. A second try after a refusal therefore keeps what has changed in the other
    // components, and the spread keeps this component's key, unit and factor.
    const isSaved = await save((opened) => {
      const components = opened.driver?.components ?? [];
      const changed = components.map((each, index) => (index === place ? { ...each, qty, rate_minor } : each));
      return saveComponents(ctx, line.qzid, changed, opened);
    });
    if (!isSaved) return;
    // A component without a key has an empty `counted`, which `joinPresent` drops, so no stray
    // space is left before the multiplication sign.
    await sayAndReload(
      ctx,
      `${line.name}: ${joinPresent([formatCount(qty), counted], ' ')} × ${screenMoney2(rate_minor, ccy)}`,
    );
  }
  // `||` and not `??`, because `counted` is an empty string when there is no key. For litres the
  // second label also carries the hourly use: a factor of 180_000 reads "180 L/h".
  const fields = [
    field(joinPresent([counted || 'quantity', sub && `(${sub})`], ' '), quantity),
    field(unit === 'L' ? `${aLitre(ccy)} · ${factor_milli / 1000} L/h` : 'rate', rate),
  ];
  return fieldsRow(fields, button('Set', { onClick: set }));
}

/** What becomes of a line's own months under a new yearly figure. One just added has no dated items yet. */
export function ownMonthsNote({ method, dated }: Pick<LineBody, 'method' | 'dated'>): string | null {
  // A `dated` line with a null or empty list gives null, and so `yearlyEditor` treats it like a
  // plain line that may choose its spread. A `monthly` line gets its note whatever it holds.
  if (!isKeyOf(method, OWN_MONTHS) || (method === 'dated' && !dated?.length)) return null;
  return OWN_MONTHS[method];
}

/**
 * Takes one of two shapes, and `ownMonths` decides both the fields drawn and the call that saves.
 * The two must agree: a line with its own months is shown no spread, so none may be saved for it.
 */
function yearlyEditor(ctx: YearContext, line: ReportLine, body: LineBody): Content {
  const ccy = ctx.ccy();
  const save = lineSaver(ctx, line, body);
  const ownMonths = ownMonthsNote(body);
  // The field starts in whole units of the currency: 1_234_567 minor units are 12,345.67 and show
  // as 12346.
  const whole = Math.round(body.annual_minor / 100);
  const year = amountInput({ value: String(whole), label: `Yearly budget of ${line.name}` });
  // Undefined for a method that is not among the two spreads, such as `dated` or `monthly`.
  const spreadNow = SPREADS.find(({ value }) => value === body.method)?.value;
  const spread = select(SPREADS, { value: spreadNow, label: 'How it is spread' });
  async function set(): Promise<void> {
    const annual_minor = typedMoney(typedIn(year), ccy);
    if (annual_minor === null) return toast(refusalOfAmount('A yearly figure of zero or more', year.value));
    // With nothing selected the index is -1 and the lookup gives undefined, so the plan's curve is
    // taken.
    const change = { annual_minor, method: SPREADS[spread.selectedIndex]?.value ?? 'annual_spread', source: 'person' };
    // `change` names a spread in every case, even when the select is not on the page. Sent for a
    // line with its own months, it would carry a method that the person never chose, so such a
    // line goes through the call that takes the yearly figure alone.
    const isSaved = await save((opened) =>
      ownMonths
        ? bridge.b0250SetYear(ctx.mcId, ctx.fy, line.qzid, annual_minor, false, opened)
        : bridge.budget2SaveLine(ctx.mcId, ctx.fy, line.qzid, change, opened),
    );
    if (!isSaved) return;
    await sayAndReload(ctx, `${line.name} set to ${screenMoney0(annual_minor, ccy)}`);
  }
  const action = button('Set the budget', { onClick: set });
  if (ownMonths) return [note(ownMonths), fieldsRow([field('A year', year)], action)];
  return fieldsRow([field('A year', year), field('Spread', spread)], action);
}

/**
 * Picks the editor by the method and by whether its details are there. A driver line gets a row
 * for each component, and a share of other lines gets only a sentence, as its figure is not typed.
 * A driver or share that lacks its details falls through to the yearly editor.
 */
function editorOf(ctx: YearContext, line: ReportLine, body: LineBody): Content {
  const { method, driver, pct } = body;
  if (method === 'driver' && driver) {
    return driver.components.map((component, place) => componentRow(ctx, line, body, component, place));
  }
  if (method !== 'pct_of_lines' || !pct) return yearlyEditor(ctx, line, body);
  // The share is in basis points: 1250 divided by 100 reads "12.5%".
  return note(`${trimmedNumber(pct.bp / 100)}% of ${pct.heads.join(', ')} — it follows those lines.`);
}

/** Null on a plan whose money is fixed. */
export function removeButton(ctx: YearContext, { qzid, name }: ReportLine): HTMLButtonElement | null {
  async function remove(): Promise<void> {
    const message = 'Its figures, its rule and its notes go with it.';
    if (!(await confirmSheet({ title: `Remove ${name}?`, message, confirmLabel: 'Remove', danger: true }))) return;
    // Null in the place where `yearlyEditor` sends a change is what asks for the removal.
    if (!(await saved(bridge.budget2SaveLine(ctx.mcId, ctx.fy, qzid, null), 'Not removed'))) return;
    // Cleared before the reload, so that the redrawn page is not told to open a line that is gone.
    ctx.openLine = null;
    await sayAndReload(ctx, `${name} removed from the draft`);
  }
  return editable(ctx) ? button('Remove this line', { kind: 'caution', onClick: remove }) : null;
}

export function moneyEditor(ctx: YearContext, line: ReportLine, body: LineBody): HTMLElement {
  return box('The budget of this line (draft)', editorOf(ctx, line, body));
}
