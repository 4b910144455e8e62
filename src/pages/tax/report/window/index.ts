/** The VAT report of one company: a period's figures, and the controls that bring them up to date and export them. */
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { row, stack } from '#pages/kit/layout';
import { debounced, until } from '#pages/kit/lifetime';
import type { DatePreset } from '#pages/kit/periods';
import { errorLine } from '#pages/kit/sheets/card';
import { failedState, loadingState } from '#pages/kit/states';
import { type Surface, sheetSurface } from '#pages/kit/surfaces';
import { muted } from '#pages/kit/text';
import { banksOfRoster } from '#pages/navigation/routes/roster';
import type { StoredTransaction } from '#shared/bank-records';
import type { TaxCompany } from '../../company';
import { vatProfileCard } from '../../profile';
import { vatRunCard } from '../../run-card';
import { renderSummary } from '../body';
import { directionMap, summaryChips } from '../body/model';
import { type Batch, batchOf } from './batch';
import { exportControls } from './exports';
import { periodChooser } from './period-chooser';
import { rereadPanel } from './reread';
import { recalculationWords } from './words';

/**
 * In milliseconds. Change events that come in quick succession end in one recomputation instead of
 * one each.
 */
const LIVE_REFRESH_MS = 1200;

interface ReportOptions extends TaxCompany {
  /** Those on screen, whose directions then count before the stored ones. */
  transactions?: readonly StoredTransaction[];
  period?: Pick<DatePreset, 'from' | 'to'>;
  /** For a screen under the report that depends on the VAT profile too. */
  onProfileSaved?: () => unknown;
}

export function openVatReport(options: ReportOptions): void {
  drawReport(sheetSurface({ title: 'VAT report', subtitle: options.clientLabel, width: 980, height: 720 }), options);
}

/**
 * Ties the parts of the window to `recompute`: the profile card, a recalculation, a rereading and
 * live events call it directly and leave the old figures standing. A new period or a retry goes
 * through `rerender`, which puts a loading state in their place first.
 */
function drawReport(surface: Surface, options: ReportOptions): void {
  const { managedClientId: id } = options;
  const { signal } = surface;
  // Built once at opening and sent with each reading of the report, the CSV export's included, so
  // that screen and file rest on the same directions.
  const directions = directionMap(options.transactions ?? [], id);
  const readReport = ({ from, to }: DatePreset) => bridge.invoiceVatSummary(id, from, to, directions);
  const body = stack({ gap: 5 });
  const chips = row({ gap: 1 });
  // The chooser calls `rerender` only upon a choice, not while it is being built. It has to stay
  // so, because `newest` is not yet initialised here; the first reading is started by the last
  // line of this function.
  const { element: chooser, period } = periodChooser(rerender, options.period);
  const isOfCompany = companyTest(id);
  const batch = batchOf(isOfCompany, signal);
  const recalculation = recalculationControls(id, batch, recompute);
  let newest = 0;

  /** What is shown stays meanwhile, so that the person keeps their place in a long report. */
  async function recompute(): Promise<void> {
    // Each call takes the next number. If call 1 answers after call 2 has begun, 1 no longer
    // equals `newest`, and its answer or error is dropped, so a slow reading cannot replace that
    // of a later choice.
    const turn = ++newest;
    const asked = period();
    try {
      const report = await readReport(asked);
      if (turn !== newest) return;
      fill(body, renderSummary(report, asked.label));
      fill(
        chips,
        summaryChips(report.summary).map(([words, tone]) => chip(words, tone)),
      );
    } catch (error) {
      if (turn !== newest) return;
      fill(body, failedState(ipcErrorText(error, 'Failed to compute VAT summary'), { onRetry: rerender }));
      // Chips left from an earlier reading would contradict the failure shown in the body.
      fill(chips);
    }
  }

  function rerender(): Promise<void> {
    fill(body, loadingState('Computing…'));
    return recompute();
  }

  const refreshSoon = debounced(signal, LIVE_REFRESH_MS, () => void recompute());
  const onChanged = (changed: number) => {
    // Events during a batch are dropped and not kept for later. The figures catch up because
    // `runBatch` recomputes once its answer is in and `runReread` does so after its run.
    if (isOfCompany(changed) && !batch.isRunning()) refreshSoon();
  };
  until(signal, bridge.onVatUpdated(onChanged), bridge.onReconcileChanged(onChanged));

  surface.actions.append(chips);
  fill(
    surface.root,
    chooser,
    vatProfileCard(id, () => Promise.all([recompute(), options.onProfileSaved?.()])),
    body,
    recalculation.notes,
    rereadPanel(options, batch, isOfCompany, signal, recompute),
    vatRunCard(id, period),
  );
  // `period` and `readReport` come after the spread, so the chooser's function replaces the fixed
  // `period` of the options.
  fill(
    surface.footer,
    batch.element,
    row(
      { class: 'tax-inline' },
      exportControls({ ...options, period, readReport }),
      recalculation.control,
      surface.kind === 'sheet' && button('Done', { onClick: surface.close }),
    ),
  );
  void rerender();
}

/** Whether an event concerns the company: it names the bank under which a document or payment is kept. */
function companyTest(company: number): (mcId: number) => boolean {
  // Starts with the company's own id, so that its events count at once; those under a bank's id
  // count from when the roster has arrived. The returned test reads this same set and therefore
  // learns along.
  const banks = new Set([company]);
  const learn = async () => {
    for (const bank of banksOfRoster(await bridge.listManagedClients(), company)) banks.add(bank);
  };
  // Without the roster the test goes on knowing the company's own id alone.
  void learn().catch(() => undefined);
  return (mcId) => banks.has(mcId);
}

/** The core checks one batch at a time: while documents are left, the button continues in place of starting afresh. */
function recalculationControls(id: number, batch: Batch, onDone: () => Promise<void>) {
  let left = 0;
  const hint = muted(recalculationWords(left).hint);
  const error = errorLine();
  // A click while a rereading runs does nothing, since both go through the same batch.
  const control = button(recalculationWords(left).label, { onClick: () => batch.run('Starting…', runBatch) });

  async function runBatch(): Promise<void> {
    error.show(null);
    try {
      // `left` still holds the outcome of the previous round here: 0 asks for the checks to be
      // reset, 40 goes on with them.
      const answer = await bridge.vatRecompute(id, { resetChecks: left <= 0 });
      // The three counts are added for the label: 10, 0 and 30 give “Continue — 40 left”. `done`
      // overrules them.
      left = answer.done ? 0 : answer.parseRemaining + answer.errorRemaining + answer.checkRemaining;
      // Awaited inside the batch, so the progress row stays until the new figures are in.
      // `recompute` shows its own failures, so the catch below is left with those of the
      // recalculation.
      await onDone();
    } catch (failure) {
      // After a failure the next click starts afresh, with the checks reset.
      left = 0;
      error.show(ipcErrorText(failure, 'Failed to recalculate VAT'));
    }
    const words = recalculationWords(left);
    setButtonLabel(control, words.label);
    hint.textContent = words.hint;
  }

  return { control, notes: [hint, error] };
}
