/** The sheets of a funding request: its draft, and the questions before it is sent or cancelled. */

import type { CashCall, CashSeat, CashTopUp } from '#shared/cash/forecast';
import { capitalize, joinPresent } from '#shared/text';
import { dateLong, dayLong } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import { dayOf, timeIn } from '#shared/zones';
import { type CashAct, type CashChip, type KeyValue, present } from '../records';
import { askWords, confidenceChip, firstName, managersStep, PUSH_WORDS, STATE_WORDS, when, whyWords } from '../words';
import { dropsWords, lastReceiptDay, ownerOf, type Step, staysWords, stepsOf } from './card-model';
import { type PdfRow, pdfRow } from './request-page';
import { coversFact, type Working, workingView } from './working';

const CASH_REQUEST = 'Lands in their To pay';
const ONCE_SENT = 'Once sent it counts as money coming in and gets its QZ- reference.';

interface SheetContext {
  tz: string;
  seat: CashSeat;
}

/**
 * now decides whether the draft is from today, and topup may be null when the forecast no longer
 * proposes anything with the same dues.
 */
interface DraftContext extends SheetContext {
  now: string;
  accountName: string | null;
  /** The forecast's top-up that the draft stands for. */
  topup: CashTopUp | null;
  /** That top-up is the forecast's first. */
  first: boolean;
}

export interface DraftSheet {
  eyebrow: string;
  title: string;
  amount: string;
  conf: CashChip | null;
  saved: string;
  to: KeyValue;
  facts: KeyValue[];
  ask: string | null;
  steps: Step[];
  working: Working | null;
  paidInto: KeyValue;
  reference: KeyValue;
  pdf: PdfRow | null;
  note: string;
  acts: CashAct[];
}

export interface ConfirmSheet {
  eyebrow: string;
  title: string;
  amount: string | null;
  conf: CashChip | null;
  kvs: KeyValue[];
  note: string;
  acts: CashAct[];
}

/**
 * The name is capitalized because it opens the last sentence. The linked version also tells what
 * would happen without a link, so that the sender knows both ways.
 */
function freshNote(payer: string, isLinked: boolean): string {
  const reach = isLinked
    ? 'is linked, so it lands in their To pay on iPhone with a push. An owner who is not linked gets it by e-mail with a QR.'
    : 'is not linked on Tolvik: it goes by e-mail with the PDF and a QR.';
  return `A funding request is not an invoice: the owner’s money is capital. Once sent it counts as money coming in, so the forecast stops asking. ${capitalize(payer)} ${reach}`;
}

/**
 * Builds the whole sheet from the request and the matching top-up. A draft from today and an older
 * one differ in wording, in the style of the working and in how the due day is written; the amount
 * is the request's own in both.
 */
export function draftSheet(call: CashCall, { tz, seat, now, accountName, topup, first }: DraftContext): DraftSheet {
  const { amount_minor, currency, working } = call;
  const owner = ownerOf(call, seat);
  const today = dayOf(now, tz);
  // A draft without a time of its own takes the current one, which makes it a draft of today on
  // the next line.
  const draftedAt = call.drafted?.at ?? now;
  const isFresh = dayOf(draftedAt, tz) === today;
  // Without a recipient on the request the owner is taken as linked. openSend begins from the same
  // assumption and turns to e-mail if the answer to the sending asks for it.
  const isLinked = call.to?.linked ?? true;
  // The live top-up is preferred to the figure stored with the draft, and a cautious amount of 0
  // is kept.
  const cautious_amount_minor = topup?.cautious_amount_minor ?? working?.cautious_minor;
  const send: CashAct = { kind: 'send', text: `Send to ${firstName(owner)}…`, ref: call.id, tone: 'wine' };
  // Holds the four fields that depend on the age of the draft. They are spread into the result
  // together, so a field added to one branch is needed in the other too.
  const byAge = isFresh
    ? {
        saved: `Draft saved ${timeIn(draftedAt, tz)} by ${call.drafted?.name ?? 'you'}`,
        paidInto: { k: 'Paid into', v: `Operating account · ${currency}` },
        reference: { k: 'Reference', v: 'given when it is sent' },
        note: freshNote(firstName(owner), isLinked),
      }
    : {
        saved: `as drafted ${when(draftedAt, tz)}`,
        paidInto: { k: 'Paid into', v: accountName ?? 'the operating account' },
        reference: { k: 'Reference', v: 'Given when it is sent' },
        note: `The amount stays as drafted on ${when(draftedAt, tz)}. ${ONCE_SENT}`,
      };
  return {
    ...byAge,
    eyebrow: `Funding request · ${money0(amount_minor, currency)} · draft`,
    title: 'Prepare top-up',
    amount: money2(amount_minor, currency),
    conf: call.confidence && confidenceChip(call.confidence),
    to: { k: `To ${owner} · personal`, v: isLinked ? CASH_REQUEST : 'By e-mail with the QR' },
    facts: present({ k: 'Due', v: (isFresh ? dayLong : dateLong)(call.due_on) }, coversFact(call.covers)),
    ask: joinPresent([call.ask_by && askWords(call.ask_by, today), whyWords(call)]) || null,
    steps: stepsOf({ state: 'drafted', sent: null }),
    working: workingView({ ...call, cautious_amount_minor }, currency, {
      style: isFresh ? 'draft' : 'drafted',
      first,
      asOf: working?.as_of,
    }),
    pdf: pdfRow(call, seat),
    acts: [
      { kind: 'close', text: 'Cancel' },
      { kind: 'save', text: 'Save draft', disabled: true, hint: 'Nothing changed yet' },
      seat.prepare ? send : { ...send, disabled: true, hint: managersStep(seat) },
    ],
  };
}

/**
 * email comes from the caller and is not read from the request, because openSend can switch it on
 * while the question is open and then asks for the model again. The row about the push belongs to
 * the linked way and disappears with it.
 */
export function sendConfirm(call: CashCall, { seat, email }: SheetContext & { email: boolean }): ConfirmSheet {
  const owner = ownerOf(call, seat);
  const amount = money2(call.amount_minor, call.currency);
  return {
    eyebrow: `Funding request · ${money0(call.amount_minor, call.currency)}`,
    title: `Send ${amount} to ${owner}?`,
    amount,
    conf: call.confidence && confidenceChip(call.confidence),
    kvs: present(
      email
        ? { k: `To ${owner}`, v: 'By e-mail with the PDF and a QR' }
        : { k: `To ${owner} · personal · linked`, v: CASH_REQUEST },
      !email && { k: 'Push', v: PUSH_WORDS },
      { k: 'Due', v: dayLong(call.due_on) },
      call.ask_by && { k: 'Ask by', v: dayLong(call.ask_by) },
      coversFact(call.covers),
    ),
    note: ONCE_SENT,
    acts: [
      { kind: 'close', text: 'Cancel' },
      { kind: 'send', text: 'Send', ref: call.id, tone: 'wine' },
    ],
  };
}

/**
 * The order of the tests matters. A draft is settled first, since nothing was asked; then money
 * already received, which stays; what remains is a request that was sent and got nothing.
 */
function cancelNote(call: CashCall, owner: string): string {
  if (call.state === 'drafted')
    return 'Nothing was asked yet: the draft is set aside and Cash proposes the top-up again.';
  if (call.received_minor > 0) return staysWords(call, call, owner);
  return `Nothing was received yet. ${capitalize(dropsWords(call, owner))}, and the forecast asks again.`;
}

/**
 * Shows what cancelling would give up. With 20,000 asked and 5,000 received there are rows for the
 * 5,000 received and the 15,000 still to come. Without a receipt the first of these is left out,
 * and a draft has no row for the rest, as it was not asked yet.
 */
export function cancelConfirm(call: CashCall, { tz, seat }: SheetContext): ConfirmSheet {
  const { state, sent, reference, received_minor: received } = call;
  const money = (minor: number) => money2(minor, call.currency);
  return {
    eyebrow: `Funding request · ${STATE_WORDS[state].toLowerCase()}`,
    title: `Cancel the ${money(call.amount_minor)} request${reference ? ` ${reference}` : ''}?`,
    amount: null,
    conf: null,
    kvs: present(
      { k: 'Reference', v: reference ?? 'none yet (a draft)' },
      sent?.at && { k: 'Sent', v: `${when(sent.at, tz)} · ${sent.name ?? 'the manager'}` },
      received > 0 && { k: 'Received', v: joinPresent([money(received), lastReceiptDay(call)]) },
      state !== 'drafted' && { k: 'Still to come', v: money(call.left_minor) },
    ),
    note: cancelNote(call, ownerOf(call, seat)),
    acts: [
      { kind: 'close', text: 'Keep it' },
      { kind: 'cancel', text: 'Cancel the request', ref: call.id, tone: 'wine' },
    ],
  };
}
