/** Older apps shared the service's columns rather than the bank's records. These rebuild what can be known from them. */

import { normalizeTransaction } from '#core/bank/portal/normalize';
import { perRun } from '#core/base/lifecycle';
import { parseWalletRef } from '#core/ledger/wallet-identity';
import { priorState } from '#core/sharing/objects';
import type { BankTransaction, WalletAccount } from '#shared/bank-records';
import { type JsonRecord, numberOrNull, text, trimmedOrNull } from '#shared/values';
import { KEPT } from '../../apply/result';
import { NO_DESCRIPTION } from '../../older-road/snapshot/records';

/** A transaction of which nothing is known, its fields in the order in which the ledger stores them. */
const blankTransaction = perRun(() => normalizeTransaction({}));

/** What follows the prefix of a wallet id such as "acct:40012345"; null for an id of another kind. */
function walletRef(walletId: string, prefix: 'acct:' | 'card:' | 'wallet:'): string | null {
  // Only the test ignores case; the rest keeps its own spelling and is trimmed. "ACCT: 40012345"
  // asked for 'acct:' gives "40012345". A bare prefix gives '' and not null, so a caller that
  // tests for null and one that tests for truth treat it differently.
  return walletId.toLowerCase().startsWith(prefix) ? walletId.slice(prefix.length).trim() : null;
}

/**
 * Any one sign is enough, be it the id's prefix or one of the four columns. It serves both an
 * account's own state and the account that a transaction points to.
 */
function bridgeRowIsCard(body: JsonRecord): boolean {
  if (walletRef(text(body.app_wallet_id).trim(), 'card:') !== null) return true;
  return body.type === 'credit_card' || body.is_card === true || body.kind === 'card' || body.wallet_kind === 'card';
}

/**
 * Null for an id of another kind and for an empty reference. The reference is kept beside the
 * number because the id is built from it, while the number is for display; when parsing yields
 * nothing, the reference is the number too.
 */
function bridgeAccountRef(walletId: string, currency: string): { ref: string; number: string } | null {
  const ref = walletRef(walletId, 'acct:');
  return ref ? { ref, number: parseWalletRef(`acct:${ref}`, currency)?.number ?? ref } : null;
}

function accountNameOf(body: JsonRecord): string | null {
  // Empty names must end as null here, since the callers go on to a number or label with ??, which
  // would let '' through.
  return text(body.account_name) || text(body.name) || null;
}

function walletFields(state: JsonRecord, account: JsonRecord, currency: string): Partial<BankTransaction> {
  // The transaction's own wallet id wins unless it is null or undefined; an empty one does not
  // fall back to the account's.
  const walletId = text(state.app_wallet_id ?? account.app_wallet_id).trim();
  const isCard = walletRef(walletId, 'card:') !== null || bridgeRowIsCard(account);
  const named = isCard ? null : bridgeAccountRef(walletId, currency);
  const kind = isCard ? 'card' : 'account';
  const accountName = accountNameOf(account);
  // Without a wallet id both kinds stay null, whatever the account's columns say. The label is the
  // account's name, else number and currency such as "40012345 - EUR", else what follows
  // 'wallet:'. A card id ending in 1234 gives "1234" as its last four digits.
  return {
    cardLast4: isCard ? (/\d{4}$/.exec(walletId)?.[0] ?? null) : null,
    accountName,
    accountType: walletId ? kind : null,
    walletKind: walletId ? kind : null,
    walletLabel: accountName ?? (named ? `${named.number} - ${currency}` : walletRef(walletId, 'wallet:') || null),
  };
}

interface ColumnMoney {
  /**
   * Either sign will do, as isIncoming alone decides the stored one: 12.5 that is not incoming
   * becomes -12.5.
   */
  amount: number;
  currency: string;
  /**
   * Null means unknown and leaves balanceAfter null, while 0 is kept as a real balance.
   */
  balance: number | null;
  isIncoming: boolean;
}

/** What the service's columns tell of a transaction. */
export function txnOfColumns(row: JsonRecord, { amount, currency, balance, isIncoming }: ColumnMoney) {
  // A title equal to NO_DESCRIPTION never becomes the partner's name, but still serves as the
  // narrative when there is no memo.
  const title = text(row.title) || null;
  return {
    date: text(row.transaction_date).slice(0, 10) || null,
    typeLabel: isIncoming ? 'Incoming' : 'Outgoing',
    role: isIncoming ? 'RECIPIENT' : 'SENDER',
    direction: isIncoming ? 'in' : 'out',
    amount: isIncoming ? Math.abs(amount) : -Math.abs(amount),
    currency,
    partnerName: title === NO_DESCRIPTION ? null : title,
    narrative: text(row.memo) || title,
    balanceAfter: balance === null ? null : { amount: balance, currency },
  } satisfies Partial<BankTransaction>;
}

export function txnFromBridge(companyUid: string, state: JsonRecord): BankTransaction | null {
  const id = text(state.external_ref);
  const amount = numberOrNull(state.amount);
  const account = priorState(companyUid, text(state.account)) ?? {};
  const currency = text(state.currency) || text(account.currency_code);
  // An account that is not known here was read as {}, so the currency must then come from the
  // transaction itself. An amount of 0 passes; only a missing one is refused.
  if (!id || id.startsWith('x:') || amount === null || !currency) return null;

  // Whatever is not marked as incoming counts as outgoing, also when both columns are missing.
  const isIncoming = state.type === 'Cr' || state.direction === 'in';
  // The blank comes first so that what is known overwrites it while each key keeps the blank's
  // place. The mark at the end lets refusalOfRow tell a rebuilt row from the bank's own.
  return {
    ...blankTransaction(),
    id,
    ...txnOfColumns(state, { amount, currency, balance: numberOrNull(state.bank_balance), isIncoming }),
    ...walletFields(state, account, currency),
    restoredFromColumns: true,
  };
}

/** The account, or the note that says why the body is none. */
export function accountFromBridge(state: JsonRecord): WalletAccount | string {
  const walletId = text(state.app_wallet_id).trim();
  if (bridgeRowIsCard(state)) return `${KEPT}a card the old app listed as an account — never an account here`;
  if (walletRef(walletId, 'wallet:') !== null) {
    return `${KEPT}a stand-in for an account its bank no longer listed — never an account here`;
  }
  // Settled before the wallet id is parsed, because the parsing takes the currency as well.
  const currency = (text(state.currency_code) || text(state.currency)).trim().toUpperCase();
  const named = bridgeAccountRef(walletId, currency);
  const number = trimmedOrNull(state.account_number) ?? trimmedOrNull(state.iban) ?? named?.number ?? walletId;
  if (!number || !currency) return `${KEPT}no account in the entry`;
  // The id follows the reference in the wallet id where there is one, even if a column gave
  // another number. The 0 stands for a missing figure; applyAccount asks hasBankFigure before it
  // stores such an account.
  return {
    id: `acct:${named?.ref ?? number}`,
    number,
    name: accountNameOf(state) ?? `${number} - ${currency}`,
    currency,
    amount: numberOrNull(state.bank_balance) ?? 0,
    master: false,
    raw: {},
  };
}

export function hasBankFigure(state: JsonRecord): boolean {
  // A figure of 0 counts, and so does one whose source is not named.
  return state.balance_source !== 'computed' && numberOrNull(state.bank_balance) !== null;
}
