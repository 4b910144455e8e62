/** The payments that colleagues have begun on other devices, as far as only the log tells of them yet. */
import { isSamePay } from '#core/payroll/left-to-pay';
import { keptStates } from '#core/sharing/objects';
import { companyUidOf } from '#core/store/managed-clients';
import { machineStateOfBody } from '#shared/payment-states';
import { isKeyOf, isOneOf, type JsonRecord, numberOr, text, textOrNull } from '#shared/values';
import { paymentRowOfKey } from '../../intents';
import { isAwaited, isMereWord } from '../../payers';
import { type BankIds, bankIdsOf, matchedTo } from '../ledger';
import type { Wanted } from '../owed';
import { type EarlierPayment, ELSEWHERE, readySinceOf } from '../payment';
import { isLikelyPayee, type Paying } from '../same-invoice';
import { type Sent, sentFor } from '../sent';

const LOGGED = { draft: 'asked', approved: 'open', sent: 'paid', posted: 'paid', cancelled: 'unsure' } as const;

type Standing = EarlierPayment['standing'];

/**
 * How a payment in the log stands. One keeps nobody from paying if it was begun by somebody who may not pay, or if nothing has been heard
 * of it for too long.
 */
function standingOf(companyUid: string, object: string, told: (typeof LOGGED)[keyof typeof LOGGED]): Standing {
  const isUnderWay = isOneOf(told, ['open', 'asked']);
  const isUnheard = isUnderWay ? !isAwaited(companyUid, object) : isMereWord(companyUid, object);
  if (!isUnheard) return told;
  return told === 'asked' ? 'requested' : 'unheard';
}

function payingIn(state: JsonRecord): Paying {
  return {
    amount: numberOr(state.amount, 0),
    currency: text(state.currency),
    beneficiaryName: textOrNull(state.beneficiary_name),
    beneficiaryIban: textOrNull(state.beneficiary_iban),
    toAccount: textOrNull(state.to_account),
    reference: textOrNull(state.reference),
  };
}

function bankIdsIn(state: JsonRecord): BankIds {
  return { bank_transfer_id: textOrNull(state.bank_transfer_id), bank_ref: textOrNull(state.bank_ref) };
}

/** The ids at the bank of the payments that the bank hasn't made yet, as far as the log tells. */
export function unmadeTransfers(mcId: number): ReadonlySet<string> {
  const unmade = keptStates(companyUidOf(mcId), 'pay').filter(
    ({ state }) => !isOneOf(machineStateOfBody(state), ['sent', 'posted']),
  );
  return new Set(unmade.flatMap(({ state }) => bankIdsOf(bankIdsIn(state))));
}

/** The log tells of another device's payment at once, but its row comes minutes later, by the vault. */
export function loggedFor(owed: Wanted): Sent[] {
  const companyUid = companyUidOf(owed.mcId);
  if (!companyUid) return [];
  const isForPay = isSamePay(owed.mcId, owed);
  const matched = matchedTo(owed.copies.map(({ id }) => id));
  return keptStates(companyUid, 'pay').flatMap(({ object, state }) => {
    const [key, createdAt] = [text(state.idempotency_key), text(state.created_at)];
    const status = machineStateOfBody(state);
    const isItself = object === owed.ordered || key === owed.key;
    if (!isKeyOf(status, LOGGED) || isItself || paymentRowOfKey(key)) return [];
    const says = payingIn(state);
    const { amount, currency } = says;
    // A colleague's payment of the same salary refuses this one by itself, until it is given up as lost. Then it is asked about here.
    const isLostPay = isForPay(state) && !isAwaited(companyUid, object);
    const atBank = bankIdsIn(state);
    const ids = bankIdsOf(atBank);
    const paper = matched.find((line) => ids.includes(line.key))?.documentId;
    // The service doesn't say when it has begun the payment of a bill.
    const isDated = LOGGED[status] === 'open' && createdAt;
    const sent: Sent = {
      id: `${object} ${status}`,
      standing: standingOf(companyUid, object, LOGGED[status]),
      amount,
      currency,
      day: textOrNull(state.executed_at ?? state.created_at)?.slice(0, 10) ?? null,
      how: ELSEWHERE,
      readySince: isDated ? readySinceOf({ created_at: createdAt, idempotency_key: key }) : undefined,
      says,
      left: amount,
      isSamePay: isLostPay,
      atBank,
      copy: owed.copies.find(({ id }) => id === paper),
    };
    return sentFor(owed, sent, isLostPay || isLikelyPayee(owed, says));
  });
}
