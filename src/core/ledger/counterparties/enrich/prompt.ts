/** What the model is told when it is asked who a counterparty is. */
import { CATEGORIES } from '#shared/categories';
import { joinPresent } from '#shared/text';
import type { ViesResult } from '../../lookups';
import { PROFILE_KINDS } from '../records';
import type { CounterpartyDossier, DossierDocument } from './dossier';

/**
 * Fewer than the dossier can hold; later documents still count in `identityOf`, though the model
 * does not see them.
 */
const DOCUMENTS_SHOWN = 5;

/**
 * Writes the allowed values into the prompt from the lists in code, so a new kind or category
 * reaches the model without a change to the text.
 */
const quoted = (words: readonly string[], separator: string) => words.map((word) => `"${word}"`).join(separator);
/**
 * Tests for null and not for falsiness, so a total of 0 is shown as 0.
 */
const orDash = (value: string | number | null) => value ?? '—';

/**
 * The keys of the JSON object asked for here are read by name in `profileOf`. A key renamed on one
 * side alone would silently lose its field. The limits stated here are requests; the reply is
 * still clipped and checked there.
 */
export function instruction(): string {
  return `You are the counterparty-intelligence analyst of a yacht-management company. From the evidence dossier, identify precisely who the organisation is: its exact legal entity, its trading name, what it actually does (specifically, not a generic trade), where it is, its group or parent, and its official website.

When web search is available, use it to confirm identity and role. Prefer the official site and registries over directories.

Rules:
- Never invent identifiers. Give a VAT id or a registration number only when it stands in the dossier or on a web page that you cite.
- The registry facts of the dossier (VIES) outrank everything else.
- When the evidence is thin, say so with a lower confidence rather than guess.
- The description is at most two short sentences on who the party is (what it does, its group, where), never on the current invoice or payment.

Answer with only one JSON object:
{
  "legalName": string | null,
  "tradingName": string | null,
  "kind": ${quoted(PROFILE_KINDS, ' | ')},
  "industry": string | null,
  "description": string,
  "parentGroup": string | null,
  "defaultCategory": ${quoted(CATEGORIES, ' | ')} | null,
  "country": ISO alpha-2 code | null,
  "city": string | null,
  "address": string | null,
  "website": the official https address | null,
  "email": string | null,
  "registrationNumber": string | null,
  "vatId": string | null,
  "confidence": a number from 0 to 1,
  "evidence": [{ "type": "bank" | "invoice" | "vies" | "web", "label": a short text, "url": string | null }]
}

Category hints: crew agencies → "Agency & management"; shipyards, refit and technical installers → "Maintenance & repairs"; marinas → "Berthing & port"; chandlers and supermarkets → "Provisions & supplies"; fuel → "Fuel & bunkering"; lawyers, accountants and surveyors → "Professional services"; restaurants → "Food & dining".`;
}

/**
 * Amounts are rounded to whole units and listed by currency, as in "1250 EUR, 300 USD", because
 * sums in different currencies cannot be added up.
 */
function relationshipLine({ stats }: CounterpartyDossier): string {
  const totals = Object.entries(stats.totals).map(([currency, total]) => `${Math.round(total)} ${currency}`);
  return `Relationship: ${stats.payments} payments (${stats.outgoing} out / ${stats.incoming} in), total ${totals.join(', ')}, ${orDash(stats.first)} → ${orDash(stats.last)}, across ${stats.companies} of our companies`;
}

function categoriesLine({ categories }: CounterpartyDossier): string {
  // The part in brackets appears when at least one was set by hand: "Fuel & bunkering×5 (2 set by
  // hand)". It shows the model which categories a person has confirmed.
  const used = categories.map(
    ({ category, n, manual }) => `${category}×${n}${manual ? ` (${manual} set by hand)` : ''}`,
  );
  return `Categories already used on its rows: ${used.join(', ')}`;
}

function viesLine({ checkedAt, vatId, valid, name, address }: ViesResult): string {
  // The first ten characters of an ISO timestamp are its date. An invalid id is reported as well,
  // since that too tells the model something.
  return `VIES (EU VAT registry, VERIFIED ${checkedAt.slice(0, 10)}): ${vatId} ${valid ? 'VALID' : 'INVALID'} · registered name: ${orDash(name)} · registered address: ${orDash(address)}`;
}

/**
 * Gives one line of facts and, when the document has items, a second, indented one. Missing facts
 * show as a dash, so the model can tell unknown from left out.
 */
function documentLines(document: DossierDocument): string[] {
  const facts = [
    `Document ${document.docType ?? 'invoice'} ${orDash(document.number)} (${orDash(document.date)})`,
    `vendor: ${orDash(document.vendorName)}`,
    `address: ${orDash(document.address)}`,
    orDash(document.countryCode),
    `VAT id: ${orDash(document.vatId)}`,
    `e-mail: ${orDash(document.email)}`,
    `bank: ${orDash(document.bankName)} ${document.bic ?? ''}`,
    `total ${orDash(document.total)} ${document.currency ?? ''}`,
  ].join(' · ');
  return document.lines.length > 0 ? [facts, `  items: ${document.lines.join(' | ')}`] : [facts];
}

/**
 * This text has two uses: `inferProfile` sends it to the model, and `registrationOf` searches it
 * for the number in the reply. Leaving a fact out here can therefore also cost a party its
 * registration number.
 */
export function fmtDossier(dossier: CounterpartyDossier): string {
  const { row, categories, narratives, vies, geo } = dossier;
  // Sections without content give false or null instead of a line, and `joinPresent` leaves them
  // out. The bank's own facts come first and stay even when they are just dashes.
  const lines = [
    `COUNTERPARTY (${row.kind === 'bank' ? 'bank transfer party' : 'card merchant'})`,
    `Bank shows name: ${orDash(row.name)} · IBAN: ${orDash(row.iban_norm)} · BIC: ${orDash(row.bic)} · country: ${orDash(row.country)} · city: ${orDash(row.city)}`,
    `Bank address: ${orDash(row.address)}`,
    relationshipLine(dossier),
    categories.length > 0 && categoriesLine(dossier),
    narratives.length > 0 && `Payment references: ${quoted(narratives, ' | ')}`,
    vies && viesLine(vies),
    ...dossier.invoices.slice(0, DOCUMENTS_SHOWN).flatMap(documentLines),
    geo && `Geocoded location (OpenStreetMap): ${geo.label} (${geo.lat.toFixed(4)}, ${geo.lon.toFixed(4)})`,
  ];
  return joinPresent(lines, '\n');
}
