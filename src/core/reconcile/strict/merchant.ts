/** Asks the model which of several payments of a document's amount went to the business that issued it. */
import { objectIn } from '#core/ai/answers';
import { storedOf } from '#core/ai/results';
import { docSubject } from '#core/ai/results/jobs';
import type { OnceKey } from '#core/ai/results/once';
import type { StoredDocument } from '#core/documents/ingest/stored';
import { documentRow } from '#core/documents/rows';
import { withCompany } from '#core/identity/company-context';
import { networkTransferId } from '#core/store/companies/connections';
import { type CompanyTransaction, partyName, paymentWords } from '#shared/bank-records';
import { collapseSpaces } from '#shared/text';
import { type JsonRecord, numberOr, parseJson, record, text } from '#shared/values';
import { askReader, checkOnce, docShaFor, isGivenUp } from '../check-gate';

const TIMEOUT_MS = 45_000;
const MAX_TOKENS = 250;

const SYSTEM = `You reconcile a receipt or invoice to the exact bank transaction that paid it. Every candidate already \
has the same amount, so your only job is the identity of the merchant. Read the merchant or supplier from the attached \
document and choose the candidate that is the same business. Allow for differences of legal name, abbreviation and \
transliteration, but be strict: choose null when none clearly matches. Reply with compact JSON only.`;

interface MerchantMatch {
  /** An index into the candidates. */
  match: number | null;
  confidence: number;
  merchant: string;
}

export interface Choice {
  txn: CompanyTransaction | null;
  confidence: number;
}

function candidateLine(txn: CompanyTransaction, index: number): string {
  const paidTo = partyName(txn).slice(0, 80);
  const details = collapseSpaces(paymentWords(txn)).slice(0, 160);
  return `[${index}] paid_to="${paidTo}" details="${details}" date="${text(txn.date)}"`;
}

/** An answer that cannot be read names no match. */
function readAnswer(answer: string): JsonRecord {
  try {
    return objectIn(answer) ?? {};
  } catch {
    return {};
  }
}

async function aiMerchantMatch(document: StoredDocument, candidates: CompanyTransaction[]): Promise<MerchantMatch> {
  if (!document.filePath) return { match: null, confidence: 0, merchant: '' };
  const userText = `Receipt attached. Amount: ${text(document.currency)} ${Math.abs(document.total ?? 0)}.
Candidate bank transactions (same amount):
${candidates.map(candidateLine).join('\n')}

Return a JSON object: {"merchant": the merchant read from the document, "match": the candidate number or null, \
"confidence": a number from 0 to 1}`;
  const question = {
    system: SYSTEM,
    userText,
    files: [document.filePath],
    maxTokens: MAX_TOKENS,
    timeoutMs: TIMEOUT_MS,
  };
  const { match, confidence, merchant } = readAnswer(await askReader(question));
  return {
    match: typeof match === 'number' && candidates[match] ? match : null,
    confidence: numberOr(confidence, 0),
    merchant: text(merchant),
  };
}

/**
 * Whether the bank has shown one of these payments only after that time. The time may come from another device, which writes it in
 * another form.
 */
export function hasNewer(candidates: readonly CompanyTransaction[], since: string): boolean {
  const time = since.replace('T', ' ').slice(0, 'YYYY-MM-DD hh:mm:ss'.length);
  return candidates.some(({ firstSeenAt }) => firstSeenAt !== null && firstSeenAt > time);
}

/** The model's choice, asked once for each file among all the company's devices. A failing call throws. */
export async function choosePayment(
  document: StoredDocument,
  candidates: CompanyTransaction[],
  gate: Pick<OnceKey, 'mcId' | 'origin' | 'force'>,
): Promise<Choice | 'waiting' | 'given-up'> {
  const networkIds = candidates.map((txn) => networkTransferId(txn.bankMc, String(txn.id)));
  // Another device has other candidates in another order, so the shared result names the payment itself.
  async function ask() {
    const { match, ...answer } = await aiMerchantMatch(document, candidates);
    return { ...answer, match: match === null ? null : networkIds[match] };
  }
  function choiceIn({ match, confidence }: JsonRecord): Choice {
    return { txn: candidates[networkIds.indexOf(text(match))] ?? null, confidence: numberOr(confidence, 0) };
  }

  const row = documentRow(document.id);
  const sha = row && docShaFor(row);
  if (!sha) return choiceIn(await withCompany(gate.mcId, ask));
  const subject = docSubject(sha);
  const earlier = storedOf(gate.mcId, 'check.strict', subject).row;
  const isOutdated =
    earlier &&
    !choiceIn(record(parseJson(earlier.out))).txn &&
    hasNewer(candidates, row.strict_checked_at ?? earlier.at);
  const force = gate.force || Boolean(isOutdated);
  // The document may be marked as checked although the model wasn't asked, since there was no payment to ask about. So only a
  // stored answer shows that it was.
  const has = () => false;
  const outcome = await checkOnce({ ...gate, force, has, task: 'check.strict', subject, fp: sha }, ask);
  if (outcome.status === 'waiting') return 'waiting';
  return !outcome.out && isGivenUp(gate.mcId, 'check.strict', subject) ? 'given-up' : choiceIn(record(outcome.out));
}
