/*
 * Turns approval records into the words on a card and decides which buttons it offers. The
 * functions keep no state and read only the item passed in, besides the computer's clock settings
 * for times. Open or decided is settled in one place, isOpenApproval, which both the buttons and
 * the lists rest on. The order of approvalActions is the order on the card.
 */
import type { ApprovalItem } from '#core/payments/approval';
import type { ChipWords } from '#pages/kit/chip';
import { localDay, localTime } from '#shared/days';
import { groupIban } from '#shared/iban';
import { OPEN_APPROVALS } from '#shared/payment-states';
import { isoUtc } from '#shared/stamps';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dayAndMonth } from '#shared/written-days';
import { paysToIban, TYPE_LABELS } from '../sheet/form/model';

export type Decision = ApprovalItem['decisions'][number];

export const STATE: Record<ApprovalItem['state'], ChipWords> = {
  waiting: { text: 'Waiting for the owner', tone: 'warn' },
  approved: { text: 'Approved', tone: 'ok' },
  declined: { text: 'Declined', tone: 'bad' },
  question: { text: 'The owner asked a question', tone: 'warn' },
  changed: { text: 'Changed since it was approved', tone: 'warn' },
  sent: { text: 'Sent', tone: 'ok' },
  cancelled: { text: 'Cancelled', tone: 'neutral' },
  failed: { text: 'Failed', tone: 'bad' },
};

const WORD: Record<Decision['decision'], string> = {
  approved: 'Approved',
  declined: 'Declined',
  question: 'Asked',
  answer: 'Answered',
  withdrawn: 'Withdrew',
};

/**
 * A channel that is not listed adds nothing to the story line.
 */
const VIA: Record<string, string> = {
  lanternwick: 'in the Lanternwick',
  thistlecomb: 'in Thistlecomb',
  quendrill: 'in Quendrill',
  recorded: 'recorded with proof',
};

/** Whether the owner can still decide. */
export function isOpenApproval({ state }: Pick<ApprovalItem, 'state'>): boolean {
  return isOneOf(state, OPEN_APPROVALS);
}

/** "3 Oct · 14:05" on this computer's clock. A time without a zone is UTC. */
export function when(time: string | null | undefined): string {
  const utc = isoUtc(time || null);
  // Text that cannot be read as a time is shown as it stands, and a missing time becomes an empty
  // string.
  if (!utc) return time ?? '';
  const moment = Date.parse(utc);
  return `${dayAndMonth(localDay(moment))} · ${localTime(moment)}`;
}

/** Whom a payment goes to, as far as it says. */
export function payeeWords({
  beneficiaryName,
  reference,
}: Pick<ApprovalItem['payment'], 'beneficiaryName' | 'reference'>): string {
  return beneficiaryName || reference || 'Payment';
}

/** Where the money goes. A name and an IBAN count only on a payment that its IBAN routes. */
export function destinationOf(
  payment: Pick<
    ApprovalItem['payment'],
    'paymentType' | 'beneficiaryName' | 'beneficiaryIban' | 'toAccount' | 'reference'
  >,
): { payee: string; account: string | null } {
  const { paymentType, beneficiaryIban, toAccount } = payment;
  // Such a payment may still carry a beneficiary's name, but showing it would mislead, so the
  // label of its type stands in.
  if (!paysToIban(paymentType))
    return { payee: TYPE_LABELS[paymentType], account: toAccount && `Account ${toAccount}` };
  return { payee: payeeWords(payment), account: beneficiaryIban && groupIban(beneficiaryIban) };
}

export function paymentLine({ bankName, fromAccount, reference }: ApprovalItem['payment']): string {
  // Spaces go first so that four real characters remain: "12 3456 78" gives "5678", where a plain
  // cut would give "6 78".
  return joinPresent([bankName, fromAccount && `···· ${fromAccount.replace(/\s/g, '').slice(-4)}`, reference]);
}

export function storyLine({ decision, by, via, hasProof, current }: Decision): string {
  return joinPresent([
    WORD[decision] ?? decision,
    by,
    VIA[via ?? ''],
    hasProof && 'proof attached',
    !current && 'an earlier version',
  ]);
}

export type ApprovalAction = 'decline' | 'question' | 'approve' | 'answer' | 'record' | 'send';

/** The buttons of a card, in order. `isPreparers` adds those of whoever asked or sends. */
export function approvalActions(
  item: Pick<ApprovalItem, 'state' | 'canDecide' | 'canAnswer'>,
  isPreparers: boolean,
): ApprovalAction[] {
  const { state, canDecide, canAnswer } = item;
  // Both conditions are needed: canDecide speaks of the person, the state of the payment.
  const actions: ApprovalAction[] = canDecide && isOpenApproval(item) ? ['decline', 'question', 'approve'] : [];
  if (!isPreparers) return actions;
  // An open question calls for an answer; any other open state lets the preparer record an
  // approval given elsewhere. Somebody who may also decide gets this button after the three above.
  if (canAnswer && isOpenApproval(item)) actions.push(state === 'question' ? 'answer' : 'record');
  // Stands apart from canAnswer: sending depends on the state alone, and the card drops the button
  // when its caller cannot send.
  if (state === 'approved') actions.push('send');
  return actions;
}
