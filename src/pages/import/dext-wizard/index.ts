/** Imports a Dext export in three steps: its file, what the ledger says of each row, and what came of it. */
import './wizard.css';
import type { DextDecision, DextOutcome } from '#core/import/dext/apply';
import type { DextScan } from '#core/import/dext/scan';
import type { DextPreview } from '#core/import/dext/wizard';
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { row } from '#pages/kit/layout';
import { until } from '#pages/kit/lifetime';
import { progressBar } from '#pages/kit/progress';
import { openSheet } from '#pages/kit/sheets';
import { emptyState, failedState } from '#pages/kit/states';
import { stepper } from '#pages/kit/steps';
import { bullets, muted, strong, toned } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { scanRow } from './rows';
import { choiceWords, outcomeToast, previewFacts, proposalOf, QUICK_SETS, summaryChips } from './words';

interface Opening {
  managedClientId: number;
  clientLabel: string;
  /** Called after an import that went through. */
  onDone?: () => unknown;
}

const STEP_NAMES = ['Read the file', 'Scan the ledger', 'Import'];
const PREVIEW_NOTE =
  'Nothing is written yet. The next step matches every row against this account’s bank ledger and shows you exactly what it would do.';
const DONE_NOTE = `Every attached document is sealed on ${SERVICE_NAME} with its own QR. Rows left unlinked stay in Invoices & documents and can be attached later.`;

/** Asks for the file at once, and answers when the first choice has been dealt with. */
export async function openDextWizard({ managedClientId, clientLabel, onDone }: Opening): Promise<void> {
  if (!['dextPreview', 'dextScan', 'dextApply'].every((name) => name in bridge)) {
    toast('This build cannot import Dext exports');
    return;
  }
  let preview: DextPreview | null = null;
  const decisions = new Map<number, DextDecision>();
  let next: () => unknown = chooseFile;

  const steps = el('div', { class: 'dw-steps' });
  const body = el('div', { class: 'sheet-body', tabindex: 0 });
  const status = el('span', { class: 'k-muted', role: 'status' });
  const leave = button('Cancel', { onClick: close });
  const back = button('Back', { onClick: showPreview });
  const main = button('Scan the ledger', { kind: 'primary', onClick: () => next() });
  const title = el('div', { class: 'sheet-head' }, el('h3', {}, 'Import Dext export'), muted(clientLabel));
  const footer = el('div', { class: 'sheet-footer split' }, status, leave, back, main);
  const sheet = openSheet({
    card: el('div', { class: 'modal sheet dw' }, title, steps, body, footer),
    // Escape must not lose the choices made for a long export; a click beside the sheet is meant.
    onDismiss: () => {},
    backdropCloses() {
      if (!sheet.isBusy()) close();
      return false;
    },
  });

  function close(): void {
    if (preview && 'dextCancel' in bridge) void bridge.dextCancel(preview.token).catch(() => {});
    sheet.close();
  }

  /** Draws a step. Without a label there is no way on. */
  function show(step: number, content: Content, label: string | null, action: () => unknown = () => {}): void {
    fill(steps, stepper('Steps', STEP_NAMES, step - 1));
    fill(body, content);
    body.scrollTop = 0;
    back.hidden = step !== 2;
    main.hidden = label === null;
    main.disabled = false;
    setButtonLabel(main, label ?? '');
    next = action;
  }

  /** Runs one call to the core; what fails takes the place of the step. */
  async function call<Answer>(words: string, fallback: string, work: () => Promise<Answer>): Promise<Answer | null> {
    if (sheet.isBusy()) return null;
    sheet.setBusy(true);
    status.textContent = words;
    main.disabled = true;
    try {
      return await work();
    } catch (error) {
      const sentence = ipcErrorText(error, fallback);
      show(1, failedState(sentence, { title: 'That did not work' }), 'Choose another file', chooseFile);
      return null;
    } finally {
      sheet.setBusy(false);
      status.textContent = '';
      main.disabled = false;
    }
  }

  async function chooseFile(): Promise<void> {
    const answer = await call('Reading…', 'Could not read that file', () => bridge.dextPreview(managedClientId));
    if (!answer) return;
    if ('cancelled' in answer) {
      if (!preview) close();
      return;
    }
    preview = answer;
    showPreview();
  }

  function showPreview(): void {
    status.textContent = '';
    if (!preview) {
      const text = 'A CSV exported from Dext, with its Receipt ID and Image columns.';
      show(1, emptyState({ title: 'Choose the Dext export', text }), 'Choose a CSV…', chooseFile);
      return;
    }
    const facts = previewFacts(preview).map(
      ({ name, value, warns }) => [name, warns ? toned('warn', value) : value] as const,
    );
    const another = button('Choose another…', { size: 'small', onClick: chooseFile });
    const file = row({ justify: 'space-between' }, strong(preview.fileName), another);
    show(1, [file, keyValues(facts), muted(PREVIEW_NOTE)], 'Scan the ledger', scan);
  }

  async function scan(): Promise<void> {
    const token = preview?.token;
    if (!token) return;
    const answer = await call('Matching against the ledger…', 'The scan failed', () => bridge.dextScan(token));
    if (!answer) return;
    decisions.clear();
    for (const each of answer.rows) decisions.set(each.index, proposalOf(each));
    showProposals(answer);
  }

  function recount(): void {
    const words = choiceWords([...decisions.values()]);
    status.textContent = words.line;
    setButtonLabel(main, words.button);
    main.disabled = words.count === 0;
  }

  function showProposals(answer: DextScan): void {
    const chips = summaryChips(answer).map(({ words, tone, title: hint }) => chip(words, tone, { title: hint }));
    const quick = QUICK_SETS.map(({ label, of, decide }) =>
      button(label, {
        size: 'small',
        onClick() {
          for (const each of answer.rows) if (of.includes(each.status)) decisions.set(each.index, decide(each));
          showProposals(answer);
        },
      }),
    );
    const rows = answer.rows.map((each) =>
      scanRow({
        row: each,
        decision: decisions.get(each.index) ?? proposalOf(each),
        onDecide(decision) {
          decisions.set(each.index, decision);
          recount();
        },
      }),
    );
    const heads = [row({ wrap: true, gap: 1 }, chips), row({ wrap: true }, muted('Quick set:'), quick)];
    show(2, [heads, el('div', { class: 'dw-rows' }, rows)].flat(), '', apply);
    recount();
  }

  async function apply(): Promise<void> {
    const token = preview?.token;
    if (!token || sheet.isBusy()) return;
    const bar = progressBar({ label: 'Importing', value: 0 });
    const words = muted('Starting…');
    show(3, [strong('Importing'), bar, words], null);
    leave.disabled = true;
    const life = new AbortController();
    until(
      AbortSignal.any([life.signal, sheet.signal]),
      bridge.onDextWizardProgress((event) => {
        if (event.managedClientId !== managedClientId) return;
        const { done, total, message } = event;
        bar.setValue(total > 0 ? done / total : 0);
        words.textContent = `${message} ${done}/${total}`;
      }),
    );
    const outcome = await call('', 'The import failed', () => bridge.dextApply(token, [...decisions.values()]));
    life.abort();
    leave.disabled = false;
    setButtonLabel(leave, 'Done');
    main.hidden = true;
    if (!outcome) return;
    preview = null;
    showOutcome(outcome);
    toast(outcomeToast(outcome));
    onDone?.();
  }

  function showOutcome({ imported, downloaded, linked, skipped, failed, errors }: DextOutcome): void {
    const facts = [
      ['Documents imported', String(imported)],
      ['Downloaded', String(downloaded)],
      ['Attached to a transaction', String(linked)],
      ['Skipped', String(skipped)],
      ['Failed', String(failed)],
    ] as const;
    const heading = failed > 0 ? 'Imported, with some failures' : 'Imported';
    const troubles = errors.length > 0 ? [strong('What did not work:'), bullets(errors)] : [];
    show(3, [el('h3', {}, heading), keyValues(facts), ...troubles, muted(DONE_NOTE)], null);
  }

  showPreview();
  await chooseFile();
}
