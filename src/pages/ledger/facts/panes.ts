/** What the bank says of one transaction, as labelled facts in up to three panes. */
import { dayWord, fmtMoney } from '#pages/kit/format';
import type { BankMoney, BankTransaction, StoredTransaction } from '#shared/bank-records';
import { joinPresent } from '#shared/text';
import { typeLabelOf } from '../row/words';
import { fmtAgo } from './ago';

/**
 * The value may be false, null or empty so that a condition can be written inline; `paneOf` drops
 * such entries.
 */
type Candidate = [label: string, value: string | false | null | undefined];

interface Pane {
  label: string;
  facts: [label: string, value: string][];
}

/**
 * Any one of the three fields is enough. It decides both the label of the pane and the name of its
 * first line.
 */
export function isCardRow(txn: BankTransaction): boolean {
  return Boolean(txn.cardTypeLocator || txn.cardLast4 || txn.merchant);
}

export function partyPaneLabel(txn: BankTransaction): string {
  return isCardRow(txn) ? 'Merchant' : 'Counterparty';
}

function transactionFacts(txn: StoredTransaction, feeKnown: boolean): Candidate[] {
  // Falls back on the transaction's currency where a fee or balance comes without its own.
  const money = ({ amount, currency }: BankMoney) => fmtMoney(amount, currency || txn.currency);
  const type = typeLabelOf(txn);
  const narrative = txn.narrative?.trim();
  // A missing fee becomes zero, which is shown only when `feeKnown` is true. A fee other than zero
  // is shown either way.
  const fee = txn.fee ?? { amount: 0, currency: txn.currency };
  // The order here is the order on screen. A description that only repeats the partner or the type
  // is left out, and so is an update time equal to the first download. The balance is an object,
  // so a balance of zero still shows, while a bank fee of zero does not.
  return [
    ['Wallet', txn.walletLabel],
    ['Type', type],
    ['Status', txn.state],
    ['Date', joinPresent([txn.date && dayWord(txn.date), txn.time && `${txn.time.slice(0, 5)} bank time`])],
    ['Amount', Number.isFinite(txn.amount) && money(txn)],
    ['Fee / commission', (fee.amount !== 0 || feeKnown) && money(fee)],
    ['Fee type', txn.feeName],
    ['Bank fee', txn.bankFee?.amount ? money(txn.bankFee) : null],
    ['FX rate', txn.rate ? String(txn.rate) : null],
    ['Balance after', txn.balanceAfter && money(txn.balanceAfter)],
    ['Reference', txn.reference],
    ['Bank reference', txn.bankReference],
    ['Description', narrative !== txn.partnerName?.trim() && narrative !== type && narrative],
    ['First downloaded', fmtAgo(txn.firstSeenAt)],
    ['Last updated', txn.updatedAt !== txn.firstSeenAt && fmtAgo(txn.updatedAt)],
  ];
}

/**
 * With a merchant, the partner gets a line of its own only if the name differs. Without one, the
 * partner's name fills the first line and the location is dropped.
 */
function partyFacts(txn: BankTransaction): Candidate[] {
  const { merchant, partnerName, cardLast4 } = txn;
  return [
    [isCardRow(txn) ? 'Merchant' : 'Name', merchant || partnerName],
    ['Counterparty', merchant && partnerName !== merchant && partnerName],
    ['Account / IBAN', txn.partnerAccount],
    ['Country', txn.partnerCountryCode],
    ['Address', txn.partnerAddress],
    ['City', txn.benefCity],
    ['Location', merchant && joinPresent([txn.merchantCity, txn.merchantCountry], ', ')],
    ['Card', joinPresent([txn.cardTypeLocator, cardLast4 && `•• ${cardLast4}`], ' ')],
  ];
}

/**
 * Often all empty, in which case `txnPanes` leaves out the whole pane.
 */
function bankFacts(txn: BankTransaction): Candidate[] {
  return [
    ['Bank', txn.bankName],
    ['SWIFT / BIC', txn.bankSwift],
    ['Country', txn.bankCountryCode],
    ['Address', txn.bankAddress],
    ['Intermediary', joinPresent([txn.intermediaryBankName, txn.intermediaryBankSwift])],
  ];
}

function paneOf(label: string, candidates: Candidate[]): Pane {
  // Trimming comes before the filter, so a value of nothing but spaces is dropped as well.
  const trimmed = candidates.map(([name, value]): [string, string] => [name, value ? value.trim() : '']);
  return { label, facts: trimmed.filter(([, value]) => value) };
}

/** `feeKnown` says that the bank has reported the fees, so that none means none was charged. */
export function txnPanes(txn: StoredTransaction, feeKnown: boolean): Pane[] {
  // Empty panes are removed, so callers must find a pane by its label and not by its position.
  // With no facts at all the list is empty.
  return [
    paneOf('Transaction', transactionFacts(txn, feeKnown)),
    paneOf(partyPaneLabel(txn), partyFacts(txn)),
    paneOf('Beneficiary bank', bankFacts(txn)),
  ].filter(({ facts }) => facts.length > 0);
}
