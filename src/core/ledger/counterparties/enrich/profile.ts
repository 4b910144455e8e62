/** Makes a profile of the model's answer. Registers and documents overrule the model, and it invents no identifiers. */
import { COUNTERPARTY_PROFILE_VERSION } from '#core/ai/results/jobs';
import { normalizeCountryCode } from '#core/vat/law/countries';
import { isCategory } from '#shared/categories';
import { nowIso } from '#shared/clock';
import { uniqueBy } from '#shared/collections';
import { compactIban } from '#shared/iban';
import { round6 } from '#shared/money';
import { clamp, clippedOrNull, type JsonRecord, oneOf, records, texts } from '#shared/values';
import {
  type CounterpartyProfile,
  type MadeProfile,
  PROFILE_KINDS,
  type ProfileEvidence,
  type VerifiedFacts,
} from '../records';
import type { CounterpartyDossier } from './dossier';
import { fmtDossier } from './prompt';
import { niceAddress, niceName } from './registry-text';

/**
 * What `inferProfile` passes on from the model: the parsed JSON object, the cited pages and the
 * name of the model that replied.
 */
export interface Reply {
  answer: JsonRecord;
  /** The addresses that the reply's text cites. */
  cited: string[];
  model: string;
}

type Identity = Pick<CounterpartyProfile, 'legalName' | 'address' | 'vatId' | 'email' | 'verified'>;

const MAX_LENGTH = { name: 191, address: 300, short: 120, registration: 40, label: 80, url: 300, summary: 320 };
const SHORTEST_SUMMARY = 80;
const UNSTATED_CONFIDENCE = 0.5;
const VIES_BONUS = 0.1;
const HIGHEST_WITH_BONUS = 0.98;
const DOCUMENTS_CITED = 3;
const MAX_WEB_EVIDENCE = 6;
const WEB_SCHEME = /^https?:\/\//i;

/**
 * Starts from the model's name, address and e-mail, then lets better sources replace them or fill
 * gaps, and notes in `verified` where a fact came from. The model's own VAT id is not used: the
 * field starts as null and is filled from VIES or a document.
 */
function identityOf(answer: JsonRecord, { row, vies, invoices }: CounterpartyDossier): Identity {
  const verified: VerifiedFacts = {};
  const identity: Identity = {
    legalName: clippedOrNull(answer.legalName, MAX_LENGTH.name),
    address: clippedOrNull(answer.address, MAX_LENGTH.address),
    vatId: null,
    email: clippedOrNull(answer.email, MAX_LENGTH.short) ?? invoices.find(({ email }) => email)?.email ?? null,
    verified,
  };
  function take<Fact extends 'legalName' | 'address' | 'vatId'>(
    fact: Fact,
    value: string | null | undefined,
    source: VerifiedFacts[Fact],
  ): void {
    // An empty value from a source leaves the model's answer standing, and unmarked.
    if (!value) return;
    identity[fact] = value;
    verified[fact] = source;
  }

  const printedVatId = invoices.find(({ vatId }) => vatId)?.vatId;
  // A valid VIES entry replaces name, address and VAT id. Without one, the VAT id printed on a
  // document is used.
  if (vies?.valid) {
    take('legalName', vies.name && niceName(vies.name), 'vies');
    take('address', vies.address && niceAddress(vies.address), 'vies');
    take('vatId', vies.vatId, 'vies');
  } else if (printedVatId) {
    // Documents may print the id in groups: "IT 012 345" becomes "IT012345".
    take('vatId', printedVatId.replace(/\s+/g, ''), 'invoice');
    // Unlike the register, a document does not replace the model's name or address; it fills them
    // when the model gave none.
    if (!identity.legalName) take('legalName', invoices[0]?.vendorName, 'invoice');
    if (!identity.address) take('address', invoices[0]?.address, 'invoice');
  }
  if (!identity.legalName && row.kind === 'bank') take('legalName', row.name, 'bank');
  // The mark depends on the match, not on who supplied the address: an e-mail that the model
  // repeats from a document counts as confirmed by it.
  if (identity.email && invoices.some(({ email }) => email === identity.email)) verified.email = 'invoice';
  // The profile holds no IBAN of its own, only where the row's IBAN is attested: on a document
  // that prints the same one, or else by the bank alone.
  if (row.iban_norm)
    verified.iban = invoices.some(({ iban }) => compactIban(iban) === row.iban_norm) ? 'invoice' : 'bank';
  return identity;
}

function confidenceOf(answer: JsonRecord, { vies }: CounterpartyDossier): number {
  // A confidence given as text, such as "0.9", is not a number and becomes 0.5; a stated 7 is
  // clamped to 1.
  const stated = typeof answer.confidence === 'number' ? clamp(answer.confidence, 0, 1) : UNSTATED_CONFIDENCE;
  // A stated 0.7 becomes 0.8, where `round6` clears the remainder of the floating-point sum. Both
  // 0.95 and 1 end at 0.98, so the cap can also lower what the model stated.
  return vies?.valid ? Math.min(HIGHEST_WITH_BONUS, round6(stated + VIES_BONUS)) : stated;
}

function websiteOf(answer: JsonRecord): string | null {
  const written = clippedOrNull(answer.website, MAX_LENGTH.name);
  // A bare host name gets a scheme first, since it would not parse as a URL without one. What
  // still cannot be parsed becomes null.
  return written && (URL.parse(WEB_SCHEME.test(written) ? written : `https://${written}`)?.href ?? null);
}

/** Without a web search the model can know the number only from the dossier. */
function registrationOf(answer: JsonRecord, dossier: CounterpartyDossier): string | null {
  const number = clippedOrNull(answer.registrationNumber, MAX_LENGTH.registration);
  if (!number || dossier.strong) return number;
  // Searches the same text that the model was given, in any letter case. A number that does not
  // stand there is dropped.
  return fmtDossier(dossier).toUpperCase().includes(number.toUpperCase()) ? number : null;
}

function summaryOf(answer: JsonRecord): string | null {
  const whole = clippedOrNull(answer.description, 2 * MAX_LENGTH.summary);
  if (!whole || whole.length <= MAX_LENGTH.summary) return whole;
  const cut = whole.slice(0, MAX_LENGTH.summary);
  // `lastIndexOf` gives -1 for an ending that does not occur, so the maximum is the last sentence
  // end within the cut, or -1.
  const sentenceEnd = Math.max(...['. ', '! ', '? '].map((ending) => cut.lastIndexOf(ending)));
  // A sentence that ends at index 200 gives the first 201 characters, full stop included. If the
  // last one ends at index 60, too little would remain, so the text runs on to the last whole word
  // and gets an ellipsis.
  return sentenceEnd > SHORTEST_SUMMARY ? cut.slice(0, sentenceEnd + 1) : `${cut.replace(/\s+\S*$/, '')}…`;
}

function entry(type: ProfileEvidence['type'], label: string, url: string | null = null): ProfileEvidence {
  return { type, label: label.trim().slice(0, MAX_LENGTH.label), url };
}

/** One page of each site. */
function webEvidence({ answer, cited }: Reply): ProfileEvidence[] {
  const named = records(answer.evidence).filter(({ type }) => type === 'web');
  // Pages cited in the reply come before those that the model lists as evidence, so they have the
  // better chance when the list is cut to six.
  const entries = [...cited, ...texts(named.map(({ url }) => url))]
    .filter((url) => WEB_SCHEME.test(url))
    .map((url) => entry('web', URL.parse(url)?.hostname.replace(/^www\./, '') ?? url, url.slice(0, MAX_LENGTH.url)));
  return uniqueBy(entries, ({ label }) => label).slice(0, MAX_WEB_EVIDENCE);
}

/** Only the kinds of papers: their numbers, and what was paid, are the business of the company that has them. */
function ownEvidence({ invoices, vies, geo }: CounterpartyDossier): ProfileEvidence[] {
  const documents = invoices.slice(0, DOCUMENTS_CITED);
  const entries = [
    entry('bank', 'bank data'),
    ...documents.map(({ docType }) => entry('invoice', docType ?? 'document')),
  ];
  if (vies) entries.push(entry('vies', `VIES ${vies.vatId} · ${vies.valid ? 'valid' : 'invalid'}`));
  if (geo) entries.push(entry('geo', `OpenStreetMap · ${geo.label}`));
  // Three documents of the same type leave one entry, since their type and label are equal.
  return uniqueBy(entries, ({ type, label }) => `${type}|${label}`);
}

export function profileOf(reply: Reply, dossier: CounterpartyDossier): MadeProfile {
  const { answer, model } = reply;
  const { row, vies, geo } = dossier;
  const { legalName, address, email, vatId, verified } = identityOf(answer, dossier);
  // Used for both `summary` and `description`, which therefore hold the same text.
  const summary = summaryOf(answer);
  // `sources` is drawn from this list, so its labels keep the same order: our own evidence first,
  // then the web.
  const evidence = [...ownEvidence(dossier), ...webEvidence(reply)];
  return {
    legalName,
    tradingName: clippedOrNull(answer.tradingName, MAX_LENGTH.name),
    kind: oneOf(answer.kind, PROFILE_KINDS) ?? 'unknown',
    industry: clippedOrNull(answer.industry, MAX_LENGTH.short),
    parentGroup: clippedOrNull(answer.parentGroup, MAX_LENGTH.short),
    defaultCategory: isCategory(answer.defaultCategory) ? answer.defaultCategory : null,
    country: normalizeCountryCode(clippedOrNull(answer.country, 2) ?? vies?.vatId.slice(0, 2) ?? row.country),
    city: clippedOrNull(answer.city, MAX_LENGTH.name) ?? row.city,
    address,
    website: websiteOf(answer),
    email,
    registrationNumber: registrationOf(answer, dossier),
    vatId,
    summary,
    description: summary,
    confidence: confidenceOf(answer, dossier),
    sources: evidence.map(({ label }) => label),
    evidence,
    verified,
    vies: vies && { valid: vies.valid, name: vies.name, address: vies.address, checkedAt: vies.checkedAt },
    geo,
    inferred: true,
    model,
    webSearched: dossier.strong,
    at: nowIso(),
    v: COUNTERPARTY_PROFILE_VERSION,
  };
}
