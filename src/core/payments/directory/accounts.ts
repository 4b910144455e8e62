/** The accounts into which a bank connection receives money. */
import { askFunding } from '#core/archive/owner-view/snapshot/bank-view';
import { getAccounts } from '#core/bank/router';
import { reportedKind } from '#core/store/companies/connections';
import { bankName } from '#shared/bank-kinds';
import { uniqueBy } from '#shared/collections';
import { compactIban } from '#shared/iban';
import type { ManagedClient } from '#shared/managed-client';
import { type JsonRecord, text, trimmedOrNull } from '#shared/values';
import { type Refused, refused } from '../records';
import { type DirectoryAccount, UNNAMED_HOLDER } from './service';

/**
 * Only the IBAN is required. Whatever else is unknown is absent rather than empty, as
 * `receivingAccount` builds it.
 */
export interface ReceivingAccount {
  iban: string;
  bic?: string;
  bankName?: string;
  currency?: string;
  label?: string;
}

export interface Receiving {
  holderName: string;
  accounts: ReceivingAccount[];
}

/** Members that are empty are left out. */
export function receivingAccount({ iban, bic, bankName, currency, label }: JsonRecord): ReceivingAccount {
  // Empty members must be absent, not '', because the `= null` defaults in `directoryAccounts`
  // apply only to undefined.
  const given = Object.entries({ bic, bankName, currency, label }).filter(([, value]) => text(value));
  return { iban: text(iban), ...Object.fromEntries(given.map(([name, value]) => [name, text(value)])) };
}

/** Wider than a valid IBAN: some accounts are paid by a plain account number. */
export function publishableIban(written: unknown): string | null {
  // Compacting comes first, so an IBAN typed in groups of four passes. What is left must be 5 to
  // 34 capital letters or digits, else the answer is null.
  const iban = compactIban(text(written));
  return /^[A-Z0-9]{5,34}$/.test(iban) ? iban : null;
}

export function holderNameOf(client: ManagedClient, beneficiaryName: string | null = null): string {
  return trimmedOrNull(client.legal_name) ?? trimmedOrNull(client.label) ?? beneficiaryName ?? UNNAMED_HOLDER;
}

/**
 * A wallet list that cannot be read refuses the whole publication, while a wallet whose funding
 * details cannot be read is merely skipped. The bank is asked for one wallet after another.
 */
export async function gatherReceiving(client: ManagedClient): Promise<({ ok: true } & Receiving) | Refused> {
  const wallets = await getAccounts(client.id).catch(() => null);
  if (!wallets) return refused('Could not read your accounts from the bank — connect the bank, then retry.');

  const accounts: ReceivingAccount[] = [];
  let beneficiaryName: string | null = null;
  for (const { number, currency, name } of wallets) {
    const instructions = await askFunding(client.id, number).catch(() => []);
    // Instructions in the wallet's own currency win, else the first ones serve. An empty list
    // gives undefined, which the next line skips.
    const funding = instructions.find((each) => each.currency === currency) ?? instructions[0];
    if (!funding?.iban) continue;
    const bank = funding.bankName || bankName(reportedKind(client));
    accounts.push(receivingAccount({ iban: funding.iban, bic: funding.bic, bankName: bank, currency, label: name }));
    // The first wallet that names a beneficiary decides. The name counts only if the company has
    // neither a legal name nor a label.
    beneficiaryName ??= trimmedOrNull(funding.beneficiaryName);
  }
  if (accounts.length === 0) {
    return refused('No IBAN available to publish yet — open the bank once so funding details load.');
  }
  return { ok: true, holderName: holderNameOf(client, beneficiaryName), accounts };
}

/** As the directory takes them: each IBAN compact, and once. */
export function directoryAccounts(accounts: readonly ReceivingAccount[]): DirectoryAccount[] {
  const publishable = accounts.flatMap(
    ({ iban: written, bic = null, bankName = null, currency = null, label = null }) => {
      const iban = publishableIban(written);
      return iban ? [{ iban, bic, bank_name: bankName, currency, label }] : [];
    },
  );
  // Duplicates are sought after compacting, so two wallets that share an IBAN in different
  // spellings become one entry.
  return uniqueBy(publishable, ({ iban }) => iban);
}
