import type { Operations, Sender } from '#bridge/operations';
import { text } from '#shared/values';
import type { BankChallenge, BankId } from '../records';
import * as router from '../router';

type SentChallenge = Pick<BankChallenge, 'action' | 'challenge'> & Partial<BankChallenge>;

function challengeOf({ action, challenge, channel }: SentChallenge, otherChannel = ''): BankChallenge {
  return { action, challenge, channel: channel || otherChannel, channels: [] };
}

/** Card management, at portal banks only. A `token` is what confirming a challenge answered. */
export const bankCardOperations = {
  bankCardChallengeStart: (_sender: Sender, id: number, cardId: BankId, action: string) =>
    router.startCardChallenge(id, cardId, text(action)),
  bankCardChallengeSendOtp: (_sender: Sender, id: number, challenge: SentChallenge, channel: string) =>
    router.sendCardChallengeOtp(id, challengeOf(challenge, text(channel)), text(channel)),
  bankCardChallengeConfirm: (_sender: Sender, id: number, challenge: SentChallenge, otp: string) =>
    router.confirmCardChallengeOtp(id, challengeOf(challenge), text(otp)),
  bankCardDetails: (_sender: Sender, id: number, cardId: BankId, token?: string) =>
    router.getCardDetailsAuthorised(id, cardId, token),
  bankCardPin: (_sender: Sender, id: number, cardId: BankId, token?: string) =>
    router.getCardPinAuthorised(id, cardId, token),
  bankCardPinChange: (_sender: Sender, id: number, cardId: BankId, token: string, newPin: string) =>
    router.changeCardPinAuthorised(id, cardId, token, text(newPin)),
  bankCardBlock: (_sender: Sender, id: number, cardId: BankId) => router.blockCard(id, cardId),
  bankCardUnblock: (_sender: Sender, id: number, cardId: BankId, token?: string) =>
    router.unblockCardAuthorised(id, cardId, token),
  bankCardStatus: (_sender: Sender, id: number, cardId: BankId) => router.getCardStatus(id, cardId),
  bankCardLinkedAccounts: (_sender: Sender, id: number, cardId: BankId) => router.getCardLinkedAccounts(id, cardId),
  bankCardUnlinkAccount: (_sender: Sender, id: number, cardId: BankId, accountId: BankId) =>
    router.unlinkAccountFromCard(id, cardId, accountId),
  bankCardLinkAccounts: (_sender: Sender, id: number, cardId: BankId, accountIds: BankId[]) =>
    router.linkAccountsToCard(id, cardId, accountIds),
  bankCardAvailableCurrencies: (_sender: Sender, id: number, cardId: BankId) =>
    router.getCardAvailableCurrenciesToLink(id, cardId),
  bankCardSetDefaultAccount: (_sender: Sender, id: number, cardId: BankId, accountId: BankId) =>
    router.setCardDefaultAccount(id, cardId, accountId),
} satisfies Operations;
