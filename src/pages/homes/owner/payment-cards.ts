/** The card of each payment that waits for the owner. */
import type { ApprovalFacts, BankWait } from '#core/homes/records';
import type { ApprovalItem } from '#core/payments/approval';
import type { DecisionWord } from '#core/payments/approval/decisions';
import { amount } from '#pages/kit/amount';
import { button } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { mono, muted, toned } from '#pages/kit/text';
import { noteBox } from '#pages/payments/approval-cards';
import { payeeWords } from '#pages/payments/approval-cards/words';
import { DAY_MS, localDay, localTime } from '#shared/days';
import { isoUtc } from '#shared/stamps';
import { capitalize, joinPresent } from '#shared/text';
import { nearDayText, shortWeekdayName } from '#shared/written-days';
import { card, chip } from '../blocks/pieces';
import { bankWaitChip, destinationWords } from './words/decide';

/**
 * A decision that a button on the card can send. `Extract` keeps just the words that
 * `DecisionWord` also has, so a word renamed there drops out of this type without an error here.
 */
export type Decision = Extract<DecisionWord, 'approved' | 'declined' | 'question'>;

/**
 * `Partial`, as a state without an entry gets no line: the lookup in `askedCard` then gives
 * undefined.
 */
const STATE_LINES: Partial<Record<ApprovalItem['state'], string>> = {
  question: 'You asked a question — waiting for the answer',
  changed: 'Changed since you approved it — decide again',
};

/** A payment may lie on any bank of its company, so the company's name goes with it. */
export interface Asked extends ApprovalItem {
  company: string;
}

export type CompanyBankWait = BankWait & { company: string };

/**
 * Without a `context` the card tells nothing that is known of the payment and shows its account in
 * full.
 */
interface About {
  context: ApprovalFacts | undefined;
  now: number;
}

/**
 * Approve sends its decision at once with an empty note. The other two open a note box first, and
 * `decide` runs when that box hands back its note.
 */
export function askedCard(
  item: Asked,
  { context, now }: About,
  decide: (decision: Decision, note: string) => Promise<boolean>,
): HTMLElement {
  const { company, payment, askedBy, askNote, decisions, state } = item;
  // Just the last entry counts: an answer is shown while nothing was decided after it.
  const last = decisions.at(-1);
  // The time goes with the name: without `askedBy` neither is shown.
  const asker = askedBy && joinPresent([`asked by ${askedBy}`, clockOrDay(item.askedAt, now)], ', ');
  const line = STATE_LINES[state];
  const { payee, account, known } = destinationWords(payment, context);
  // Gives a click handler and opens nothing itself. It names `element`, which is declared below,
  // so it may run only after the card is built; called any earlier it would throw.
  const withNote = (decision: Decision, label: string, goLabel: string, required: boolean) => () =>
    noteBox(element, { payment: item.paymentRecordId, label, goLabel, required }, (note) => decide(decision, note));
  // The payee from `destinationWords` replaces the beneficiary's name, so the heading agrees with
  // the account line below it.
  const element: HTMLElement = paymentCard(
    { ...payment, beneficiaryName: payee },
    joinPresent([company, payment.reference, asker]),
    account && muted(mono(account)),
    line && toned('warn', line),
    askNote && el('p', {}, `“${askNote}”`),
    last?.decision === 'answer' && last.note && el('p', {}, `${last.by || 'The operator'} answered: “${last.note}”`),
    known && muted(capitalize(known)),
    row(
      { wrap: true, justify: 'end' },
      button('Decline', { onClick: withNote('declined', 'Why not? (optional)', 'Decline', false) }),
      button('Ask a question', { onClick: withNote('question', 'Your question for the operator', 'Ask', true) }),
      button('Approve', { kind: 'primary', onClick: () => decide('approved', '') }),
    ),
  );
  return element;
}

/** It has no buttons: the payment is finished in the bank. */
export function bankWaitCard({ company, ...wait }: CompanyBankWait): HTMLElement {
  // Cuts the word off the end of the name alone: "Acme Business" reads "waiting in Acme". The chip
  // below keeps the full name.
  const place = `waiting in ${wait.bankName.replace(/ Business$/, '')}`;
  const sub = joinPresent([company, wait.reference, place]);
  return paymentCard(wait, sub, row({}, chip(bankWaitChip(wait), 'warn')));
}

/**
 * The frame that both kinds of card share: payee and amount on top, then the caller's own parts in
 * the order given.
 */
function paymentCard(
  payment: Pick<BankWait, 'amount' | 'currency' | 'beneficiaryName' | 'reference'>,
  sub: string,
  ...rest: Content[]
): HTMLElement {
  const payee = payeeWords(payment);
  return card(
    'oh-payment',
    payee,
    el(
      'div',
      { class: 'oh-payment-top' },
      el('div', {}, el('h3', {}, payee), muted(sub)),
      amount(payment.amount, payment.currency),
    ),
    ...rest,
  );
}

/** "14:05" today, "Mon 14:05" within the week, else "5 Mar". A time without a zone is UTC. */
function clockOrDay(at: string | null, now: number): string | null {
  const utc = isoUtc(at);
  if (!utc) return null;
  const time = Date.parse(utc);
  const day = localDay(time);
  if (day === localDay(now)) return localTime(time);
  // Counts elapsed time, not calendar days. Asked on Monday at 14:05 and read on Wednesday, it
  // says "Mon 14:05"; read a week later it gives the date, as "Mon" could then be taken for today.
  if (now - time >= 6 * DAY_MS) return nearDayText(day, localDay(now));
  return `${shortWeekdayName(day)} ${localTime(time)}`;
}
