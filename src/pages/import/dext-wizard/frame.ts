/** The wizard's sheet. It shows one step, and makes one call to the core at a time. */
import { button, setButtonLabel } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { openSheet } from '#pages/kit/sheets';
import { failedState } from '#pages/kit/states';
import { stepper } from '#pages/kit/steps';
import { muted } from '#pages/kit/text';

const STEP_NAMES = ['Read the file', 'Scan the ledger', 'Import'];

interface Acts {
  onClose(): void;
  /** From the second step to the first. */
  onBack(): void;
  /** The way on after a call has failed. */
  chooseFile(): unknown;
}

export function wizardFrame(clientLabel: string, { onClose, onBack, chooseFile }: Acts) {
  let next: () => unknown = chooseFile;
  const steps = el('div', { class: 'dw-steps' });
  const body = el('div', { class: 'sheet-body', tabindex: 0 });
  const status = el('span', { class: 'k-muted', role: 'status' });
  const leave = button('Cancel', { onClick: close });
  const back = button('Back', { onClick: onBack });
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
    onClose();
    sheet.close();
  }

  /** Draws a step. Without a label there is no way on. */
  function show(step: number, content: Content, label: string | null, action: () => unknown = () => {}): void {
    fill(steps, stepper('Steps', STEP_NAMES, step - 1));
    fill(body, content);
    body.scrollTop = 0;
    status.textContent = '';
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

  return {
    signal: sheet.signal,
    isBusy: () => sheet.isBusy(),
    close,
    show,
    call,
    /** What the way on would do by now. */
    say(line: string, label: string, isReady: boolean): void {
      status.textContent = line;
      setButtonLabel(main, label);
      main.disabled = !isReady;
    },
    /** Until the end, there is no way out. */
    lock(): void {
      leave.disabled = true;
    },
    /** Nothing is left but to close it. */
    end(): void {
      leave.disabled = false;
      setButtonLabel(leave, 'Done');
      main.hidden = true;
    },
  };
}
