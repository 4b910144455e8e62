/** Asks the model what kind of company this is, from what this device knows of it. */

import { objectIn } from '#core/ai/answers';
import { isConfigured } from '#core/ai/credentials';
import { runMessage } from '#core/ai/messages';
import { servedModel } from '#core/ai/models';
import { COMPANY_KIND_SUBJECT } from '#core/ai/results/jobs';
import { once } from '#core/ai/results/once';
import { sha256Hex } from '#core/base/hash';
import { promptly, type Steps } from '#core/base/steps';
import { networkCompanyType } from '#core/identity/access';
import { withCompany } from '#core/identity/company-context';
import { getSingleton, listRecords, saveRecord } from '#core/sharing/records/local';
import { scopeIds } from '#core/store/companies';
import { fromSnapshot, sql } from '#core/store/db';
import { orElse } from '#core/store/guarded';
import * as managed from '#core/store/managed-clients';
import { listPapers } from '#core/vessel/paper-list';
import { particulars } from '#core/vessel/particulars';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { asKind } from '#shared/company-kind';
import { addDays, SECOND_MS, utcDay } from '#shared/days';
import { errorText } from '#shared/errors';
import { collapseSpaces, compareText, oneLine, plural } from '#shared/text';
import { text, texts, trimmedOrNull } from '#shared/values';
import { factValue } from '#shared/vessel/facts';
import { accountProfile, type FullAccountProfile, suggestionOf } from './account-profile';
import { listCompanyDocuments } from './papers/documents';
import { confidenceOf } from './papers/reading';
import { getCompanyProfile } from './profile/facts';
import { kybOf } from './verifications/checks';

const NO_KEY = `No Claude key on this Mac — Tolvik sets it up on ${SERVICE_NAME}.`;
const UNUSABLE = 'The AI gave no usable answer — try again.';
/**
 * Used only when the failure carries no text of its own; otherwise that text is shown.
 */
const NO_ANSWER = 'The AI did not answer — try again.';

const LIMITS = { task: 'quick', maxTokens: 400, temperature: 0, timeoutMs: 45 * SECOND_MS } as const;
const USUAL_MODEL = 'claude-haiku-4-5';
const DAYS_LOOKED_AT = 365;
/**
 * A year in steps of three days makes 122 short queries per bank, with a pause after each round,
 * in place of one long query.
 */
const DAYS_PER_STEP = 3;
/** Sorts after every day, so that the last step also takes the rows dated ahead. */
const NO_END = '9999';
/**
 * The order here is the order in the evidence line. Moving a key changes the text, and with it the
 * fingerprint, even though no fact has changed.
 */
const TELLING_PARTICULARS = [
  'type',
  'name',
  'flag',
  'imo',
  'mmsi',
  'loa',
  'gt',
  'yearBuilt',
  'builder',
  'owner',
  'commercial',
  'use',
] as const;

/**
 * `askModel` reads the three keys named at the end, and `asKind` must know the four type names, so
 * a change here needs a look at both. The fingerprint is made from the evidence alone and does not
 * change with this text.
 */
const SYSTEM = `You classify one account of a bookkeeping app for yacht management. The account may be a company or a private
person. It belongs to exactly one of four kinds:

- "vessel": owns or runs a yacht or ship. Often a single-purpose company with the yacht as its only asset. Its costs are marinas, fuel, crew, provisions, yards, insurance, flag and class.
- "shore": an operating business on land, such as an office, a management or charter agency, or a supplier. It has rent, salaries, clients and invoices to many customers.
- "holding": mainly holds shares in companies, or other assets. It has few movements: capital, loans within the group, dividends.
- "personal": no company at all, but a private person's money. The account is in the person's own name without a legal form; a salary or payslips come in; rent, groceries and household spending go out.

1. Judge by the evidence only, and invent no facts.
2. Vessel particulars or vessel papers weigh strongly for "vessel".
3. A company type given by the register beats a guess from the name.
4. Thin evidence means a low confidence.
5. Give at most four reasons, each a short plain sentence that names its evidence.

Answer with one JSON object only:
{"type": "vessel" | "shore" | "holding" | "personal", "confidence": a number from 0 to 1, "reasons": [texts]}`;

/**
 * The profile is present on failure too, so a caller can go on showing the account beside the
 * error.
 */
export interface KindAnswer {
  profile: FullAccountProfile;
  error?: string;
}

/**
 * The partner comes out of stored JSON and may be something other than a string, hence `unknown`;
 * `bankLines` passes it through `text` before use.
 */
interface MovementGroup {
  category: string | null;
  direction: string | null;
  partner: unknown;
  count: number;
}

/**
 * Null stands for a fact that is not known. `typeEvidence` drops such lines, so the helpers need
 * not check what the others found.
 */
type Line = string | null;

/**
 * An empty string counts as unknown too, so the model does not get a label with nothing behind it.
 */
function line(label: string, value: string | null | undefined): Line {
  return value ? `${label}: ${value}` : null;
}

/**
 * The type carries the line and the status is an extra: type `LLC` with status `active` ends in
 * `LLC (active)`, while a status without a type gives no line.
 */
function registerLine(mcId: number): Line {
  const { type, registry_status: status } = kybOf(mcId)?.summary?.company ?? {};
  const standing = text(status) && ` (${text(status)})`;
  return line('Company register (KYB) says the company type is', text(type) && text(type) + standing);
}

/**
 * The caps on length and number keep one long value or a full archive from crowding out the other
 * evidence. Items past a cap also leave the fingerprint as it is.
 */
function heldLines(mcId: number): Line[] {
  const body = particulars(mcId);
  const facts = TELLING_PARTICULARS.flatMap((key) => {
    const value = factValue(body, key);
    return value ? `${key}=${value.slice(0, 60)}` : [];
  });
  const papers = listPapers(mcId).map(({ title }) => title);
  const documents = listCompanyDocuments(mcId).map(({ docType, name }) => `[${docType}] ${text(name)}`);
  return [
    line('Vessel particulars held for this company', facts.join(', ')),
    line('Vessel papers held', papers.slice(0, 8).join('; ')),
    line('Company documents held', documents.slice(0, 10).join('; ')),
  ];
}

function ownershipLine(mcId: number): Line {
  const owned = listRecords(mcId, 'relation').filter(({ body }) => body.kind === 'owns');
  if (owned.length === 0) return null;
  const names = owned.flatMap(({ body }) => trimmedOrNull(body.toLabel) ?? []);
  const owns = `It owns ${plural(owned.length, 'other company', 'other companies')}`;
  // The count covers every ownership record, the names only those with a label. Seven records of
  // which two have no label read as seven companies with five names; with no names at all, the
  // count stands alone.
  return line(owns, names.slice(0, 6).join(', ')) ?? owns;
}

/**
 * `from` is included and `until` is not, so neighbouring steps do not count a day twice. The
 * `json_valid` guard matters because `->>` raises an error on malformed JSON, and one bad row
 * would then fail the whole query.
 */
function movementGroups(bankId: number, from: string, until: string): MovementGroup[] {
  return sql<MovementGroup>(`
    SELECT category, direction, iif(json_valid(data), data ->> '$.partnerName', NULL) AS partner, count(*) AS count
    FROM bank_transactions WHERE managed_client_id = ? AND date >= ? AND date < ? GROUP BY 1, 2, 3
  `).all(bankId, from, until);
}

function addTo(counts: Map<string, number>, name: string, count: number): void {
  counts.set(name, (counts.get(name) ?? 0) + count);
}

/** Ties go by name, so that the same ledger always gives the same fingerprint. */
function mostFrequent(counts: Map<string, number>, howMany: number): [name: string, count: number][] {
  return [...counts].sort(([a, ofA], [b, ofB]) => ofB - ofA || compareText(a, b)).slice(0, howMany);
}

/**
 * Adds up the movements of the company's banks step by step and keeps the sums in memory. Each
 * `yield` lets whoever runs the steps pause between two rounds of queries, so no work may be left
 * half done across it.
 */
function* bankLines(mcId: number): Steps<Line[]> {
  const today = utcDay();
  const categories = new Map<string, number>();
  const partners = new Map<string, number>();
  let total = 0;
  for (let from = addDays(today, -DAYS_LOOKED_AT); from <= today; from = addDays(from, DAYS_PER_STEP)) {
    const next = addDays(from, DAYS_PER_STEP);
    // The last step is the one whose end would fall after today. It starts two days ago, ends at
    // `NO_END`, and so takes in today and whatever is dated later.
    const groups = scopeIds(mcId).flatMap((bankId) => movementGroups(bankId, from, next > today ? NO_END : next));
    for (const { category, direction, partner, count } of groups) {
      // Each movement counts towards the total, also one without a category or a partner, so the
      // lists below may add up to less.
      total += count;
      // The direction is part of the name, so money in and money out under one category are
      // counted apart.
      if (category) addTo(categories, `${category} (${direction || '?'})`, count);
      if (text(partner)) addTo(partners, text(partner), count);
    }
    yield;
  }
  // Said outright, so that the model can tell missing data from an account with few movements,
  // which would point to a holding.
  if (total === 0) return ['No bank movements on this Mac yet.'];
  const topCategories = mostFrequent(categories, 14).map(([name, count]) => `${name} ×${count}`);
  // Names are cut after the counting, so two partners that share their first 48 characters keep
  // separate counts.
  const topPartners = mostFrequent(partners, 15).map(([name, count]) => `${name.slice(0, 48)} ×${count}`);
  return [
    `Bank movements in the last 12 months: ${total}`,
    line('Most frequent categories', topCategories.join(', ')),
    line('Most frequent counterparties', topPartners.join(', ')),
  ];
}

/**
 * Gathers one line per known fact, in a fixed order, since `runOnce` makes the fingerprint from
 * the joined text. Anything that varies between calls without a change in the facts, such as the
 * current time, would make each call look like new evidence.
 */
export async function typeEvidence(mcId: number): Promise<string[]> {
  const client = managed.get(mcId);
  if (!client) return [];
  const profile = getCompanyProfile(mcId);
  return texts([
    `Account label: ${client.label}`,
    line('Legal name', profile.legalName || client.legal_name),
    line('Registration number', profile.registrationNumber),
    line('Tax country', profile.taxCountry),
    line('Registered address', oneLine(profile.registeredAddress ?? '')),
    line('Website', profile.website),
    line(`${SERVICE_NAME} company type`, networkCompanyType(mcId)),
    registerLine(mcId),
    ...heldLines(mcId),
    ownershipLine(mcId),
    ...(await promptly(fromSnapshot(bankLines(mcId)))),
  ]);
}

async function askModel(evidence: string) {
  const reply = await runMessage({
    ...LIMITS,
    system: SYSTEM,
    userText: `${evidence}\n\nWhat kind of company is this?`,
  });
  // A reply without a readable object becomes an empty one, so it ends in the same error as a
  // reply with an unknown type.
  const answer = orElse(null, () => objectIn(reply)) ?? {};
  const entityType = asKind(text(answer.type).toLowerCase());
  // Thrown rather than returned, so an unusable reply does not come back as a result;
  // `suggestCompanyType` turns it into the error that people see.
  if (!entityType) throw new Error(UNUSABLE);
  // Spaces are collapsed before the cut at 200 characters, and reasons that end up empty are
  // dropped before the first four are taken, so blanks do not use up a place.
  const reasons = texts(answer.reasons).flatMap((reason) => collapseSpaces(reason).slice(0, 200) || []);
  const model = servedModel('quick') ?? USUAL_MODEL;
  const confidence = confidenceOf(answer.confidence);
  return { out: { entityType, confidence, reasons: reasons.slice(0, 4), at: nowIso(), model }, model };
}

async function runOnce(mcId: number, force: boolean) {
  const evidence = (await typeEvidence(mcId)).join('\n');
  // The fingerprint is the first 32 hex digits of the hash. The bank lines look back from today,
  // so a new day can change it even when no movement was added.
  const input = { subject: COMPANY_KIND_SUBJECT, fp: sha256Hex(evidence).slice(0, 32), fpStrict: true };
  return once({ ...input, mcId, task: 'kind.company', origin: 'user', force }, () => askModel(evidence));
}

function keepSuggestion(mcId: number, outcome: Awaited<ReturnType<typeof runOnce>>): void {
  const suggestion = outcome.status === 'waiting' ? null : suggestionOf(outcome.out);
  const body = getSingleton(mcId, 'account_profile')?.body ?? {};
  // A stored answer fills a gap but does not replace a readable suggestion that the profile
  // already has. A new answer replaces it.
  if (!suggestion || (outcome.status === 'stored' && suggestionOf(body.suggestion))) return;
  // The body is written whole, so the other fields are copied along; without the spread they would
  // be lost.
  saveRecord(mcId, 'account_profile', { body: { ...body, suggestion } });
}

/** Unless forced, the model is asked again only when the evidence has changed. */
export async function suggestCompanyType(mcId: number, { force = false } = {}): Promise<KindAnswer> {
  const refused = (error: string) => ({ profile: accountProfile(mcId), error });
  if (!managed.get(mcId)) return refused('Unknown account');
  return withCompany(mcId, async () => {
    if (!isConfigured()) return refused(NO_KEY);
    // Failures become a string here, so the next line can tell them from an outcome by type. An
    // error with empty text still gives a message.
    const outcome = await runOnce(mcId, force).catch((error) => errorText(error) || NO_ANSWER);
    if (typeof outcome === 'string') return refused(outcome);
    // Saved before the profile is read again, so that the answer already carries the new
    // suggestion.
    keepSuggestion(mcId, outcome);
    return { profile: accountProfile(mcId) };
  });
}
