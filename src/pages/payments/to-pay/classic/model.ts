/** What the aside and its sheets say of a bill or a request. */
import type { PaymentSource } from '#core/bank/entity';
import { isLive } from '#pages/payments/requests/words';
import { bankName } from '#shared/bank-kinds';
import type { BillDetail } from '#shared/bills/detail';
import { unique } from '#shared/collections';
import { sendsPayments } from '#shared/payment-draft';
import type { Payreq } from '#shared/payment-requests/records';
import { joinPresent } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { channelWords, dayWords, isBeingRead, plainMoney, STATE_WORDS } from '../words';
import type { Facts } from './parts';

/**
 * `historyLines` shows at most this many steps.
 */
const HISTORY_SHOWN = 4;
const CLAIM_WORDS = { yes: 'claimable', review: 'to check', no: null };

/**
 * An unknown sender comes before everything else, even on a bill that was asked of the reader.
 * Otherwise "asked of you" takes the place of the state.
 */
export function headWords({ mailTrust, state }: BillDetail, askedOfMe: boolean): string {
  if (mailTrust === 'unknown') return 'Bill · unknown sender';
  return askedOfMe ? 'Bill · asked of you' : `Bill · ${STATE_WORDS[state].toLowerCase()}`;
}

export function requestNote({ payreq, money }: BillDetail): string {
  const note = 'The payee comes from Tolvik’s directory, not the paper — it can’t be changed here.';
  if (!payreq?.qzRef) return note;
  // The bill's own reference is named where there is one, and the request's `qzRef` stands in when
  // it is missing.
  return `${note} The reference ${money.reference ?? payreq.qzRef} finds the payment at their bank.`;
}

/** Said in place of a review. */
export function unreviewedWords(bill: BillDetail): string | null {
  const { ai, state, payable } = bill;
  // This comes before the test for being read, so a bill that has to be filled in by hand never
  // promises a review. Once the bill is payable the sentence no longer applies, and the later
  // tests decide.
  if (ai?.cue === 'fill_in_by_hand' && !payable) {
    return 'Tolvik could not read this one — fill in the payee and the amount by hand.';
  }
  if (isBeingRead(bill)) return 'Tolvik is reading it — the review follows in a moment.';
  return state === 'received' ? 'Tolvik reads it once it is accepted.' : null;
}

export function approvalWords({ approvals }: BillDetail): string | null {
  if (approvals.length === 0) return null;
  const names = approvals.map(({ isMe, byLabel }) => (isMe ? 'you' : byLabel)).join(', ');
  // One approval that doesn't cover the bill as it is now is enough for the addition. With yours
  // covering and one by "Finance" not, this reads "Approved by you, Finance — an earlier version".
  return `Approved by ${names}${approvals.every(({ covers }) => covers) ? '' : ' — an earlier version'}`;
}

/**
 * Each fact is listed even when it has no value, because `factList` drops the empty ones. VAT
 * whose `claimable` is missing is treated as "no", and `unique` keeps the sender from being named
 * twice when the channel has the same words.
 */
export function billFacts({ money, channel, createdBy, vat, filing }: BillDetail): Facts {
  return [
    ['Invoice', money.invoiceNumber],
    ['Reference', money.reference],
    ['Came by', joinPresent(unique([channelWords(channel), createdBy.isMe ? 'you' : createdBy.label]))],
    ['VAT', vat?.total && joinPresent([plainMoney(vat.total, money.currency), CLAIM_WORDS[vat.claimable ?? 'no']])],
    ['Filed', filing?.vatRun && joinPresent([`VAT run ${filing.vatRun}`, filing.period])],
  ];
}

/** What a step made of the bill. The service's own words for the steps are only told where it stayed as it was. */
function stepWords({ action, from, to }: BillDetail['history'][number]): string {
  // A step that moved the bill is told by the state it reached. One that left the state alone, or
  // reached a state without words here, is told by its action with the underscores turned into
  // spaces: "ask_again" becomes "ask again".
  return to !== from && isKeyOf(to, STATE_WORDS) ? STATE_WORDS[to].toLowerCase() : action.replaceAll('_', ' ');
}

/** Newest first. */
export function historyLines({ history }: BillDetail): string[] {
  // The history runs from oldest to newest, so the end of it is taken and turned round: of six
  // steps, 6, 5, 4 and 3 are shown. `slice` makes a copy, so `reverse` leaves the bill's own array
  // as it was.
  return history
    .slice(-HISTORY_SHOWN)
    .reverse()
    .map((step) => joinPresent([joinPresent([dayWords(step.at), step.byLabel, stepWords(step)]), step.note], ' — '));
}

export function adviceOf(note: string): 'concern' | 'ok' {
  // One of these words anywhere in the note makes it a concern, in capitals or not. They must be
  // whole words: "No receipt" counts, "Normal note" doesn't.
  return /\b(no|not|concern|wrong|stop)\b/i.test(note) ? 'concern' : 'ok';
}

export interface AccountChoice {
  mc: number;
  number: string;
  label: string;
  /** The account is in the bill's currency. */
  match: boolean;
}

/** Every account that can pay, those in the bill's currency first. */
export function accountChoices(sources: readonly PaymentSource[], billCurrency: string | null): AccountChoice[] {
  // The accounts of all sources become one flat list, each with the company of its source. Sorting
  // is stable, so accounts keep their order within each group: EUR, CHF, EUR for a CHF bill
  // becomes CHF, EUR, EUR. Without a bill currency nothing matches and the order stays. `paySheet`
  // finds the chosen account by its place in this list.
  return sources
    .filter(sendsPayments)
    .flatMap(({ mcId, bankName, accounts }) =>
      accounts.map(({ number, name, currency }) => ({
        mc: mcId,
        number,
        label: joinPresent([bankName, name || number, currency]),
        match: currency === billCurrency,
      })),
    )
    .sort((one, other) => Number(other.match) - Number(one.match));
}

export function requestTitle({ ownReference, payer, to }: Payreq): string {
  // The payer goes before the addressee. The general words are left for a request that has no
  // reference of its own and names nobody.
  return ownReference ?? (payer ?? to)?.name ?? 'A payment request';
}

export function payerLine({ payer, to, state }: Payreq): string {
  // While the request is open, a known payer is not named yet; the line says whom it was sent to,
  // or how it is shown.
  if (payer && state !== 'open') return `From ${payer.name}`;
  return to ? `Sent to ${to.name}` : 'Shown as a QR or a link';
}

export function requestFacts(request: Payreq): Facts {
  const { reference, expiresAt, paid, settled, docs, createdBy } = request;
  const bank = paid?.bank && bankName(paid.bank, paid.bank);
  // Values may come out false or empty, as for a request that is no longer live or has no
  // documents; `factList` leaves those rows out.
  return [
    ['Reference', reference],
    ['Payable until', isLive(request) && dayWords(expiresAt)],
    ['Paid', joinPresent([dayWords(paid?.at), bank, paid?.endToEndId])],
    ['Settled', dayWords(settled?.at)],
    ['Bill', docs.map(({ name }) => name ?? 'Attached').join(', ')],
    ['Asked by', createdBy.isMe ? 'you' : createdBy.label],
  ];
}
