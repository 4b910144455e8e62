/*
 * Turns what was read about a bank into the sentences and short labels on its card. The functions
 * keep no state and do not call each other: they take values already read and give back text, or,
 * for the ownership check, words with a flag for bad news, or null. Missing values are normal
 * input, because the card passes on the gaps that failed reads leave. Where several tests follow
 * one another their order decides the answer, so a new case must go in at the right place.
 */
import type { BridgeOperations } from '#bridge/page-bridge';
import type { BankLeaseState } from '#core/bank/lease/records';
import { SERVICE_NAME } from '#shared/addresses';
import { unique } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { fmtDay, fmtWhen } from '../../times';

export type Connector = Awaited<ReturnType<BridgeOperations['bankConnectorStatus']>>;
export type Ownership = Awaited<ReturnType<BridgeOperations['bankOwnershipState']>>;

/**
 * The keys match the states of a saved login that the card looks up here. Each text ends in a
 * space because a link follows it on the same line.
 */
export const KEPT_LOGIN_WORDS = {
  active: `Your login is saved on ${SERVICE_NAME}, so you only type the code the bank sends. Tolvik keeps the username and the SHA-512 of the password (what the bank receives) encrypted. Only your own signed-in devices can use it, and every use is recorded; technically Tolvik could use it too. `,
  reenter: 'The bank no longer accepts the saved login — type it again the next time you sign in. ',
};

const MOST_ACCOUNTS = 4;

export function accountsLine(accounts: readonly { number: string; currency: string }[]): string {
  // Repeats are removed after masking, so two accounts in one currency with the same last four
  // characters, or two without a usable number, show as one item.
  const items = unique(
    accounts.map(({ number, currency }) => {
      // Spaces and punctuation go before the last four are cut: "12-34 56 78" becomes "12345678"
      // and shows 5678. Fewer than four characters left would be no useful hint, so the line then
      // says "balance".
      const compact = number.replace(/[^\p{L}\p{N}]/gu, '');
      return compact.length >= 4 ? `${currency} ···· ${compact.slice(-4)}` : `${currency} balance`;
    }),
  );
  // Six different items give the first four and "2 more"; no accounts give an empty string, which
  // the card relies on for its fallback.
  return joinPresent([
    ...items.slice(0, MOST_ACCOUNTS),
    items.length > MOST_ACCOUNTS && `${items.length - MOST_ACCOUNTS} more`,
  ]);
}

export function sendingSentence(kind: string, bank: string, paymentAuth: string | null, canPay = true): string {
  // Comes first, since a bank that cannot pay from here needs no word on how payments are
  // approved.
  if (!canPay) return `Not from Tolvik — payments from ${bank} are made in ${bank}’s own app.`;
  if (paymentAuth === 'otp') return `Sent from Tolvik. You type the amount back, then the code ${bank} sends you.`;
  // Null, from unread capabilities, lands here too and gets the wording for payments sent at once.
  // Only 'bank_app' goes on to the tests by kind.
  if (paymentAuth !== 'bank_app') {
    return `Sent from Tolvik. You check each payment and type its amount back; it goes to ${bank} at once.`;
  }
  if (kind === 'revolut') {
    return 'Approved in Revolut. Tolvik prepares each payment as a draft; you, or Revolut’s approvers, send it in Revolut Business.';
  }
  if (kind === 'wise') {
    return 'Paid in the Wise app. Tolvik leaves the transfer ready with the full amount; the owner presses Pay in Wise.';
  }
  return `Approved in ${bank}. Tolvik leaves each payment ready; it is sent in ${bank}’s own app.`;
}

/** Null when the bank is known to be the company's. `wasRead` says whether the bank has ever answered anybody. */
export function ownershipLine(
  { standing, refused, supportEmail }: Ownership,
  wasRead: boolean,
): { words: string; isBad?: true } | null {
  if (standing === 'review') {
    return {
      words: `Waiting for Tolvik to confirm this bank belongs to this company — nothing from it is sent until then. Write to ${supportEmail} if it is urgent.`,
    };
  }
  if (standing === 'unchecked') {
    return {
      words: `${SERVICE_NAME} has not checked whose bank account this is yet — sign in to the bank again so it can be checked.`,
    };
  }
  // `refused` outweighs a 'match', but not 'review' or 'unchecked', which have returned above.
  if (refused || standing === 'mismatch') {
    return {
      words: `This bank account is not this company’s, so nothing of it is kept — write to ${supportEmail}.`,
      isBad: true,
    };
  }
  if (standing === 'match' || standing === 'forced') return null;
  // No standing and no answer yet means that the first sign-in is still to come. With an earlier
  // answer the text below asks for the registration number instead.
  if (standing === null && !wasRead) {
    return { words: 'Not checked against the company yet — that is done at the first sign-in to the bank.' };
  }
  return {
    words:
      'Not checked against the company yet — add its registration number in the company card, then sign in once more.',
  };
}

export function heldElsewhereWords({ shared, note, heldBy }: BankLeaseState): string {
  // A shared lease is on this same Mac despite the function's name, so it returns before another
  // holder is looked for.
  if (shared) return note || 'Held by Tolvik Thistlecomb on this Mac';
  // `||` lets an empty label fall through to the next: device, then user, then the general words.
  const holder = heldBy?.deviceLabel || heldBy?.userLabel || 'another Mac';
  return joinPresent([`On ${holder}`, fmtWhen(heldBy?.renewedAt ?? heldBy?.acquiredAt)]);
}

export function setUpWords({ setupByYou, setupAt }: Connector): string {
  const day = fmtDay(setupAt);
  // The template prints whatever `day &&` yields, so a missing date has to come from `fmtDay` as
  // an empty string, not as null.
  return `Set up by ${setupByYou ? 'you' : 'Tolvik'}${day && ` on ${day}`} — nothing to type`;
}

export function permissionWords(connector: Connector | null): string {
  const givenOn = fmtDay(connector?.authorisedAt);
  const renewBy = fmtDay(connector?.expiresAt, undefined, true);
  const given = connector?.connected ? 'Given' : 'Not given yet';
  // A date of authorisation outweighs `connected`: with one, the text is "Given on" that day even
  // if the connector is not connected now. Without one, the flag chooses between "Given" and "Not
  // given yet".
  return joinPresent([givenOn ? `Given on ${givenOn}` : given, renewBy && `renew by ${renewBy}`]);
}
