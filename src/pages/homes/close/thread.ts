/** A question on a transaction, answered where it is read. */

import { ArrowUp } from 'lucide';
import type { NoteThread } from '#core/homes/records';
import { writeOn } from '#pages/account/begun';
import { bridge } from '#pages/kit/bridge';
import { iconButton, runAction } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { textInput } from '#pages/kit/field';
import { firstNameOf, fmtMoney, ipcErrorText } from '#pages/kit/format';
import { row } from '#pages/kit/layout';
import { toast } from '#pages/kit/toast';
import { joinPresent } from '#shared/text';
import { dayAndMonth } from '#shared/written-days';
import { MINUS } from '#shared/written-money';

/**
 * Enter and the Send button both run `answer`. The card does not append the new note itself: it
 * awaits `reload` and leaves the redrawing to the caller.
 */
export function threadCard(thread: NoteThread, reload: () => Promise<void>): HTMLElement {
  const { mcId, transferId, notes } = thread;
  const key = `${mcId} ${transferId}`;
  // The last note decides the placeholder. With no notes `at(-1)` is undefined, which counts as
  // not own.
  const isOwn = notes.at(-1)?.own === true;
  const input = textInput({
    label: 'Answer in place',
    placeholder: isOwn ? 'Add to your question…' : 'Answer in place…',
    // `send` is declared further down. The arrow reads it when Enter is pressed, and by then it is
    // set.
    onEnter: () => void runAction(send, answer),
  });
  const forget = writeOn(input, `answer ${key}`);
  const send = iconButton(ArrowUp, 'Send', { kind: 'primary', onClick: answer });

  async function answer(): Promise<void> {
    const text = input.value.trim();
    if (!text) return;
    try {
      await bridge.notesAdd(mcId, transferId, text);
    } catch (error) {
      toast(`Not sent: ${ipcErrorText(error)}`, { tone: 'error' });
      return;
    }
    toast('Sent — the operator sees it on the transaction');
    // Reached only once the note was sent. A failure returns above, so the typed text stays in the
    // field for another try.
    forget();
    input.value = '';
    input.blur();
    await reload();
  }

  return el(
    'section',
    { class: 'k-card ch-thread', 'aria-label': 'A question', 'data-key': key },
    el('h2', { class: 'k-muted' }, threadWords(thread)),
    notes.map(({ own, author, body }) =>
      el(
        'p',
        { class: 'ch-note', 'data-own': own ? '' : undefined },
        own ? body : joinPresent([body, firstNameOf(author)], ' — '),
      ),
    ),
    row({}, input, send),
  );
}

function threadWords({ company, txn }: NoteThread): string {
  const { amount, currency, direction, partner, date } = txn;
  // The sign comes from `direction` alone, because the amount is made absolute first: an outgoing
  // 120 and an outgoing -120 both read as minus 120.
  const sum = `${direction === 'out' ? MINUS : '+'}${fmtMoney(Math.abs(amount), currency)}`;
  const what = joinPresent([sum, partner], ' ');
  // A missing date is passed on as it is, so `dayAndMonth` is not called without one.
  return joinPresent(['Question on a transaction', company, joinPresent([what, date && dayAndMonth(date)], ', ')]);
}
