/** The bill beside the list: what it is, how it stands to its order and the budget, and what the person can do. */

import { pointer } from '#shared/budget/words/screen-formats';
import { joinPresent } from '#shared/text';
import { dayLong } from '#shared/written-days';
import type { Bill, Chip, Fact, Seat } from '../records';
import {
  billLabel,
  isApa,
  isOpen,
  isSaidPaid,
  isToReview,
  isUnknownMail,
  knownAmount,
  payerOf,
  paysWords,
  restWords,
  SAID_PAID,
  stateChip,
  UNKNOWN_SENDER,
  warningWords,
} from '../words';
import { type Act, actsOf } from './acts';
import { apaFacts, apaSections } from './apa';
import { ordinaryFacts, ordinaryNotes, ordinarySections } from './ordinary';
import type { Section } from './sections';

/**
 * Gathers all that the panel shows for one bill, as plain data, from the bill and the seat that
 * looks at it. Bills fall into three sorts, which take different paths: mail from an unknown
 * sender, a bill on an APA, and an ordinary one. The unknown sender is tested first wherever it
 * matters, because little else about such a bill is shown. The facts and sections come from the
 * modules for APA and ordinary bills, and the steps from actsOf; the small functions here add the
 * label, chips, notes and foot.
 */
export interface DetailModel {
  bill: string;
  label: string;
  chips: Chip[];
  payee: string;
  amountMinor: number | null;
  currency: string;
  status: string | null;
  warning: string | null;
  facts: Fact[];
  sections: Section[];
  notes: string[];
  acts: Act[];
  /** What stops a payment. */
  stop: string | null;
  foot: string | null;
}

/**
 * An unknown sender outranks the kind, and the kind outranks whether the bill is on the service.
 */
function originChip(bill: Bill): Chip {
  const { kind, onTolvik } = bill;
  if (isUnknownMail(bill)) return UNKNOWN_SENDER;
  if (kind === 'apa_refund') return { text: 'APA refund', tone: 'line' };
  if (kind === 'apa_repay') return { text: 'The APA', tone: 'line' };
  return onTolvik ? { text: 'On Tolvik', tone: 'ok' } : { text: 'Not on Tolvik', tone: 'line' };
}

function labelOf(bill: Bill, seat: Seat): string {
  // Keeps the state chip up to its first “ · ”: a chip “Paid · 3 Oct” would give “Paid”, which
  // goes into the label in lower case.
  const [state = ''] = stateChip(bill, seat).text.split(' · ');
  return joinPresent([
    billLabel(bill),
    isApa(bill) && !isOpen(bill) && state.toLowerCase(),
    isApa(bill) && isToReview(bill) && 'to review',
  ]);
}

function payeeLine(bill: Bill): string {
  const { payee, country, onTolvik, mailFrom } = bill;
  if (isUnknownMail(bill)) return mailFrom || 'Unknown sender';
  if (isApa(bill)) return `${payee || 'The charterer'} · client account`;
  // The country shows only for a supplier that is not on the service and not in France.
  return joinPresent([payee || 'The payee', !onTolvik && country !== 'France' && country]);
}

function statusOf(bill: Bill, seat: Seat): string | null {
  const { state, due, restMinor } = bill;
  if (state !== 'approved') return restWords(bill);
  // A rest of exactly 0 drops the words on who pays; a rest that is not known keeps them.
  return joinPresent(['Approved', restWords(bill), restMinor !== 0 && paysWords(seat), due && `due ${dayLong(due)}`]);
}

/** The view-only edition says where the rest is done. */
function pointersOf(bill: Bill, { lanternwick, canApprove, approverName }: Seat): string[] {
  if (!lanternwick || !isOpen(bill)) return [];
  // Ends in the name itself, so without a name the pointer to the captain is left out and the one
  // on payments remains.
  const isCaptains = isToReview(bill) && !canApprove && approverName;
  return [...(isCaptains ? [pointer('captain_decides', { name: approverName })] : []), pointer('bills_paid')];
}

function footOf(bill: Bill): string | null {
  // The promises in this text concern suppliers on the service and a bill still open, so other
  // bills get no foot.
  if (isApa(bill) || !bill.onTolvik || !isOpen(bill)) return null;
  return `If ${bill.payee || 'the supplier'} cancels the invoice, this bill is withdrawn: “The supplier cancelled this invoice.” If they record a payment elsewhere, Pay stops with “The supplier says this is paid.” Tolvik never pays by itself.`;
}

function apaNotes(bill: Bill, seat: Seat): string[] {
  // Whoever can pay is not told to wait for the payer.
  if (!isOpen(bill) || seat.canPay) return [];
  return [`Next ${payerOf(seat)} pays · the bank line with its reference settles it`];
}

function notesOf(bill: Bill, seat: Seat): string[] {
  if (isApa(bill)) return [...ordinaryNotes(bill), ...apaNotes(bill, seat)];
  const unread = isUnknownMail(bill) && isToReview(bill) && 'Tolvik reads its file once the sender is accepted.';
  return [...(unread ? [unread] : []), ...ordinaryNotes(bill)];
}

function sectionsOf(bill: Bill, seat: Seat): Section[] {
  // Comes before the APA test, so mail from an unknown sender shows no section whatever its kind.
  if (isUnknownMail(bill)) return [];
  return isApa(bill) ? apaSections(bill, seat) : ordinarySections(bill, seat);
}

export function detailModel(bill: Bill, seat: Seat): DetailModel {
  // The spread of actsOf fills both the steps and the stop, so its result must keep those two
  // field names.
  return {
    bill: bill.bill,
    label: labelOf(bill, seat),
    chips: [originChip(bill), ...(isSaidPaid(bill) ? [SAID_PAID] : []), stateChip(bill, seat)],
    payee: payeeLine(bill),
    amountMinor: knownAmount(bill),
    currency: bill.currency,
    status: statusOf(bill, seat),
    warning: warningWords(bill),
    facts: isApa(bill) ? apaFacts(bill, seat) : ordinaryFacts(bill, seat),
    sections: sectionsOf(bill, seat),
    notes: [...notesOf(bill, seat), ...pointersOf(bill, seat)],
    ...actsOf(bill, seat),
    foot: footOf(bill),
  };
}
