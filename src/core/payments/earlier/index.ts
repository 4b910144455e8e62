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
import { doubtsOfPay } from '#core/payroll/sent/doubts';
import { isToPayee, paidElsewhere } from '#core/payroll/sent/pay';
import { primaryOf } from '#core/store/companies';
import { unique, uniqueBy } from '#shared/collections';
import { addDays, utcDay } from '#shared/days';
import { groupIban } from '#shared/iban';
import { joinPresent } from '#shared/text';
import { isOneOf, numberOr, text } from '#shared/values';
import { shortDayText } from '#shared/written-days';
import { whyNotToPay } from '../bills/filing/papers';
import { hasMoneyBack } from '../bills/money-back';
import { payingBankName, paymentRowOfKey } from '../intents';
import { mayBeAtBank, type PaidBefore, type PaymentRow, toOutgoing } from '../records';
import { fatesOf } from './cancelled';
import { declinedNews } from './declined';
import { earlierPayments } from './find';
import { paidByOthers } from './other-companies';
import { type Owed, totalOnPaper, wholeOf } from './owed';
import { type EarlierPayment, ELSEWHERE, ofLedger, ofRow, readySinceOf } from './payment';
import { readBanks, unreadSince } from './read-banks';
import { restOf, restToPay } from './rest';
import { isSameSum } from './same-invoice';
import { lastBankOf } from './to-payee';
import { earlierWords, moneyWords } from './words';

/** Days. Long enough for what is paid each quarter. */
const USUAL_FOR = 100;

export type EarlierVerdict = { refusal: string } | PaidBefore;

const STILL_MAKING = 'The bank is still making a payment for this that was cancelled — wait until it has ended there';
const STILL_WAITING =
  'A payment for this that was cancelled still waits at its bank, which did not withdraw it — delete it there first';

const DOUBT = 'That may have been for something else';
/** People would get used to a question that they can't end. */
const DEPOSIT_DOUBT = `${DOUBT}, or a deposit, and this is the rest: it is asked about until it is matched to its invoice`;

/** Null when the person knows of all of them. */
function ask(
  owed: Owed,
  payments: readonly EarlierPayment[],
  told: readonly string[],
  why?: string,
): PaidBefore | null {
  const ids = payments.map(({ id }) => id);
  if (ids.every((id) => told.includes(id))) return null;
  const total = wholeOf(owed);
  const certain = payments.filter(({ isMerelyAlike }) => !isMerelyAlike);
  const rest = restOf(total, owed.currency, certain.length > 0 ? certain : payments);
  const taken = certain.filter(({ standing }) => standing === 'paid');
  const open = numberOr(restOf(total, owed.currency, taken), 0);
  // What is merely alike, such as a deposit on a pro forma, may be a part of the rest.
  const isOwed = certain.length === payments.length ? 'is still owed' : 'may still be owed';
  const isPart = totalOnPaper(owed) !== null && open > 0 && open < total;
  const left = isPart && `${moneyWords(open, owed.currency)} of ${moneyWords(total, owed.currency)} ${isOwed}`;
  const doubt = certain.length === 0 && (payments.some(({ isDeposit }) => isDeposit) ? DEPOSIT_DOUBT : DOUBT);
  const earlier = `${joinPresent([earlierWords(payments, owed), doubt, why, left], '. ')}.`;
  const known = certain.length > 0 ? numberOr(rest, 0) : 0;
  // Of those that are merely alike, such as the deposits of several orders, hardly more than one is for it.
  const leaveRest = (paid: readonly EarlierPayment[]) => restOf(total, owed.currency, paid) !== 0;
  return {
    earlier,
    rest: known,
    mayBePart: certain.length > 0 ? leaveRest(payments) : payments.every((one) => leaveRest([one])),
    mayBeLeft: certain.length > 0 || payments.length === 1 ? numberOr(restOf(total, owed.currency, payments), 0) : 0,
    told: unique([...told, ...ids]),
  };
}

/**
 * Two payments for one thing can both be ready: approved twice, or begun by two people at once. Each then stops the other,
 * so whoever looks at either is told which one to keep, and everybody the same.
 */
function stoppedWords(itself: PaymentRow, { amount, currency, how, readySince }: EarlierPayment): string | null {
  if (!readySince || mayBeAtBank(itself)) return null;
  const other = joinPresent([moneyWords(amount, currency), how], ' ');
  const way =
    readySinceOf(itself) < readySince
      ? 'Keep this one, which was begun first, and cancel the other under “Payments…” in Banking'
      : 'Cancel this one under “Payments…” in Banking: the other was begun first';
  return `A second payment for this is ready as well (${other}), and each stops the other. ${way}`;
}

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

/** What is of the same sum and has not ended, unless both are parts of one invoice, such as its halves. */
function underWay(payments: readonly EarlierPayment[], owed: Owed, told: readonly string[] = []): EarlierPayment[] {
  const certain = payments.filter(({ isMerelyAlike }) => !isMerelyAlike);
  const left = (parts: readonly EarlierPayment[]) => restToPay(wholeOf(owed), owed.currency, parts);
  // Who pays just what a deposit has left of it has taken that for a part.
  const taken = payments.filter(({ id, isMerelyAlike }) => isMerelyAlike && told.includes(id));
  const paid = certain.filter(({ standing }) => standing === 'paid');
  const isRest = isSameSum(owed, { ...owed, amount: left([...paid, ...taken]) });
  if (left(isRest ? [...certain, ...taken] : certain) >= owed.amount) return [];
  return certain.filter((each) => isOneOf(each.standing, ['open', 'asked']) && isSameSum(each, owed));
}

interface Told {
  id: string;
  words: string;
}

/**
 * The payee may have changed their bank since this was prepared, approved or saved, on whatever device. A bill's account is the
 * service's to keep, which has a changed one approved anew.
 */
function accountOf(owed: Owed, itself: PaymentRow | null): Told | null {
  if (itself?.bill_id ?? owed.billId) return null;
  const sourceInvoiceId = itself?.source_invoice_id ?? owed.sourceInvoiceId;
  const payee = paidElsewhere(primaryOf(owed.mcId), { ...owed, sourceInvoiceId });
  if (!payee) return null;
  const [old, now] = [text(owed.beneficiaryIban), text(payee.account)].map(groupIban);
  const way = itself ? '. To pay there, cancel this one and pay anew' : '';
  return { id: `account ${old} ${now}`, words: `This goes to ${old}, but payroll has ${now} for ${payee.name}${way}` };
}

/** A colleague may have paid it in the app of a bank that he alone reads, most likely of the one that always pays this payee. */
function unreadOf(owed: Owed): Told | null {
  const { mcId, beneficiaryName: payee } = owed;
  const bank = payee && lastBankOf(mcId, owed, addDays(utcDay(), -USUAL_FOR));
  if (!bank || bank === mcId) return null;
  const day = unreadSince(bank);
  if (!day) return null;
  const read = `${payee} was last paid from ${payingBankName(bank)}, which was last read on ${shortDayText(day)}`;
  return { id: `unread ${bank} ${day}`, words: `${read}. Make sure that this wasn’t paid there since` };
}

/** The rest of a bill is paid beside To Pay, where others may change or decide it until the sheet or the owner sends that. */
function changeOfBill({ mcId, billId, paper, beneficiaryIban }: Owed, itself: PaymentRow | null): Told | null {
  const bill = itself?.bill_id ?? billId;
  const primary = primaryOf(mcId);
  // To Pay has just read the bill itself.
  const why = bill && !paper && whyNotToPay(primary, bill, beneficiaryIban);
  // Money that came back is owed again.
  if (!why || hasMoneyBack(primary, bill)) return null;
  return { id: `bill ${bill} ${why}`, words: `The bill ${why} in To Pay. Look at it there first` };
}

function withTold(news: Told | null, verdict: PaidBefore | null, told: readonly string[]): PaidBefore | null {
  if (!news || told.includes(news.id)) return verdict;
  const { earlier, ...rest } = verdict ?? { earlier: null, rest: 0, mayBePart: false, mayBeLeft: 0, told };
  return { ...rest, earlier: joinPresent([`${news.words}.`, earlier], ' '), told: [...rest.told, news.id] };
}

/** The same for a list of payments. Null for one that goes where payroll says. */
export function accountWords(row: PaymentRow): string | null {
  return accountOf({ ...toOutgoing(row), mcId: row.managed_client_id }, row)?.words ?? null;
}

/** What of the same stops a payment in the list. Null for one that nothing like it stops. */
export function rivalWords(row: PaymentRow): string | null {
  const { managed_client_id: mcId, idempotency_key: key } = row;
  const owed = { ...toOutgoing(row), mcId, key };
  const rival = underWay(earlierPayments(owed).earlier, owed).find(({ standing }) => standing === 'open');
  return rival ? stoppedWords(row, rival) : null;
}

/** What speaks against paying it now. It waits for nothing, so a payment that is recorded at once cannot come too late. */
export function paidBefore(owed: Owed, told: readonly string[] = []): EarlierVerdict | null {
  const itself = owed.key ? paymentRowOfKey(owed.key) : null;
  const refusal = itself ? paidBesidesRefusal(itself) : paidMeanwhileRefusal(owed.mcId, owed);
  if (refusal) return { refusal };
  // Of two that the owner was asked about, the first to be sent does not wait for the other.
  const { earlier, declined } = earlierPayments(owed);
  const all = [...earlier, ...alikeWages(owed), ...paidByOthers(owed)];
  const found = uniqueBy(all, ({ id }) => id);
  const payments = found.filter(({ standing }) => !(itself && standing === 'asked'));
  const [rival] = underWay(payments, owed, told);
  if (rival) {
    const stopped = itself && stoppedWords(itself, rival);
    return { refusal: stopped ?? (rival.how === ELSEWHERE ? UNDER_WAY_ELSEWHERE : UNDER_WAY) };
  }
  const news = [
    unreadOf(owed),
    accountOf(owed, itself),
    ...doubtsOfPay(owed.mcId, owed).map((words) => ({ id: words, words })),
    changeOfBill(owed, itself),
    declinedNews(owed, itself, declined),
  ];
  return news.reduce((verdict, each) => withTold(each, verdict, told), ask(owed, payments, told));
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
  return ask(owed, payments, told, why);
}
