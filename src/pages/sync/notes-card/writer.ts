/** The box in which a note is written or changed. It is made once and outlives repaints, with its text and caret. */
import { writeOn } from '#pages/account/begun';
import { button } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { onEscapeKey, textArea } from '#pages/kit/field';
import { swallow } from '#pages/kit/keys';
import { row, spacer } from '#pages/kit/layout';

const MAX_BODY = 4000;

interface WriterOptions {
  label: string;
  rows: number;
  value?: string;
  /** Where what is begun in it is kept until it is saved. */
  place?: string;
  placeholder?: string;
  saveLabel: string;
  hint?: Content;
  /** A failure is shown as a toast, and the text stays. */
  onSave: (body: string) => Promise<void>;
  onCancel?: () => void;
}

export interface Writer {
  root: HTMLElement;
  box: HTMLTextAreaElement;
}

export function noteWriter({ place, saveLabel, hint, onSave, onCancel, ...look }: WriterOptions): Writer {
  const box = textArea({ ...look, maxLength: MAX_BODY, onInput: offerSave });
  const forget = place ? writeOn(box, place) : null;
  const save = button(saveLabel, {
    kind: 'primary',
    size: 'small',
    async onClick() {
      await onSave(box.value.trim());
      forget?.();
      offerSave();
    },
  });
  function offerSave(): void {
    save.disabled = box.value.trim() === '';
  }
  offerSave();

  box.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return;
    swallow(event);
    save.click();
  });
  if (onCancel) onEscapeKey(box, onCancel);
  const cancel = onCancel && button('Cancel', { size: 'small', onClick: onCancel });
  return { root: el('div', { class: 'note-writer' }, box, row({}, hint, spacer(), cancel, save)), box };
}
