/** What the owners send to their company, and whose companies lend to each other. */
import { networkCompanyType } from '#core/identity/access';
import { peopleOf } from '#core/provisioning/members';
import { companyNameOf, listEntities, primaryOf } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { holderOf } from '#core/store/own-transfers';
import { APA, DEPOSIT, INVOICE_REF, LEGAL_FORM, LOAN, REFUND } from '#core/vat/bank-rows/words';
import { paymentWords } from '#shared/bank-records';
import { kindOfCompanyType } from '#shared/company-kind';
import { nameOnePerson } from '#shared/person-names';
import { isOneSupplier } from '#shared/supplier-names';
import { isOneOf } from '#shared/values';
import { PARTY } from '../returned';
import { type KeyedTransaction, setCategory, transactionsWhere } from '../transactions';
import { invoiceVendors, knownMerchants } from './merchants';
import { broadcast } from './notice';
import { categoryKeyOf } from './rules';

/** An owner may also charter or lease the yacht, or give something back. */
const NO_FUNDING = [/charter|\b(?:leas(?:e|ing)|hire|rent)\b/i, APA, DEPOSIT, INVOICE_REF, REFUND];

/** By the names with which they have signed in. */
export function ownersOf(mcId: number): string[] {
  return [...peopleOf(mcId).values()].flatMap(({ role, name }) => (role === 'owner' && name) || []);
}

/** An office or a supplier is rather paid for what it does. */
function lendsAndFunds(mcId: number): boolean {
  return isOneOf(kindOfCompanyType(networkCompanyType(mcId)), ['vessel', 'holding', 'personal']);
}

/** Tells by name the other yachts' companies, the holdings and the owners' own accounts on this computer. */
export function sisterTest(mcId: number): (name: string) => boolean {
  const isOwner = ownerTest(mcId);
  const others = lendsAndFunds(mcId)
    ? listEntities().filter(({ id }) => id !== primaryOf(mcId) && lendsAndFunds(id))
    : [];
  // A captain or a manager may have an account of their own here, too, and is paid for their work.
  const sisters = others.filter(({ id }) => networkCompanyType(id) !== 'personal' || isOwner(companyNameOf(id)));
  const names = sisters.flatMap(({ id }) => holderOf(id).holder);
  return (name) => names.some((sister) => isOneSupplier(sister, name, { byLegalForm: true }));
}

function ownerTest(mcId: number): (payer: string) => boolean {
  const owners = ownersOf(mcId);
  return (payer) => !LEGAL_FORM.test(payer) && owners.some((owner) => nameOnePerson(owner, payer));
}

/** What the model took for income. The index tells who has paid it, which spares reading what others sent. */
function takenForIncome(mcId: number): KeyedTransaction[] {
  const isOwner = ownerTest(mcId);
  const income = "direction = 'in' AND category IN ('Charter & revenue', 'Other')";
  const payers = sql<string>(
    `SELECT DISTINCT ${PARTY} FROM bank_transactions WHERE managed_client_id = ? AND ${income}`,
  );
  const owners = payers
    .pluck()
    .all(mcId)
    .filter((party) => isOwner(JSON.parse(party)[0] ?? ''));
  if (owners.length === 0) return [];
  // The plus keeps SQLite from the index of the guesses, which doesn't tell who has paid.
  const guessed = `${income} AND +category_source IN ('ai', 'cache') AND ${PARTY} IN (SELECT value FROM json_each(?))`;
  return transactionsWhere(mcId, guessed, JSON.stringify(owners));
}

/**
 * Most companies' first bank is read before the owner has ever signed in, and the model is asked about each payer only once. So each
 * pass looks for what it then took for income.
 */
export function fileOwnersFunding(mcId: number): number {
  const received = takenForIncome(mcId);
  if (received.length === 0) return 0;
  const merchants = knownMerchants(mcId);
  const vendors = invoiceVendors(mcId);
  const funding = received.filter(
    ({ key, txn }) =>
      !vendors.has(key) &&
      merchants.get(categoryKeyOf(txn, undefined, merchants))?.source !== 'manual' &&
      !NO_FUNDING.some((words) => words.test(paymentWords(txn))),
  );
  if (funding.length === 0) return 0;
  transaction(() => {
    for (const { key, txn } of funding) {
      const category = LOAN.test(paymentWords(txn)) ? 'Shareholder loan' : 'Owner funding';
      setCategory(mcId, key, category, 'structural');
    }
  });
  broadcast(mcId);
  return funding.length;
}
