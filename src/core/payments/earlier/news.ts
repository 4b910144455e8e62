/** What else whoever pays has to know, although it says nothing of an earlier payment. */
import { getInvoice } from '#core/documents/ingest/stored';
import { documentRow } from '#core/documents/rows';
import { doubtsOfPay } from '#core/payroll/sent/doubts';
import { paidElsewhere } from '#core/payroll/sent/pay';
import { companyNameOf, primaryOf } from '#core/store/companies';
import { isOwnAccount } from '#core/store/own-transfers';
import { otherAddressee } from '#core/vat/company-identity';
import { accountCaution, wrongIban } from '#shared/bills/cautions';
import { addDays, utcDay } from '#shared/days';
import { compactIban, groupIban } from '#shared/iban';
import { joinPresent } from '#shared/text';
import { isPresent, text } from '#shared/values';
import { shortDayText } from '#shared/written-days';
import { hasMoneyBack } from '../bills/money-back';
import { isBillPaid, whyNotToPay } from '../bills/told';
import { payingBankName } from '../intents';
import { accountsOfPayees, accountsToChoose, whoRemoved } from '../payee-accounts';
import type { PaidBefore, PaymentRow } from '../records';
import { type Declined, declinedNews } from './declined';
import type { Owed } from './owed';
import { unreadSince } from './read-banks';
import { lastBankOf } from './sources/to-payee';

/** Days. Long enough for what is paid each quarter. */
const USUAL_FOR = 100;

export interface News {
  /** It changes with what the news says, as each is told only once. */
  id: string;
  words: string;
}

/**
 * Some banks are read only by a colleague, who may have paid this there since. That matters for the bank from which the payee is usually
 * paid.
 */
function unreadNews(owed: Owed): News | null {
  const { mcId, beneficiaryName: payee } = owed;
  const bank = payee && lastBankOf(mcId, owed, addDays(utcDay(), -USUAL_FOR));
  if (!bank || bank === mcId) return null;
  const day = unreadSince(bank);
  if (!day) return null;
  const read = `${payee} was last paid from ${payingBankName(bank)}, which was last read on ${shortDayText(day)}`;
  return { id: `unread ${bank} ${day}`, words: `${read}. Make sure that this wasn’t paid there since` };
}

/**
 * One of the crew may have changed their bank since this was prepared, approved or saved, and payroll has the new account. Bills are left
 * out, since the service has a bill approved anew once its account changes.
 */
export function accountNews(owed: Owed, itself: PaymentRow | null): News | null {
  if (itself?.bill_id ?? owed.billId) return null;
  const sourceInvoiceId = itself?.source_invoice_id ?? owed.sourceInvoiceId;
  const payee = paidElsewhere(primaryOf(owed.mcId), { ...owed, sourceInvoiceId });
  if (!payee) return null;
  const [old, now] = [text(owed.beneficiaryIban), text(payee.account)].map(groupIban);
  const way = itself ? '. To pay there, cancel this one and pay anew' : '';
  return { id: `account ${old} ${now}`, words: `This goes to ${old}, but payroll has ${now} for ${payee.name}${way}` };
}

/**
 * Thieves write in the name of a supplier or of one of the crew, and give a new account. To Pay warns of a bill's new account, and the
 * payment sheet shows the one that a paper names beside the known one. What is typed in Banking or in payroll passes neither, so it is
 * told here. That includes the rest of a bill, and a bill whose money came back.
 */
function payeeNews({ mcId, paper, sourceInvoiceId, ...owed }: Owed, itself: PaymentRow | null): News | null {
  const { beneficiaryName: payee, beneficiaryIban: iban, payslipId, settlementId } = owed;
  if (itself || paper || !payee || !iban || wrongIban(iban) || isOwnAccount(mcId, iban)) return null;
  const words = accountCaution({ payee, iban, accountsBefore: accountsOfPayees(mcId)(payee) });
  const isFromPayroll = Boolean(payslipId || settlementId);
  const document = words && sourceInvoiceId && !isFromPayroll ? getInvoice(sourceInvoiceId) : null;
  const wasShown = document && accountsToChoose(document).some((account) => account.iban === compactIban(iban));
  if (!words || wasShown) return null;
  const remover = whoRemoved(mcId, payee);
  const removal = remover && `${remover} removed the account that you had saved`;
  return { id: `new account ${compactIban(iban)}`, words: joinPresent([words, removal], '. ') };
}

/**
 * The rest of a bill is paid outside To Pay. Until it is sent, others may have changed the bill there, or decided that it isn't to be paid.
 */
function billNews({ mcId, billId, paper, beneficiaryIban }: Owed, itself: PaymentRow | null): News | null {
  const bill = itself?.bill_id ?? billId;
  const primary = primaryOf(mcId);
  // To Pay has just read the bill itself.
  const why = bill && !paper && whyNotToPay(primary, bill, beneficiaryIban);
  // A bill that is marked as paid is owed again once its money came back.
  if (!why || (isBillPaid(primary, bill) && hasMoneyBack(primary, bill))) return null;
  return { id: `bill ${bill} ${why}`, words: `The bill ${why} in To Pay. Look at it there first` };
}

/** Whoever works for many companies easily pays the invoice of one from the account of another. For bills, the service looks at that. */
function addresseeNews({ mcId, billId, sourceInvoiceId }: Owed, itself: PaymentRow | null): News | null {
  const invoice = documentRow(itself?.source_invoice_id ?? sourceInvoiceId ?? 0);
  // A payslip names the employer, who may be another company than the one that pays the crew.
  if (!invoice || invoice.document_type === 'payslip' || (itself?.bill_id ?? billId)) return null;
  const addressee = otherAddressee(invoice);
  if (!addressee) return null;
  const words = `The invoice is addressed to ${addressee}, and ${companyNameOf(mcId)} would pay it`;
  return { id: `addressee ${invoice.id} ${addressee}`, words };
}

/** All news of which the person was not told yet. */
export function newsFor(
  owed: Owed,
  itself: PaymentRow | null,
  declined: Declined,
  told: readonly string[],
): readonly News[] {
  const news = [
    unreadNews(owed),
    accountNews(owed, itself),
    payeeNews(owed, itself),
    ...doubtsOfPay(owed.mcId, owed).map((words) => ({ id: words, words })),
    billNews(owed, itself),
    addresseeNews(owed, itself),
    declinedNews(owed, itself, declined),
  ];
  return news.filter(isPresent).filter(({ id }) => !told.includes(id));
}

/** Puts the news before the question about earlier payments, the last one first. */
export function withNews(
  news: readonly News[],
  question: PaidBefore | null,
  told: readonly string[],
): PaidBefore | null {
  if (news.length === 0) return question;
  const nothing = { isMerelyAlike: false, rest: 0, mayBeWhole: true, mayBePart: false, mayBeLeft: 0 };
  const unasked = { earlier: null, ...nothing, told };
  const { earlier, ...rest } = question ?? unasked;
  const words = [...news.map((each) => `${each.words}.`).toReversed(), earlier];
  return { ...rest, earlier: joinPresent(words, ' '), told: [...rest.told, ...news.map(({ id }) => id)] };
}
