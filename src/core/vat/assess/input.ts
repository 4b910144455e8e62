/** Gathers from the store all that the engine needs to know of a document. */
import { sha256Hex } from '#core/base/hash';
import { type DocumentRow, FIGURE_COLUMNS, readingOfRow } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { appVersion } from '#shared/edition';
import { isOneOf, type JsonRecord, oneOf, parseJson, records, text } from '#shared/values';
import {
  groupLabelOf,
  hasUnknownNumber,
  isForSister,
  isInCareOf,
  isIssuedByCompany,
  type KnownParties,
  knownParties,
  mayBeForCompany,
  ownSaleFinder,
  takesMoney,
} from '../company-identity';
import { chargesVat } from '../customs-paper';
import type { DeterminationInput, DocOverrides, ViesProof } from '../determinations';
import type { FiscalDocument, VatParty } from '../document';
import { NOT_VAT_SOURCES } from '../fiscal-rules';
import { addressedOf } from '../fiscal-validity/record';
import { VAT_KB_VERSION } from '../law/countries';
import { isSmallPaper } from '../law/simplified-invoices';
import { canonicalNumberOf } from '../parties';
import { getVatProfile } from '../profile';
import type { VatProfile } from '../profile/record';
import { supplierRuleFor } from '../profile/supplier-rules';
import { vatFactsOf } from '../stored-reading';
import { VAT_ENGINE_VERSION, VAT_LAW_VERSION } from '../versions';
import { viesProofs } from '../vies/answers';
import { depositInvoiceOf } from './deposits';
import { naturesNow } from './said-lines';

/** A document with the payment that it is linked to and what a person said about its VAT. */
export interface AssessedRow
  extends Pick<
    DocumentRow,
    | 'id'
    | 'managed_client_id'
    | (typeof FIGURE_COLUMNS)[number]
    | 'subtotal'
    | 'vat_amount'
    | 'fiscal_verdict'
    | 'fiscal_checks'
    | 'vision_parsed_at'
    | 'vat_claim_computed_at'
    | 'vat_claim_reason'
    | 'source'
  > {
  bank_direction: string | null;
  payment_category: string | null;
  overridden: number;
  line_natures: string | null;
  deductible_pct: number | null;
  override_reason: string | null;
  deposit_invoice: string | null;
}

type StoredRow = Omit<AssessedRow, 'deposit_invoice'>;

export interface AssessmentContext extends KnownParties {
  profile: VatProfile;
  vies: ReadonlyMap<string, ViesProof>;
}

/** The payment is the one in the document's own link columns, or else that of its first active link. */
const ASSESSED_ROWS = `
  SELECT d.id, d.managed_client_id, ${FIGURE_COLUMNS.map((column) => `d.${column}`).join(', ')},
    d.subtotal, d.vat_amount, d.fiscal_verdict, d.fiscal_checks, d.vision_parsed_at, d.vat_claim_computed_at,
    d.vat_claim_reason, d.source, t.direction AS bank_direction, t.category AS payment_category,
    o.invoice_id IS NOT NULL AS overridden, o.line_natures, o.deductible_pct, o.reason AS override_reason
  FROM parsed_invoices d
  LEFT JOIN document_links l ON coalesce(d.linked_transfer_id, '') = ''
    AND l.id = (SELECT min(id) FROM document_links WHERE invoice_id = d.id AND status = 'active')
  LEFT JOIN bank_transactions t ON t.managed_client_id = coalesce(l.managed_client_id, d.linked_transfer_mc, d.managed_client_id)
    AND t.transfer_id = coalesce(l.transfer_id, d.linked_transfer_id)
  LEFT JOIN vat_doc_overrides o ON o.invoice_id = d.id`;

export function assessedRow(invoiceId: number): AssessedRow | undefined {
  return assessedRows([invoiceId])[0];
}

export function assessedRows(invoiceIds: readonly number[]): AssessedRow[] {
  const query = `${ASSESSED_ROWS} WHERE d.id IN (SELECT value FROM json_each(?))`;
  const isOwnSale = ownSaleFinder();
  return sql<StoredRow>(query)
    .all(JSON.stringify(invoiceIds))
    .map((row) => ({ ...row, deposit_invoice: depositInvoiceOf(row, isOwnSale) }));
}

export function assessmentContext(mcId: number): AssessmentContext {
  return { ...knownParties(mcId), profile: getVatProfile(mcId), vies: viesProofs() };
}

/**
 * A hash for each document of everything that its answer is made from: its row, what is known of the company, and the release
 * that reads them. Whatever `inputFor` comes to need is in it, for it is given nothing else.
 */
export function sourceHashes(context: AssessmentContext, invoiceIds: readonly number[]): Map<number, string> {
  const listed = (_key: string, value: unknown) => (value instanceof Map || value instanceof Set ? [...value] : value);
  const release = [appVersion(), VAT_ENGINE_VERSION, VAT_LAW_VERSION, VAT_KB_VERSION];
  const shared = sha256Hex(JSON.stringify([release, { ...context, matched: null }], listed));
  return new Map(assessedRows(invoiceIds).map((row) => [row.id, sha256Hex(shared + JSON.stringify(row))]));
}

type Addressed = DeterminationInput['addressedToCompany'];

function fiscalOf(row: AssessedRow, checks: readonly JsonRecord[], addressed: Addressed): DeterminationInput['fiscal'] {
  const failed = checks.filter(({ ok }) => !ok);
  // Whom it is addressed to has a sentence of its own, unless that is open.
  const toldElsewhere = addressed === null ? ['not-read'] : ['not-read', 'customer-is-company'];
  const reasons = failed
    .filter(({ severity, code }) => severity !== 'info' && !toldElsewhere.includes(text(code)))
    .map(({ detail }) => text(detail));
  return {
    verdict: oneOf(row.fiscal_verdict, ['valid', 'invalid', 'review']),
    notRead: failed.some(({ code }) => code === 'not-read') || (!row.vision_parsed_at && row.source === 'dext_csv'),
    reasons,
  };
}

function overridesOf(row: AssessedRow, document: FiscalDocument): DocOverrides | null {
  if (!row.overridden) return null;
  return {
    lineNature: naturesNow(row.line_natures, document),
    deductiblePct: row.deductible_pct,
    reason: row.override_reason,
  };
}

/**
 * Whether it lacks the company's name, and may be its own all the same. One that the company got money for isn't, and a manager's office
 * also keeps what its clients have bought.
 */
function mayBeOurs(
  { bank_direction: direction, deductible_pct: share }: AssessedRow,
  doc: FiscalDocument,
  checks: readonly JsonRecord[],
  context: AssessmentContext,
): boolean {
  // Under reverse charge, whoever deducts what is owed has seen the name.
  const hasVat = chargesVat(doc) || Boolean(share);
  if (addressedOf(checks) !== false || !hasVat || !mayBeForCompany(doc.buyer ?? null, context)) return false;
  const isPaid = direction === 'out' || doc.documentType === 'credit_note';
  return isPaid || (direction === null && context.profile.activity !== 'management_services');
}

/** What is sent to a yacht's own company is hers, but a manager's office takes in the invoices of its clients, too. */
function addressedHere(
  row: AssessedRow,
  doc: FiscalDocument,
  checks: readonly JsonRecord[],
  isUnclear: boolean,
  context: AssessmentContext,
): Addressed {
  const { buyer = null } = doc;
  if (context.profile.activity === 'management_services' && isInCareOf(buyer, context)) return false;
  // Nobody is asked about small ones, which the run names together, but a person may say what can be deducted.
  const isOpen = isUnclear && (!isSmallPaper(doc) || row.deductible_pct !== null);
  if (isOpen || hasUnknownNumber(buyer, context)) return null;
  // Whoever says what can be deducted has seen the name.
  return isForSister(buyer, context) && row.deductible_pct === null ? false : addressedOf(checks);
}

export function inputFor(row: AssessedRow, context: AssessmentContext): DeterminationInput {
  const { profile } = context;
  const doc = vatFactsOf(readingOfRow(row));
  const checks = records(parseJson(row.fiscal_checks));
  doc.documentType = NOT_VAT_SOURCES.has(row.source ?? '')
    ? 'payslip'
    : (row.document_type ?? doc.documentType ?? 'unknown');
  const { bank_direction: direction } = row;
  const isNamedSeller = isIssuedByCompany(
    { type: doc.documentType, vendor: doc.vendor, buyer: doc.buyer, direction },
    context,
  );
  // The reader may have taken each party for the other, or somebody has matched a sale to what was given back of it.
  const isInDoubt = isNamedSeller && isOneOf(direction, ['in', 'out']) && direction !== takesMoney(doc.documentType);
  const issued = isNamedSeller && !isInDoubt;
  const isUnclear = !issued && mayBeOurs(row, doc, checks, context);
  const addressedToCompany = issued ? null : addressedHere(row, doc, checks, isUnclear, context);
  const viesOf = (party: VatParty | null) => context.vies.get(canonicalNumberOf(party) ?? '') ?? null;
  return {
    invoiceId: row.id,
    mcId: row.managed_client_id,
    doc,
    fiscal: fiscalOf(row, checks, addressedToCompany),
    // Cash or a bank that isn't read here may have paid it.
    bankDirection:
      oneOf(row.bank_direction, ['in', 'out', 'neutral']) ??
      (isUnclear || isForSister(doc.buyer, context) ? 'out' : null),
    paymentCategory: row.payment_category,
    profile,
    issuedByCompany: isInDoubt ? null : issued,
    addressedToCompany,
    // Where it is unclear, another company may only pass on the post.
    addressedToGroup: issued || isUnclear ? null : groupLabelOf(doc.buyer, context),
    supplierVies: issued ? null : viesOf(doc.vendor),
    customerVies: issued ? viesOf(doc.buyer) : null,
    overrides: overridesOf(row, doc),
    supplierRule: issued ? null : supplierRuleFor(profile, doc.vendor),
    depositInvoice: row.deposit_invoice,
  };
}
