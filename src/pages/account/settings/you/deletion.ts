/*
 * Asks for an optional reason, sends the deletion request over the bridge and then tells how it
 * was received. The form hands its answer to the closing sheet through `accepted`, which is filled
 * before `form.done` resolves. Depending on the status in that answer, the closing sheet is either
 * a plain message or an offer to write an e-mail.
 */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { field, textArea } from '#pages/kit/field';
import { formSheet } from '#pages/kit/sheets/form';
import { type JsonRecord, record, text } from '#shared/values';
import { focusFirst, sheet } from '../../light-sheet';

const REASON_MAX = 1000;

interface Leaver {
  name: string | null;
  email: string | null;
  uid: string;
}

/** Asks the maker to delete the person's account. Nothing is deleted here. */
export async function openAccountDeletion(who: Leaver): Promise<void> {
  const reason = textArea({ maxLength: REASON_MAX, placeholder: 'Optional' });
  let accepted: JsonRecord = {};
  const form = formSheet({
    title: 'Delete your Tolvik account?',
    note: `Tolvik deletes your login and personal data within 30 days${who.email ? ` (${who.email})` : ''}. Records your companies must keep by law — receipts, payslips, the ledger — stay with those companies. You can keep using Tolvik until then.`,
    body: field('Why you are leaving', reason),
    width: 440,
    danger: true,
    focus: 'cancel',
    confirmLabel: 'Request deletion',
    busyLabel: 'Sending…',
    async onSubmit() {
      const answer = await bridge.peopleCall('requestDeletion', reason.value, who);
      // A returned string is the refusal, and null means the request was taken. `accepted` is
      // filled only in the second case.
      if (!answer.ok) return answer.error;
      accepted = record(answer.data);
      return null;
    },
  });
  // A form that was given up resolves to a falsy value, and no outcome is shown.
  if (await form.done) showOutcome(accepted);
}

function showOutcome({ status, message, mailto }: JsonRecord): void {
  const words = el('p', { class: 'sheet-note', role: 'status' }, text(message));
  // The status "email" means that the person still has to write the request, so that sheet gets a
  // button for it. With another status the message is all there is to say.
  if (status !== 'email') {
    sheet('Tolvik has your request', 440, words);
    return;
  }
  const write = button('Write the e-mail', {
    kind: 'primary',
    // `opened` is declared below and read at the click, when the sheet exists. The sheet closes
    // once the link has been handed over; if that is rejected, it stays open.
    onClick: () => bridge.openExternal(text(mailto)).then(opened.close),
  });
  focusFirst(write);
  const opened = sheet('Write to Tolvik', 440, words, [button('Cancel', { onClick: () => opened.close() }), write]);
}
