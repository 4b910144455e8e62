/**
 * Managing a portal card. A protected action goes: start the challenge, confirm it with the one-time code, then act
 * with the verification token that this gave.
 */
import { type JsonRecord, list, numberOr, numberOrNull, record, records, text, textOrNull } from '#shared/values';
import { WebbankError } from '../errors';
import type { BankChallenge, BankId } from '../records';
import { apiPath, bankIdOf, fitsHeader, withQuery } from './paths';
import { call, write } from './session';

const VERIFICATION_HEADER = 'X-Secure-Action-Verification-Token';

/**
 * `raw` is the bank's whole answer, so it repeats the card number and the security code and needs
 * the same care as `pan` and `cvc`.
 */
export interface CardDetails {
  pan: string;
  expirationDate: string;
  cvc: string;
  cardholder: string | null;
  /** For how long the bank lets the details be shown. */
  autoCloseSeconds: number | null;
  raw: JsonRecord;
}

/**
 * An `amount` of 0 can also mean that the bank named no balance; `raw` tells the two apart.
 */
export interface CardLinkedAccount {
  id: BankId;
  number: string;
  name: string;
  currency: string;
  amount: number;
  isDefault: boolean;
  raw: JsonRecord;
}

export interface CardStatus {
  status: string;
  blocked: boolean;
  raw: JsonRecord;
}

/** A holder without two-factor sign-in has no token, and the request then goes without one. */
export function verification(token: string | null | undefined): Record<string, string> {
  // Checked before any request is made, so a token that cannot stand in a header fails here with a
  // code of its own. An empty token passes and yields no header.
  if (token && !fitsHeader(token)) throw new WebbankError('Bank: the verification token is not valid', 0, 'NO_TOKEN');
  return token ? { [VERIFICATION_HEADER]: token } : {};
}

/** `action` is "details", "pin", "pin/change" or "unblock". */
export async function startCardChallenge(mcId: number, cardId: BankId, action: string): Promise<BankChallenge> {
  // The action is split at its slash, so that "pin/change" is handed over as two path segments and
  // not as one that contains a slash.
  const answer = record(await call(mcId, apiPath`/api/client/cards/${cardId}/${action.split('/')}/request-challenge`));
  if (!answer.action || !answer.challenge)
    throw new WebbankError('Bank: unexpected challenge response', 0, 'CHALLENGE_SHAPE');
  // The bank may name one channel as a plain text or several as a list; both become a list. With
  // channels "SMS" and no `channel` of its own, the list is ["SMS"] and the chosen channel is
  // "SMS".
  const channels = typeof answer.channels === 'string' ? [answer.channels] : list(answer.channels).map(text);
  const channel = text(answer.channel ?? channels[0]);
  if (!channel) {
    // The pages recognise this sentence, and go on without a code.
    const sentence = 'Bank: challenge has no delivery channel — 2FA may need to be enabled in your account first.';
    throw new WebbankError(sentence, 0, 'NO_CHANNEL');
  }
  // The action is the one the bank answered, not the one passed in. The resend and confirm calls
  // build their paths from it, so this object has to reach them unchanged.
  return { action: text(answer.action), challenge: text(answer.challenge), channel, channels };
}

/** Has the code sent over another of the channels on offer. */
export async function sendCardChallengeOtp(
  mcId: number,
  { action, challenge }: BankChallenge,
  channel: string,
): Promise<void> {
  const path = apiPath`/api/client/2fa/action/${action.split('/')}/send-challenge`;
  // Channel and challenge both travel in the query, and the request has no body.
  await write(mcId, 'POST', withQuery(path, { channel, challenge }));
}

/** Answers the verification token. A payment's code is confirmed here too. */
export async function confirmCardChallengeOtp(
  mcId: number,
  { action, challenge }: BankChallenge,
  otp: string,
): Promise<string> {
  const path = withQuery(apiPath`/api/client/2fa/action/${action.split('/')}/confirm`, { challenge });
  const token = text(record(await write(mcId, 'PATCH', path, { otp })).verificationToken);
  // Must fail here: `verification` takes an empty token for a holder without two-factor sign-in,
  // and the protected request would then go out with no header.
  if (!token) throw new WebbankError('Bank: OTP confirm did not return a verification token', 0, 'NO_TOKEN');
  return token;
}

export async function getCardDetailsAuthorised(mcId: number, cardId: BankId, token?: string): Promise<CardDetails> {
  const raw = record(await call(mcId, apiPath`/api/client/cards/${cardId}/details`, { headers: verification(token) }));
  // Each field has gone by several names, tried from left to right. Only null or a missing value
  // moves on to the next name, so an empty text under an earlier name wins over a filled later
  // one.
  return {
    pan: text(raw.number ?? raw.pan ?? raw.cardNumber),
    expirationDate: text(raw.expiryDate ?? raw.expirationDate ?? raw.expiry ?? raw.validThru),
    cvc: text(raw.cvc2 ?? raw.cvc ?? raw.cvv),
    cardholder: textOrNull(raw.embossingName ?? raw.cardholderName ?? raw.cardholder),
    autoCloseSeconds: numberOrNull(raw.autoCloseTimeSec ?? raw.timeToLiveSec),
    raw,
  };
}

export async function getCardPinAuthorised(mcId: number, cardId: BankId, token?: string): Promise<string> {
  const answer = await call(mcId, apiPath`/api/client/cards/${cardId}/pin`, { headers: verification(token) });
  const pin = text(record(answer).pin);
  // An empty PIN is an error and not an answer, so a caller never shows a blank one. It carries no
  // code, unlike the errors of the challenge steps.
  if (!pin) throw new WebbankError('Bank: pin not returned', 0);
  return pin;
}

/**
 * Here the token is a required argument, while reading the PIN and unblocking accept none. An
 * empty text still sends the request without the header.
 */
export async function changeCardPinAuthorised(
  mcId: number,
  cardId: BankId,
  token: string,
  newPin: string,
): Promise<void> {
  await write(mcId, 'PATCH', apiPath`/api/client/cards/${cardId}/pin/change`, { pin: newPin }, verification(token));
}

/**
 * Blocking takes no challenge and no token, so it works in one step; only the way back,
 * `unblockCardAuthorised`, takes a token.
 */
export async function blockCard(mcId: number, cardId: BankId): Promise<void> {
  await write(mcId, 'PATCH', apiPath`/api/client/cards/${cardId}/block`);
}

export async function unblockCardAuthorised(mcId: number, cardId: BankId, token?: string): Promise<void> {
  // The empty object fills the body's place, so that the headers land in the argument after it.
  await write(mcId, 'PATCH', apiPath`/api/client/cards/${cardId}/unblock`, {}, verification(token));
}

export async function getCardStatus(mcId: number, cardId: BankId): Promise<CardStatus> {
  const raw = record(await call(mcId, apiPath`/api/client/cards/${cardId}/status`));
  const status = text(raw.status ?? raw.state ?? 'UNKNOWN');
  // Either sign is enough: the exact status "BLOCKED", or a truthy flag beside another status. A
  // card with status "ACTIVE" and `blocked: true` counts as blocked, and one with neither status
  // nor state is "UNKNOWN".
  return { status, blocked: status === 'BLOCKED' || Boolean(raw.blocked), raw };
}

export async function getCardLinkedAccounts(mcId: number, cardId: BankId): Promise<CardLinkedAccount[]> {
  const answer = record(await call(mcId, apiPath`/api/client/cards/${cardId}/linked-accounts`));
  return records(answer.accounts ?? answer.data).map(normalizeLinkedAccount);
}

function normalizeLinkedAccount(raw: JsonRecord): CardLinkedAccount {
  // Currency and amount are taken from the nested balance first and from the account itself only
  // where that lacks them.
  const balance = record(raw.balance);
  return {
    id: bankIdOf(raw.id ?? raw.accountId ?? raw.account_id ?? raw.customerAccountId ?? raw.customer_account_id),
    number: text(raw.number ?? raw.accountNumber),
    name: text(raw.name ?? raw.accountName),
    currency: text(balance.currency_code ?? balance.currency ?? raw.currency),
    amount: numberOr(balance.amount ?? raw.amount, 0),
    isDefault: Boolean(raw.isDefault ?? raw.default ?? raw.isMaster ?? raw.master),
    raw,
  };
}

export async function unlinkAccountFromCard(mcId: number, cardId: BankId, accountId: BankId): Promise<void> {
  // One account at a time, named in the query, whereas linking takes a list in the body.
  await write(mcId, 'PATCH', withQuery(apiPath`/api/client/cards/${cardId}/unlink-account`, { accountId }));
}

export async function linkAccountsToCard(mcId: number, cardId: BankId, accountIds: BankId[]): Promise<void> {
  // `accountsIds` is the key as it goes over the wire; renaming it to match the parameter changes
  // the request.
  await write(mcId, 'PATCH', apiPath`/api/client/cards/${cardId}/link-accounts`, { accountsIds: accountIds });
}

export async function getCardAvailableCurrenciesToLink(mcId: number, cardId: BankId): Promise<string[]> {
  const answer = await call(mcId, apiPath`/api/client/cards/${cardId}/available-currencies-to-link`);
  // The list may be the answer itself or lie under either of two keys. The first real array is
  // taken, so an object or null under `currencies` does not hide an array under `available`.
  return list([answer, record(answer).currencies, record(answer).available].find(Array.isArray)).map(text);
}

export async function setCardDefaultAccount(mcId: number, cardId: BankId, account: BankId): Promise<void> {
  // A blank id is refused before any request, and the trimmed id is the one that is sent.
  const accountId = text(account).trim();
  if (!accountId) {
    const sentence = 'Cannot set default — the linked account is missing an id in the bank response.';
    throw new WebbankError(sentence, 0, 'NO_ACCOUNT_ID');
  }
  await write(mcId, 'PATCH', withQuery(apiPath`/api/client/cards/${cardId}/default-account`, { accountId }));
}
