/** One approval with its story and the buttons of the person who looks at it, and the owner's page of them. */
import { orRefusal } from '#pages/kit/answers';
import './approval-cards.css';
import { Stamp } from 'lucide';
import type { ApprovalItem } from '#core/payments/approval';
import type { DecisionWord } from '#core/payments/approval/decisions';
import { writeOn } from '#pages/account/begun';
import { amount } from '#pages/kit/amount';
import { bridge } from '#pages/kit/bridge';
import { button, pressedOnce } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { onEscapeKey, textArea } from '#pages/kit/field';
import { page, row, stack } from '#pages/kit/layout';
import { list } from '#pages/kit/list';
import { emptyState } from '#pages/kit/states';
import { type StepState, timeline } from '#pages/kit/steps';
import { mono, muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent } from '#shared/text';
import {
  type ApprovalAction,
  approvalActions,
  type Decision,
  destinationOf,
  isOpenApproval,
  paymentLine,
  STATE,
  storyLine,
  when,
} from './words';

interface CardOptions {
  /** Runs after every decision that the network service took, and when the payment is no longer the one shown. */
  onChanged: () => unknown;
  /** Turns on the buttons of whoever asked or sends. */
  isPreparers?: boolean;
  /** For whoever may send an approved payment. */
  onSend?: (item: ApprovalItem) => void;
  /** Stands first among the buttons. */
  firstAction?: HTMLElement | null;
}

/**
 * Narrows the file dialog only; the chosen path is not checked against this list here.
 */
const PROOF_KINDS = '.pdf,.eml,.msg,.png,.jpg,.jpeg,.heic,.txt';
const DECIDED: Record<DecisionWord, string> = {
  approved: 'Approved — the operator can send it',
  declined: 'Declined',
  question: 'Question sent',
  answer: 'Answer sent',
};
const MARKS: Partial<Record<Decision['decision'], StepState>> = { approved: 'done', declined: 'failed' };

/**
 * The element is made before its content because the buttons need it: note boxes and the file
 * input are appended to it later, when a button is pressed.
 */
export function approvalCard(item: ApprovalItem, options: CardOptions): HTMLElement {
  const { payment, askedBy, askedAt, askNote, decisions } = item;
  const state = STATE[item.state];
  const { payee, account } = destinationOf(payment);
  const element = stack({ gap: 2, class: 'pay-approval' });
  // The reason appears only to a viewer who might have expected buttons: the approval is open,
  // they cannot decide, and they are not on the preparing side. Otherwise this holds a falsy value
  // that the filter below drops.
  const why = isOpenApproval(item) && !item.canDecide && !options.isPreparers && item.cannotDecideWhy;
  const buttons = actionButtons(element, item, options);
  // Which buttons appear, and in what order, comes from approvalActions. An approved payment
  // yields "send" for preparers, but it is dropped when the caller gave no onSend, since pressing
  // it would do nothing.
  const offered = approvalActions(item, options.isPreparers === true)
    .filter((action) => action !== 'send' || options.onSend)
    .map((action) => buttons[action]);
  const actions = [options.firstAction, why && muted(why), ...offered].filter(Boolean);
  fill(
    element,
    row(
      { justify: 'space-between', align: 'start', gap: 4 },
      stack({ gap: 0 }, strong(payee), muted(paymentLine(payment))),
      amount(payment.amount, payment.currency),
    ),
    row(
      { wrap: true },
      chip(state.text, state.tone),
      muted(joinPresent([askedBy && `asked by ${askedBy}`, when(askedAt)])),
    ),
    account && muted(mono(account)),
    askNote && el('p', {}, `“${askNote}”`),
    decisions.length > 0 && story(decisions),
    actions.length > 0 && row({ wrap: true, justify: 'end', class: 'pay-approval-actions' }, actions),
  );
  return element;
}

/** Says also what came of it. */
export async function sendDecision(item: ApprovalItem, decision: DecisionWord, note?: string) {
  const { managedClientId, paymentRecordId, version } = item;
  // The version goes along so that the decision names the state of the payment that the person
  // saw. An empty note is sent as undefined.
  const sent = bridge.approvalDecide(managedClientId, paymentRecordId, decision, note || undefined, version);
  const answer = await orRefusal(sent);
  if (answer.ok) toast(DECIDED[decision]);
  else toast(answer.error || `${SERVICE_NAME} did not take the decision`, { tone: 'error' });
  return answer;
}

function story(decisions: readonly Decision[]): HTMLElement {
  const steps = decisions.map((each) => ({
    label: storyLine(each),
    state: MARKS[each.decision] ?? 'todo',
    detail: each.note,
    end: when(each.at),
  }));
  return timeline('Decisions', steps);
}

function actionButtons(
  element: HTMLElement,
  item: ApprovalItem,
  options: CardOptions,
): Record<ApprovalAction, HTMLElement> {
  // The outer call fixes the decision and the inner one takes the note, so the result fits noteBox
  // as onGo. The code "changed" also refreshes the caller, because the card is out of date, but
  // still answers false: nothing was decided and the draft is kept.
  const decide = (decision: DecisionWord) => async (note?: string) => {
    const answer = await sendDecision(item, decision, note);
    if (answer.ok || answer.code === 'changed') await options.onChanged();
    return answer.ok;
  };
  const ask = (label: string, goLabel: string, onGo: (note: string) => Promise<boolean>, required?: boolean) =>
    noteBox(element, { payment: item.paymentRecordId, label, goLabel, required }, onGo);
  // Proof takes its own bridge call, by paymentId instead of paymentRecordId, so it shows its own
  // toasts. The note box opens only after a file was chosen, and a refusal leaves it open for
  // another try.
  const recordProof = (path: string) =>
    ask('How did the owner approve it? (e.g. email of 3 Oct)', 'Record approval', async (note) => {
      const answer = await bridge.paymentRecordApproval(item.paymentId, path, note || null);
      if (answer.ok) {
        toast('Approval recorded with its proof');
        await options.onChanged();
      } else {
        toast(answer.error || 'Could not record the approval', { tone: 'error' });
      }
      return answer.ok;
    });
  // All six are built for every card; approvalCard places just the ones on offer. The Record type
  // makes a new ApprovalAction without a button fail to compile.
  return {
    decline: button('Decline', {
      onClick: () => ask('Why not? (optional)', 'Decline', decide('declined')),
    }),
    question: button('Ask a question', {
      onClick: () => ask('Your question for the operator', 'Ask', decide('question'), true),
    }),
    approve: pressedOnce(button('Approve', { kind: 'primary', onClick: () => decide('approved')() })),
    answer: button('Answer', {
      onClick: () => ask('Your answer for the owner', 'Send answer', decide('answer'), true),
    }),
    record: button('Record approval with proof…', { onClick: () => chooseProof(element, recordProof) }),
    send: button('Send', { kind: 'primary', onClick: () => options.onSend?.(item) }),
  };
}

/**
 * Puts a hidden file input into the card, opens its dialog and takes it out again on either
 * outcome, so repeated presses leave no inputs behind.
 */
function chooseProof(element: HTMLElement, onChosen: (path: string) => void): void {
  // The path of a chosen file is only known for an input that is in the document.
  const input = el('input', { type: 'file', accept: PROOF_KINDS, hidden: '' });
  input.addEventListener('cancel', () => input.remove());
  input.addEventListener('change', () => {
    const file = input.files?.[0];
    const path = file && bridge.getPathForFile(file);
    input.remove();
    // Without a file or a path the press ends here, and no note box opens.
    if (path) onChosen(path);
  });
  element.append(input);
  input.click();
}

interface NoteOptions {
  /** The id of its record. */
  payment: string;
  label: string;
  goLabel: string;
  required?: boolean;
}

/** `onGo` answers whether the note was taken. Until then it is there again whenever the box is opened. */
export function noteBox(
  element: HTMLElement,
  { payment, label, goLabel, required }: NoteOptions,
  onGo: (note: string) => Promise<boolean>,
): void {
  const note = textArea({ rows: 2, placeholder: label, label });
  // The draft is kept under the button's words and the payment's record, as in "Decline 42". A
  // reason for declining thus never turns up in the question box, nor in another payment's box.
  const forget = writeOn(note, `${goLabel} ${payment}`);
  const go = async () => {
    const written = note.value.trim();
    // A note of nothing but spaces is empty after the trim, so a required one returns the focus
    // and sends nothing.
    if (required && !written) return note.focus();
    // After a refusal the box stays with its text. The draft is forgotten only once the note was
    // taken; "Not now" and Escape remove the box but leave the draft for next time.
    if (!(await onGo(written))) return;
    forget();
    box.remove();
  };
  const box = stack(
    { gap: 2, class: 'pay-note-box' },
    note,
    row(
      { justify: 'end' },
      button('Not now', { onClick: () => box.remove() }),
      button(goLabel, { kind: 'primary', onClick: go }),
    ),
  );
  onEscapeKey(note, () => box.remove());
  // A card has one note box at a time: pressing "Ask a question" while the "Decline" box is open
  // replaces it. This must come before the append, or on a card without an older box it would
  // remove the new one.
  element.querySelector('.pay-note-box')?.remove();
  element.append(box);
  // Focus works only on an element in the document, hence after the append.
  note.focus();
}

/** Paints the owner's approvals and answers how many are open. A failed read is the caller's: it must not look like none. */
export async function renderApprovals(host: HTMLElement, mcId: number, onChanged: () => unknown): Promise<number> {
  // Read before anything is painted, so a failed read rejects and leaves the host as it was.
  const items = await bridge.approvalsList(mcId);
  const open = items.filter(isOpenApproval);
  const decided = items.filter((item) => !isOpenApproval(item));
  // These cards get neither isPreparers nor onSend, so on this page they offer at most decline,
  // question and approve.
  const cards = (some: ApprovalItem[]): Content => list(some.map((item) => approvalCard(item, { onChanged })));
  const nothing = 'Nothing waits for your decision. When an operator asks you about a payment, it appears here.';
  fill(
    host,
    page(
      {},
      card(
        { title: `Waiting for you · ${open.length}`, flush: true },
        open.length > 0 ? cards(open) : emptyState({ icon: Stamp, text: nothing }),
      ),
      decided.length > 0 && card({ title: `Decided · ${decided.length}`, flush: true }, cards(decided)),
    ),
  );
  return open.length;
}
