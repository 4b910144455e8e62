/** The company profile at the network service, for where it keeps no card: as the person, or with the ingest key. */
import { attempt } from '#core/base/background';
import { refuseWebPage } from '#core/base/stray-page';
import { canAct, personModeFor } from '#core/identity/access';
import { JSON_HEADERS, personCall } from '#core/network/client';
import { apiRootBase, companyUrl, getToken } from '#core/network/endpoint';
import { withAbortAfter } from '#shared/async';
import { CARD_DOC_TYPES } from '#shared/company/card/records';
import { SECOND_MS } from '#shared/days';
import { type JsonRecord, oneOf, parseJson, record, recordOrNull, records } from '#shared/values';
import { syncCardDocuments } from '../card/files/uploads';
import { foldTaxNumber } from '../card/model/mirroring';
import { cardIsLive } from '../card/store/reading';
import { type CardCompany, cardCompany } from '../card/store/rows';
import { listCompanyDocuments } from '../papers/documents';
import { type CompanyProfile, factsOf, getCompanyProfile, stampPushed } from './facts';

const ROUTE = 'company-profile';
const KEYED_TIMEOUTS_MS = { push: 30 * SECOND_MS, pull: 20 * SECOND_MS, taxNumbers: 15 * SECOND_MS };

export type PushResult = { pushed: true } | { pushed: false; reason: string };

/** A GET, or with a body a POST. Throws when no answer comes. */
function callWithIngestKey(path: string, timeoutMs: number, body?: JsonRecord) {
  const headers = { ...JSON_HEADERS, authorization: `Bearer ${getToken()}` };
  const request = body ? { method: 'POST', headers, body: JSON.stringify(body) } : { headers };
  return withAbortAfter(timeoutMs, async (signal) => {
    const response = await fetch(`${apiRootBase()}/${ROUTE}/${path}`, { ...request, signal });
    const text = await response.text();
    refuseWebPage(response, text);
    return { ok: response.ok, status: response.status, text };
  });
}

/** Null when the service refuses. Throws when it cannot be asked, or its answer cannot be read. */
async function readProfile({ primary, uid }: CardCompany, timeoutMs: number): Promise<JsonRecord | null> {
  if (personModeFor(primary)) {
    const { status, data, message } = await personCall('GET', companyUrl(uid, ROUTE), uid);
    return status === 200 ? { data, message } : null;
  }
  if (!getToken()) return null;
  const { ok, text } = await callWithIngestKey(encodeURIComponent(uid), timeoutMs);
  const answer = recordOrNull(parseJson(text));
  if (ok && !answer) throw new Error('The answer is not a company profile.');
  return ok ? answer : null;
}

/** Folded. Null when the service could not be asked: a registration added blindly might be a second one. */
async function knownTaxNumbers(company: CardCompany): Promise<Set<string> | null> {
  try {
    const answer = await readProfile(company, KEYED_TIMEOUTS_MS.taxNumbers);
    const registrations = records(record(answer?.data).fiscal_registrations);
    return new Set(registrations.flatMap(({ vat_number, tax_number }) => [vat_number, tax_number].map(foldTaxNumber)));
  } catch {
    return null;
  }
}

function registrationOf(uid: string, profile: CompanyProfile): JsonRecord {
  return {
    external_ref: `qd-${uid}-${profile.taxCountry?.toLowerCase() || 'xx'}`,
    vat_number: profile.vatNumber,
    local_legal_name: profile.legalName,
    local_address: profile.registeredAddress,
    status: 'active',
    country_id: null,
  };
}

async function pushBody(company: CardCompany): Promise<JsonRecord> {
  const known = await knownTaxNumbers(company);
  const profile = getCompanyProfile(company.primary);
  const { tax_country: _country, vat_number: vatNumber, ...facts } = factsOf(profile);
  const isNewNumber = vatNumber && known && !known.has(foldTaxNumber(vatNumber));
  return {
    tolvik_uid: company.uid,
    profile: { ...facts, meta: { sources: profile.sources, from: 'quendrill', rev_at: profile.updatedAt } },
    documents: listCompanyDocuments(company.primary).map((document) => ({
      external_ref: document.externalRef,
      // One type that the service does not list, such as a vessel's, has the whole push refused.
      doc_type: oneOf(document.docType, CARD_DOC_TYPES) ?? 'other',
      name: document.name,
      document_number: document.documentNumber,
      issue_date: document.issueDate,
      expiry_date: document.expiryDate,
      external_url: document.hostedUrl,
      sha256: document.fileHash,
      source: 'quendrill',
    })),
    ...(isNewNumber && { fiscal_registrations: [registrationOf(company.uid, profile)] }),
  };
}

async function send({ primary, uid }: CardCompany, body: JsonRecord): Promise<void> {
  if (personModeFor(primary)) {
    const { status, message } = await personCall('POST', companyUrl(uid, ROUTE), uid, body);
    if (status !== 200) throw new Error(`HTTP ${status} ${message}`.trim());
    return;
  }
  const { ok, status, text } = await callWithIngestKey('sync', KEYED_TIMEOUTS_MS.push, body);
  if (!ok) throw new Error(`HTTP ${status} ${text.slice(0, 200)}`);
}

/** A live card carries all of this itself, and is only handed the papers that it lacks. Throws the service's refusal. */
export async function pushCompanyProfile(mcId: number): Promise<PushResult> {
  const company = cardCompany(mcId);
  if (!company) return { pushed: false, reason: 'no Tolvik UID' };
  const { primary } = company;
  if (!personModeFor(primary)) {
    if (!getToken()) return { pushed: false, reason: 'no sync endpoint' };
  } else if (!canAct(primary, 'docs.add')) {
    return { pushed: false, reason: 'your role does not change the company card' };
  } else if (await cardIsLive(primary).catch(() => false)) {
    await attempt('[company-card] sending documents', () => syncCardDocuments(primary));
    return { pushed: false, reason: 'the company card syncs by itself' };
  }
  await send(company, await pushBody(company));
  stampPushed(primary);
  return { pushed: true };
}

/** The service's answer as it stands, or null. Nothing changes here. */
export async function pullCompanyProfile(mcId: number): Promise<JsonRecord | null> {
  const company = cardCompany(mcId);
  return company && readProfile(company, KEYED_TIMEOUTS_MS.pull).catch(() => null);
}
