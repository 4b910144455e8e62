/** The sheets that show a card's number and PIN, and take a new PIN. */
import './card-actions.css';
import { tolvikWordmark } from '#pages/kit/brand';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { copyAndSay } from '#pages/kit/copy-button';
import { el } from '#pages/kit/el';
import { field, fieldGrid, textInput } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { repeat } from '#pages/kit/lifetime';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { formSheet } from '#pages/kit/sheets/form';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { WalletCard } from '#shared/bank-records';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { cardNetworkOf } from '../tiles/model';
import { pinObjection, type RevealedDetails } from './model';

/**
 * Shows the card until a deadline or until it is closed. Copying takes the number without blanks,
 * while the face shows it in groups.
 */
export function showDetailsSheet(card: WalletCard, details: RevealedDetails): void {
  // The end is fixed once, before the sheet opens. With 30 seconds, a tick that arrives 12 seconds
  // late still shows the true remainder instead of counting from the last tick.
  const until = now() + details.seconds * SECOND_MS;
  const copy = () => copyAndSay(details.pan, 'Card number copied');
  // Refers to the sheet opened further down, so it must not run before that line.
  const close = () => sheet.close();
  const countdown = el('span', {}, `Closes in ${details.seconds}s`);
  const closeButton = button('Close', { kind: 'primary', onClick: close });
  const content = sheetCard({
    title: 'Card details',
    body: [
      detailsFace(card, details, copy),
      details.cardholder && row({ justify: 'center' }, muted(details.cardholder)),
    ],
    footer: [button('Copy number', { onClick: copy }), closeButton],
    width: 400,
  });
  // The countdown is added to the finished card's head. The chip wraps the same element that the
  // timer rewrites, so each new text shows without a redraw.
  content.querySelector('.sheet-head')?.append(el('div', { class: 'sheet-head-actions' }, chip(countdown, 'warn')));
  const sheet = openSheet({ card: content, focus: closeButton });
  // Counted from the clock, since a hidden window's timers are slowed down.
  repeat(sheet.signal, SECOND_MS, () => {
    // Rounding sets the last step: 1,600 ms left reads 2s, while 400 ms rounds to 0 and closes the
    // sheet.
    const left = Math.round((until - now()) / SECOND_MS);
    if (left > 0) countdown.textContent = `Closes in ${left}s`;
    else close();
  });
}

/**
 * An empty number or CVC is drawn as dots, so the face keeps its shape.
 */
function detailsFace(
  card: WalletCard,
  { panGrouped, expiry, cvc }: RevealedDetails,
  onCopy: () => unknown,
): HTMLElement {
  // Without a network the mark is left out.
  const network = cardNetworkOf(card);
  const fact = (name: string, value: string) => el('div', {}, el('small', {}, name), value);
  return el(
    'div',
    { class: 'card-secrets' },
    tolvikWordmark(),
    button(panGrouped || '•••• •••• •••• ••••', { kind: 'quiet', onClick: onCopy }),
    el(
      'div',
      { class: 'card-secrets-foot' },
      fact('VALID THRU', expiry),
      fact('CVC', cvc || '•••'),
      network && el('b', {}, network === 'visa' ? 'VISA' : 'Mastercard'),
    ),
  );
}

/**
 * Unlike the details sheet, this one sets no deadline: the PIN stays up until it is dismissed.
 */
export function showPinSheet(cardName: string, pin: string): void {
  // The toast waits for the copy, so a failed copy is not announced as done.
  async function copy(): Promise<void> {
    // Only the core can clear the clipboard while another app is in front.
    await bridge.copySecret(pin);
    toast('PIN copied (auto-clears in 30s)');
  }
  const close = button('Close', { kind: 'primary', onClick: () => sheet.close() });
  const card = sheetCard({
    title: `PIN — ${cardName}`,
    note: 'Memorize and dismiss. Click the digits to copy.',
    body: row({ justify: 'center' }, button(pin, { kind: 'quiet', onClick: copy, attributes: { class: 'card-pin' } })),
    footer: close,
    width: 380,
  });
  const sheet = openSheet({ card, focus: close });
}

/**
 * Resolves to the PIN as text, which keeps a leading zero as in "0042", or to null when the form
 * is left.
 */
export async function promptNewPin(cardName: string): Promise<string | null> {
  // The numeric input mode only suggests a keyboard and does not stop letters, so the check on
  // submit is still needed.
  const masked = (placeholder: string) =>
    textInput({ type: 'password', placeholder, attributes: { inputmode: 'numeric' } });
  const pin = masked('4–6 digit PIN');
  const repeated = masked('Re-enter PIN');
  const form = formSheet({
    title: `Set new PIN — ${cardName}`,
    note: 'After you confirm, the bank will send an OTP to authorize the change.',
    body: fieldGrid(2, field('New PIN', pin), field('Confirm', repeated)),
    confirmLabel: 'Continue',
    width: 420,
    focus: pin,
    // Both fields are read at each submit. A returned text keeps the form open, so a confirmed PIN
    // has passed the length and the repeat check.
    onSubmit: () => pinObjection(pin.value, repeated.value),
  });
  return (await form.done) ? pin.value : null;
}
