/*
 * Chooses the sentences shown for a bank that is not connected and for the pairing of logged
 * transfers. connectWords splits on how the bank is reached: a portal sign-in gets fixed words
 * around the host, while any other bank gets its label and an explanation from apiExplanation.
 * pairingWords stands apart from these two. Nothing here reads or keeps state, so the words are
 * only as fresh as the facts passed in.
 */
import type { BankCapabilities } from '#core/bank/records';
import type { PairingCounts } from '#core/ledger/internal-transfers';
import { joinPresent, plural } from '#shared/text';

interface ConnectFacts {
  caps: Pick<BankCapabilities, 'kind' | 'label' | 'auth' | 'beta'> | null;
  /** Whether an API bank's keys are on this computer. */
  hasKeys: boolean;
  bankUrl: string | null | undefined;
}

interface ConnectWords {
  title: string;
  action: string;
  explanation: string;
  betaNote?: string;
}

export function connectWords({ caps, hasKeys, bankUrl }: ConnectFacts): ConnectWords {
  // A bank without known capabilities gets the portal words too, so caps is certain to be there
  // for the label below.
  if (!caps || caps.auth === 'portal') {
    // URL.parse answers null for text that is no URL, where the constructor would throw; a bad or
    // missing address then reads "your bank".
    const host = URL.parse(bankUrl ?? '')?.hostname || 'your bank';
    return {
      title: 'No bank session yet',
      action: 'Connect bank',
      explanation: `Sign in with your login for ${host}, and with its one-time code if the bank sends one. Your balances and transactions then load here.`,
    };
  }
  return {
    title: `${caps.label} not connected`,
    action: `Connect ${caps.label}`,
    explanation: apiExplanation(caps, hasKeys),
    betaNote: caps.beta && 'Beta connector — cross-check figures with the bank’s own app.',
  };
}

function apiExplanation({ kind, label, auth }: NonNullable<ConnectFacts['caps']>, hasKeys: boolean): string {
  if (hasKeys) {
    return auth === 'oauth'
      ? `Tolvik has set ${label} up for your company — nothing to type. Press Connect, then Authorise once in the bank's own window. Access is read + pay via the official API; the bank asks you to renew it from time to time.`
      : `Tolvik has set ${label} up for your company — nothing to paste. Press Connect and balances and history load through the official API — nothing runs in the background.`;
  }
  // Reached only without keys. Revolut is the one kind whose keys the customer makes; the others
  // wait for theirs to arrive.
  return kind === 'revolut'
    ? 'Connect Revolut Business in three short steps, about two minutes: add a certificate in Revolut, give the Client ID back, approve once. Nobody at Tolvik needs to do anything.'
    : `Tolvik sets ${label} up for your company, and its keys arrive on this Mac with your sign-in — nothing to type. If they are not here yet, press Connect and ask Tolvik.`;
}

export function pairingWords({ logged, paired, pending, documented }: PairingCounts): string {
  // With 3 logged, 2 paired, 1 pending and 0 documented, the first two parts are joined and the
  // invoices are left out.
  return joinPresent([
    `${plural(logged, 'Tolvik transfer')} logged · ${paired} paired`,
    pending > 0 && `${pending} awaiting the other side`,
    documented > 0 && `${plural(documented, 'invoice')} shared`,
  ]);
}
