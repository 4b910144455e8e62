/** What a line of the ledger says, from its record alone. */

import { ArrowDownRight, ArrowRightLeft, ArrowUpRight, CreditCard, Dot, Percent, Repeat } from 'lucide';
import { dayWord, fmtMoney } from '#pages/kit/format';
import type { Icon } from '#pages/kit/icon';
import type { Tone } from '#pages/kit/tone';
import { isPortalKind } from '#shared/bank-kinds';
import {
  type BankMoney,
  type BankTransaction,
  type CategoryShare,
  isSettledState,
  isUnfunded,
  type StoredTransaction,
} from '#shared/bank-records';
import { maskIban } from '#shared/iban';
import { clip, joinPresent, titleCase } from '#shared/text';
import { withTransferDetail } from '#shared/transfer-detail';

/** Words with the hint that explains them or gives them in full. */
export interface Hinted {
  text: string;
  title?: string;
  tone?: Tone;
}

/**
 * Compared with the type in upper case and as a whole word, not as a part of it.
 */
const CARD_TYPES = [
  'CARD',
  'DEBIT_CARD_OUTGOING',
  'DEBIT_CARD_INCOMING',
  'AUTHORIZATION',
  'CARD_AUTHORIZATION',
  'CARD_PAYMENT',
];
const SUB_LINE_LENGTH = 70;
const SHARES_SHOWN = 3;

/**
 * Without a detail the row itself comes back, not a copy. Otherwise the time is set after the
 * spread, so that the row's own time wins and the detail's fills in only when the row has none.
 */
export function withDetail(row: StoredTransaction, detail: BankTransaction | null): StoredTransaction {
  return detail ? { ...withTransferDetail(row, detail), time: row.time || detail.time } : row;
}

/** A portal lists payments without their fees, so the stored copy of one does not tell that there was none. */
export function tellsFee(detail: BankTransaction, bankKind: string | null): boolean {
  // Only the presence of the key counts, whatever its value: a stored record has firstSeenAt and a
  // live answer does not. For banks that are not portals, either one will do.
  return !isPortalKind(bankKind) || !('firstSeenAt' in detail);
}

/** Empty for a row that the bank gave no id. */
export function transferIdOf(txn: BankTransaction): string {
  return String(txn.id ?? '');
}

export function typeLabelOf(txn: BankTransaction): string {
  return txn.typeLabel || titleCase(txn.type ?? '');
}

/**
 * Empty strings fall through just as null does, and the type's label is the last resort. The
 * result can still be empty, so callers supply their own placeholder.
 */
export function titleOf(txn: BankTransaction): string {
  return txn.merchant || txn.partnerName || txn.narrative || typeLabelOf(txn);
}

export function isCardLike(txn: BankTransaction): boolean {
  return Boolean(txn.cardLast4) || CARD_TYPES.includes(txn.type?.toUpperCase() ?? '');
}

/**
 * The order decides when several tests fit. Card digits win over direction, while
 * DEBIT_CARD_OUTGOING without digits gets the outgoing arrow, because only the exact type CARD
 * counts as a card here.
 */
export function typeIconFor(txn: BankTransaction): Icon {
  const type = txn.type?.toUpperCase() ?? '';
  if (type === 'CARD' || txn.cardLast4) return CreditCard;
  if (type.includes('OUTGOING')) return ArrowUpRight;
  if (type.includes('INCOMING')) return ArrowDownRight;
  if (type.includes('INTERNAL')) return ArrowRightLeft;
  if (type.includes('EXCHANGE') || txn.isExchange) return Repeat;
  return type.includes('FEE') ? Percent : Dot;
}

/** Banks name their states freely, so the words are only looked into. */
export function stateClass(state: string | null): Tone {
  const word = state?.toLowerCase() ?? '';
  // “Done” and “success” must be the whole state, while the other words may stand anywhere in it.
  // A missing state matches nothing and ends up neutral.
  if (/complete|execut|^(done|success)$/.test(word)) return 'ok';
  if (/pending|process/.test(word)) return 'warn';
  return /reject|fail|cancel/.test(word) ? 'bad' : 'neutral';
}

/** The state in words, when it is one that needs pointing out. */
export function unsettledState(state: string | null): string | null {
  if (!state || isSettledState(state)) return null;
  if (isUnfunded(state)) return 'Not paid yet';
  // Only the first letter keeps its case: FUNDS_CONVERTED becomes “Funds converted”.
  return state.charAt(0) + state.slice(1).toLowerCase().replaceAll('_', ' ');
}

/**
 * The bank's reference is preferred to the id, both for showing and for copying. With neither, the
 * result has no copy, and the cell stays without a click action.
 */
export function referenceOf(txn: BankTransaction): Hinted & { copy?: { what: string; value: string } } {
  const id = transferIdOf(txn);
  const { bankReference } = txn;
  if (bankReference) {
    const title = `Bank reference: ${bankReference}${id && `\nInternal id: ${id}`} — click to copy`;
    return { text: bankReference, title, copy: { what: 'bank reference', value: bankReference } };
  }
  if (!id) return { text: '—' };
  const title = `Transaction id: ${id} — click to copy`;
  return { text: `#${id.slice(-8)}`, title, copy: { what: 'transaction id', value: id } };
}

/**
 * Digits are gathered from the entire label, so “Main 1234 5678” becomes “•••• 5678”. With fewer
 * than four digits the label is left as it is.
 */
export function walletWords(label: string): string {
  const digits = label.replace(/\D/g, '');
  return digits.length >= 4 ? `•••• ${digits.slice(-4)}` : label;
}

function whereabouts(txn: BankTransaction): Hinted[] {
  // A merchant without city or country gives an empty place and falls through to the account, like
  // a transfer.
  const place = txn.merchant && joinPresent([txn.merchantCity, txn.merchantCountry], ', ');
  if (place) return [{ text: place }];
  const account = { text: maskIban(txn.partnerAccount) ?? '', title: txn.partnerAccount ?? undefined };
  return [account, { text: txn.partnerCountryCode ?? '' }];
}

export function subLineOf(txn: BankTransaction): Hinted[] {
  const title = titleOf(txn).trim();
  // Drops words that the title already says, comparing them without surrounding spaces. When the
  // partner's name is the title, it is not repeated below it.
  const unlessTitle = (words: string | null) => (words && words.trim() !== title ? words.trim() : '');
  // The reference steps in when the narrative is empty or already serves as the title.
  const purpose = txn.merchant ? '' : unlessTitle(txn.narrative) || unlessTitle(txn.reference);
  return [
    { text: unlessTitle(txn.partnerName) },
    ...whereabouts(txn),
    { text: clip(purpose, SUB_LINE_LENGTH), title: purpose },
    { text: txn.isExpress ? 'Express' : '' },
  ].filter(({ text }) => text);
}

export function amountLineOf(txn: BankTransaction, feeKnown: boolean): string {
  // A fee or balance without a currency of its own is taken to be in the payment's currency.
  const money = ({ amount, currency }: BankMoney) => fmtMoney(amount, currency || txn.currency);
  const { fee, bankFee, rate, balanceAfter } = txn;
  // A fee of zero counts as no fee, and that is said only when feeKnown allows it; otherwise the
  // part is left out. A balance of zero is still shown, because the test is on the balance object
  // and not on its amount.
  return joinPresent([
    fee?.amount ? `fee ${money(fee)}` : feeKnown && 'no fee',
    bankFee?.amount ? `bank fee ${money(bankFee)}` : null,
    !fee?.amount && txn.feeName,
    rate ? `FX @ ${rate}` : txn.isExchange && 'FX',
    balanceAfter && `bal ${money(balanceAfter)}`,
  ]);
}

function shareWords(name: string, { share }: CategoryShare): string {
  // Each share is rounded by itself, so three equal thirds read 33% each and do not add up to 100.
  return `${name} ${Math.round(share * 100)}%`;
}

/** The small lines under the category: how the invoice splits, and whether a person chose otherwise. */
export function categoryNotes({ category, categorySource, categorySplit }: StoredTransaction): Hinted[] {
  const split = categorySplit ?? [];
  // Simply the first part, so the split has to arrive with the largest share in front; nothing
  // here sorts it.
  const [largest] = split;
  const isManual = categorySource === 'manual';
  const notes: Hinted[] = [];
  if (split.length > 1) {
    // Cuts a name at its first “ & ” to save room, so “Taxes & duties” at 0.4 reads “Taxes 40%”.
    // The hint has the full names and also the parts beyond the third.
    const short = split.slice(0, SHARES_SHOWN).map((part) => shareWords(part.category.replace(/ & .*/, ''), part));
    const full = split.map((part) => shareWords(part.category, part));
    notes.push({ text: joinPresent(short), title: `From the invoice lines: ${full.join(', ')}` });
  } else if (isManual) {
    notes.push({ text: 'set manually' });
  }
  // Only a choice made by hand is compared with the invoice, and this note can stand beside the
  // split or beside “set manually”.
  if (isManual && largest && largest.category !== category) {
    const title = 'Your choice stays; the budget books this payment to it whole.';
    notes.push({ text: `invoice: ${shareWords(largest.category, largest)}`, title, tone: 'warn' });
  }
  return notes;
}

/**
 * Names the payment along with the action, so that the expanders of different lines can be told
 * apart when read aloud. An untitled payment is called “Transaction”, and a missing date is left
 * out.
 */
export function expanderLabel(title: string, amount: string, date: string | null, open: boolean): string {
  const what = joinPresent([title || 'Transaction', amount, date && dayWord(date)], ', ');
  return open ? `Hide details: ${what}` : `Show details: ${what}`;
}
