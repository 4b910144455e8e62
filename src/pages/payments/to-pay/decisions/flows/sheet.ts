/** The sheet in which a step is decided, and what is said when the step is refused. */
import { Fingerprint } from 'lucide';
import { refusalWords } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import type { Content } from '#pages/kit/el';
import { sheetNote } from '#pages/kit/sheets/card';
import { formSheet, STAY_OPEN } from '#pages/kit/sheets/form';
import { toast } from '#pages/kit/toast';
import type { SheetModel } from '../models/sheets';
import { chipEl, factsEl } from '../screen/parts';
import type { Screen } from '../screen/state';

interface Step {
  /** The fields of the step. */
  extra?: Content;
  /** Why the step cannot be taken yet, or null. */
  why?: () => string | null;
  /** Whether the step was taken. The sheet stays open while it was not. */
  go: () => Promise<boolean>;
}

/** Says why a step was refused, unless the person called it off. */
export function fail(answer: { error: string }): false {
  const words = refusalWords(answer);
  if (words) toast(words, { tone: 'error' });
  return false;
}

/** While a step is sent, the person can leave the sheet. The step goes on, and its outcome is told. */
export function openStep(screen: Screen, model: SheetModel, { extra, why = () => null, go }: Step) {
  const { label, title, sub, rows, chip, notes, key, cancel } = model;
  return formSheet({
    eyebrow: label,
    title,
    note: sub,
    body: [
      factsEl(rows),
      chip && chipEl(chip),
      extra,
      notes.map((note) => sheetNote(note)),
      key && banner({ icon: Fingerprint, title: key.title, text: key.text }),
    ].flat(2),
    cancelLabel: cancel,
    confirmLabel: model.go,
    busyLabel: model.go,
    leavable: true,
    why,
    async onSubmit() {
      screen.busy = true;
      try {
        return (await go()) ? null : STAY_OPEN;
      } finally {
        screen.busy = false;
      }
    },
  });
}
