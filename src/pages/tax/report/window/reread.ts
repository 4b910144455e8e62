/** The row from which a company's documents are read again with the current reader. */
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { row, spacer, stack } from '#pages/kit/layout';
import { until } from '#pages/kit/lifetime';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { muted } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import type { TaxCompany } from '../../company';
import type { Batch } from './batch';
import { changesCard } from './changes';
import { pilotQuestion, READING_AGAIN, readerOf, rereadOffer, rereadOutcome, restQuestion, spendCap } from './words';

/**
 * A missing label means that the button has nothing to offer, so it is hidden.
 */
function offer(control: HTMLButtonElement, label: string | undefined | null): void {
  control.hidden = !label;
  if (label) setButtonLabel(control, label);
}

/**
 * `paintReread` sets the row from the current status, and `runReread` does the reading: it asks
 * where needed, works inside the shared batch, then has the report recomputed and the row painted
 * again.
 */
export function rereadPanel(
  company: TaxCompany,
  batch: Batch,
  isOfCompany: (mcId: number) => boolean,
  signal: AbortSignal,
  onRead: () => Promise<void>,
): HTMLElement {
  const { managedClientId: id } = company;
  const note = muted();
  const next = button('Read again', { onClick: () => runReread('batch') });
  const rest = button('Read the rest', { onClick: () => runReread('all') });
  const stop = button('Stop', { onClick: stopReading, attributes: { hidden: '' } });
  const toggle = button('Read automatically', { onClick: toggleReader });
  const whatChanged = button('What changed', { onClick: showRereadReport });
  const reportArea = el('div', { hidden: '' });
  const element = stack({}, row({}, note, spacer(), next, rest, stop, toggle, whatChanged), reportArea);
  // Hidden until a status arrives that counts at least one document.
  element.hidden = true;
  let isReading = false;

  async function paintReread(): Promise<void> {
    // Each request fails by itself. Without a status the row stays as it was; without the reader's
    // state rereading is still offered, only the automatic switch is not.
    const [status, state] = await Promise.all([
      bridge.rereadStatus(id).catch(() => null),
      bridge.readerState().catch(() => null),
    ]);
    if (!status) return;
    element.hidden = status.total <= 0;
    whatChanged.hidden = status.read <= 0;
    // While this panel reads, note and labels are left alone, so a reader event cannot change them
    // midway. The painting after the run brings them up to date.
    if (isReading) return;
    const reader = state && readerOf(state, isOfCompany);
    const words = rereadOffer(status, reader);
    note.textContent = words.note;
    offer(next, words.next);
    offer(rest, words.rest);
    offer(toggle, reader?.toggle);
  }

  async function toggleReader(): Promise<void> {
    // Asked afresh, so that the switch turns round the present setting and not the one last
    // painted.
    const { auto } = readerOf(await bridge.readerState(), isOfCompany);
    await bridge.readerCompanySet(id, !auto);
    await paintReread();
  }

  async function stopReading(): Promise<void> {
    // Stays disabled until `markReading` enables it again, so a stop is asked for once per
    // reading.
    stop.disabled = true;
    await bridge.rereadStop(id);
  }

  async function showRereadReport(): Promise<void> {
    const hide = () => {
      reportArea.hidden = true;
    };
    // Filled before it is shown, so the area does not open empty while the report is on its way.
    fill(reportArea, changesCard(company, await bridge.rereadReport(id), hide));
    reportArea.hidden = false;
  }

  function markReading(reading: boolean): void {
    isReading = reading;
    next.disabled = reading;
    rest.disabled = reading;
    stop.hidden = !reading;
    stop.disabled = false;
  }

  async function runReread(extent: 'batch' | 'all'): Promise<void> {
    if (batch.isRunning()) return;
    // Read again at the click, since the count may have moved since the row was painted. With
    // nothing left, the row is only repainted.
    const status = await bridge.rereadStatus(id);
    if (status.remaining <= 0) return paintReread();
    const isPilot = status.read === 0;
    // With nothing read so far, either button leads to the pilot and its question. Later only
    // “all” asks; a single batch gives false here and starts at once.
    const question = isPilot ? pilotQuestion(status) : extent === 'all' && restQuestion(status);
    if (question && !(await confirmSheet(question))) return;

    let needsLook = isPilot;
    await batch.run(READING_AGAIN, async () => {
      markReading(true);
      try {
        // A pilot is a single run even when “all” was pressed. A long run is given its spending
        // cap: an estimate of 4.20 gives 7.
        const result = await (extent === 'all' && !isPilot
          ? bridge.rereadAll(id, spendCap(status.estimateUsd))
          : bridge.rereadRun(id));
        // Only a long result has `why`. When too many failures ended it, the report opens by
        // itself, as it does after a pilot.
        needsLook ||= 'why' in result && result.why === 'failures';
        toast(rereadOutcome(result));
      } catch (error) {
        toastError(error, 'Reading again failed');
      }
      markReading(false);
    });
    // Comes after `markReading(false)`, without which `paintReread` would return before renewing
    // the labels.
    await Promise.all([onRead(), paintReread()]);
    // A report that is already open is fetched again, as it dates from before this run.
    if (needsLook || !reportArea.hidden) await showRereadReport();
  }

  until(
    signal,
    bridge.onReaderState(() => void paintReread()),
  );
  void paintReread();
  return element;
}
