/*
 * Exposes card management to the app's windows as operations that clean their arguments and pass
 * them to the bank router. A protected action takes several calls: start a challenge, have a code
 * sent, confirm the code, then call the action with the token that the confirmation answered. The
 * operations that take a card id go through `holdersBank` first. No state is kept between the
 * calls, so the caller carries the challenge and the token along.
 */
import type { Operations, Sender } from '#bridge/operations';
import { assertRole } from '#core/identity/access';
import { idOf, isOneOf, list, record, text } from '#shared/values';
import { bankIdOf } from '../portal/paths';
import type { BankChallenge, BankId } from '../records';
import * as router from '../router';

/**
 * The actions that a challenge can be started for. Blocking is not among them: `bankCardBlock`
 * takes no token, while `bankCardUnblock` does.
 */
const PROTECTED_ACTIONS = ['details', 'pin', 'pin/change', 'unblock'];

/**
 * Only `action` and `challenge` are required of the caller; `challengeOf` fills in the rest.
 */
type SentChallenge = Pick<BankChallenge, 'action' | 'challenge'> & Partial<BankChallenge>;

/**
 * Rebuilds the challenge from its known fields, so that extra ones do not reach the router. The
 * challenge's own channel wins: with none in it and 'sms' as `otherChannel` the result has 'sms',
 * but one that already says 'email' keeps it. `channels` is always emptied.
 */
function challengeOf(sent: SentChallenge, otherChannel = ''): BankChallenge {
  const { action, challenge, channel } = record(sent);
  return { action: text(action), challenge: text(challenge), channel: text(channel) || otherChannel, channels: [] };
}

/**
 * Throws on an unlisted action before the router is called, as its result is an argument of that
 * call.
 */
function protectedAction(action: unknown): string {
  if (!isOneOf(action, PROTECTED_ACTIONS)) throw new Error('That is not something that a card can be asked to do.');
  return action;
}

/** On a Mac that colleagues share, a bank's keys, its cards' secrets and their blocking are only for those who may hold it. */
export function holdersBank(id: number): number {
  // The role is checked on the same cleaned id that is returned, so callers should use the result
  // and not the raw `id`.
  const mcId = idOf(id);
  assertRole(mcId, 'bank.hold');
  return mcId;
}

/** Card management, at portal banks only. A `token` is what confirming a challenge answered. */
export const bankCardOperations = {
  bankCardChallengeStart: (_sender: Sender, id: number, cardId: BankId, action: string) =>
    router.startCardChallenge(holdersBank(id), text(cardId), protectedAction(action)),
  bankCardChallengeSendOtp: (_sender: Sender, id: number, challenge: SentChallenge, channel: string) =>
    router.sendCardChallengeOtp(idOf(id), challengeOf(challenge, text(channel)), text(channel)),
  bankCardChallengeConfirm: (_sender: Sender, id: number, challenge: SentChallenge, otp: string) =>
    router.confirmCardChallengeOtp(idOf(id), challengeOf(challenge), text(otp)),
  // `token` may be left out; `text` still hands the router a string.
  bankCardDetails: (_sender: Sender, id: number, cardId: BankId, token?: string) =>
    router.getCardDetailsAuthorised(holdersBank(id), text(cardId), text(token)),
  bankCardPin: (_sender: Sender, id: number, cardId: BankId, token?: string) =>
    router.getCardPinAuthorised(holdersBank(id), text(cardId), text(token)),
  bankCardPinChange: (_sender: Sender, id: number, cardId: BankId, token: string, newPin: string) =>
    router.changeCardPinAuthorised(holdersBank(id), text(cardId), text(token), text(newPin)),
  bankCardBlock: (_sender: Sender, id: number, cardId: BankId) => router.blockCard(holdersBank(id), text(cardId)),
  bankCardUnblock: (_sender: Sender, id: number, cardId: BankId, token?: string) =>
    router.unblockCardAuthorised(holdersBank(id), text(cardId), text(token)),
  bankCardStatus: (_sender: Sender, id: number, cardId: BankId) => router.getCardStatus(holdersBank(id), text(cardId)),
  bankCardLinkedAccounts: (_sender: Sender, id: number, cardId: BankId) =>
    router.getCardLinkedAccounts(holdersBank(id), text(cardId)),
  bankCardUnlinkAccount: (_sender: Sender, id: number, cardId: BankId, accountId: BankId) =>
    router.unlinkAccountFromCard(holdersBank(id), text(cardId), text(accountId)),
  // Each account id is converted on its own by `bankIdOf`, after `list` has taken in the argument.
  bankCardLinkAccounts: (_sender: Sender, id: number, cardId: BankId, accountIds: BankId[]) =>
    router.linkAccountsToCard(holdersBank(id), text(cardId), list(accountIds).map(bankIdOf)),
  bankCardAvailableCurrencies: (_sender: Sender, id: number, cardId: BankId) =>
    router.getCardAvailableCurrenciesToLink(holdersBank(id), text(cardId)),
  bankCardSetDefaultAccount: (_sender: Sender, id: number, cardId: BankId, accountId: BankId) =>
    router.setCardDefaultAccount(holdersBank(id), text(cardId), text(accountId)),
} satisfies Operations;
