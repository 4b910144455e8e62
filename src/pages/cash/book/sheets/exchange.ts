/*
 * Builds the sheet that exchanges cash from one box into another currency. Each input event and
 * the submit read the fields afresh through the same function, so the rate on the live line and
 * the rate sent come from one calculation. The money goes either to an open box of another
 * currency or to a currency typed by hand, and the request names just one of the two.
 */
import { bridge } from '#pages/kit/bridge';
import { field, fieldGrid, select, textInput } from '#pages/kit/field';
import { joinPresent } from '#shared/text';
import { typedMinor } from '#shared/typed-amount';
import { impliedRate, typedCurrency } from '../exchange-rate';
import { type BoxDesk, cashSheet, liveLine, moneyInput, send } from './form';

export function exchangeSheet(desk: BoxDesk): void {
  const { mcId, book, box } = desk;
  // With no such box the select holds "Another currency…" alone, so the typed currency is asked
  // for from the start.
  const targets = book.boxes.filter(({ status, currency }) => status === 'open' && currency !== box.currency);
  const paid = moneyInput();
  const into = select([
    ...targets.map(({ id, name, currency }) => ({ value: id, label: `${name} · ${currency}` })),
    { value: '', label: 'Another currency…' },
  ]);
  const other = textInput({ placeholder: 'USD', maxLength: 3 });
  const otherField = field('Currency', other);
  const received = moneyInput();
  const receivedField = field('Received', received);
  const rateLine = liveLine();
  const fields = fieldGrid(
    2,
    field(`Paid out · ${box.currency}`, paid),
    field('Into', into),
    otherField,
    receivedField,
  );

  function typed() {
    const target = targets.find(({ id }) => id === into.value);
    const currency = target?.currency ?? typedCurrency(other.value);
    const outMinor = typedMinor(paid.value, box.currency);
    // The amount received is read in its own currency, so it stays null until that currency is
    // known.
    const inMinor = currency ? typedMinor(received.value, currency) : null;
    // A zero on either side counts as missing, like null, so no rate is worked out from it.
    const rate = currency && outMinor && inMinor ? impliedRate(outMinor, box.currency, inMinor, currency) : null;
    return { target, currency, outMinor, inMinor, rate };
  }

  function follow(): void {
    const { target, currency, rate } = typed();
    otherField.hidden = target !== undefined;
    receivedField.querySelector('label')?.replaceChildren(joinPresent(['Received', currency]));
    // A null rate empties the line, so a half-filled form shows none.
    rateLine.textContent = rate && `1 ${box.currency} = ${rate} ${currency} — as on the receipt`;
  }
  fields.addEventListener('input', follow);
  // Runs once before any input, so that the currency field already suits the preselected option.
  follow();

  cashSheet({
    title: 'Exchange',
    note: 'Two entries written together: the money out of this box and the money into the other, at the receipt’s rate.',
    confirmLabel: 'Exchange',
    body: [fields, rateLine],
    onSubmit(id) {
      const { target, currency, outMinor, inMinor, rate } = typed();
      if (!currency) return { error: 'Type the other currency, e.g. USD', field: other };
      if (!outMinor || !inMinor) {
        // Points at the paid field first; the received one gets the mark when the money out is
        // already there.
        return { error: 'Both sides are needed — the money out and the money in', field: outMinor ? received : paid };
      }
      const to = target ? { toBox: target.id } : { toCurrency: currency };
      return send(desk, bridge.cashExchange(mcId, box.id, { id, outMinor, inMinor, ...to, rate: rate ?? undefined }));
    },
  });
}
