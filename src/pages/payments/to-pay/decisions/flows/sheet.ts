/** The sheet in which a step is decided, and what is said when the step is refused. */
import { Fingerprint } from 'lucide';
import { orRefusal, refusalWords } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { setButtonLabel } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { until } from '#pages/kit/lifetime';
import { onPageEvent } from '#pages/kit/page-events';
import { sheetNote } from '#pages/kit/sheets/card';
import { formSheet, STAY_OPEN } from '#pages/kit/sheets/form';
import { toast } from '#pages/kit/toast';
import type { Seat } from '../models/records';
import type { SheetModel } from '../models/sheets';
import { chipEl, factsEl } from '../screen/parts';
import { liveView, type Screen } from '../screen/state';

interface Step {
  /** The fields of the step. */
  extra?: Content;
  /** What the sheet says for a seat with another key. */
  withKeyOf?: (seat: Seat) => Pick<SheetModel, 'key' | 'go'>;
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

async function whileBusy<Value>(screen: Screen, step: () => Promise<Value>): Promise<Value> {
  screen.busy = true;
  try {
    return await step();
  } finally {
    screen.busy = false;
    const { next, signal } = screen;
    screen.next = null;
    if (!signal.aborted) next?.();
  }
}

/** A step that needs no sheet. */
export function takeStep(
  screen: Screen,
  step: Promise<{ ok: true } | { ok: false; error: string }>,
  done: string,
): Promise<void> {
  return whileBusy(screen, async () => {
    const answer = await orRefusal(step);
    if (!answer.ok) return void fail(answer);
    toast(done);
    await screen.reload();
  });
}

function keyBanner({ key }: Pick<SheetModel, 'key'>): Content {
  return key && banner({ icon: Fingerprint, title: key.title, text: key.text });
}

/** While a step is sent, the person can leave the sheet. The step goes on, and its outcome is told. */
export function openStep(screen: Screen, model: SheetModel, { extra, withKeyOf, why = () => null, go }: Step) {
  const { label, title, sub, rows, chip, notes, cancel } = model;
  const key = el('div', {}, keyBanner(model));
  const sheet = formSheet({
    eyebrow: label,
    title,
    note: sub,
    body: [factsEl(rows), chip && chipEl(chip), extra, notes.map((note) => sheetNote(note)), key].flat(2),
    cancelLabel: cancel,
    confirmLabel: model.go,
    busyLabel: model.go,
    leavable: true,
    why,
    onSubmit: () => whileBusy(screen, async () => ((await go()) ? null : STAY_OPEN)),
  });
  // Where nothing can confirm a step yet, Touch ID is set up in a sheet over this one.
  const showNewKey = async () => {
    await screen.reload();
    const live = liveView(screen);
    if (!live || !withKeyOf) return;
    const words = withKeyOf(live.seat);
    fill(key, keyBanner(words));
    setButtonLabel(sheet.confirm, words.go);
  };
  until(sheet.signal, onPageEvent('quendrill:settings-changed', showNewKey));
}
