/** Money that leaves the box or comes back to it by hand. */

import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import { field, fieldGrid, select, textInput } from '#pages/kit/field';
import { cashMoney } from '#pages/kit/format';
import { toast } from '#pages/kit/toast';
import { CATEGORIES, type Category, FUNDING_CATEGORIES } from '#shared/categories';
import { isDay, localDay } from '#shared/days';
import { hundredthsToMinor } from '#shared/money';
import { NOT_SPENDING, OWN_MOVE_CATEGORIES } from '#shared/spending';
import { joinPresent } from '#shared/text';
import { typedMinor } from '#shared/typed-amount';
import { peopleOf } from '../people';
import { dayLabel, twinOf } from '../words';
import { type BoxDesk, cashSheet, liveLine, moneyInput, send } from './form';

/**
 * Left out of the category choice for a spend; the list below does the same for money back.
 */
const NO_SPENDING: readonly Category[] = [...OWN_MOVE_CATEGORIES, ...FUNDING_CATEGORIES, 'Cash & ATM'];
const NO_PURCHASE: readonly Category[] = [...NOT_SPENDING, 'Cash & ATM'];
const CHOOSE = { value: '', label: 'Choose…' };
const NOBODY = { value: '', label: 'Nobody to pick — ask a manager to add the crew in People' };

const SPEND_NOTE =
  'A receipt a crew member sends as paid with cash lands here on its own — add here what was paid without one.';
/** Otherwise the box would lack the same money twice. */
const BACK_HINT = 'The cash handed back and what was spent of it, since its receipts lower the box by themselves.';

/** Money back lowers what was spent, so it has the category of that. */
function categorySelect(isSpend: boolean): HTMLSelectElement {
  const categories = CATEGORIES.filter((name) => !(isSpend ? NO_SPENDING : NO_PURCHASE).includes(name));
  return select([{ value: '', label: '—' }, ...categories.map((name) => ({ value: name, label: name }))]);
}

/** Shows once there is an order to pay in cash. Choosing one fills an empty "What". */
async function offerOrders(mcId: number, choice: HTMLSelectElement, shown: HTMLElement, what: HTMLInputElement) {
  // Kept by order id, because the change handler needs the name without the amount that the
  // option's label also carries.
  const names = new Map<string, string>();
  // A failed read counts as no orders: the field stays hidden and the sheet works without it.
  for (const { order, number, supplier, left_minor, currency } of await bridge.provCashOrders(mcId).catch(() => [])) {
    const name = joinPresent([number ?? 'An order', supplier?.name]);
    names.set(order, name);
    choice.append(
      el('option', { value: order }, `${name} · ${cashMoney(hundredthsToMinor(left_minor, currency), currency)}`),
    );
  }
  shown.hidden = names.size === 0;
  choice.addEventListener('change', () => {
    // Text already in the field stays. "No order" has no entry in the map, so it leaves an empty
    // field empty.
    if (!what.value.trim()) what.value = names.get(choice.value) ?? '';
  });
}

/**
 * One sheet serves both kinds. The order field and the warning about a second entry belong to a
 * spend alone, and drop out of the grid and the body for money back.
 */
export function spendSheet(desk: BoxDesk, kind: 'expense' | 'refund_in'): void {
  const { mcId, box, moves } = desk;
  const isSpend = kind === 'expense';
  const amount = moneyInput();
  const what = textInput({ placeholder: isSpend ? 'Konzum · provisions' : 'What came back' });
  const date = textInput({ type: 'date', value: localDay() });
  const category = categorySelect(isSpend);
  const order = select([{ value: '', label: 'No order' }]);
  const orderField = field('Order', order, { hint: 'The order this pays, if any', wide: true });
  orderField.hidden = true;
  // Not awaited, so the sheet opens at once and the order field appears when the orders arrive.
  if (isSpend) void offerOrders(mcId, order, orderField, what);

  const fields = fieldGrid(
    2,
    field(`Amount · ${box.currency}`, amount, { wide: true }),
    field('What', what, { wide: true }),
    field('Date', date),
    field('Category', category, { hint: isSpend ? undefined : 'Of what was bought' }),
    isSpend && orderField,
  );
  const doubt = liveLine();
  fields.addEventListener('input', () => {
    const spent = typedMinor(amount.value, box.currency);
    // The book holds spending as negative amounts, so the typed sum is negated before the search,
    // and the null `doc` makes twinOf look for an entry that has a receipt. In a currency with
    // cents, 86.35 typed for 19 October finds a posted expense of -8635 with a receipt, dated from
    // 16 to 22 October. An unreadable amount or day finds nothing and clears the line.
    const twin = spent && isDay(date.value) && twinOf({ amountMinor: -spent, date: date.value, doc: null }, moves);
    doubt.textContent = twin
      ? `“${twin.what}” on ${dayLabel(twin.date)} is in the book already, from its receipt.`
      : '';
  });

  cashSheet({
    title: isSpend ? `Spend from ${box.name}` : 'Money back into the box',
    note: isSpend ? SPEND_NOTE : undefined,
    confirmLabel: isSpend ? 'Spend' : 'Add',
    body: [fields, isSpend && doubt],
    onSubmit(id) {
      const amountMinor = typedMinor(amount.value, box.currency);
      if (amountMinor === null) return { error: 'Type the amount, e.g. 86.35', field: amount };
      // Both days are year-month-day text, which sorts in date order, so a plain comparison is
      // enough.
      if (date.value > localDay()) return { error: 'This day is still to come', field: date };
      // Money back sends an empty order, since its select is neither filled nor shown.
      const details = { date: date.value, what: what.value.trim(), category: category.value, order: order.value };
      return send(desk, bridge.cashMoveAdd(mcId, box.id, { id, kind, amountMinor, ...details }));
    },
  });
}

/**
 * Reads the people before it builds anything: if that fails, a toast gives the reason and no sheet
 * opens.
 */
export async function advanceSheet(desk: BoxDesk, kind: 'advance' | 'advance_back'): Promise<void> {
  const { mcId, box, moves } = desk;
  const isBack = kind === 'advance_back';
  const members = await peopleOf(mcId);
  if (members.error) return toast(members.error, { tone: 'error' });
  // Those aboard come first. The sort is stable, so within each group the order of the answer is
  // kept; it also reorders the array of the answer itself.
  const crewFirst = members.people.sort((one, other) => Number(other.isAboard) - Number(one.isAboard));
  const people = crewFirst.map(({ uid, name }) => ({ value: uid, label: name }));
  // Both "Choose…" and the line for an empty list have an empty value, so the submit stops at its
  // first check until a real person is picked.
  const person = select(people.length > 0 ? [CHOOSE, ...people] : [NOBODY]);
  const amount = moneyInput();
  const what = textInput({ placeholder: isBack ? 'Advance returned' : 'Advance for the shore leave' });
  const doubt = liveLine();
  person.addEventListener('change', () => {
    // Just posted advances count, so one in another state does not show that the person was given
    // money.
    const given = moves.filter((move) => move.kind === 'advance' && move.state === 'posted');
    // An empty `moves` may mean that they could not be read, so it raises no doubt. A box that has
    // moves but no posted advance raises it for whoever is picked.
    const isDoubtful = person.value && moves.length > 0 && given.every((move) => move.person !== person.value);
    // Worked out for both kinds, but the body shows the line just for an advance that came back.
    // It warns and does not block the submit.
    doubt.textContent = isDoubtful ? `${person.selectedOptions[0]?.text} has had no advance from this box.` : '';
  });

  cashSheet({
    title: isBack ? 'An advance came back' : 'Advance to crew',
    confirmLabel: isBack ? 'Add' : 'Give the advance',
    body: [
      field('Crew member', person),
      isBack && doubt,
      field(`Amount · ${box.currency}`, amount, { hint: isBack ? BACK_HINT : undefined }),
      field('What', what),
    ],
    onSubmit(id) {
      if (!person.value) return { error: 'Pick the crew member', field: person };
      const amountMinor = typedMinor(amount.value, box.currency);
      if (amountMinor === null) return { error: 'Type the amount, e.g. 200', field: amount };
      // There is no date here, unlike in a spend, because this sheet does not ask for one.
      const move = { id, kind, amountMinor, person: person.value, what: what.value.trim() };
      return send(desk, bridge.cashMoveAdd(mcId, box.id, move));
    },
  });
}
