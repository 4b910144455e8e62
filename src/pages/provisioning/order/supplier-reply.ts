/** What the supplier changed after the order was sent. */

import type { OrderDetail } from '#core/provisioning/orders/reads';
import { bridge } from '#pages/kit/bridge';
import { toggle } from '#pages/kit/choice';
import { el, flag } from '#pages/kit/el';
import { affixed, amountInput, field, textArea } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { muted, strong } from '#pages/kit/text';
import { type LineEdit, withEdits } from '#shared/provisioning/order/line-edits';
import type { OrderLine } from '#shared/provisioning/records';
import { LONGEST_NOTE } from '#shared/provisioning/vocabulary';
import { joinPresent, joinWords } from '#shared/text';
import { clippedOrNull, isPresent } from '#shared/values';
import { plainHundredths, symbol } from '#shared/written-money';
import type { ProvContext } from '../frame/context';
import { done } from '../kit/answers';
import { p6Sheet } from '../kit/form-sheet';
import { quantityInput } from '../kit/quantity';
import { priceRefusal, qtyWords, typedPrice, unitWord } from '../words/amounts';
import { mostAbove, repliedWords } from './line-words';
import { sum } from './words/context';

/**
 * What the sheet needs of one line: its element to show, its change to send and its complaint.
 * edit() and why() read the inputs anew on each call, so the answer is current when the sheet is
 * submitted.
 */
interface LineReply {
  line: OrderLine;
  element: HTMLElement;
  /** Null while the supplier changes nothing of the line. */
  edit(): LineEdit | null;
  /** What cannot be read, if anything. */
  why(): string | null;
}

/** One line, with its quantity and its price to change. `onEdit` is told of each change. */
function lineReply(page: OrderDetail, line: OrderLine, onEdit: () => void): LineReply {
  const { n, text, qty_milli, unit, price_minor, est_minor } = line;
  const { currency } = page.answer.order;
  // The quantity as typed, beside the order's own in qty_milli. It becomes null when the input has
  // no readable quantity, which edit() skips and why() reports.
  let milli: number | null = qty_milli;
  const quantity = quantityInput({
    label: `Quantity of ${text}`,
    milli: qty_milli,
    onChange(typed) {
      milli = typed;
      onEdit();
    },
  });
  const price = amountInput({
    label: `Price of ${text}`,
    value: isPresent(price_minor) ? plainHundredths(price_minor) : '',
    placeholder: 'price',
    onInput: onEdit,
  });
  // Switching the line off disables both inputs but leaves their values, so switching it on again
  // brings back what was typed.
  const cannot = toggle('Cannot deliver', {
    onChange(isOff) {
      element.toggleAttribute('data-off', isOff);
      quantity.disabled = isOff;
      price.disabled = isOff;
      onEdit();
    },
  });
  const element = el(
    'div',
    { class: 'p6-reply-line', 'data-off': flag(false) },
    el('div', {}, strong(text), el('div', {}, muted(`${qtyWords(qty_milli, unit)} · ${sum(page, est_minor)}`))),
    row({ gap: 1 }, quantity, unit && muted(unitWord(qty_milli, unit))),
    affixed(price, { start: symbol(currency).trim(), end: unit && `/ ${unitWord(1000, unit)}` }),
    cannot,
  );

  // Holds only what differs from the order. A line of 2000 milli set to 1500 with its price
  // untouched gives { n, qty_milli: 1500 }; typing 2000 again gives null.
  function edit(): LineEdit | null {
    // A quantity of 0 means the same as "Cannot deliver", and either one outweighs a changed
    // price.
    if (cannot.input.checked || milli === 0) return { n, remove: true };
    // Null means no price was typed and NaN one that cannot be read. Neither becomes a change, so
    // clearing the field does not remove the order's price.
    const minor = typedPrice(price.value, currency);
    const changes = {
      ...(milli !== null && milli !== qty_milli && { qty_milli: milli }),
      ...(minor !== null && !Number.isNaN(minor) && minor !== (price_minor ?? null) && { price_minor: minor }),
    };
    return Object.keys(changes).length > 0 ? { n, ...changes } : null;
  }

  // A line that is taken out needs no readable numbers, so it is asked first. edit() passes over
  // what it cannot read without a word, so this has to be null before its result is sent.
  function why(): string | null {
    if (cannot.input.checked) return null;
    if (milli === null) return `Fill in the quantity of ${text}`;
    return Number.isNaN(typedPrice(price.value, currency)) ? priceRefusal(text) : null;
  }

  return { line, element, edit, why };
}

/**
 * Keeps no list of changes: the total, the complaint and the submit each gather them again from
 * the lines, so they cannot drift apart.
 */
export function openSupplierReply(ctx: ProvContext, page: OrderDetail): void {
  const { order } = page.answer;
  const quotes = page.answer.quotes.map((body) => ({ body }));
  const total = el('div', { role: 'status' });
  // Names `replies` before it is declared, which works because it is first called after the lines
  // are made.
  const changes = () => replies.map((reply) => reply.edit()).filter(isPresent);
  // Works out the order as it would be with the changes and shows that total. A field that cannot
  // be read counts as unchanged here.
  const showTotal = () => {
    total.textContent = repliedWords(page, withEdits(order, changes(), quotes).est_minor);
  };
  const replies = order.lines.map((line) => lineReply(page, line, () => showTotal()));
  // Fills the total before the first edit, when there are no changes yet.
  showTotal();
  const note = textArea({ label: 'The supplier’s note', rows: 2, placeholder: 'No sea bass this week: bream instead' });

  p6Sheet({
    title: `The supplier’s reply · ${order.number || 'the order'}`,
    sub: `Change only what the supplier changed. A new approval is needed when the total rises more than ${mostAbove(page)}.`,
    width: 720,
    fields: [
      stack(
        { gap: 2 },
        replies.map(({ element }) => element),
      ),
      total,
      field('Their note', note),
    ],
    primary: 'Record the reply',
    // Only the first complaint is shown, in the order of the lines.
    why: () => replies.map((reply) => reply.why()).find(isPresent) ?? null,
    async submit() {
      const lines = changes();
      const words = note.value.trim() || null;
      // A note alone is a reply too, so this stops only an empty one.
      if (lines.length === 0 && !words) return 'Change a line or write their note first';
      // Counts the lines taken out. With three lines, two may go; a third would leave an empty
      // order.
      if (lines.filter(({ remove }) => remove).length === replies.length) {
        return 'An order keeps at least one line — cancel it instead';
      }
      // The order keeps no trace of a line that is taken out, and others wait for it.
      const missing = joinWords(replies.filter((reply) => reply.edit()?.remove).map(({ line }) => line.text));
      // The lines that cannot be delivered go before the typed words, and the limit holds for the
      // two together. Sea bass taken out without a note still records "Cannot deliver" with its
      // name.
      const told = clippedOrNull(joinPresent([missing && `Cannot deliver ${missing}`, words]), LONGEST_NOTE);
      const answer = await bridge.provStep(ctx.mcId, order.qzid, 'supplier-reply', { lines, note: told });
      if (!answer.ok) return answer.error || 'Not recorded';
      void done(ctx, 'The supplier’s reply is recorded');
    },
  });
}
