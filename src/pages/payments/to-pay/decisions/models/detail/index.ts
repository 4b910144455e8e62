/** The bill beside the list: what it is, how it stands to its order and the budget, and what the person can do. */
import { dayShort } from '#pages/payments/approvals/words';
import { pointer } from '#shared/budget/words/screen-formats';
import { joinPresent } from '#shared/text';
import type { Bill, Chip, Fact, Seat } from '../records';
import {
  billLabel,
  isApa,
  isOpen,
  isPaid,
  isSaidPaid,
  isToReview,
  payerOf,
  paysWords,
  SAID_PAID,
  stateChip,
} from '../words';
import { type Act, actsOf } from './acts';
import { apaFacts, apaSections } from './apa';
import { ordinaryFacts, ordinaryNotes, ordinarySections } from './ordinary';
import type { Section } from './sections';

export interface DetailModel {
  bill: string;
  label: string;
  chips: Chip[];
  payee: string;
  amountMinor: number;
  currency: string;
  status: string | null;
  facts: Fact[];
  sections: Section[];
  notes: string[];
  acts: Act[];
  /** What stops a payment. */
  stop: string | null;
  foot: string | null;
}

function originChip({ kind, onTolvik }: Bill): Chip {
  if (kind === 'apa_refund') return { text: 'APA refund', tone: 'line' };
  if (kind === 'apa_repay') return { text: 'The APA', tone: 'line' };
  return onTolvik ? { text: 'On Tolvik', tone: 'ok' } : { text: 'Not on Tolvik', tone: 'line' };
}

function labelOf(bill: Bill, seat: Seat): string {
  const [state = ''] = stateChip(bill, seat).text.split(' · ');
  return joinPresent([
    billLabel(bill),
    isApa(bill) && !isOpen(bill) && state.toLowerCase(),
    isApa(bill) && isToReview(bill) && 'to review',
  ]);
}

function payeeLine(bill: Bill): string {
  const { payee, country, onTolvik } = bill;
  if (isApa(bill)) return `${payee || 'The charterer'} · client account`;
  return joinPresent([payee || 'The payee', !onTolvik && country !== 'France' && country]);
}

function statusOf({ state, due }: Bill, seat: Seat): string | null {
  if (state !== 'approved') return null;
  return joinPresent(['Approved', paysWords(seat), due && `due ${dayShort(due)}`]);
}

/** The view-only edition says where the rest is done. */
function pointersOf(bill: Bill, { lanternwick, canApprove, approverName }: Seat): string[] {
  if (!lanternwick || !isOpen(bill)) return [];
  const isCaptains = isToReview(bill) && !canApprove && approverName;
  return [...(isCaptains ? [pointer('captain_decides', { name: approverName })] : []), pointer('bills_paid')];
}

function footOf(bill: Bill): string | null {
  if (isApa(bill) || !bill.onTolvik || !isOpen(bill)) return null;
  return `If ${bill.payee || 'the supplier'} cancels the invoice, this bill is withdrawn: “The supplier cancelled this invoice.” If they record a payment elsewhere, Pay stops with “The supplier says this is paid.” Tolvik never pays by itself.`;
}

function apaNotes(bill: Bill, seat: Seat): string[] {
  if (isPaid(bill) || seat.canPay) return [];
  return [`Next ${payerOf(seat)} pays · the bank line with its reference settles it`];
}

export function detailModel(bill: Bill, seat: Seat): DetailModel {
  const ofApa = isApa(bill);
  return {
    bill: bill.bill,
    label: labelOf(bill, seat),
    chips: [originChip(bill), ...(isSaidPaid(bill) ? [SAID_PAID] : []), stateChip(bill, seat)],
    payee: payeeLine(bill),
    amountMinor: bill.amountMinor,
    currency: bill.currency,
    status: statusOf(bill, seat),
    facts: ofApa ? apaFacts(bill, seat) : ordinaryFacts(bill, seat),
    sections: ofApa ? apaSections(bill, seat) : ordinarySections(bill, seat),
    notes: [...(ofApa ? apaNotes(bill, seat) : ordinaryNotes(bill)), ...pointersOf(bill, seat)],
    ...actsOf(bill, seat),
    foot: footOf(bill),
  };
}
