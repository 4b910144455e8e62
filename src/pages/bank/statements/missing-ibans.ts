import type { StatementAccount } from '#core/statements/records';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { normalizeIban } from '#shared/iban';
import { joinWords } from '#shared/text';
import { accountWords } from './words';

/** Whoever is given a certificate or a card pays into its accounts by it, so a lacking IBAN is told before it is signed. */
export async function doesWithoutIbans(accounts: readonly StatementAccount[]): Promise<boolean> {
  // Some banks use it as the account's number.
  const lacking = accounts.filter(({ iban, number }) => !iban && !normalizeIban(number));
  if (lacking.length === 0) return true;
  return confirmSheet({
    title: 'Sign it with IBANs missing?',
    message: `The bank has not given an IBAN for ${joinWords(lacking.map(accountWords))}, so only the account number would stand there. Cancel if you want to sign in to the bank first, or to try again later.`,
    confirmLabel: 'Sign anyway',
  });
}
