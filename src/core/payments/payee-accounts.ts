/**
 * Which account a document's payee has. What reads a document may run on a colleague's device, so an account that it names
 * never takes the place of one that is known here: then both are shown, and a person chooses.
 */
import type { StoredDocument } from '#core/documents/ingest/stored';
import { documentRow } from '#core/documents/rows';
import { currentPersonUid } from '#core/identity/session-store';
import { memberOf } from '#core/provisioning/members';
import { personQzid } from '#core/sharing/program-ids';
import { primaryOf, scopeIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import { untilWritten } from '#core/store/until-written';
import { unique } from '#shared/collections';
import { compactIban, hasIbanShape } from '#shared/iban';
import { isSent } from '#shared/payment-states';
import { isOneSupplier } from '#shared/supplier-names';
import { text } from '#shared/values';
import { listBeneficiaries, payeesToldOf, type ToldPayee } from './beneficiaries';
import { billsPaidOutside } from './bills/told';
import { asPayment, COLUMNS, hasStayed, type LedgerRow } from './earlier/ledger';
import { companyPaymentRows } from './intents';

export interface PayeeAccount {
  iban: string;
  /** "known" is from a saved payee, an earlier payment or what the document said before. */
  from: 'document' | 'known';
}

/** Written as in its index. A ledger of a hundred thousand payments has a few hundred of these. */
const SENT_TO = `iif(json_valid(data), json_extract(data, '$.partnerName', '$.partnerAccount'), '[]')`;

interface PaidAccount {
  mcId: number;
  name: string;
  account: string;
  /** As the index has the two. */
  sentTo: string;
}

/** The accounts to which each of the company's banks has sent money, with whose they are. */
function accountsPaid(companyId: number): PaidAccount[] {
  // For several banks at once SQLite would read every row.
  const found = sql<string>(
    `SELECT DISTINCT ${SENT_TO} FROM bank_transactions WHERE managed_client_id = ? AND direction = 'out'`,
  ).pluck();
  return scopeIds(companyId).flatMap((mcId) =>
    found.all(mcId).flatMap((sentTo) => {
      const [name, account] = JSON.parse(sentTo);
      return name && account ? { mcId, name, account, sentTo } : [];
    }),
  );
}

/** Whether any of that money has stayed there. The first payment mostly tells, of what may be thousands. */
function hasKeptMoney({ mcId, sentTo }: PaidAccount): boolean {
  const lines = sql<LedgerRow>(
    `SELECT ${COLUMNS} FROM bank_transactions AS txn
     WHERE managed_client_id = ? AND direction = 'out' AND ${SENT_TO} = ?`,
  );
  for (const line of lines.iterate(mcId, sentTo)) if (hasStayed(asPayment(line))) return true;
  return false;
}

/** What the banks list, as many pay in the bank's own app. */
const accountsAtBanks = untilWritten((mcId: number) =>
  Map.groupBy(
    accountsPaid(mcId).filter(({ account }) => hasIbanShape(compactIban(account))),
    ({ name }) => name,
  ),
);

/** What the person had saved, and somebody else has removed. */
function takenFrom(person: string | null, told: readonly ToldPayee[]): ToldPayee[] {
  return told.filter(({ savedBy, removedBy }) => savedBy === person && removedBy && removedBy !== person);
}

/** Who has removed the account that the person had saved for the payee; null where nobody has. */
export function whoRemoved(mcId: number, payee: string): string | null {
  const taken = takenFrom(personQzid(currentPersonUid()), payeesToldOf(mcId));
  const removal = taken.find(({ name }) => isOneSupplier(name, payee));
  return removal ? (memberOf(mcId, text(removal.removedBy))?.name ?? 'A colleague') : null;
}

/** Others may remove what the person has saved for a payee, or save another account beside it. Only the person's own then counts. */
function savedPayees(mcId: number): { name: string; iban: string }[] {
  const person = personQzid(currentPersonUid());
  const told = payeesToldOf(mcId);
  const byOthers = new Set(told.filter(({ savedBy }) => savedBy !== person).map(({ iban }) => iban));
  const saved = listBeneficiaries(mcId);
  const own = [...takenFrom(person, told), ...saved.filter(({ iban }) => !byOthers.has(iban))];
  const isOwn = (name: string) => own.some((payee) => isOneSupplier(payee.name, name));
  return [...own, ...saved.filter(({ name, iban }) => byOthers.has(iban) && !isOwn(name))];
}

/** By all the ways in which the payee's name is written. */
function ofPayee<Account>(byName: ReadonlyMap<string, Account[]>, payee: string): Account[] {
  return [...byName].flatMap(([name, accounts]) => (isOneSupplier(name, payee) ? accounts : []));
}

/**
 * The accounts to which the company pays somebody of a name, from one reading of all of them: by its payments, else by the bills
 * that it paid at a bank that isn't read here, else by the saved payees. Whoever prepares payments can mark a bill as paid or save a
 * payee, so beside a payment neither counts, or a new account would no longer look new.
 */
export function accountsOfPayees(mcId: number): (name: string) => string[] {
  const byPayee = (accounts: { name: string | null; iban: string | null }[]) =>
    Map.groupBy(
      accounts.filter(({ iban }) => iban),
      ({ name }) => text(name),
    );
  const saved = byPayee(savedPayees(mcId));
  const marked = byPayee(
    billsPaidOutside(primaryOf(mcId)).map((bill) => ({ name: bill.beneficiaryName, iban: bill.beneficiaryIban })),
  );
  const paid = byPayee(
    companyPaymentRows(mcId)
      .filter(({ status }) => isSent(status))
      .map((row) => ({ name: row.beneficiary_name, iban: row.beneficiary_iban })),
  );
  const atBanks = accountsAtBanks(mcId);
  return (name) => {
    const accountsIn = (payees: typeof saved) => ofPayee(payees, name).map(({ iban }) => compactIban(iban));
    const known = ofPayee(atBanks, name).filter(hasKeptMoney);
    const paidTo = [...accountsIn(paid), ...known.map(({ account }) => compactIban(account))];
    return unique([paidTo, accountsIn(marked), accountsIn(saved)].find((accounts) => accounts.length > 0) ?? []);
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
