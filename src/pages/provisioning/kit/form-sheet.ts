/** The sheet in which every form of provisioning opens. */
import { X } from 'lucide';
import { iconButton } from '#pages/kit/button';
import type { Content } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { formSheet, LEAVES } from '#pages/kit/sheets/form';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';

type FormSheet = ReturnType<typeof formSheet>;

interface ProvSheetOptions {
  eyebrow?: Content;
  title: string;
  /** The line under the title. */
  sub?: Content;
  fields: readonly Content[];
  /** The line under the fields. */
  note?: Content;
  /** The label of the confirming button. */
  primary: string;
  danger?: boolean;
  /** Stands at the start of the foot. */
  secondary?: Content;
  width?: number;
  /** Why the form cannot be confirmed yet, or null. */
  why?: () => string | null | undefined;
  /** Answers why it was refused, or nothing once it is done: the sheet then closes. */
  submit: (sheet: FormSheet) => Promise<string | null | undefined> | Promise<void>;
}

const FIELDS = 'input:not([hidden], [type="hidden"]), select, textarea';

function firstField(content: readonly Content[]): HTMLElement | undefined {
  const elements = content.flat().filter((part) => part instanceof HTMLElement);
  for (const element of elements) {
    const field = element.matches(FIELDS) ? element : element.querySelector<HTMLElement>(FIELDS);
    if (field) return field;
  }
  return undefined;
}

/** It can be left while it submits. A refusal is also shown as a toast, since the sheet may be gone by then. */
export function p6Sheet(options: ProvSheetOptions): FormSheet {
  const { eyebrow, title, sub, fields, note, primary, danger, secondary, width = 560, why, submit } = options;
  const close = iconButton(X, 'Close', { onClick: () => form.dismiss(), attributes: LEAVES });
  const form: FormSheet = formSheet({
    eyebrow,
    title,
    headActions: close,
    note: sub,
    body: [...fields.flat(), note && muted(note)],
    confirmLabel: primary,
    danger,
    aside: secondary,
    width,
    why,
    focus: firstField(fields) ?? 'confirm',
    leavable: true,
    onSubmit: async () => {
      const refusal = await submit(form).catch(ipcErrorText);
      if (refusal) toast(refusal, { tone: 'error' });
      return refusal || null;
    },
  });
  // A refusal is of what stood there.
  form.card.addEventListener('input', () => form.showError(null));
  return form;
}
