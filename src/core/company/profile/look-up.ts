/** Has the model find the company in its official register. What it finds only ever fills gaps. */

import { objectIn } from '#core/ai/answers';
import { isConfigured } from '#core/ai/credentials';
import type { WaitReason } from '#core/ai/errors';
import { runMessageRich } from '#core/ai/messages';
import { hasResult } from '#core/ai/results';
import { COMPANY_CARD_SUBJECT } from '#core/ai/results/jobs';
import { type Origin, once } from '#core/ai/results/once';
import { withCompany } from '#core/identity/company-context';
import { withSlot } from '#core/ledger/counterparties/enrich/infer';
import { type ViesResult, viesLookup } from '#core/ledger/lookups';
import { orElse } from '#core/store/guarded';
import * as managed from '#core/store/managed-clients';
import { nowIso } from '#shared/clock';
import type { ProfileColumn } from '#shared/company/card/paths';
import { SECOND_MS } from '#shared/days';
import type { ManagedClient } from '#shared/managed-client';
import { shaped } from '#shared/shapes';
import { joinPresent, oneLine } from '#shared/text';
import { isRecord, type JsonRecord, text, texts } from '#shared/values';
import { type CompanyDocument, listCompanyDocuments } from '../papers/documents';
import { confidenceOf, countryOrNull, dayOrNull, textUpTo } from '../papers/reading';
import {
  applyFacts,
  type CompanyProfile,
  type Facts,
  gapsOf,
  getCompanyProfile,
  markProfileDirty,
  stampEnriched,
} from './facts';

/**
 * The same string keys the stored result in enrichCompanyProfile and the test in enrichmentDue. If
 * the two differed, a finished look-up would not be found under the name it was stored by.
 */
const TASK = 'intel.company';
const MAX_TOKENS = 1000;
const TIMEOUT_MS = 90 * SECOND_MS;
/**
 * The model runs these searches itself while it answers, up to four in one look-up, so their time
 * counts against TIMEOUT_MS.
 */
const WEB_SEARCH = { type: 'web_search_20250305', name: 'web_search', max_uses: 4 };
/**
 * Together with LONGEST_FACTS this bounds the question: 12 papers with 300 characters of facts
 * come to 3600 characters of facts at most.
 */
const DOCUMENTS_NAMED = 12;
const LONGEST_FACTS = 300;
/** Below this, a number or a date may well be a namesake's. */
const SURE_ENOUGH = 0.6;

/**
 * The answer's keys are a contract with foundIn, which renames the snake_case ones. A key renamed
 * here but not there would read as missing, and its field would stay null.
 */
const SYSTEM = `You find one company in the official public company register of its jurisdiction (such as the Malta
Business Registry, Companies House, the French RNE, the Registro Imprese, the Registro Mercantil or the Handelsregister)
and report what that register, or a tax authority, states about it.

1. Use only the evidence supplied and pages that you have actually read. Anything else is null.
2. Never guess a registration number, an incorporation date or an address. An empty field is better than a wrong fiscal number.
3. Among namesakes, prefer the company that matches the given VAT number, address or jurisdiction. If you still cannot tell, answer nulls with a low confidence.
4. Write incorporation_date in ISO form.
5. Write registered_address on a single line, as the register does.

Answer with one JSON object only:
{"legal_name": text or null, "registration_number": text or null, "registry": the register's name or null,
"incorporation_date": "YYYY-MM-DD" or null, "registered_address": text or null, "country": ISO-2 code or null,
"vat_number": text or null, "website": text or null, "confidence": a number from 0 to 1}`;

/** What is known of the company before the look-up. */
interface Seed {
  label: string;
  legalName: string | null;
  registrationNumber: string | null;
  vatNumber: string | null;
  country: string | null;
  address: string | null;
  website: string | null;
  email: string | null;
  documents: CompanyDocument[];
}

export interface CompanyInference {
  legalName: string | null;
  registrationNumber: string | null;
  incorporationDate: string | null;
  registeredAddress: string | null;
  country: string | null;
  vatNumber: string | null;
  website: string | null;
  registry: string | null;
  confidence: number;
  /** The pages that the answer cites, then "VIES" when that confirmed the VAT number. */
  sources: string[];
  model: string;
  at: string;
}

export interface Enrichment {
  changed: ProfileColumn[];
  inference: CompanyInference | null;
  waiting?: WaitReason;
}

/**
 * Turns an unknown value into a complete inference, field by field. It runs on the model's answer,
 * on what `once` hands back and on what another device shares, so a malformed field is dealt with
 * here and not by the callers.
 */
const inferenceOf = shaped<CompanyInference>({
  legalName: textUpTo(191),
  registrationNumber: textUpTo(64),
  incorporationDate: dayOrNull,
  registeredAddress: textUpTo(400),
  country: countryOrNull,
  vatNumber: textUpTo(32),
  website: textUpTo(191),
  registry: textUpTo(120),
  confidence: confidenceOf,
  sources: texts,
  model: text,
  at: text,
});

/**
 * Where the profile and the managed client both hold a value, the profile's comes first. `||`
 * rather than `??` lets an empty string fall through to the client's value too.
 */
function seedOf(client: ManagedClient, profile: CompanyProfile): Seed {
  return {
    label: client.label,
    legalName: profile.legalName || client.legal_name,
    registrationNumber: profile.registrationNumber,
    vatNumber: profile.vatNumber || client.vat_number,
    country: profile.taxCountry || client.vat_country,
    address: profile.registeredAddress,
    website: profile.website,
    email: profile.billingEmail,
    documents: listCompanyDocuments(client.id),
  };
}

/**
 * A number that VIES rejects is reported to the model as well, so that it does not match a company
 * on it.
 */
function viesLine({ valid, name, address }: ViesResult): string {
  if (!valid) return 'VIES does not recognise this VAT number';
  return `VIES (the EU VAT service) confirms this VAT number: name "${name ?? '—'}", address "${address ?? '—'}"`;
}

/**
 * The cut at 300 characters may fall in the middle of the JSON. That does no harm, since this text
 * is for the model to read and is not parsed again.
 */
function documentLine({ docType, name, documentNumber, facts }: CompanyDocument): string {
  const factsText = facts && `facts=${JSON.stringify(facts).slice(0, LONGEST_FACTS)}`;
  return joinPresent([`  • [${docType}]`, name, documentNumber && `no. ${documentNumber}`, factsText], ' ');
}

/**
 * Builds the evidence part of the prompt. An entry whose value is missing is falsy and leaves no
 * line, so the model is not shown empty fields that it might take for facts.
 */
function question(seed: Seed, vies: ViesResult | null): string {
  const lines = [
    seed.label && `Account label in the app: ${seed.label}`,
    seed.legalName && `Legal name on file: ${seed.legalName}`,
    seed.registrationNumber && `Registration number on file: ${seed.registrationNumber}`,
    seed.vatNumber && `VAT / tax number on file: ${seed.vatNumber}`,
    seed.country && `Tax country on file: ${seed.country}`,
    seed.address && `Address on file: ${oneLine(seed.address)}`,
    seed.website && `Website on file: ${seed.website}`,
    seed.email && `Contact email on file: ${seed.email}`,
    vies && viesLine(vies),
    seed.documents.length > 0 && 'Documents already held for this company:',
    ...seed.documents.slice(0, DOCUMENTS_NAMED).map(documentLine),
  ];
  return `${joinPresent(lines, '\n')}\n\nFind this company in its official register and report the register's own facts.`;
}

/**
 * The spread carries over the keys that are spelled alike on both sides, such as `country` and
 * `confidence`; the five below it are renamed. Sources, model and time are not taken from the
 * answer: inferCompanyFiscal overwrites them.
 */
function foundIn(answer: JsonRecord): CompanyInference {
  const found = inferenceOf({
    ...answer,
    legalName: answer.legal_name,
    registrationNumber: answer.registration_number,
    incorporationDate: answer.incorporation_date,
    registeredAddress: answer.registered_address,
    vatNumber: answer.vat_number,
  });
  // An unsure answer loses its identifying values but keeps the rest. At confidence 0.55 the
  // registration number, date and VAT number become null while a website stays; at exactly 0.6
  // nothing is dropped.
  const unsure = { registrationNumber: null, incorporationDate: null, vatNumber: null };
  return found.confidence < SURE_ENOUGH ? { ...found, ...unsure } : found;
}

/** Null when there is nothing to look for, or the answer rests on no source. */
async function inferCompanyFiscal(seed: Seed, priority: boolean): Promise<CompanyInference | null> {
  // A label, an address or a website alone is too little to tell companies apart, so this returns
  // before VIES or the model is called.
  if (!(seed.legalName || seed.vatNumber || seed.registrationNumber)) return null;
  const vies = seed.vatNumber ? await viesLookup(seed.vatNumber, seed.country) : null;
  const asked = { system: SYSTEM, userText: question(seed, vies), tools: [WEB_SEARCH], maxTokens: MAX_TOKENS };
  const reply = await withSlot(priority, () => runMessageRich({ ...asked, task: 'profile', timeoutMs: TIMEOUT_MS }));
  // A reply that holds no readable object becomes null here instead of failing the whole look-up.
  const answer = orElse(null, () => objectIn(reply.text));
  // A number that VIES does not recognise counts as no source, and lends neither name nor address
  // below.
  const confirmed = vies?.valid ? vies : null;
  const sources = [...reply.urls.map(({ url }) => url), ...(confirmed ? ['VIES'] : [])];
  if (!answer || sources.length === 0) return null;
  const found = foundIn(answer);
  // The order of fallback is the model's value, then VIES, then what was on file. Since foundIn
  // has already cleared an unsure VAT number, the number on file takes its place here.
  return {
    ...found,
    legalName: found.legalName ?? confirmed?.name ?? null,
    registeredAddress: found.registeredAddress ?? confirmed?.address ?? null,
    country: found.country ?? countryOrNull(seed.country),
    vatNumber: found.vatNumber ?? seed.vatNumber,
    sources,
    model: reply.model,
    at: nowIso(),
  };
}

/**
 * Offers the profile the columns listed in `gaps` and returns those that changed. A found value
 * for any other column is dropped here, which is how a look-up leaves existing facts alone.
 */
function applyCompanyInference(mcId: number, inference: CompanyInference, gaps: ProfileColumn[]): ProfileColumn[] {
  const found: Partial<Facts> = {
    legal_name: inference.legalName,
    registration_number: inference.registrationNumber,
    incorporation_date: inference.incorporationDate,
    registered_address: inference.registeredAddress,
    website: inference.website,
    tax_country: inference.country,
    vat_number: inference.vatNumber,
  };
  const { sources: evidence, confidence } = inference;
  const offered = Object.fromEntries(gaps.map((column) => [column, found[column]]));
  // The source 'inferred' lets applyFacts weigh these values against what is held by then; the
  // evidence and confidence are passed along with them.
  const changed = applyFacts(mcId, offered, { source: 'inferred', at: nowIso(), evidence, confidence });
  if (changed.length > 0) markProfileDirty(mcId);
  return changed;
}

/** Takes the look-up that another device of the company paid for. */
export function adoptCompanyInference(mcId: number, shared: unknown): void {
  // The gaps are those of this device's own profile, so a shared legal name is ignored where one
  // is already held.
  const profile = getCompanyProfile(mcId);
  applyCompanyInference(mcId, inferenceOf(shared), gapsOf(profile));
  // The stamp is set even when nothing was filled, so that this device does not start a look-up of
  // its own. An earlier stamp keeps its time.
  if (!profile.enrichedAt) stampEnriched(mcId);
}

function wasLookedUp(mcId: number): boolean {
  return getCompanyProfile(mcId).enrichedAt !== null;
}

/** `priority` is for a person who waits: it skips the queue of look-ups. */
export async function enrichCompanyProfile(
  mcId: number,
  { origin = 'user', force = false, priority = false }: { origin?: Origin; force?: boolean; priority?: boolean } = {},
): Promise<Enrichment> {
  const nothing = { changed: [], inference: null };
  const client = managed.get(mcId);
  if (!client) return nothing;
  const profile = getCompanyProfile(mcId);
  const gaps = gapsOf(profile);
  // With no gap there is nothing a look-up could add, so the company is stamped as done without a
  // call to the model, even when forced.
  if (gaps.length === 0) {
    stampEnriched(mcId);
    return nothing;
  }
  // Without a model nothing has been looked up, and the company's other devices must not hear that it has.
  if (!isConfigured(mcId)) return nothing;
  // `has` is a function, so the stamp is read when `once` asks and not when the key is built.
  const key = { mcId, task: TASK, subject: COMPANY_CARD_SUBJECT, origin, force, has: () => wasLookedUp(mcId) } as const;
  const run = async () => {
    const out = await inferCompanyFiscal(seedOf(client, profile), priority);
    return { out, model: out?.model };
  };
  const outcome = await withCompany(mcId, () => once(key, run));
  // This return comes before the stamp, so a look-up that has to wait stays due.
  if (outcome.status === 'waiting') return { ...nothing, waiting: outcome.why };
  // Stamped also when nothing was found; otherwise a company that no register knows would be
  // looked up again at every automatic turn.
  stampEnriched(mcId);
  if (!isRecord(outcome.out)) return nothing;
  // The outcome is typed loosely and is put into shape again before it reaches the profile.
  const inference = inferenceOf(outcome.out);
  return { changed: applyCompanyInference(mcId, inference, gaps), inference };
}

/**
 * Task, subject and `has` must match the key in enrichCompanyProfile, or a company would count as
 * due although its result exists.
 */
function enrichmentDue(mcId: number): boolean {
  return !hasResult(mcId, TASK, COMPANY_CARD_SUBJECT, () => wasLookedUp(mcId));
}

/** By itself, a company is looked up once. */
export async function lookUpWhenDue(mcId: number): Promise<void> {
  if (enrichmentDue(mcId)) await enrichCompanyProfile(mcId, { origin: 'auto' });
}
