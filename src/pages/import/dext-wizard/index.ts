/** Imports a Dext export in three steps: its file, what the ledger says of each row, and what came of it. */
import './wizard.css';
import type { DextDecision, DextOutcome } from '#core/import/dext/apply';
import type { DextScan } from '#core/import/dext/scan';
import type { DextPreview } from '#core/import/dext/wizard';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row } from '#pages/kit/layout';
import { until } from '#pages/kit/lifetime';
import { progressBar } from '#pages/kit/progress';
import { emptyState } from '#pages/kit/states';
import { bullets, muted, strong, toned } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { wizardFrame } from './frame';
import { scanRow } from './rows';
import { choiceWords, outcomeToast, previewFacts, proposalOf, QUICK_SETS, summaryChips } from './words';

interface Opening {
  /**
   * Sent with the preview call, and compared with each progress event so that an import for
   * another client leaves this bar alone.
   */
  managedClientId: number;
  clientLabel: string;
  /** Called after an import that went through. */
  onDone?: () => unknown;
}

const PREVIEW_NOTE =
  'Nothing is written yet. The next step matches every row against this account’s bank ledger and shows you exactly what it would do.';
const DONE_NOTE = `Every attached document is sealed on ${SERVICE_NAME} with its own QR. Rows left unlinked stay in Invoices & documents and can be attached later.`;

function previewPage(preview: DextPreview, chooseFile: () => unknown): Content {
  // A fact that warns has its value wrapped in the warn tone; the others go in as plain text.
  const facts = previewFacts(preview).map(
    ({ name, value, warns }) => [name, warns ? toned('warn', value) : value] as const,
  );
  const another = button('Choose another…', { size: 'small', onClick: chooseFile });
  const file = row({ justify: 'space-between' }, strong(preview.fileName), another);
  return [file, keyValues(facts), muted(PREVIEW_NOTE)];
}

function outcomePage({ imported, downloaded, linked, skipped, failed, errors }: DextOutcome): Content {
  const facts = [
    ['Documents imported', String(imported)],
    ['Downloaded', String(downloaded)],
    ['Attached to a transaction', String(linked)],
    ['Skipped', String(skipped)],
    ['Failed', String(failed)],
  ] as const;
  const heading = failed > 0 ? 'Imported, with some failures' : 'Imported';
  // The list of errors and its heading come together, and both stay out when `errors` is empty.
  const troubles = errors.length > 0 ? [strong('What did not work:'), bullets(errors)] : [];
  return [el('h3', {}, heading), keyValues(facts), ...troubles, muted(DONE_NOTE)];
}

/** Asks for the file at once, and answers when the first choice has been dealt with. */
export async function openDextWizard({ managedClientId, clientLabel, onDone }: Opening): Promise<void> {
  // All three calls are looked up before the sheet opens, so a build that lacks one gets a toast
  // instead of a wizard that breaks off at a later step.
  if (!['dextPreview', 'dextScan', 'dextApply'].every((name) => name in bridge)) {
    toast('This build cannot import Dext exports');
    return;
  }
  // The file in hand, whose token names it in the later calls. It is null until a file has been
  // read, and again once the import has gone through.
  let preview: DextPreview | null = null;
  // One decision for each row, by the row's index. A scan fills it, the quick sets and the rows
  // overwrite entries, and `apply` sends all of it, skipped rows included.
  const decisions = new Map<number, DextDecision>();
  const frame = wizardFrame(clientLabel, { onClose: forget, onBack: showPreview, chooseFile });

  function forget(): void {
    // Runs whenever the frame closes. The sheet does not wait for the answer, and a failed cancel
    // is dropped because there is no page left to show it on.
    if (preview && 'dextCancel' in bridge) void bridge.dextCancel(preview.token).catch(() => {});
  }

  async function chooseFile(): Promise<void> {
    const answer = await frame.call('Reading…', 'Could not read that file', () => bridge.dextPreview(managedClientId));
    // Null means that the call failed, in which case the frame has already drawn the error, or
    // that another call was still running. An earlier preview stays as it was.
    if (!answer) return;
    if ('cancelled' in answer) {
      // Backing out of the very first choice closes the wizard, as there is nothing to show.
      // Backing out of a later one leaves the sheet as it stands.
      if (!preview) frame.close();
      return;
    }
    preview = answer;
    showPreview();
  }

  function showPreview(): void {
    // Also serves as the way back from the second step, so it draws from `preview` and calls
    // nothing. The empty page below stands behind the first file choice.
    if (preview) {
      frame.show(1, previewPage(preview, chooseFile), 'Scan the ledger', scan);
      return;
    }
    const text = 'A CSV exported from Dext, with its Receipt ID and Image columns.';
    frame.show(1, emptyState({ title: 'Choose the Dext export', text }), 'Choose a CSV…', chooseFile);
  }

  async function scan(): Promise<void> {
    const token = preview?.token;
    if (!token) return;
    const answer = await frame.call('Matching against the ledger…', 'The scan failed', () => bridge.dextScan(token));
    if (!answer) return;
    // Decisions of an earlier scan must go first: after ten rows and then a file of three,
    // leftover entries could otherwise be sent along with the new ones.
    decisions.clear();
    for (const each of answer.rows) decisions.set(each.index, proposalOf(each));
    showProposals(answer);
  }

  function recount(): void {
    const words = choiceWords([...decisions.values()]);
    frame.say(words.line, words.button, words.count > 0);
  }

  function showProposals(answer: DextScan): void {
    const chips = summaryChips(answer).map(({ words, tone, title: hint }) => chip(words, tone, { title: hint }));
    const quick = QUICK_SETS.map(({ label, of, decide }) =>
      button(label, {
        size: 'small',
        onClick() {
          // Changes the rows of the listed statuses, then draws the whole step again, because each
          // drawn row holds the decision it was built with.
          for (const each of answer.rows) if (of.includes(each.status)) decisions.set(each.index, decide(each));
          showProposals(answer);
        },
      }),
    );
    const rows = answer.rows.map((each) =>
      scanRow({
        row: each,
        decision: decisions.get(each.index) ?? proposalOf(each),
        // The row has redrawn itself or needs no redraw, so only the totals follow. Drawing the
        // step again here would scroll the list back to its top.
        onDecide(decision) {
          decisions.set(each.index, decision);
          recount();
        },
      }),
    );
    const heads = [row({ wrap: true, gap: 1 }, chips), row({ wrap: true }, muted('Quick set:'), quick)];
    // The label is empty and not null, since null would hide the button that `recount` is about to
    // name.
    frame.show(2, [heads, el('div', { class: 'dw-rows' }, rows)].flat(), '', apply);
    // Must come after `show`, which empties the status line and enables the button. With nothing
    // to import, this turns the button off again.
    recount();
  }

  async function apply(): Promise<void> {
    const token = preview?.token;
    // Asked here as well as in `frame.call`, because the progress page and the lock would
    // otherwise be laid over a call that is still running.
    if (!token || frame.isBusy()) return;
    const bar = progressBar({ label: 'Importing', value: 0 });
    const words = muted('Starting…');
    frame.show(3, [strong('Importing'), bar, words], null);
    frame.lock();
    // Ends the progress listener when the import settles; the frame's own signal is joined to it,
    // so whichever aborts first is enough.
    const life = new AbortController();
    until(
      AbortSignal.any([life.signal, frame.signal]),
      bridge.onDextWizardProgress((event) => {
        if (event.managedClientId !== managedClientId) return;
        const { done, total, message } = event;
        // 3 of 12 sets the bar to 0.25. A total of 0 gives 0 and avoids dividing by zero.
        bar.setValue(total > 0 ? done / total : 0);
        words.textContent = `${message} ${done}/${total}`;
      }),
    );
    const outcome = await frame.call('', 'The import failed', () => bridge.dextApply(token, [...decisions.values()]));
    // `frame.call` turns a failure into null and does not throw, so the listener is stopped and
    // the closing button freed in both cases.
    life.abort();
    frame.end();
    if (!outcome) return;
    // Cleared before the result is shown, so that closing the sheet from here on does not cancel a
    // token whose import is done.
    preview = null;
    frame.show(3, outcomePage(outcome), null);
    toast(outcomeToast(outcome));
    // Reached also when some documents failed, as long as the call itself gave an outcome.
    onDone?.();
  }

  // Drawn first so that the sheet has a page behind the file choice.
  showPreview();
  await chooseFile();
}
