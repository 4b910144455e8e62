/** The parts of the voyage screen around its map. */
import type { DayRange, VoyageTrack } from '#core/vessel/voyage';
import type { VoyageDay } from '#core/vessel/voyage/days';
import type { VoyageTxn } from '#core/vessel/voyage/payments';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { muted, strong, toned, truncated } from '#pages/kit/text';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { dayParts, isDay } from '#shared/days';
import { fmtAmount } from '#shared/vessel/track';
import { longWeekdayText, shortWeekdayName } from '#shared/written-days';
import { dayLine, type Mode, paidNote, portsOf } from './model';

/**
 * Calls onShow only when both inputs hold a real day. The order of the two is not checked here,
 * and chosenDays sorts them and cuts them to today.
 */
export function datePicker(range: DayRange, today: string, onShow: (from: string, to: string) => void): HTMLElement {
  // This names inputs that are declared further down, which works because it runs only on Enter or
  // a click, after both exist.
  const show = () => isDay(from.value) && isDay(to.value) && onShow(from.value, to.value);
  const input = (label: string, value: string): HTMLInputElement =>
    textInput({ type: 'date', label, value, attributes: { max: today }, onEnter: show });
  const from = input('From', range.from);
  const to = input('To', range.to);
  return row(
    { class: 'vy-dates' },
    muted('From'),
    from,
    muted('to'),
    to,
    button('Show', { kind: 'primary', onClick: show }),
  );
}

/**
 * The date goes into data-key, which is how markPicked finds the button of the picked day. The
 * visible text is only a short weekday and a number, so the title and label carry the full date
 * and the place.
 */
export function dayButton({ date, place, source }: VoyageDay, onPick: (date: string) => void): HTMLElement {
  const title = `${longWeekdayText(date)} · ${place}`;
  const control = el(
    'button',
    { type: 'button', title, 'aria-label': title, 'data-key': date, 'data-source': source },
    el('span', {}, shortWeekdayName(date)),
    strong(String(dayParts(date).date)),
  );
  control.addEventListener('click', () => onPick(date));
  return control;
}

/**
 * An approx day has its source line in a warning tone, so that an estimate does not read like a
 * position from AIS.
 */
export function placeWords(day: VoyageDay | undefined, voyage: VoyageTrack, today: string): Content {
  if (!day) return 'No days to show';
  const source = day.source === 'approx' ? toned('warn', day.sourceLine) : muted(day.sourceLine);
  return [strong(day.place), el('span', {}, dayLine(day, voyage, today)), source];
}

/**
 * The key is the transfer's own id, so two payments with the same name and amount remain distinct
 * lines.
 */
function paymentLine({ mcId, transferId, name, sub, amount, currency, direction }: VoyageTxn): HTMLElement {
  const control = el(
    'button',
    {
      type: 'button',
      class: 'vy-payment',
      title: 'Open it in Banking',
      'data-direction': direction,
      'data-key': transferId,
    },
    stack({ gap: 0 }, strong(truncated(name)), muted(truncated(sub))),
    el('span', { class: 'vy-amount' }, fmtAmount(amount, currency)),
  );
  control.addEventListener('click', () => openInShell('bankTxn', mcId, { transferId }));
  return control;
}

/**
 * Without a day the card still stands, with a count of 0 and no note. A day without payments does
 * get a note, because paidNote has words for that case.
 */
export function paidCard(day: VoyageDay | undefined, today: string): HTMLElement {
  const txns = day?.txns ?? [];
  // With no payments this is false, so no empty stack is made.
  const lines = txns.length > 0 && stack({ gap: 0 }, txns.map(paymentLine));
  return card(
    { title: `Paid that day · ${txns.length}` },
    stack({ gap: 2 }, lines, day && muted(paidNote(day, today))),
  );
}

/**
 * The reason for an empty list takes the place of the list, while the note about distance and
 * charter is independent of it and can stand under either.
 */
export function portsCard(voyage: VoyageTrack, mode: Mode): HTMLElement {
  const { title, lines, whyNone, note } = portsOf(voyage, mode);
  const ports = lines.map(({ name, when }) =>
    row({ justify: 'space-between', class: 'vy-port' }, truncated(name), muted(when)),
  );
  return card({ title }, stack({ gap: 2 }, ports.length > 0 ? ports : muted(whyNone), note && muted(note)));
}
