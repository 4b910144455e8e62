/** The review steps, which take the form's place in the payment sheet and leave the form as it was. */

import { ArrowLeft, CircleCheck, Clock } from 'lucide';
import { headlineAmount } from '#pages/kit/amount';
import { banner } from '#pages/kit/banner';
import { button, iconButton, linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { amountInput, codeInput, field, textArea } from '#pages/kit/field';
import { fmtMoney } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { part, row, stack } from '#pages/kit/layout';
import { errorLine, sheetNote } from '#pages/kit/sheets/card';
import { stepper } from '#pages/kit/steps';
import { eyebrow, mono, muted } from '#pages/kit/text';
import { channelName } from '#shared/code-channel';
import { currencyDecimals } from '#shared/money';
import { formatNumber } from '#shared/written-money';
import type { PaymentFacts } from './facts';
import { typedAmountHint, typedAmountMatches } from './typed-amount';

/**
 * Narrowed to the one flag that is needed, so the sheet can draw the steps from its opening before
 * there are any facts of a payment.
 */
type BankFacts = Pick<PaymentFacts, 'isSentInBankApp'>;

const verbOf = ({ isSentInBankApp }: BankFacts) => (isSentInBankApp ? 'Prepare' : 'Send');

/**
 * The order of the keys is the order in which the steps are shown.
 */
const STEPS = { details: 'Details', confirm: 'Confirm', code: 'Bank code', result: 'Done' };

type Step = keyof typeof STEPS;

/** What Escape does while a step is shown; null on the form. */
export const stepEscape: { action: (() => void) | null } = { action: null };

/** Whoever only prepares a payment for the bank's own app is sent no code here. */
export function reviewSteps({ isSentInBankApp }: BankFacts, at: Step = 'details'): HTMLElement {
  const steps = Object.entries(STEPS).filter(([step]) => !isSentInBankApp || step !== 'code');
  const names = steps.map(([, name]) => name);
  // The place is looked up among the names that are left: "Done" is at index 3 with the code step
  // and at 2 without it. The names must differ from each other for this to work.
  return stepper('Steps', names, names.indexOf(STEPS[at]));
}

/**
 * Without `back` the arrow is disabled and Escape has no action from here. Without `label` the
 * line beside the arrow says that the form is kept.
 */
interface Shown {
  body: Content;
  foot: Content;
  label?: string;
  back?: () => void;
}

/** Puts a step in the place of what the card shows, and answers the action that brings that back. */
function showStep(
  card: HTMLElement,
  facts: PaymentFacts,
  step: Step,
  { body, foot, back, label = `${verbOf(facts)} · the form stays as it was · Esc` }: Shown,
): () => void {
  // Read before the step is added and takes the focus, so that the focus can go back to where the
  // person was.
  const opener = document.activeElement;
  const head = row(
    {},
    iconButton(ArrowLeft, 'Back to the form', { disabled: !back, onClick: () => back?.() }),
    muted(label),
  );
  const view = el(
    'div',
    { class: 'pay-step' },
    el('div', { class: 'sheet-body' }, head, reviewSteps(facts, step), body),
    el('div', { class: 'sheet-footer' }, foot),
  );
  // The form's own elements stay in the card, which is why what was typed is still there after the
  // step.
  card.append(view);
  // There is one slot for Escape, shared with the sheet. Setting it to null for a step without
  // `back` also clears what an earlier step left there.
  stepEscape.action = back ?? null;
  return () => {
    view.remove();
    stepEscape.action = null;
    if (opener instanceof HTMLElement) opener.focus();
  };
}

/**
 * Builds new elements on each call, since an element can stand in one place of the page only. The
 * account, the warning, the cautions and the reference are left out when there are none, while a
 * missing document is said outright.
 */
function factsBlock(facts: PaymentFacts): HTMLElement {
  return stack(
    { class: 'pay-facts' },
    stack(
      { gap: 1 },
      eyebrow('To'),
      el('div', { class: 'pay-facts-to' }, facts.to),
      facts.account && muted(mono(facts.account)),
    ),
    facts.warn && el('div', { class: 'pay-note' }, chip(facts.warn, 'warn')),
    facts.cautions.map((text) => banner({ tone: 'warn', text })),
    headlineAmount(fmtMoney(facts.amount, facts.currency), { large: true }),
    keyValues([
      ['From', facts.from],
      facts.reference ? ['Reference', facts.reference] : null,
      ['Document', facts.document ? chip('Invoice attached', 'ok') : muted('none attached')],
      ['Route', facts.route],
    ]),
  );
}

/**
 * What a step adds to the facts: `go` is put in the footer beside "Not now", and `focus` is the
 * element that gets the focus once the step is in the page.
 */
interface Question {
  body: HTMLElement[];
  go: HTMLButtonElement;
  focus: HTMLElement;
}

/** A step that ends in an answer, or in null when it is left. The form is back before the answer is heard. */
function askInStep<Answer>(
  card: HTMLElement,
  facts: PaymentFacts,
  step: Step,
  build: (answer: (given: Answer) => void) => Question,
): Promise<Answer | null> {
  return new Promise((resolve) => {
    // Both ways out pass through here, so the step is taken away before the promise resolves.
    // `restore` is assigned further down, so `build` may hand `answer` to event handlers but must
    // not call it while it is building.
    const answer = (given: Answer | null) => {
      restore();
      resolve(given);
    };
    const leave = () => answer(null);
    const { body, go, focus } = build(answer);
    const foot = [button('Not now', { onClick: leave }), go];
    const restore = showStep(card, facts, step, { body: [factsBlock(facts), ...body], foot, back: leave });
    // Comes after `showStep`, because an element outside the page cannot take the focus.
    focus.focus();
  });
}

/** `unread` tells of banks where the same may have been paid, once that is known. */
export async function confirmInPanel(
  card: HTMLElement,
  facts: PaymentFacts,
  unread: Promise<string | null>,
): Promise<boolean> {
  const { amount, currency } = facts;
  const verb = verbOf(facts);
  const elsewhere = muted('');
  elsewhere.hidden = true;
  const tell = (words: string | null) => {
    elsewhere.textContent = words;
    elsewhere.hidden = words === null;
  };
  // Not awaited, so the person can start typing at once and the words appear when they are known.
  // If the look fails, the line stays hidden and the step goes on.
  void unread.then(tell, () => null);
  const confirmed = await askInStep<true>(card, facts, 'confirm', (answer) => {
    // Starts disabled; only a typed amount that matches enables it.
    const go = button(`${verb} ${fmtMoney(amount, currency)}`, {
      kind: 'primary',
      disabled: true,
      onClick: () => answer(true),
    });
    const hint = el('div', { class: 'pay-hint', 'aria-live': 'polite' });
    const input = amountInput({
      placeholder: formatNumber(amount, currencyDecimals(currency)),
      attributes: { class: 'pay-answer' },
      // Goes through the button rather than calling `answer`, because a click on a disabled button
      // does nothing. Enter is thus held to the same condition as the pointer.
      onEnter: () => go.click(),
      onInput(typed) {
        // The match is made in minor units, not on the text. For 1234.56 EUR both "1,234.56" and
        // "1.234,56" enable the button, and "1234.5" disables it again.
        go.disabled = !typedAmountMatches(typed, amount, currency);
        hint.textContent = typedAmountHint(typed, amount, currency, verb);
        hint.dataset.tone = go.disabled ? 'warn' : 'ok';
      },
    });
    const note = muted('Typing it back makes sure the amount is the one you mean.');
    return {
      body: [stack({ gap: 1 }, field(`Type the amount to ${verb.toLowerCase()} it`, input), hint, note), elsewhere],
      go,
      focus: input,
    };
  });
  // Leaving the step gives null, which counts as not confirmed.
  return confirmed === true;
}

/** What was paid before, and whether to go on. Enter alone must not pay a second time, so the words have the focus. */
export async function payAgainInPanel(
  card: HTMLElement,
  facts: PaymentFacts,
  earlier: string,
  label: string,
): Promise<boolean> {
  const again = await askInStep<true>(card, facts, 'confirm', (answer) => {
    const words = banner({ tone: 'warn', title: 'Look before you pay', text: earlier });
    // Lets the script focus the banner without making it a stop for the Tab key.
    words.tabIndex = -1;
    return { body: [words], go: button(label, { kind: 'caution', onClick: () => answer(true) }), focus: words };
  });
  return again === true;
}

/**
 * Answers the trimmed code, or null when the step is left. The code is checked here only for not
 * being empty; its length is not held to what the placeholder says. Sending it again leaves the
 * step open.
 */
export function otpInPanel(
  card: HTMLElement,
  facts: PaymentFacts,
  channel: string,
  channels: readonly string[],
  resend: (channel: string) => Promise<void>,
): Promise<string | null> {
  return askInStep<string>(card, facts, 'code', (answer) => {
    const error = errorLine();
    const authorise = () => {
      const code = input.value.trim();
      if (code) answer(code);
      else error.show('Type the code from the bank');
    };
    const input = codeInput({
      placeholder: '4–6 digits',
      onInput: () => error.show(null),
      onEnter: authorise,
    });
    const links =
      channels.length > 1
        ? channels.map((each) => linkButton(`Send it again by ${channelName(each.toLowerCase())}`, () => resend(each)))
        : linkButton('Send it again', () => resend(channel));
    const hint = `Sent by ${channelName(channel.toLowerCase())} — it authorises this payment only.`;
    return {
      body: [stack({ gap: 2 }, field('The bank’s code', input, { hint }), error, row({ gap: 4, wrap: true }, links))],
      go: button('Authorise', { kind: 'primary', onClick: authorise }),
      focus: input,
    };
  });
}

/**
 * An empty note is still a yes and comes back as an empty string, while null means that the step
 * was left. Callers must compare with null and not test for a truthy answer. `value` fills the
 * note in beforehand.
 */
export function askOwnerInPanel(card: HTMLElement, facts: PaymentFacts, value: string): Promise<string | null> {
  return askInStep<string>(card, facts, 'confirm', (answer) => {
    const placeholder = 'What should the owner know? (optional)';
    const note = textArea({ placeholder, label: 'A note for the owner', value });
    const explanation = muted(
      'The payment is saved and waits for the owner’s decision in Tolvik. Nothing goes to the bank until it is approved and you send it.',
    );
    return {
      body: [part('Ask the owner', explanation, note)],
      go: button('Ask the owner', { kind: 'primary', onClick: () => answer(note.value.trim()) }),
      focus: note,
    };
  });
}

function showResult(card: HTMLElement, facts: PaymentFacts, label: string, body: Content, done: () => void): void {
  const finish = button('Done', { kind: 'primary', onClick: done });
  // No `back` is given, as there is no return to the form from a result. The action that would
  // restore the form is not kept, so the step stays until `done` ends it.
  showStep(card, facts, 'result', { body, foot: finish, label });
  // Must follow `showStep`, which has just set the slot to null. Escape then does the same as the
  // button.
  stepEscape.action = done;
  finish.focus();
}

/**
 * The outcome for a payment that still waits in the bank's app, hence the warning tone and not the
 * one for success. `detail` is the caller's own sentence, shown under the facts.
 */
export function preparedInPanel(
  card: HTMLElement,
  facts: PaymentFacts,
  where: string,
  detail: string,
  done: () => void,
): void {
  const state = row({}, chip(`Waiting in ${where}`, 'warn', { icon: Clock }));
  const next = muted('Payments shows where it stands — press Refresh there to ask the bank.');
  showResult(card, facts, 'Prepared', [state, factsBlock(facts), sheetNote(detail), next], done);
}

/**
 * For an order that the bank has taken but not yet reported as paid. The chip keeps the warning
 * tone so that it does not look finished.
 */
export function onItsWayInPanel(card: HTMLElement, facts: PaymentFacts, where: string, done: () => void): void {
  const state = row({}, chip('On its way', 'warn', { icon: Clock }));
  const note = `${where} has taken the order and is making the payment. It counts as paid once ${where} says so.`;
  showResult(card, facts, 'On its way', [state, factsBlock(facts), sheetNote(note)], done);
}

/**
 * Without a bank reference its line is left out, and the rest stays the same.
 */
export function sentInPanel(card: HTMLElement, facts: PaymentFacts, reference: string | null, done: () => void): void {
  const state = row({}, chip('Sent to the bank', 'ok', { icon: CircleCheck }));
  showResult(card, facts, 'Sent', [state, factsBlock(facts), reference && muted(`Bank reference ${reference}`)], done);
}

/** Disables the form's controls. The action that it answers enables only those again. */
export function lockForm(form: HTMLElement): () => void {
  // The list is fixed when it is read. A live search for enabled controls would find none of these
  // once they are locked, and unlocking would miss them. Controls added to the form later are not
  // covered.
  const controls = form.querySelectorAll(':is(input, select, textarea, button):enabled');
  const setLocked = (locked: boolean) => {
    for (const control of controls) control.toggleAttribute('disabled', locked);
    form.toggleAttribute('data-locked', locked);
  };
  setLocked(true);
  return () => setLocked(false);
}
