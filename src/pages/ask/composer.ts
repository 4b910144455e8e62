/** Where a question is typed, and a document attached to it. */
import { ArrowUp, Paperclip, X } from 'lucide';
import { writeOn } from '#pages/account/begun';
import { bridge } from '#pages/kit/bridge';
import { iconButton } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { toast } from '#pages/kit/toast';
import { ATTACHMENT_ENDINGS } from '#shared/ask-words';

/**
 * What the person has picked but not yet sent. The path is what goes out with the question; the
 * name is only shown.
 */
export interface Attachment {
  path: string;
  name: string;
}

/** What was begun at the place is there again. */
export function composer(place: string, onSubmit: (text: string) => void) {
  const field = el('input', { type: 'text', 'aria-label': 'Your question', autocomplete: 'off', spellcheck: 'true' });
  const picker = el('input', { type: 'file', accept: ATTACHMENT_ENDINGS.join(','), hidden: '' });
  const attached = el('span', { class: 'ask-attached', hidden: '' });
  const attach = iconButton(Paperclip, 'Attach a document to ask about', { onClick: () => picker.click() });
  const send = iconButton(ArrowUp, 'Send', { onClick: () => onSubmit(field.value) });
  const element = el('form', { class: 'ask-composer' }, attach, attached, field, send, picker);
  // Kept for clear(), which has to drop the begun text together with the field's value.
  const forget = writeOn(field, place);
  let pending: Attachment | null = null;

  // The one place that changes the attachment: it swaps the pending value, shows or hides the chip
  // and puts the focus back in the field. Null detaches; the chip's own button and clear() both
  // pass it.
  function hold(attachment: Attachment | null): void {
    pending = attachment;
    attached.hidden = !attachment;
    const remove = iconButton(X, 'Remove the attachment', { size: 'small', onClick: () => hold(null) });
    fill(attached, attachment && [el('span', { title: attachment.name }, attachment.name), remove]);
    field.focus();
  }

  picker.addEventListener('change', () => {
    const file = picker.files?.[0];
    if (!file) return;
    const path = bridge.getPathForFile(file);
    // Emptied so that choosing the same file again still fires a change event.
    picker.value = '';
    if (path) hold({ path, name: file.name });
    else toast('That file could not be attached', { tone: 'error' });
  });
  element.addEventListener('submit', (event) => {
    // Without this the browser would submit the form itself and navigate away. Enter in the field
    // arrives here.
    event.preventDefault();
    onSubmit(field.value);
  });

  return {
    element,
    field,
    send,
    // A function and not a value, because hold() reassigns `pending` after this object is made.
    attachment: () => pending,
    clear(): void {
      field.value = '';
      forget();
      hold(null);
    },
  };
}
