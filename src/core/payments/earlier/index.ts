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

const STILL_MAKING = 'The bank is still making a payment for this that was cancelled — wait until it has ended there';
const STILL_WAITING =
  'A payment for this that was cancelled still waits at its bank, which did not withdraw it — delete it there first';

/** Pay that was sent outside the app is known by its likeness, until somebody ties it to its payslip. */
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

/** What of the same stops a payment in the list. Null for one that nothing like it stops. */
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

/** For whoever decides on it before anybody pays. What only might have been a part of it is left to whoever pays. */
export function paidSoFar(owed: Owed, told: readonly string[]): PaidBefore | null {
  const payments = allPaid(owed, earlierPayments(owed).earlier).filter(({ sharesOnlyPayee }) => !sharesOnlyPayee);
  return questionOf(owed, payments, told);
}

/** What speaks against paying it now. It waits for nothing, so a payment that is recorded at once cannot come too late. */
export function paidBefore(owed: Owed, told: readonly string[] = []): EarlierVerdict | null {
  const itself = owed.key ? paymentRowOfKey(owed.key) : null;
  const refusal = itself ? paidBesidesRefusal(itself) : paidMeanwhileRefusal(owed.mcId, owed);
  if (refusal) return { refusal };

  const { earlier, declined } = earlierPayments(owed);
  // Of two that the owner was asked about, the first to be sent does not wait for the other.
  const payments = allPaid(owed, earlier).filter(({ standing }) => !(itself && standing === 'asked'));
  const [rival] = rivalsAmong(payments, owed, told);
  if (rival) {
    const stopped = itself && stoppedWords(itself, rival);
    return { refusal: stopped ?? (rival.how === ELSEWHERE ? UNDER_WAY_ELSEWHERE : UNDER_WAY) };
  }
  return withNews(newsFor(owed, itself, declined, told), questionOf(owed, payments, told), told);
}

/** The same for a payment that was recorded a moment ago. Of what others began just then, only the log can tell. */
export function begunMeanwhile(owed: Owed, told: readonly string[] = []): EarlierVerdict | null {
  const refusal = paidElsewhereRefusal(owed.mcId, owed);
  return refusal ? { refusal } : paidBefore(owed, told);
}

/** The account that a colleague has typed for somebody may still be on its way here. */
async function readPayroll(owed: Owed): Promise<void> {
  if (isToPayee(primaryOf(owed.mcId), owed)) await readTyped(owed.mcId);
}

/** Asks the banks what is new, and about the payments for it that were cancelled. One that was made counts as paid from then on. */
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
