/** The guard against paying one thing twice. Whatever is sent, ordered or put before the owner passes it first. */
import { readTyped } from '#core/payroll/latest';
import {
  paidBesidesRefusal,
  paidElsewhereRefusal,
  paidMeanwhileRefusal,
  UNDER_WAY,
  UNDER_WAY_ELSEWHERE,
} from '#core/payroll/left-to-pay';
import { alikePay } from '#core/payroll/sent';
import { isToPayee } from '#core/payroll/sent/pay';
import { primaryOf } from '#core/store/companies';
import { uniqueBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { paymentRowOfKey } from '../intents';
import { type PaidBefore, type PaymentRow, toOutgoing } from '../records';
import { asBilled } from './billed';
import { fatesOf } from './cancelled';
import { earlierPayments } from './find';
import { accountNews, newsFor, withNews } from './news';
import { type Owed, wholeOf } from './owed';
import { type EarlierPayment, ELSEWHERE, ofLedger, ofRow } from './payment';
import { questionOf } from './question';
import { readBanks } from './read-banks';
import { restToPay } from './rest';
import { isAnotherReady, rivalsAmong, stoppedWords } from './rivals';
import { keptBackBy } from './sources/kept-back';
import { paidByOthers } from './sources/other-companies';

export type EarlierVerdict = { refusal: string } | PaidBefore;

/** Theirs may come to nothing, as when two people began at once. One that is recorded keeps another from being begun in its place. */
const PAID_BESIDES =
  'A colleague has paid this or is paying it from another device, so nothing was sent from here just now. If theirs comes to nothing, finish this payment under “Payments…” in Banking';
const STILL_MAKING = 'The bank is still making a payment for this that was cancelled — wait until it has ended there';
const STILL_WAITING =
  'A payment for this that was cancelled still waits at its bank, which did not withdraw it — delete it there first';

/** Salaries that were paid outside the app. Until somebody matches them to their payslips, only the payee and the sum tell. */
function alikeWages(owed: Owed): EarlierPayment[] {
  const { mcId, sourceInvoiceId, currency } = owed;
  const wages = sourceInvoiceId ? alikePay(primaryOf(mcId), sourceInvoiceId) : [];
  const itself = { amount: wholeOf(owed), currency };
  return wages.map((line) => {
    const payment = { ...ofLedger(line), isMerelyAlike: line.isPerhaps };
    const isForMore = restToPay(line.amount, line.currency, [itself]) > 0;
    return isForMore ? { ...payment, how: joinPresent([payment.how, 'for several salaries'], ' ') } : payment;
  });
}

/** Which other account payroll has for the payee of a payment in the list. Null for one that goes where payroll says. */
export function accountWords(row: PaymentRow): string | null {
  return accountNews({ ...toOutgoing(row), mcId: row.managed_client_id }, row)?.words ?? null;
}

/** Why a payment in the list has to wait for another one of the same thing. Null where there is no such payment. */
export function rivalWords(row: PaymentRow): string | null {
  const { managed_client_id: mcId, idempotency_key: key } = row;
  const owed = asBilled({ ...toOutgoing(row), mcId, key });
  if (!isAnotherReady(owed)) return null;
  const rival = rivalsAmong(earlierPayments(owed).earlier, owed).find(({ standing }) => standing === 'open');
  return rival ? stoppedWords(row, rival) : null;
}

function allPaid(owed: Owed, earlier: readonly EarlierPayment[]): EarlierPayment[] {
  return uniqueBy([...earlier, ...alikeWages(owed), ...paidByOthers(owed), ...keptBackBy(owed)], ({ id }) => id);
}

/**
 * What whoever approves a bill is told of earlier payments. Those of which nothing but the payee speaks for this bill are left to whoever
 * pays it.
 */
export function paidSoFar(owed: Owed, told: readonly string[]): PaidBefore | null {
  const payments = allPaid(owed, earlierPayments(owed).earlier).filter(({ sharesOnlyPayee }) => !sharesOnlyPayee);
  return questionOf(owed, payments, told);
}

/**
 * What speaks against paying it now. This waits for no answer, so a payment that is recorded right after it can't be overtaken by another
 * one.
 */
export function paidBefore(owed: Owed, told: readonly string[] = []): EarlierVerdict | null {
  const itself = owed.key ? paymentRowOfKey(owed.key) : null;
  const refusal = itself ? paidBesidesRefusal(itself) : paidMeanwhileRefusal(owed.mcId, owed);
  if (refusal) return { refusal };

  const { earlier, declined } = earlierPayments(owed);
  // The owner may have been asked about the same thing twice. The first that is sent doesn't wait for the other.
  const payments = allPaid(owed, earlier).filter(({ standing }) => !(itself && standing === 'asked'));
  const [rival] = rivalsAmong(payments, owed, told);
  if (rival) {
    const stopped = itself && stoppedWords(itself, rival);
    const elsewhere = itself ? PAID_BESIDES : UNDER_WAY_ELSEWHERE;
    return { refusal: stopped ?? (rival.how === ELSEWHERE ? elsewhere : UNDER_WAY) };
  }
  return withNews(newsFor(owed, itself, declined, told), questionOf(owed, payments, told), told);
}

/** Asks once more after a payment was recorded, as a colleague may have begun the same at that moment. Only the log tells of that. */
export function begunMeanwhile(owed: Owed, told: readonly string[] = []): EarlierVerdict | null {
  return paidElsewhereRefusal(owed.mcId, owed) ? { refusal: PAID_BESIDES } : paidBefore(owed, told);
}

/** The account that a colleague has typed for somebody may still be on its way here. */
async function readPayroll(owed: Owed): Promise<void> {
  if (isToPayee(primaryOf(owed.mcId), owed)) await readTyped(owed.mcId);
}

/**
 * Asks the banks what is new, and what became of the payments for the same thing that were cancelled. One that its bank has made counts as
 * paid from then on.
 */
export async function cancelledBefore(owed: Owed, told: readonly string[] = []): Promise<EarlierVerdict | null> {
  await Promise.all([readBanks(owed.mcId), readPayroll(owed)]);
  const { cancelled } = earlierPayments(owed);
  const fates = await fatesOf(cancelled.filter((row) => !told.includes(ofRow(row).id)));
  const certain = fates.filter(({ row }) => !row.isMerelyAlike);
  if (certain.some(({ state }) => state === 'on_its_way')) return { refusal: STILL_MAKING };
  const waiting = certain.find(({ state }) => state === 'waiting');
  if (waiting) return { refusal: `${STILL_WAITING} (${waiting.error})` };
  const unsure = fates.filter(({ state }) => !isOneOf(state, ['paid', 'unpaid']));
  const unknown = unsure.find(({ state }) => state === 'unknown');
  const why = unknown && `Its bank did not say what became of it: ${unknown.error?.replace(/\.$/, '')}`;
  const payments = unsure.map(({ row }) => ({ ...ofRow(row), isMerelyAlike: row.isMerelyAlike }));
  return questionOf(owed, payments, told, why);
}
