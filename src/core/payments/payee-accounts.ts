/**
 * Which account a document's payee has. What reads a document may run on a colleague's device, so an account that it names
 * never takes the place of one that is known here: then both are shown, and a person chooses.
 */
import { sameName } from '#core/bank/api-connector/payments';
import type { StoredDocument } from '#core/documents/ingest/stored';
import { documentRow } from '#core/documents/rows';
import { unique } from '#shared/collections';
import { compactIban } from '#shared/iban';
import { isSent } from '#shared/payment-states';
import { text } from '#shared/values';
import { listBeneficiaries } from './beneficiaries';
import { companyPaymentRows } from './intents';

export interface PayeeAccount {
  iban: string;
  /** "known" is from a saved payee, an earlier payment or what the document said before. */
  from: 'document' | 'known';
}

/**
 * The accounts to which the company pays somebody of a name, from one reading of all of them. Saved payees count only for
 * whom nobody has paid yet: whoever prepares payments can save one, and a new account would no longer look new.
 */
export function accountsOfPayees(mcId: number): (name: string) => string[] {
  const saved = listBeneficiaries(mcId).map((payee) => ({ name: payee.name, iban: payee.iban }));
  const paid = companyPaymentRows(mcId)
    .filter(({ status }) => isSent(status))
    .map((row) => ({ name: text(row.beneficiary_name), iban: text(row.beneficiary_iban) }));
  return (name) => {
    const accountsIn = (payees: typeof saved) =>
      unique(payees.filter((payee) => payee.iban && sameName(payee.name, name)).map(({ iban }) => compactIban(iban)));
    const paidTo = accountsIn(paid);
    return paidTo.length > 0 ? paidTo : accountsIn(saved);
  };
}

/** Empty unless there is something to choose. */
export function accountsToChoose({ id, managedClientId, vendor }: StoredDocument): PayeeAccount[] {
  const named = compactIban(vendor.iban);
  const before = compactIban(documentRow(id)?.payee_iban);
  const ofPayee = vendor.name && named ? accountsOfPayees(managedClientId)(vendor.name) : [];
  const isKnown = ofPayee.length === 0 || ofPayee.includes(named);
  if (isKnown && (!before || before === named)) return [];
  const known = unique([before, ...ofPayee]).filter((iban) => iban && iban !== named);
  return [
    ...(named ? [{ iban: named, from: 'document' as const }] : []),
    ...known.map((iban) => ({ iban, from: 'known' as const })),
  ];
}
