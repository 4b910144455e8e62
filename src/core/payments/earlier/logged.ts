/** What only the log tells of the payments that colleagues have begun. */
import { isSamePay } from '#core/payroll/left-to-pay';
import { keptStates } from '#core/sharing/objects';
import { companyUidOf } from '#core/store/managed-clients';
import { machineStateOfBody } from '#shared/payment-states';
import { isKeyOf, isOneOf, numberOr, text, textOrNull } from '#shared/values';
import { paymentRowOfKey } from '../intents';
import { isAwaited, isMereWord } from '../payers';
import { bankIdsOf, matchedTo } from './ledger';
import type { Wanted } from './owed';
import { ELSEWHERE, readySinceOf } from './payment';
import { isLikelyPayee } from './same-invoice';
import { type Sent, sentFor } from './unexplained';

/**
 * A state that is no key here, and so has no counterpart, drops the payment from the result. What
 * was cancelled becomes "unsure", not "paid", so it can't count as a part payment.
 */
const LOGGED = { draft: 'asked', approved: 'open', sent: 'paid', posted: 'paid', cancelled: 'unsure' } as const;

/** The log tells of another device's payment at once, but its row comes minutes later, by the vault. */
export function loggedFor(owed: Wanted): Sent[] {
  const companyUid = companyUidOf(owed.mcId);
  if (!companyUid) return [];
  const isForPay = isSamePay(owed.mcId, owed);
  // Looked up once for all copies of the invoice, so that each logged payment below can be tied to
  // one of them by its bank ids.
  const matched = matchedTo(owed.copies.map(({ id }) => id));
  return keptStates(companyUid, 'pay').flatMap(({ object, state }) => {
    const { amount, currency, reference, executed_at, created_at, idempotency_key } = state;
    const standing = machineStateOfBody(state);
    const isItself = object === owed.ordered || text(idempotency_key) === owed.key;
    // Once a payment row bears the same key, the log's entry is left out, or one payment would be
    // listed twice.
    if (!isKeyOf(standing, LOGGED) || isItself || paymentRowOfKey(text(idempotency_key))) return [];
    const sum = { amount: numberOr(amount, 0), currency: text(currency) };
    const says = {
      ...sum,
      beneficiaryName: textOrNull(state.beneficiary_name),
      beneficiaryIban: textOrNull(state.beneficiary_iban),
      toAccount: textOrNull(state.to_account),
      reference: textOrNull(reference),
    };
    // What still keeps others from paying a salary says so itself.
    const isLostPay = isForPay(state) && !isAwaited(companyUid, object);
    // The day of execution counts before that of creation, cut to its date: "2026-05-04T09:30:00Z"
    // gives "2026-05-04". With neither, the day is null.
    const day = textOrNull(executed_at ?? created_at)?.slice(0, 10) ?? null;
    const told = LOGGED[standing];
    const isUnderWay = isOneOf(told, ['open', 'asked']);
    const isUnheard = isUnderWay ? !isAwaited(companyUid, object) : isMereWord(companyUid, object);
    // A draft that is no longer awaited thus ends as "requested", and an approved one as
    // "unheard". A sent or posted one also becomes "unheard" if it is a mere word, else it stays
    // "paid".
    const unheard = told === 'asked' ? 'requested' : 'unheard';
    // The service doesn't say when it has begun the payment of a bill.
    const isDated = told === 'open' && created_at;
    const since = readySinceOf({ created_at: text(created_at), idempotency_key: text(idempotency_key) });
    const atBank = { bank_transfer_id: textOrNull(state.bank_transfer_id), bank_ref: textOrNull(state.bank_ref) };
    const ids = bankIdsOf(atBank);
    const paper = matched.find(({ key }) => ids.includes(key))?.documentId;
    // The id holds the log's own state, so it changes when a draft is approved. The whole sum
    // counts as left.
    const sent: Sent = {
      ...sum,
      says,
      left: sum.amount,
      isSamePay: isLostPay,
      id: `${object} ${standing}`,
      standing: isUnheard ? unheard : told,
      day,
      how: ELSEWHERE,
      readySince: isDated ? since : undefined,
      atBank,
      copy: owed.copies.find(({ id }) => id === paper),
    };
    // A salary payment that is no longer awaited counts without a comparison of the payee.
    return sentFor(owed, sent, isLostPay || isLikelyPayee(owed, says));
  });
}
