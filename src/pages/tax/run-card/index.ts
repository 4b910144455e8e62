/** The last step before the accountant: prepare a period's run, keep it signed, save its files. */
import type { FrozenRunSummary } from '#core/vat/frozen-runs';
import type { ShownVatRun } from '#core/vat/runs/record';
import { orRefusal } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { checkbox } from '#pages/kit/choice';
import { type Child, type Content, fill } from '#pages/kit/el';
import { periodWords } from '#pages/kit/format';
import { row, stack } from '#pages/kit/layout';
import type { DatePreset } from '#pages/kit/periods';
import { loadingState } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { plural } from '#shared/text';
import { freezeRun, keptRuns, saveFiles } from '../calls';
import { subhead, titledTable } from '../parts';
import { DASH } from '../words';
import { previewBlocks } from './preview';

/**
 * The list is cut as keptRuns gives it, with no sorting here, so which twelve are seen rests on
 * the order of that answer.
 */
const RUNS_SHOWN = 12;

const ABOUT =
  'The last step before the accountant: every document and bank movement of the period, from everything Tolvik has read and checked — the returns, refund claims, EC sales list, what cannot be recovered and why, and every movement outside VAT. Kept signed; the files are what the accountant files from.';

/**
 * Times are shown as stored, cut to the minute and not moved to the reader's time zone:
 * 2025-04-02T09:15:30Z reads 2025-04-02 09:15. A run without gaps shows the dash and not 0,
 * because zero falls through to the second operand.
 */
function runsTable(runs: FrozenRunSummary[]): Child {
  return titledTable('Runs kept', runs.slice(0, RUNS_SHOWN), [
    { title: 'Period', cell: ({ from, to }) => `${from} – ${to}` },
    { title: 'Kept', cell: ({ createdAt }) => createdAt.slice(0, 16).replace('T', ' ') },
    { title: 'By', wrap: true, cell: ({ createdBy }) => createdBy ?? DASH },
    { title: 'Documents', numeric: true, cell: ({ documents }) => String(documents) },
    { title: 'Not ready', numeric: true, cell: ({ gaps }) => String(gaps.length || DASH) },
    { title: 'Signed', cell: ({ signature }) => (signature ? 'Yes' : 'No') },
    {
      title: 'Files',
      titleHidden: true,
      cell: ({ runId }) => button('Save files', { size: 'small', onClick: () => saveFiles(runId) }),
    },
  ]);
}

function keptNote({ runId, gaps }: FrozenRunSummary): HTMLElement {
  // Two gaps give "Run 7 kept — 2 things were not ready; they are listed in it." With no gaps this
  // wording is built but left out.
  const open = plural(gaps.length, 'thing was not ready; it is', 'things were not ready; they are');
  return banner({
    tone: 'ok',
    text: `Run ${runId} kept${gaps.length > 0 ? ` — ${open} listed in it` : ''}.`,
    actions: button('Save the files for the accountant', { kind: 'primary', onClick: () => saveFiles(runId) }),
  });
}

/**
 * The period comes as a function and is asked for when a run is prepared, so the card follows a
 * picker that changes after the card was drawn.
 */
export function vatRunCard(companyId: number, period: () => DatePreset): HTMLElement {
  const vies = checkbox('Check VAT numbers with VIES', { checked: true });
  const previewArea = stack({ gap: 5 });
  const runsArea = stack({});
  previewArea.hidden = true;

  // The loading line, a refusal, the preview and the note of a kept run take turns in this one
  // area, which stays hidden until the first of them.
  function show(...content: Content[]): void {
    previewArea.hidden = false;
    fill(previewArea, ...content);
  }

  // Runs once when the card is drawn and again after a run is kept. With no runs the area is
  // hidden, so no empty table is seen.
  async function paintRuns(): Promise<void> {
    const runs = await keptRuns(companyId);
    runsArea.hidden = runs.length === 0;
    fill(runsArea, runsTable(runs));
  }

  async function prepare(): Promise<void> {
    // Taken once, before the wait, so that the dates sent and the label shown belong to the same
    // choice even if the picker moves meanwhile.
    const { from, to, label } = period();
    const askVies = vies.input.checked;
    show(
      loadingState(
        `Bringing every document and payment of ${label} up to date${askVies ? ', checking VAT numbers with VIES' : ''}…`,
      ),
    );
    const answer = await orRefusal(bridge.vatRunPrepare(companyId, from, to, { askVies }));
    if (answer.ok) paintPreview(answer.preview);
    else show(banner({ tone: 'bad', text: answer.error || 'The run could not be prepared' }));
  }

  function paintPreview(preview: ShownVatRun): void {
    const { from, to, gaps, inputsHash } = preview.summary;
    show(
      // The report's period may be changed afterwards, and this is the one that is kept.
      subhead(periodWords(from, to)),
      previewBlocks(preview),
      row(
        { justify: 'end', gap: 3 },
        gaps.length > 0 && muted('It can be kept as it is — what is not ready is written into it.'),
        button('Keep this run (signed)', { kind: 'primary', onClick: () => keep(inputsHash) }),
      ),
    );
  }

  // The hash comes from the preview on show, which ties what is frozen to what the person has just
  // looked at.
  async function keep(inputsHash: string): Promise<void> {
    const run = await freezeRun(companyId, inputsHash);
    // Without a run the preview and its button stay in place, so keeping can be tried again.
    if (!run) return;
    toast(`Run ${run.runId} kept${run.signature ? ' and signed' : ''}`);
    // The note takes the place of the preview together with its Keep button; the list is read
    // again afterwards so that the new run appears in it.
    show(keptNote(run));
    await paintRuns();
  }

  // Not awaited: the card is returned at once and the kept runs fill in when they arrive.
  void paintRuns();
  const actions = [vies, button('Prepare the run', { kind: 'primary', onClick: prepare })];
  return card({ title: 'VAT & tax run for the accountant', actions }, muted(ABOUT), previewArea, runsArea);
}
