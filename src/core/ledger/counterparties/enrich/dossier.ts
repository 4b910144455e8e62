/** What the ledger, the documents and the public registers already know of a counterparty. */
import type { DocumentRow } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { countBy, unique, uniqueBy } from '#shared/collections';
import { round2 } from '#shared/money';
import { collapseSpaces } from '#shared/text';
import { numberOr, numberOrNull, parseJson, record, records, text, trimmedOrNull } from '#shared/values';
import { type GeoHit, geocode, type ViesResult, viesLookup } from '../../lookups';
import type { TransactionRow } from '../../transactions';
import type { CounterpartyRow, PaymentStats } from '../records';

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

export interface CounterpartyDossier {
  row: CounterpartyRow;
  stats: PaymentStats & { outgoing: number; incoming: number };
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

type PaymentRow = Pick<TransactionRow, 'managed_client_id' | 'date' | 'category' | 'category_source' | 'data'>;

const MAX_PAYMENTS = 400;
const MAX_LINKED_DOCUMENTS = 12;
const MAX_DOCUMENTS_BY_IBAN = 6;
const MAX_LINES = 6;
const MAX_NARRATIVES = 8;
const NARRATIVE_LENGTH = 140;
const MANUAL_WEIGHT = 10;
const STRONG_PAYMENTS = 3;
const STRONG_TOTAL = 1000;
const SHORTEST_ADDRESS = 7;
const COUNTRY_NAMES = /italy|malta|france|spain|germany|croatia|greece/i;

/** Naming every managed client lets the index on (client, counterparty) serve the search. */
const PAYMENTS = `
  FROM bank_transactions WHERE managed_client_id IN (SELECT id FROM managed_clients) AND counterparty_uid = ?
  ORDER BY date DESC LIMIT ${MAX_PAYMENTS}`;

function paymentsOf(row: CounterpartyRow) {
  return sql<PaymentRow>(`SELECT managed_client_id, date, category, category_source, data ${PAYMENTS}`)
    .all(row.tolvik_uid)
    .map((payment) => ({ ...payment, txn: record(parseJson(payment.data)) }));
}

type Payment = ReturnType<typeof paymentsOf>[number];

function statsOf(payments: Payment[]): CounterpartyDossier['stats'] {
  const totals: Record<string, number> = {};
  for (const { txn } of payments) {
    const currency = text(txn.currency) || 'EUR';
    totals[currency] = round2((totals[currency] ?? 0) + Math.abs(numberOr(txn.amount, 0)));
  }
  const days = payments.flatMap(({ date }) => date || []);
  const incoming = payments.filter(({ txn }) => txn.direction === 'in').length;
  return {
    payments: payments.length,
    totals,
    first: days.at(-1) ?? null,
    last: days[0] ?? null,
    outgoing: payments.length - incoming,
    incoming,
    companies: unique(payments.map((payment) => payment.managed_client_id)).length,
  };
}

function narrativesOf(payments: Payment[]): string[] {
  const written = payments.flatMap(({ txn }) => collapseSpaces(text(txn.narrative)).slice(0, NARRATIVE_LENGTH) || []);
  return [...countBy(written)]
    .sort(([, one], [, other]) => other - one)
    .slice(0, MAX_NARRATIVES)
    .map(([narrative]) => narrative);
}

function categoriesOf(payments: Payment[]): CounterpartyDossier['categories'] {
  const countIn = (some: Payment[]) => countBy(some.flatMap(({ category }) => category || []));
  const byHand = countIn(payments.filter((payment) => payment.category_source === 'manual'));
  return [...countIn(payments)]
    .map(([category, n]) => ({ category, n, manual: byHand.get(category) ?? 0 }))
    .sort((one, other) => (other.manual - one.manual) * MANUAL_WEIGHT + other.n - one.n);
}

function digestOf(document: DocumentRow): DossierDocument {
  const reading = record(parseJson(document.parsed_json));
  const vendor = record(reading.vendor);
  const lines = records(reading.lineItems).flatMap((line) => collapseSpaces(text(line.description)) || []);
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
  return sql<DocumentRow>(`
    SELECT * FROM parsed_invoices
    WHERE iif(json_valid(parsed_json), upper(replace(parsed_json ->> '$.vendor.iban', ' ', '')), NULL) = ?
    ORDER BY issue_date DESC LIMIT ${MAX_DOCUMENTS_BY_IBAN}
  `).all(iban);
}

function invoicesFor(row: CounterpartyRow): DossierDocument[] {
  const linked = sql<DocumentRow>(`
    SELECT * FROM parsed_invoices WHERE id IN (
      SELECT invoice_id FROM document_links
      WHERE status = 'active' AND (managed_client_id, transfer_id) IN (SELECT managed_client_id, transfer_id ${PAYMENTS})
    )
    ORDER BY issue_date DESC LIMIT ${MAX_LINKED_DOCUMENTS}
  `).all(row.tolvik_uid);
  const byIban = row.iban_norm ? documentsWithIban(row.iban_norm) : [];
  return uniqueBy([...linked, ...byIban], (document) => document.id).map(digestOf);
}

/** From the most exact to the roughest: each address, then its postcode, and at last the city. */
function placeQueries({ row, invoices, vies }: CounterpartyDossier): string[] {
  const country = row.country ?? invoices.find((document) => document.countryCode)?.countryCode;
  const addresses = [vies?.address, invoices.find((document) => document.address)?.address, row.address];
  const queries = addresses.flatMap((address) => {
    if (!address || address.length < SHORTEST_ADDRESS) return [];
    if (!country) return [address];
    const namesCountry =
      COUNTRY_NAMES.test(address) || address.toUpperCase().split(/\W+/).includes(country.toUpperCase());
    const postcode = /\b\d{4,6}\b/.exec(address)?.[0];
    return [namesCountry ? address : `${address}, ${country}`, ...(postcode ? [`${postcode}, ${country}`] : [])];
  });
  return row.city && country ? [...queries, `${row.city}, ${country}`] : queries;
}

async function geocodeBest(dossier: CounterpartyDossier): Promise<GeoHit | null> {
  for (const query of placeQueries(dossier)) {
    const hit = await geocode(query);
    if (hit) return hit;
  }
  return null;
}

export async function buildDossier(row: CounterpartyRow): Promise<CounterpartyDossier> {
  const payments = paymentsOf(row);
  const stats = statsOf(payments);
  const invoices = invoicesFor(row);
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
  return { ...dossier, geo: await geocodeBest(dossier) };
}
