/*
 * Shows a progress row for as long as a piece of async work lasts and refuses a second piece
 * meanwhile. Progress events from the bridge are painted into the same row, but only while work
 * started through `run` is going on and only for ids that `isOfCompany` accepts.
 */
import { bridge } from '#pages/kit/bridge';
import { stack } from '#pages/kit/layout';
import { until } from '#pages/kit/lifetime';
import { progressBar } from '#pages/kit/progress';
import { muted } from '#pages/kit/text';
import { progressWords } from './words';

/** Recalculating and reading again share one progress bar, and only one of them runs at a time. */
export interface Batch {
  element: HTMLElement;
  isRunning(): boolean;
  /** Does nothing while other work runs. */
  run(label: string, work: () => Promise<void>): Promise<void>;
}

export function batchOf(isOfCompany: (mcId: number) => boolean, signal: AbortSignal): Batch {
  const words = muted();
  const bar = progressBar({ label: 'Progress', value: null });
  const element = stack({ gap: 1, class: 'tax-progress' }, words, bar);
  element.hidden = true;
  let running = false;

  function setProgress(text: string, current = 0, total = 0): void {
    words.textContent = text;
    // Without a total the bar gets null, as at its creation, and no division by zero: 30 of 120
    // gives 0.25.
    bar.setValue(total > 0 ? current / total : null);
  }

  async function run(label: string, work: () => Promise<void>): Promise<void> {
    if (running) return;
    running = true;
    element.hidden = false;
    setProgress(label);
    try {
      await work();
    } finally {
      // Reached when the work throws too, so that a failure cannot block later runs; the error
      // still goes on to the caller.
      running = false;
      element.hidden = true;
    }
  }

  until(
    signal,
    bridge.onVatProgress(({ managedClientId, phase, current, total }) => {
      if (running && isOfCompany(managedClientId)) setProgress(progressWords(phase, current, total), current, total);
    }),
  );
  return { element, isRunning: () => running, run };
}
