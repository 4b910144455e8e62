/** Has the model classify a company's or a vessel's paper and transcribe its facts. */

import { neededObjectIn } from '#core/ai/answers';
import type { WaitReason } from '#core/ai/errors';
import { runMessage } from '#core/ai/messages';
import { servedModel } from '#core/ai/models';
import { docSubject } from '#core/ai/results/jobs';
import { type OnceKey, once } from '#core/ai/results/once';
import { withCompany } from '#core/identity/company-context';
import { countryCodeOf } from '#shared/countries';
import { hasDayShape } from '#shared/days';
import { shaped, shapedOrNull } from '#shared/shapes';
import { clamp, clippedOrNull, isRecord, oneOf } from '#shared/values';
import { VESSEL_DOC_TYPES } from '#shared/vessel/papers';

/**
 * Handed to `runMessage` for each paper, so the whole answer, the long "vessel" object included,
 * has to fit in it.
 */
const MAX_TOKENS = 2000;
/**
 * This one list feeds three places: the choices printed in `REQUEST`, the type of `docType`, and
 * the check in `readingOf`. A type added to it still needs its own line under "Choose "docType""
 * in `REQUEST`, because those lines are written by hand.
 */
const DOC_TYPES = ['incorporation', 'vat_tax', 'ubo', 'banking', ...VESSEL_DOC_TYPES, 'other'] as const;

/**
 * ISO dates and two-letter countries are asked for because `dayOrNull` and `countryOrNull` drop
 * other forms instead of converting them.
 */
const SYSTEM = `You transcribe official company papers for a bookkeeping system.
Only what is printed on the paper counts. Copy numbers, names and dates exactly: never guess, complete or correct them.
A field that is illegible or absent is null. Write dates in ISO form, YYYY-MM-DD.
The country is the two-letter ISO code of the jurisdiction of the authority that issued the paper.`;

/**
 * The keys have to agree with those of `readingOf` and, inside "vessel", with `VESSEL_SHAPE`,
 * which take the answer apart by the same names. Rename a key in both places or its fact is lost.
 */
const REQUEST = `Classify this paper and transcribe its identifying facts. Answer with a single JSON object of this form:

{
  "docType": one of ${DOC_TYPES.map((type) => `"${type}"`).join(', ')},
  "title": the paper's title, e.g. "Certificate of Incorporation", or null,
  "legalName": the company exactly as printed, or null,
  "registrationNumber": its number in the company register, not its VAT number, e.g. "C 12345", or null,
  "vatNumber": its VAT or tax number, with the country prefix when printed, or null,
  "country": the ISO-2 code of the issuing authority, e.g. "MT", or null,
  "incorporationDate": "YYYY-MM-DD" or null,
  "registeredAddress": on one line, as printed, or null,
  "documentNumber": the paper's own reference, or null,
  "issueDate": "YYYY-MM-DD" or null,
  "expiryDate": "YYYY-MM-DD" or null,
  "issuer": the authority that issued it, or null,
  "confidence": a number from 0 to 1,
  "vessel": null, or for a vessel's paper or photo only, this object, each value a text or null:
  {
    "type": as printed, e.g. "Pleasure yacht", "Motor yacht", "Sailing yacht", "Commercial yacht",
    "name": the ship's name as printed, with its prefix (M/Y, S/Y) when printed,
    "flag": the flag state,
    "portOfRegistry": the port of registry,
    "imo": the IMO number, 7 digits,
    "officialNumber": the official number,
    "mmsi": the MMSI, 9 digits,
    "callSign": the radio call sign,
    "lengthOverall": in metres, as printed,
    "beam": in metres, as printed,
    "draft": in metres, as printed,
    "grossTonnage": as printed,
    "netTonnage": as printed,
    "yearBuilt": the year,
    "builder": the yard,
    "buildPlace": where she was built,
    "hullNumber": the hull number,
    "classSociety": the classification society,
    "classNotation": the class notation,
    "owner": the registered owner as printed,
    "guests": the number of passengers or guests allowed,
    "crew": the number of crew, or the minimum safe manning,
    "cabins": the number of cabins,
    "commercialUse": the commercial use that the paper allows, on one line,
    "use": "private", "commercial" or "private and commercial",
    "nextSurvey": the date of the next survey or annual endorsement, "YYYY-MM-DD"
  }
}

Choose "docType" as follows:
- a certificate or an extract from a companies register: "incorporation"
- a VAT or tax registration certificate, a tax residency certificate: "vat_tax"
- an extract from a beneficial-ownership register: "ubo"
- a bank reference or an account certificate: "banking"
- a certificate of registry, a registration certificate or a provisional registry: "vessel_registry"
- a ship radio station licence: "vessel_radio"
- an international tonnage certificate: "vessel_tonnage"
- a certificate of class or a classification certificate: "vessel_class"
- a builder's certificate: "vessel_builder"
- a commercial or charter licence, a commercial yacht code certificate: "vessel_commercial"
- MLC, ISM, ISPS, safety equipment, safety construction and minimum safe manning certificates: "vessel_safety"
- a condition or survey report: "vessel_survey"
- a photograph of a vessel, not a document: "vessel_photo"
- anything else: "other"
For a vessel's paper or photo, fill "vessel". "legalName" is then only for a company that the paper names, such as the
owner company, and never holds the ship's name.

Answer with the bare JSON object alone: no remarks and no fenced block.`;

/**
 * Nothing is converted here: a text that `hasDayShape` refuses becomes null, so a wrongly written
 * date is dropped and the rest of the reading stands.
 */
export function dayOrNull(value: unknown): string | null {
  const day = clippedOrNull(value, 32);
  return hasDayShape(day) ? day : null;
}

/** The model's own confidence; one half when it gave none. */
export function confidenceOf(value: unknown): number {
  // An answer of 1.7 becomes 1 and -0.2 becomes 0. The text "0.9" is not a number and gives 0.5,
  // as does NaN.
  return typeof value === 'number' && Number.isFinite(value) ? clamp(value, 0, 1) : 0.5;
}

/** A country written out is none: the first two letters of "Malta" are Morocco's. */
export function countryOrNull(value: unknown): string | null {
  // The limit is far above two letters so that a written-out name reaches `countryCodeOf` as it is
  // and is not cut down to something that looks like a code.
  return countryCodeOf(clippedOrNull(value, 60));
}

/**
 * Binds the limit and returns the function that narrows one member, which is the form the table in
 * `readingOf` takes.
 */
export function textUpTo(limit: number) {
  return (value: unknown) => clippedOrNull(value, limit);
}

/**
 * As `textUpTo`, but a bare number counts as text too. The model may answer `"yearBuilt": 2008`
 * without quotes, and that is kept as "2008".
 */
function printedUpTo(limit: number) {
  return (value: unknown) => clippedOrNull(typeof value === 'number' ? String(value) : value, limit);
}

/**
 * Measures, tonnages and counts stay text, as printed with their units, so do not calculate with
 * them directly. Only `nextSurvey` is held to the shape of a day.
 */
const VESSEL_SHAPE = {
  type: printedUpTo(60),
  name: printedUpTo(120),
  flag: printedUpTo(60),
  portOfRegistry: printedUpTo(80),
  imo: printedUpTo(20),
  officialNumber: printedUpTo(40),
  mmsi: printedUpTo(20),
  callSign: printedUpTo(20),
  lengthOverall: printedUpTo(20),
  beam: printedUpTo(20),
  draft: printedUpTo(20),
  grossTonnage: printedUpTo(20),
  netTonnage: printedUpTo(20),
  yearBuilt: printedUpTo(20),
  builder: printedUpTo(120),
  buildPlace: printedUpTo(80),
  hullNumber: printedUpTo(40),
  classSociety: printedUpTo(80),
  classNotation: printedUpTo(120),
  owner: printedUpTo(160),
  guests: printedUpTo(10),
  crew: printedUpTo(10),
  cabins: printedUpTo(10),
  commercialUse: printedUpTo(160),
  use: printedUpTo(30),
  nextSurvey: dayOrNull,
};

/**
 * Derived from the table, so a member added to `VESSEL_SHAPE` appears here by itself; the prompt
 * has to be extended by hand.
 */
export type VesselReading = Record<keyof typeof VESSEL_SHAPE, string | null>;

/**
 * This is also what `readColumns` stores as a document's facts. Stored readings may be older than
 * a change made here, so they go through `readingOf` again before use.
 */
export interface CompanyDocReading {
  docType: (typeof DOC_TYPES)[number];
  title: string | null;
  legalName: string | null;
  registrationNumber: string | null;
  vatNumber: string | null;
  country: string | null;
  incorporationDate: string | null;
  registeredAddress: string | null;
  documentNumber: string | null;
  issueDate: string | null;
  expiryDate: string | null;
  issuer: string | null;
  confidence: number;
  vessel: VesselReading | null;
}

/** Narrows the model's answer, or a reading that another device stored. */
export const readingOf = shaped<CompanyDocReading>({
  // A missing or unknown type becomes 'other' and does not fail the reading. The limit must stay
  // above the longest type: 'vessel_commercial' has 17 characters.
  docType: (value) => oneOf(clippedOrNull(value, 24), DOC_TYPES) ?? 'other',
  title: textUpTo(160),
  legalName: textUpTo(191),
  registrationNumber: textUpTo(64),
  vatNumber: textUpTo(32),
  country: countryOrNull,
  incorporationDate: dayOrNull,
  registeredAddress: textUpTo(400),
  documentNumber: textUpTo(64),
  issueDate: dayOrNull,
  expiryDate: dayOrNull,
  issuer: textUpTo(160),
  confidence: confidenceOf,
  vessel: shapedOrNull<VesselReading>(VESSEL_SHAPE),
});

/**
 * Only the lack of an object is treated as an error here. Members that are wrong or absent are
 * settled one by one in `readingOf`, mostly as null.
 */
export function parseCompanyDocReply(reply: string): CompanyDocReading {
  return readingOf(neededObjectIn(reply, 'The document parser returned no JSON object'));
}

/**
 * The file is passed by its path next to the fixed prompts. The task name is the one that
 * `readPaperOnce` gives to `servedModel`, so change both together, or the stored result names the
 * model of another task.
 */
async function parseCompanyDocumentFile(filePath: string): Promise<CompanyDocReading> {
  const asked = { system: SYSTEM, userText: REQUEST, documents: [{ filePath }], maxTokens: MAX_TOKENS };
  return parseCompanyDocReply(await runMessage({ ...asked, task: 'reader' }));
}

/** Reads a paper unless a device of the company has done so. The reading is null when that came to nothing. */
export async function readPaperOnce(
  key: Omit<OnceKey, 'subject'>,
  { path, sha256 }: { path: string; sha256: string },
): Promise<{ reading: CompanyDocReading | null; waiting?: WaitReason }> {
  // Only a function is made here; `once` decides whether it runs. The reply is awaited before
  // `servedModel` is asked, so a failed reading names no model.
  const run = async () => ({ out: await parseCompanyDocumentFile(path), model: servedModel('reader') });
  // The subject comes from the content's hash and not from the path, so the same file under
  // another name or in another folder counts as the same paper.
  const outcome = await withCompany(key.mcId, () => once({ ...key, subject: docSubject(sha256) }, run));
  // The reason is what tells a postponed paper from one given up, since the reading is null in
  // both cases. `readPapers` ends its batch on it, and adding a document turns it into words for
  // the person.
  if (outcome.status === 'waiting') return { reading: null, waiting: outcome.why };
  // The result may be one stored earlier or elsewhere, so it is narrowed again even though a fresh
  // one has just been through `readingOf`.
  return { reading: isRecord(outcome.out) ? readingOf(outcome.out) : null };
}
