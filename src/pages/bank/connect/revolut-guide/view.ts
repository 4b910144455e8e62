/*
 * Builds the page of the Revolut guide once and then repaints it in place. guideView makes the
 * controls and three steps from the setup, and its paint function derives everything that varies
 * from a GuideState. Input travels the other way: controls call the actions they were given, whose
 * owner changes the state and paints again. The last page is a separate element that replaces the
 * steps.
 */
import { Check, ExternalLink } from 'lucide';
import type { RevolutSetup } from '#core/bank/revolut/setup';
import { type Action, button, linkButton, setButtonLabel } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { textInput } from '#pages/kit/field';
import { icon } from '#pages/kit/icon';
import { row, stack } from '#pages/kit/layout';
import { errorLine } from '#pages/kit/sheets/card';
import { emptyState } from '#pages/kit/states';
import { muted, strong } from '#pages/kit/text';
import { isClientId, type RevolutCopyLine, revolutCopyLines } from '#shared/revolut-setup';
import {
  certificatePreview,
  clientIdCaption,
  failureWords,
  type GuideState,
  REVOLUT_PLAN_SENTENCE,
  revolutRows,
  type StepMark,
  stepOf,
} from './model';

export interface GuideActions extends Record<'openRevolut' | 'authorise' | 'askTolvik' | 'startAgain', Action> {
  copy(line: RevolutCopyLine): unknown;
  type(text: string): void;
}

export interface GuideView {
  element: HTMLElement;
  paint(state: GuideState): void;
}

/** The three steps for one certificate. Painting changes them in place, so that the focus stays where it is. */
export function guideView(bank: string, setup: RevolutSetup, actions: GuideActions): GuideView {
  const open = button('Open Revolut Business', { endIcon: ExternalLink, onClick: actions.openRevolut });
  // The rows take their values from this setup, so another certificate needs a new view, not a
  // repaint.
  const lines = revolutCopyLines(setup).map((line) => copyRow(line, actions.copy));
  // Shared by the button and the Enter key. The action checks the ID itself, so Enter on a
  // half-typed one does nothing.
  const onEnter = () => void actions.authorise();
  const field = textInput({
    placeholder: 'Client ID',
    label: 'Revolut Client ID',
    mono: true,
    onInput: actions.type,
    onEnter,
  });
  const caption = muted();
  const authorise = button('Authorise', { kind: 'primary', onClick: onEnter });
  const error = errorLine();
  const startAgain = linkButton('Start again', actions.startAgain);
  const keys = setup.sharedWithCompany
    ? 'Tolvik keeps the keys safe for every Mac of the company — you do this once.'
    : 'The keys stay on this Mac.';
  // The order must match the marks from revolutRows, which paint assigns by index.
  const steps = [
    guideStep(1, 'In Revolut', open, [
      muted('Settings → APIs → Business API → Add API certificate. Copy each line into the field of the same name.'),
      el(
        'div',
        { class: 'bank-guide-lines' },
        lines.map(({ element }) => element),
      ),
      muted(`No APIs in Revolut’s settings? ${REVOLUT_PLAN_SENTENCE}`),
    ]),
    guideStep(2, 'Paste the Client ID Revolut shows you', null, [field, caption]),
    guideStep(3, 'Authorise', authorise, [muted(`Revolut opens in a window — approve once. ${keys}`), error]),
  ];

  // Safe to repeat with the same state, since each line sets a value outright instead of building
  // on the last paint.
  function paint(state: GuideState): void {
    const step = stepOf(state);
    for (const [index, mark] of revolutRows(step).entries()) steps[index]?.mark(mark);
    for (const line of lines) line.paint(state.copied);
    open.classList.toggle('primary', step === 'revolut');
    // The state is trimmed, so the comparison must be too. With 'abc ' in the field and 'abc' in
    // the state nothing is written, and the space and the caret stay while the person types.
    if (field.value.trim() !== state.clientId) field.value = state.clientId;
    // Has to be read before the next line overwrites it; it tells below that the waiting has just
    // ended.
    const wasBusy = field.disabled;
    field.disabled = state.busy;
    // The field lost the focus when it was disabled.
    if (wasBusy && !state.busy && document.activeElement === document.body) field.focus({ preventScroll: true });
    const { text, isBad } = clientIdCaption(state);
    caption.textContent = text;
    caption.classList.toggle('bank-guide-bad', isBad === true);
    // Follows the text in the field, not the saved mark, so a valid ID can be authorised before it
    // has been saved.
    authorise.disabled = state.busy || !isClientId(state.clientId);
    authorise.classList.toggle('primary', step === 'authorise');
    setButtonLabel(authorise, state.busy ? `Waiting for approval in ${bank}…` : 'Authorise');
    error.show(failureWords(state));
    // At the first step there is nothing yet to start again from.
    startAgain.hidden = step === 'revolut';
    // Toned down until a failure asks for a new start.
    startAgain.classList.toggle('bank-guide-quiet', !state.failure?.startAgain);
  }

  const element = stack(
    { gap: 4 },
    el(
      'ol',
      { class: 'bank-guide' },
      steps.map((step) => step.element),
    ),
    row({ justify: 'space-between' }, linkButton('Or let Tolvik set it up', actions.askTolvik), startAgain),
  );
  return { element, paint };
}

/**
 * The caller's onDone decides what follows; this page changes nothing itself.
 */
export function connectedPage(words: string, onDone: Action): HTMLElement {
  const actions = button('Done', { kind: 'primary', onClick: onDone });
  return emptyState({ icon: Check, tone: 'ok', title: 'Connected', text: words, actions });
}

/**
 * Returns the list item with a function that marks it. The badge starts empty and gets its number
 * or tick from the first mark, so a step must be painted before it is shown.
 */
function guideStep(number: number, title: string, action: Content, body: Content) {
  const badge = el('span', { class: 'bank-guide-number' });
  const head = row({ justify: 'space-between', class: 'bank-guide-head' }, strong(title), action);
  const element = el('li', {}, badge, stack({ gap: 2 }, head, body));
  const mark = (state: StepMark) => {
    element.dataset.mark = state;
    // Null removes the attribute, which leaves one step at a time announced as the current one.
    element.ariaCurrent = state === 'now' ? 'step' : null;
    fill(badge, state === 'done' ? icon(Check, { size: 14, label: 'Done' }) : String(number));
  };
  return { element, mark };
}

function copyRow(line: RevolutCopyLine, onCopy: GuideActions['copy']) {
  const isCertificate = line.id === 'certificate';
  // One node for the life of the row: prepending it again moves it, so repeated paints do not add
  // a second tick.
  const tick = icon(Check, { size: 14 });
  const copy = button('Copy', {
    size: 'small',
    attributes: { 'aria-label': `Copy ${line.label}` },
    // Passes the whole line on, because what is shown may be shortened: for a certificate the row
    // has only its opening line, yet the full text is meant.
    onClick: () => onCopy(line),
  });
  const value = el(
    'span',
    { class: 'k-mono k-truncate', title: isCertificate ? 'The whole certificate is copied' : line.value },
    isCertificate ? certificatePreview(line.value) : line.value,
  );
  const paint = (copied: GuideState['copied']) => {
    // A row goes from 'Copy' to 'Copied' and not back. An empty list leaves the label alone;
    // starting again gets fresh rows from a new view.
    if (!copied.includes(line.id)) return;
    copy.prepend(tick);
    setButtonLabel(copy, ' Copied');
  };
  return { element: el('div', {}, muted(line.label), value, copy), paint };
}
