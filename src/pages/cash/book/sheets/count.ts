/*
 * Lets a person count a box, by notes and coins where the currency has a list of them and as one
 * typed total otherwise, and shows the difference from the book while they type. The inputs hold
 * the state: `follow` derives the total and the difference from them after each keystroke, and
 * saving derives them once more. The box is read again on opening and whenever the company's cash
 * changes, so the comparison moves with the book while the typed count stays.
 */
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { field, textInput } from '#pages/kit/field';
import { cashMoney } from '#pages/kit/format';
import { coalesced, until } from '#pages/kit/lifetime';
import { toast } from '#pages/kit/toast';
import { currencyDecimals, fromMinor } from '#shared/money';
import { typedMinor } from '#shared/typed-amount';
import { formatNumber } from '#shared/written-money';
import { answerOf } from '../answers';
import { countedWords, countTotal, denominations, denominationWords, differenceWords, filledNotes } from '../counting';
import { type BoxDesk, cashSheet, liveLine, moneyInput, send } from './form';

const STILL_WAITS =
  'The difference of the last count still waits. If that count was wrong, an owner or manager declines it first.';

interface Key {
  denomination: string;
  input: HTMLInputElement;
}

function keypad(keys: readonly Key[], currency: string): HTMLElement {
  const cells = keys.map(({ denomination, input }) =>
    el('label', {}, input, el('span', {}, `× ${denominationWords(denomination, currency)}`)),
  );
  return el('fieldset', { class: 'cb-keypad' }, el('legend', {}, 'Count by note and coin'), cells);
}

export function countSheet(desk: BoxDesk): void {
  const { mcId, book } = desk;
  // Replaced by `readAgain`, so the functions below have to use this variable and not `desk.box`,
  // which stays as it was on opening.
  let { box } = desk;
  const { currency } = box;
  const keys = denominations(currency).map((denomination): Key => {
    const label = `How many of ${denomination}`;
    return { denomination, input: textInput({ label, placeholder: '0', attributes: { inputmode: 'numeric' } }) };
  });
  const hasKeypad = keys.length > 0;
  // With a keypad this field only displays the sum; without one it is the field to type in.
  const total = Object.assign(moneyInput(), { readOnly: hasKeypad });
  const difference = liveLine();
  const inTheBook = el('span');

  const inputs = hasKeypad ? keys.map(({ input }) => input) : [total];
  // Blank fields are no count, while a single typed 0 is one: it says that the box is empty.
  const isUntouched = () => inputs.every(({ value }) => !value.trim());
  const notes = () => filledNotes(Object.fromEntries(keys.map((key) => [key.denomination, key.input.value.trim()])));
  // Two pieces of 50 and three of 0.20 in EUR make 10000 + 60 = 10060 minor units. Null means that
  // something typed is no number of pieces, or no amount.
  const counted = () =>
    hasKeypad ? countTotal(notes(), currency) : typedMinor(total.value, currency, { allowZero: true });
  // Tries each field alone, with a blank one as 0, to find the first that spoils the total. It
  // finds none when the fields are fine one by one and only their sum is too large; the total then
  // takes the error.
  const unreadable = () =>
    keys.find(
      ({ denomination, input }) => countTotal({ [denomination]: input.value.trim() || '0' }, currency) === null,
    );

  // Called for typing and for a newly read balance alike, so both keep the hint and the difference
  // in step.
  function follow(): void {
    fill(inTheBook, `The book says ${cashMoney(box.balanceMinor, currency)}.`);
    const minor = isUntouched() ? null : counted();
    if (hasKeypad)
      total.value = minor === null ? '' : formatNumber(fromMinor(minor, currency), currencyDecimals(currency));
    difference.textContent = minor === null ? '' : differenceWords(minor, box, book.approveOver);
  }
  for (const input of inputs) input.addEventListener('input', follow);

  follow();

  /** Colleagues may book cash while the box is counted. */
  const readAgain = coalesced(async () => {
    const read = await answerOf(bridge.cashBook(mcId));
    // A failed read, or a book without this box, keeps the balance known so far.
    box = (read.ok && read.book.boxes.find(({ id }) => id === box.id)) || box;
    follow();
  });

  const { signal } = cashSheet({
    title: `Count ${box.name}`,
    note: box.pendingApprovals > 0 ? STILL_WAITS : undefined,
    confirmLabel: 'Save the count',
    // Asks for a 0 because an untouched sheet would otherwise pass for an empty box.
    why: () => (isUntouched() ? 'Type the count, 0 if empty' : null),
    body: [hasKeypad && keypad(keys, currency), field(`Counted · ${currency}`, total, { hint: inTheBook }), difference],
    onSubmit(id) {
      const countedMinor = counted();
      if (countedMinor === null) return { error: 'Type what the box holds', field: unreadable()?.input ?? total };
      // The notes leave out blank and zero fields, so an empty box is saved as a total of 0 with
      // no notes.
      const write = bridge.cashCountAdd(mcId, box.id, { id, countedMinor, notes: notes() });
      return send(desk, write, ({ adjust }) => toast(countedWords(adjust)));
    },
  });
  void readAgain();
  // Bound to the sheet's own signal, so the listening ends with the sheet and not with the page.
  until(
    signal,
    bridge.onCashChanged((company) => {
      if (company === mcId) void readAgain();
    }),
  );
}
