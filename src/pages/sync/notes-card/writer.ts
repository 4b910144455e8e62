/** The box in which a note is written or changed. It is made once and outlives repaints, with its text and caret. */
import { writeOn } from '#pages/account/begun';
import { button } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { textArea } from '#pages/kit/field';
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
    const isSave = event.key === 'Enter' && (event.metaKey || event.ctrlKey);
    const action = isSave ? () => save.click() : event.key === 'Escape' && onCancel;
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    action();
  });
  const cancel = onCancel && button('Cancel', { size: 'small', onClick: onCancel });
  return { root: el('div', { class: 'note-writer' }, box, row({}, hint, spacer(), cancel, save)), box };
}
