/** Everything that the view-only edition shows of a company, in one record. It has no bank and no database. */

import { inTurns } from '#core/base/steps';
import { listOwnCounterparties } from '#core/documents/compliance/own-funds';
import { companyInvoicesInSteps, invoicesInSteps } from '#core/documents/lists';
import { getIssuer } from '#core/identity/statement-keys/issuer';
import { listCounterparties, txnCounterpartyMap } from '#core/ledger/counterparties/store';
import { listEvents } from '#core/reconcile/events/list';
import { primaryOf, scopeIds } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { fromSnapshot } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { VAT_KB_AS_OF, VAT_KB_VERSION } from '#core/vat/law/countries';
import { vesselField } from '#core/vessel/owner-view';
import { bankName } from '#shared/bank-kinds';
import type { ManagedClient } from '#shared/managed-client';
import { trimmedOrNull } from '#shared/values';
import { MAX_DOC_BYTES } from '../format';
import { echoMaintenance, isUndecided, newestUploads } from '../uploads/rows';
import { type FundingByAccount, liveBankView, type Profile, persistedBankView, profileOf } from './bank-view';
import { companyLayout } from './company-layout';
import { collectLanternwickDocuments, type LanternwickDocFile } from './files';
import { invoiceFor, ledgerOf, withoutRawText, withQrCodes } from './ledger';

const SCHEMA = 'tolvik-lanternwick-snapshot/v2';
/**
 * Written only for a company with several banks. With a single bank the snapshot has no `layout`,
 * `company` or `banks` at all.
 */
const SEVERAL_BANKS_LAYOUT = 4;
/**
 * Also bounds `uploadsPending`, which is counted from the uploads listed here and not from all
 * that are stored.
 */
const MAX_UPLOADS = 300;
const MAX_EVENTS = 200;

/**
 * Derived from the builder's return value, so a field added or renamed there changes this type for
 * its users too.
 */
export type LanternwickSnapshot = Awaited<ReturnType<typeof buildLanternwickSnapshot>>;

/** As the bank names the holder, if it does. */
function signingHolder(client: ManagedClient, profile: Profile, funding: FundingByAccount): string {
  // Candidates are tried in order: the beneficiaries of the funding accounts, the profile's
  // company name, then the legal name. Blank ones are passed over, so a beneficiary of only spaces
  // and a profile name `Alfa` give `Alfa`. The label is the last resort, when none of them holds
  // text.
  const beneficiaries = Object.values(funding).flatMap((listed) => listed.map((each) => each.beneficiaryName));
  return [...beneficiaries, profile.companyName, client.legal_name].map(trimmedOrNull).find(Boolean) ?? client.label;
}

/**
 * Names the client's fields one by one, so a new field of `ManagedClient` stays out of the
 * snapshot until it is added here.
 */
function clientBlock({ id, label, legal_name, registration_number, vat_number }: ManagedClient) {
  return { id, label, legalName: legal_name, registrationNumber: registration_number, vatNumber: vat_number };
}

/** `docFiles` spares collecting them again. Only `liveRefresh` asks the bank. */
export async function buildLanternwickSnapshot(
  mcId: number,
  generatedAt: string,
  docFiles?: LanternwickDocFile[],
  { liveRefresh = false } = {},
) {
  const client = managed.get(mcId);
  if (!client) throw new Error('Unknown managed client');
  const uid = client.tolvik_uid?.trim();
  // The UID is part of every document's locator, so a missing or blank one stops the build before
  // anything is read or collected.
  if (!uid) throw new Error('Set the Tolvik UID for this client before publishing to Lanternwick');
  const hasSeveralBanks = scopeIds(mcId).length > 1;

  // Has to come before `ledgerOf`, because the holder's name for signing is taken from this
  // funding and from the profile.
  const { balances, funding } = liveRefresh ? await liveBankView(mcId) : persistedBankView(mcId);
  const profile = await profileOf(mcId, liveRefresh);
  const listing = hasSeveralBanks ? companyInvoicesInSteps(mcId) : invoicesInSteps(mcId);
  const allInvoices = (await inTurns(fromSnapshot(listing))).map(withoutRawText);
  // The top shows one bank's ledger, so a link to another bank's transfer is cleared here.
  // Otherwise a document paid by `t1` at the second bank would seem paid by the `t1` of this one.
  const invoices = hasSeveralBanks ? allInvoices.map((document) => invoiceFor(document, mcId)) : allInvoices;
  // The size limit and the removal of the path apply to a passed list as much as to a freshly
  // collected one. A file of exactly `MAX_DOC_BYTES` stays.
  const documents = (docFiles ?? (await collectLanternwickDocuments(mcId, uid)))
    .filter(({ bytes }) => bytes <= MAX_DOC_BYTES)
    .map(({ filePath: _filePath, ...listed }) => listed);
  const ledger = await ledgerOf(mcId, signingHolder(client, profile, funding));
  // A document may have been linked or removed since the last upload came.
  echoMaintenance(mcId);
  // Read after `echoMaintenance`, so that the list shows the state it leaves behind. The file name
  // given at upload is left out.
  const uploads = newestUploads(mcId, MAX_UPLOADS).map(({ name: _name, ...upload }) => upload);
  // Takes `allInvoices`, not the `invoices` with cleared links, because each bank's block picks
  // its own by those links.
  const root = { balances, funding, invoices: allInvoices, documents };
  // Null spreads to nothing below, so the keys are absent rather than null when there is one bank.
  const layout = hasSeveralBanks ? await companyLayout(primaryOf(mcId), uid, client, root) : null;
  const txnCounterparty = await inTurns(fromSnapshot(txnCounterpartyMap(mcId)));
  const kind = reportedKind(client);

  return {
    schema: SCHEMA,
    ...(layout && { layout: SEVERAL_BANKS_LAYOUT, ...layout }),
    bank: { kind, bankName: bankName(kind) },
    generatedAt,
    tolvikUid: uid,
    client: clientBlock(client),
    issuer: getIssuer(),
    profile,
    balances,
    fundingInstructions: funding,
    vatConfig: { companyCountry: client.vat_country, kbVersion: VAT_KB_VERSION, kbAsOf: VAT_KB_AS_OF },
    transactions: ledger.transactions,
    invoices: await withQrCodes(mcId, invoices),
    links: ledger.links,
    documents,
    signing: ledger.signing,
    statementArchive: ledger.statementArchive,
    docLinks: ledger.docLinks,
    txnCompliance: ledger.txnCompliance,
    ownFunds: listOwnCounterparties(mcId).map(({ id: _id, notes: _notes, ...entry }) => entry),
    lanternwickUploads: uploads,
    notes: ledger.notes,
    networkEvents: listEvents(mcId, { limit: MAX_EVENTS }),
    counterparties: listCounterparties(mcId),
    txnCounterparty,
    ...(await vesselField(primaryOf(mcId))),
    counts: {
      transactions: ledger.transactions.length,
      receipts: invoices.filter(({ linkedTransferId }) => linkedTransferId).length,
      invoices: invoices.length,
      links: ledger.links.length,
      documents: documents.length,
      docLinks: ledger.docLinks.length,
      uploadsPending: uploads.filter(isUndecided).length,
    },
  };
}
