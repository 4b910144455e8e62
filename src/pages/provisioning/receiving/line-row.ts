/** One line of a delivery, as fields. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { amountText } from '#pages/kit/amount';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { amountInput, select, textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { type Difference, MAX_SERIAL_LENGTH } from '#shared/provisioning/receiving';
import type { OrderLine } from '#shared/provisioning/records';
import { isOneOf, oneOf } from '#shared/values';
import { guestBadge } from '../kit/marks';
import { priceRefusal, qtyWords, typedPrice } from '../words/amounts';
import { allergenTag } from '../words/preferences';
import { creditWords, differenceOf, OUTCOME_CHOICES, rowWords } from './model';

const OUTCOMES = OUTCOME_CHOICES.map(({ value }) => value);

export interface LineFacts {
  line: OrderLine;
  answer: OrderDetail['answer'];
  /** "Critical spare" or "High value": such an item's serial number is kept. */
  kept: string | null;
  /** In place of what the supplier owes for it. */
  showsAllergens: boolean;
}

export interface LineRow {
  cells: Content[];
  /** Null for a line that came as ordered. */
  difference(): Difference | null;
  serial(): string;
  /** What cannot be read, if anything. */
  why(): string | null;
}

function allergenCell({ line, answer }: LineFacts): Content {
  const guests = answer.allergens.find(({ n }) => n === line.n)?.guests ?? [];
  const tags = (line.allergens ?? []).map((id) => chip(allergenTag(id)));
  return row({ wrap: true, gap: 1 }, tags, guests.map(guestBadge));
}

export function lineRow(facts: LineFacts, onChange: () => void): LineRow {
  const { line, answer, kept, showsAllergens } = facts;
  const { text } = line;
  const { currency } = answer.order;

  const words = muted();
  const credit = el('span');
  const count = textInput({
    type: 'number',
    label: `Received of ${text}`,
    value: String(line.qty_milli / 1000),
    attributes: { min: 0, step: 0.1 },
  });
  const outcome = select(OUTCOME_CHOICES, { label: `What happened to ${text}`, value: 'ok' });
  const substitute = textInput({ label: `Substitute for ${text}`, placeholder: 'What came instead' });
  const price = amountInput({ label: `Price of the substitute for ${text}`, placeholder: 'price' });
  const serial = textInput({
    label: `Serial number · ${text}`,
    placeholder: 'Serial number',
    mono: true,
    maxLength: MAX_SERIAL_LENGTH,
  });
  const instead = el('div', { class: 'p6-instead', hidden: '' }, substitute, price);

  /** Read afresh each time: Enter finishes the form before a field has said that it changed. */
  function difference(): Difference | null {
    const chosen = oneOf(outcome.value, OUTCOMES) ?? 'ok';
    return differenceOf(line, {
      count: count.value,
      outcome: chosen,
      substitute: substitute.value,
      price: price.value,
      currency,
    });
  }

  function show(): void {
    const found = difference();
    instead.hidden = outcome.value !== 'substituted';
    words.textContent = found && rowWords(line, found, currency);
    fill(credit, found && creditWords(answer, found));
    onChange();
  }

  /** Brings the fields in line with each other, once the person has left one. */
  function settle(): void {
    const found = difference();
    outcome.value = found?.outcome ?? 'ok';
    // Nothing has come yet of a line that is to follow whole.
    if (found?.outcome === 'to_follow') count.value = String((found.received_milli ?? 0) / 1000);
    show();
  }

  /** The count tells by itself whether a line is short, also after a slip. */
  function recount(): void {
    if (outcome.value === 'short') outcome.value = 'ok';
    outcome.value = difference()?.outcome ?? 'ok';
    show();
  }

  count.addEventListener('input', recount);
  for (const control of [substitute, price]) control.addEventListener('input', show);
  for (const control of [count, outcome]) control.addEventListener('change', settle);

  return {
    cells: [
      String(line.n),
      stack({ gap: 1 }, el('div', {}, text), kept && muted(kept), words, kept && serial),
      amountText(qtyWords(line.qty_milli, line.unit)),
      count,
      stack({ gap: 1 }, outcome, instead),
      showsAllergens ? allergenCell(facts) : credit,
    ],
    difference,
    serial: () => serial.value.trim(),
    why() {
      const found = difference();
      if (found && isOneOf(found.outcome, ['short', 'damaged']) && found.received_milli === line.qty_milli) {
        return `Type how many of ${text} came${found.outcome === 'damaged' ? ' undamaged' : ''}`;
      }
      const isUnread = outcome.value === 'substituted' && Number.isNaN(typedPrice(price.value, currency));
      return isUnread ? priceRefusal(`the substitute for ${text}`) : null;
    },
  };
}
