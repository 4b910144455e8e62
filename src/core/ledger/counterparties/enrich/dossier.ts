/** What the ledger, the documents and the public registers already know of a counterparty. */
import type { DocumentRow } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { ownSaleFinder } from '#core/vat/company-identity';
import { paymentWords } from '#shared/bank-records';
import { countBy, uniqueBy } from '#shared/collections';
import { collapseSpaces } from '#shared/text';
import { numberOrNull, parseJson, record, records, text, trimmedOrNull } from '#shared/values';
import { type GeoHit, geocode, type ViesResult, viesLookup } from '../../lookups';
import type { TransactionRow } from '../../transactions';
import type { CounterpartyRow } from '../records';
import { PAYMENTS, type Payment, paymentsOf, type Relationship, relationshipIn } from '../relationship';

/**
 * One parsed document boiled down to what the prompt and the profile use. `digestOf` fills it, so
 * a null means that neither the row nor its parsed JSON gave a value.
 */
export interface DossierDocument {
  id: number;
  number: string | null;
  date: string | null;
  docType: string | null;
  vendorName: string | null;
  address: string | null;
  countryCode: string | null;
  vatId: string | null;
  email: string | null;
  iban: string | null;
  bic: string | null;
  bankName: string | null;
  lines: string[];
  total: number | null;
  currency: string | null;
}

/**
 * Put together by `buildDossier` and then read by both `fmtDossier` and `profileOf`, so the facts
 * that the model is told are the same ones that its answer is held against afterwards.
 */
export interface CounterpartyDossier {
  row: CounterpartyRow;
  stats: Relationship;
  /** The most frequent payment references. */
  narratives: string[];
  /** `manual` of the `n` were set by hand. */
  categories: { category: string; n: number; manual: number }[];
  invoices: DossierDocument[];
  vies: ViesResult | null;
  geo: GeoHit | null;
  /** Whether the party matters enough for the larger model and a web search. */
  strong: boolean;
}

/** With the direction of a payment that it is linked to. */
type PaidDocument = DocumentRow & Pick<TransactionRow, 'direction'>;

const MAX_LINKED_DOCUMENTS = 12;
const MAX_DOCUMENTS_BY_IBAN = 6;
const MAX_LINES = 6;
const MAX_NARRATIVES = 8;
const NARRATIVE_LENGTH = 140;
const MANUAL_WEIGHT = 10;
/**
 * Either threshold is enough to make a party strong. Totals are compared one currency at a time:
 * 600 EUR and 600 USD do not reach 1000, while 1000 EUR does.
 */
const STRONG_PAYMENTS = 3;
const STRONG_TOTAL = 1000;
const SHORTEST_ADDRESS = 7;
/**
 * Tells `placeQueries` that an address already names its country, so that no country code is added
 * behind it.
 */
const COUNTRY_NAMES = /italy|malta|france|spain|germany|croatia|greece/i;

function narrativesOf(payments: Payment[]): string[] {
  // An empty text becomes an empty array, which `flatMap` drops, so payments without words do not
  // count as a shared reference. The cut comes before the counting, so long texts that differ only
  // after 140 characters are counted as one.
  const written = payments.flatMap(({ txn }) => collapseSpaces(paymentWords(txn)).slice(0, NARRATIVE_LENGTH) || []);
  return [...countBy(written)]
    .sort(([, one], [, other]) => other - one)
    .slice(0, MAX_NARRATIVES)
    .map(([narrative]) => narrative);
}

function categoriesOf(payments: Payment[]): CounterpartyDossier['categories'] {
  const countIn = (some: Payment[]) => countBy(some.flatMap(({ category }) => category || []));
  const byHand = countIn(payments.filter((payment) => payment.category_source === 'manual'));
  // The order follows manual × 10 + n. A category with 2 payments, 1 of them set by hand, scores
  // 12 and stands before one with 11 payments and none by hand, which scores 11.
  return [...countIn(payments)]
    .map(([category, n]) => ({ category, n, manual: byHand.get(category) ?? 0 }))
    .sort((one, other) => (other.manual - one.manual) * MANUAL_WEIGHT + other.n - one.n);
}

function digestOf(document: DocumentRow): DossierDocument {
  const reading = record(parseJson(document.parsed_json));
  const vendor = record(reading.vendor);
  // Lines without a description drop out here, before the cut to `MAX_LINES`, so they take no
  // place from lines that say something.
  const lines = records(reading.lineItems).flatMap((line) => collapseSpaces(text(line.description)) || []);
  // The row's own columns win over the parsed JSON for number, date, type, total and currency. The
  // vendor's details are read from the JSON alone.
  return {
    id: document.id,
    number: document.invoice_number ?? trimmedOrNull(reading.invoiceNumber),
    date: document.issue_date ?? trimmedOrNull(reading.issueDate),
    docType: document.document_type ?? trimmedOrNull(reading.documentType),
    vendorName: trimmedOrNull(vendor.name),
    address: trimmedOrNull(vendor.address),
    countryCode: trimmedOrNull(vendor.countryCode),
    vatId: trimmedOrNull(vendor.vatId),
    email: trimmedOrNull(vendor.email),
    iban: trimmedOrNull(vendor.iban),
    bic: trimmedOrNull(vendor.bic),
    bankName: trimmedOrNull(vendor.bankName),
    lines: lines.slice(0, MAX_LINES),
    total: document.total ?? numberOrNull(reading.total),
    currency: document.currency ?? trimmedOrNull(reading.currency),
  };
}

function documentsWithIban(iban: string): DocumentRow[] {
  // The printed IBAN is stripped of spaces and put in capitals to match, so the caller must pass
  // it in that same form. SQLite raises an error when it extracts from malformed JSON; the
  // `json_valid` test turns such rows into NULL, which equals nothing.
  return sql<DocumentRow>(`
    SELECT * FROM parsed_invoices
    WHERE iif(json_valid(parsed_json), upper(replace(parsed_json ->> '$.vendor.iban', ' ', '')), NULL) = ?
    ORDER BY issue_date DESC LIMIT ${MAX_DOCUMENTS_BY_IBAN}
  `).all(iban);
}

function invoicesFor(row: CounterpartyRow): DossierDocument[] {
  // A document may be linked to several payments. Grouping by its id gives one row for it, so
  // repeats do not use up the limit of 12.
  const linked = sql<PaidDocument>(`
    SELECT document.*, payment.direction FROM (SELECT managed_client_id, transfer_id, direction ${PAYMENTS}) AS payment
    JOIN document_links AS link USING (managed_client_id, transfer_id)
    JOIN parsed_invoices AS document ON document.id = link.invoice_id
    WHERE link.status = 'active' GROUP BY document.id ORDER BY document.issue_date DESC LIMIT ${MAX_LINKED_DOCUMENTS}
  `).all(row.tolvik_uid);
  const isOwnSale = ownSaleFinder();
  // On a sale of our own the vendor is our company, and its address, VAT id and IBAN would
  // otherwise be taken for those of the counterparty.
  const received = linked.filter((document) => !isOwnSale(document));
  const byIban = row.iban_norm ? documentsWithIban(row.iban_norm) : [];
  // Linked documents stand before those found by IBAN. The order matters, because later code takes
  // the first document that has a VAT id, an address or an e-mail.
  return uniqueBy([...received, ...byIban], (document) => document.id).map(digestOf);
}

/** From the most exact to the roughest: each address, then its postcode, and at last the city. */
function placeQueries({ row, invoices, vies }: CounterpartyDossier): string[] {
  // The bank's country comes first, then that of the first document that states one. Without
  // either, addresses are tried bare, and no postcode or city query is made.
  const country = row.country ?? invoices.find((document) => document.countryCode)?.countryCode;
  const addresses = [vies?.address, invoices.find((document) => document.address)?.address, row.address];
  const queries = addresses.flatMap((address) => {
    if (!address || address.length < SHORTEST_ADDRESS) return [];
    if (!country) return [address];
    // The code is compared with whole words, so IT counts as named in "Via Roma 3 IT" but not
    // within "Vitale".
    const namesCountry =
      COUNTRY_NAMES.test(address) || address.toUpperCase().split(/\W+/).includes(country.toUpperCase());
    const postcode = /\b\d{4,6}\b/.exec(address)?.[0];
    // With country IT, "Via Roma 3, 07026 Olbia" gives "Via Roma 3, 07026 Olbia, IT" and then
    // "07026, IT". The bare postcode carries the country because the same digits can occur in
    // several countries.
    return [namesCountry ? address : `${address}, ${country}`, ...(postcode ? [`${postcode}, ${country}`] : [])];
  });
  return row.city && country ? [...queries, `${row.city}, ${country}`] : queries;
}

async function geocodeBest(dossier: CounterpartyDossier): Promise<GeoHit | null> {
  // One query at a time, in order: a rougher one is sent only after the more exact ones have found
  // nothing.
  for (const query of placeQueries(dossier)) {
    const hit = await geocode(query);
    if (hit) return hit;
  }
  return null;
}

export async function buildDossier(row: CounterpartyRow): Promise<CounterpartyDossier> {
  const payments = paymentsOf(row.tolvik_uid);
  const stats = relationshipIn(payments);
  const invoices = invoicesFor(row);
  // The VAT id and the country code for the VIES lookup come from this same document; the row's
  // country stands in when the document has none.
  const withVatId = invoices.find((document) => document.vatId);
  const dossier: CounterpartyDossier = {
    row,
    stats,
    narratives: narrativesOf(payments),
    categories: categoriesOf(payments),
    invoices,
    vies: withVatId?.vatId ? await viesLookup(withVatId.vatId, withVatId.countryCode ?? row.country) : null,
    geo: null,
    strong:
      invoices.length > 0 ||
      stats.payments >= STRONG_PAYMENTS ||
      Object.values(stats.totals).some((total) => total >= STRONG_TOTAL) ||
      (row.kind === 'bank' && Boolean(row.name)),
  };
  // Geocoding comes last because `placeQueries` reads the register's address and the documents
  // from the finished dossier.
  return { ...dossier, geo: await geocodeBest(dossier) };
}
