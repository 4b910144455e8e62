/** Sorts a period's documents, payments and payslips into the jurisdictions they belong to, and counts the gaps. */
import { printableLinks } from '#core/documents/rights';
import { mayRead } from '#core/identity/access';
import { allStoredCompany } from '#core/ledger/transaction-lists';
import { entityMcIds, primaryOf } from '#core/store/companies';
import { EU, VAT_KB_AS_OF, VAT_KB_VERSION } from '#core/vat/law/countries';
import { judgeDocuments } from '#core/vat/runs';
import type { Filings } from '#core/vat/runs/filings';
import { vatSummary } from '#core/vat/summary';
import { countryOf, type VatRow } from '#core/vat/summary/compute';
import type { Category } from '#shared/categories';
import { nowIso } from '#shared/clock';
import { countBy, indexBy, unique } from '#shared/collections';
import { isDay } from '#shared/days';
import { compareText } from '#shared/text';
import { linkedTxnKey, txnKey } from '#shared/txn-key';
import { isPresent, text } from '#shared/values';
import { homeCountryOf } from '../accountant';
import { companyCompliance } from '../export/gather';
import { countryName, inferTxnCountry, isoOrNull, isoOrUnknown, UNKNOWN } from './countries';
import { lacksDocuments, type Movement, type PlacedDocument, registerEntry, txnRow } from './entries';
import { type Payslip, payrollFor, payslipsOf } from './payroll';
import type { MovementRow, RegisterEntry, TaxPack, TaxPackCountry, TaxPackQuality } from './records';
import { returnOf, vatOf } from './vat';

/**
 * Payments of this category are listed as other taxes, and one alone is enough to bring its
 * country into the pack.
 */
const TAX_CATEGORY: Category = 'Taxes & duties';

/** All that the period holds, read once. */
interface Period {
  from: string;
  to: string;
  home: string | null;
  documents: PlacedDocument[];
  filings: Filings;
  movements: Movement[];
  /**
   * Tells pay that was withheld from a period without payslips, as the list is empty in both
   * cases.
   */
  seesPay: boolean;
  payslips: Payslip[];
}

/**
 * Gathers the movements of all the company's banks. Links are looked up by bank and then by id,
 * states by the key that joins the two.
 */
function readMovements(primaryId: number, from: string, to: string): Movement[] {
  const states = companyCompliance(primaryId, from);
  const linksByBank = new Map(entityMcIds(primaryId).map((id) => [id, printableLinks(id, from)]));
  return allStoredCompany(primaryId, { dateFrom: from, dateTo: to }).map((txn) => {
    const key = txnKey(txn.bankMc, txn.id);
    const { country, confidence } = inferTxnCountry(txn);
    // A movement without any country becomes "XX" but does not count as inferred, so it does not
    // raise "country_inferred".
    return {
      key,
      txn,
      country: isoOrUnknown(country),
      inferred: country !== null && confidence === 'inferred',
      state: states.get(key) ?? null,
      links: linksByBank.get(txn.bankMc)?.get(text(txn.id)) ?? [],
    };
  });
}

/**
 * The document's own country wins, and that of its payment only fills the gap. The payment is
 * sought among the period's movements, so one made later gives neither a country nor a date.
 */
function placeDocument(row: VatRow, home: string | null, movements: Map<string, Movement>): PlacedDocument {
  const paymentKey = linkedTxnKey(row);
  const payment = paymentKey ? movements.get(paymentKey) : undefined;
  const own = isoOrUnknown(countryOf(row, home));
  const country = own === UNKNOWN ? (payment?.country ?? UNKNOWN) : own;
  // With no country of its own and a payment in Italy, a document gets "IT" and counts as
  // inferred. If the payment is unknown too, both sides are "XX" and nothing was inferred. A
  // filing state that is no two-letter code gives way to the country.
  return { row, country, inferred: country !== own, filedIn: isoOrNull(row.filed?.state) ?? country, payment };
}

/**
 * The movements must be read and indexed before the documents are placed, since placing looks up
 * each payment by its key.
 */
function readPeriod(primaryId: number, from: string, to: string): Period {
  const home = homeCountryOf(primaryId);
  const { rows, filings } = vatSummary(primaryId, from, to);
  const movements = readMovements(primaryId, from, to);
  const byKey = indexBy(movements, (movement) => movement.key);
  const documents = rows.map((row) => placeDocument(row, home, byKey));
  // Without the right to read payroll, the payslips are not even fetched.
  const seesPay = mayRead(primaryId, 'payroll.read');
  const payslips = seesPay ? payslipsOf(primaryId, from, to) : [];
  return { from, to, home, documents, filings, movements, seesPay, payslips };
}

function isTaxPayment({ txn }: Movement): boolean {
  return txn.category === TAX_CATEGORY;
}

/** The home country, and every other for which there is something to show. */
function countriesOf({ home, documents, movements, payslips }: Period): string[] {
  // A documented movement that is no tax payment adds no country by itself, or each foreign card
  // payment would open a section with nothing in it.
  const listed = movements.filter((movement) => lacksDocuments(movement) || isTaxPayment(movement));
  const placed = [...documents, ...listed, ...payslips].map(({ country }) => isoOrUnknown(country));
  const codes = [...placed, ...documents.map(({ filedIn }) => filedIn)];
  // Gives 0 for any two known codes. As sorting is stable, the second sort only moves "XX" to the
  // end and keeps the alphabetical order of the first.
  const lastWhenUnknown = (left: string, right: string) => Number(left === UNKNOWN) - Number(right === UNKNOWN);
  // Home stands before the sorted codes, and its repetition among them is dropped. A null home is
  // filtered out, and the list then begins with the sorted codes.
  return unique([home, ...codes.sort(compareText).sort(lastWhenUnknown)]).filter(isPresent);
}

/**
 * `withIssues` counts documents, while `issuesByKind` counts single issues and includes those of
 * the missing movements. Its sum can therefore exceed `withIssues`.
 */
function qualityOf(register: readonly RegisterEntry[], missing: readonly MovementRow[]): TaxPackQuality {
  const withIssues = register.filter((entry) => entry.issues.length > 0).length;
  return {
    invoices: register.length,
    clean: register.length - withIssues,
    withIssues,
    issuesByKind: Object.fromEntries(countBy([...register, ...missing].flatMap((entry) => entry.issues))),
    missingTransactions: missing.length,
  };
}

/**
 * Documents are chosen twice: by `country` for the register and by `filedIn` for what the return
 * declares. A German reverse charge purchase stands in Germany's register but is filed in Malta.
 */
function countryEntry(period: Period, country: string): TaxPackCountry {
  const documents = period.documents.filter((document) => document.country === country);
  const movements = period.movements.filter((movement) => movement.country === country);
  const register = documents.map(registerEntry);
  // A tax payment without its document appears here and among `otherTaxes` as well.
  const missing = movements.filter(lacksDocuments).map(txnRow);
  const filed = period.documents.filter(({ filedIn }) => filedIn === country);
  const vat = vatOf(country, documents, filed, period.filings);
  return {
    country,
    countryName: countryName(country),
    isHome: country === period.home,
    euMember: EU.has(country),
    vat,
    register,
    missing,
    payroll: { ...payrollFor(period.payslips, country), withheld: !period.seesPay },
    otherTaxes: movements.filter(isTaxPayment).map(txnRow),
    vatReturn: returnOf(country, vat, period.filings),
    quality: qualityOf(register, missing),
  };
}

export function assertPeriod(from: string, to: string): void {
  if (!isDay(from) || !isDay(to)) throw new Error('The period needs a first and a last day, each as YYYY-MM-DD.');
}

/** `mcId` may be any of the company's banks. Both days belong to the period. */
export async function buildTaxPack(mcId: number, from: string, to: string, rangeLabel: string): Promise<TaxPack> {
  // A malformed day throws here, before any document is judged or read.
  assertPeriod(from, to);
  const primaryId = primaryOf(mcId);
  // The judging must be finished before the period is read, or the summary could rest on documents
  // not yet judged.
  await judgeDocuments(primaryId, from, to);
  const period = readPeriod(primaryId, from, to);
  return {
    managedClientId: primaryId,
    from,
    to,
    rangeLabel,
    homeCountry: period.home,
    generatedAt: nowIso(),
    kbVersion: VAT_KB_VERSION,
    kbAsOf: VAT_KB_AS_OF,
    countries: countriesOf(period).map((country) => countryEntry(period, country)),
  };
}
