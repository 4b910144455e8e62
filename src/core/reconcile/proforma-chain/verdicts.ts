/** The questions of the chain check, and what their answers mean. */
import { neededObjectIn } from '#core/ai/answers';
import type { DocumentRow, LinkRow } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { type JsonRecord, numberOr, oneOf, record } from '#shared/values';
import { AMOUNT_EPS } from '../candidates';
import { askReader, CONFIDENCE_MIN } from '../check-gate';

/**
 * Half a percent of the pro forma's total, by which the final total may differ.
 */
const TOTAL_TOLERANCE = 0.005;

/** Each kind of verdict, with the status and the note that it leaves on the link. */
const VERDICTS = {
  superseded: { status: 'ok', pass: 'proforma-succession' },
  unrelated: { status: 'ok', pass: 'proforma-unrelated' },
  uncertain: { status: 'failed', pass: 'proforma-uncertain' },
  verified: { status: 'ok', pass: 'allocation' },
  flagged: { status: 'failed', pass: 'allocation' },
} as const;

type VerdictKind = keyof typeof VERDICTS;

/**
 * What is stored on a link. A person's acceptance is written in this form too, without a kind.
 */
export interface Verification {
  status: 'ok' | 'failed';
  confidence: number;
  notes: JsonRecord;
}

export interface Verdict extends Verification {
  /**
   * Decides in `applyToPair` whether the final document takes over the payments; the status alone
   * could not tell, as 'unrelated' is 'ok' as well.
   */
  kind: VerdictKind;
}

/** With the link that it is about, as other devices know it. */
export interface SharedVerdict extends Verdict {
  target: { sha: string; transfer: string };
}

export type IdentifiedDocument = Pick<DocumentRow, 'file_path' | 'total'> & { sha: string };

const PAIR_SYSTEM = 'You compare two commercial documents for a bookkeeping chain. Answer only with a JSON object.';

/**
 * The keys must match those that `decidePair` and `confidenceOf` read. Only `coversProforma` and
 * `confidence` decide; the other answers are just kept in the notes.
 */
const PAIR_QUESTION = `Document 1 is a PRO-FORMA (or payment request). Document 2 is a FINAL invoice or receipt. \
Decide whether document 2 is the final document for the same supply as document 1.
Reply with a JSON object: {"sameSupplier": boolean, "sameSubject": boolean, "coversProforma": boolean, \
"confidence": number from 0 to 1, "note": string}`;

const ALLOCATION_SYSTEM = 'You verify that a document belongs to a bank payment. Answer only with a JSON object.';

/**
 * "That counterparty" refers to the sentence that `judgeAllocation` puts in front, so this text
 * cannot stand alone.
 */
const ALLOCATION_QUESTION = `Read the attached document and decide whether it was issued by, or clearly relates to, \
that counterparty.
Reply with a JSON object: {"matches": boolean, "confidence": number from 0 to 1, "supplier": string}`;

/**
 * An error from here reaches `verdictFor`, which logs it and leaves the link pending.
 */
const answerIn = (reply: string) => neededObjectIn(reply, 'no JSON in verdict');

function confidenceOf({ confidence }: JsonRecord): number {
  // A confidence that is missing or given as text, such as "0.9", counts as 0.
  return typeof confidence === 'number' ? confidence : 0;
}

function verdictOf(kind: VerdictKind, answer: JsonRecord): Verdict {
  const { status, pass } = VERDICTS[kind];
  return { kind, status, confidence: confidenceOf(answer), notes: { pass, ...answer } };
}

function totalsAgree(proforma: number | null, final: number | null): boolean {
  // An unknown total never agrees, not even with another unknown one, so no pro forma is
  // superseded without both sums.
  if (proforma === null || final === null) return false;
  // Signs are ignored. For a pro forma of 1000 the margin is 5, or `AMOUNT_EPS` if that is larger,
  // so a final total of 1004 agrees.
  return Math.abs(Math.abs(proforma) - Math.abs(final)) <= Math.max(AMOUNT_EPS, TOTAL_TOLERANCE * Math.abs(proforma));
}

function decidePair(answer: JsonRecord, proforma: IdentifiedDocument, final: IdentifiedDocument): VerdictKind {
  // Comes first, so that even a clear yes or no counts for nothing if the model is not sure
  // enough.
  if (confidenceOf(answer) < CONFIDENCE_MIN) return 'uncertain';
  if (answer.coversProforma === true && totalsAgree(proforma.total, final.total)) return 'superseded';
  // Only an explicit false means unrelated. A yes with totals that disagree, or an answer that is
  // not a boolean, ends as uncertain and waits for a person.
  return answer.coversProforma === false ? 'unrelated' : 'uncertain';
}

export async function judgePair(
  proforma: IdentifiedDocument,
  final: IdentifiedDocument,
  transfer: string,
): Promise<SharedVerdict> {
  // The question speaks of document 1 and document 2, so the pro forma must come first.
  const files = [proforma.file_path, final.file_path];
  const answer = answerIn(await askReader({ system: PAIR_SYSTEM, userText: PAIR_QUESTION, files, maxTokens: 400 }));
  const kind = decidePair(answer, proforma, final);
  // The target follows the link that `applyToPair` writes to: the final document's if it
  // supersedes, otherwise the pro forma's.
  return { ...verdictOf(kind, answer), target: { sha: kind === 'superseded' ? final.sha : proforma.sha, transfer } };
}

export async function judgeAllocation(
  { file_path, sha }: IdentifiedDocument,
  counterparty: string,
  transfer: string,
): Promise<SharedVerdict> {
  const userText = `The bank payment's counterparty is "${counterparty}". ${ALLOCATION_QUESTION}`;
  const answer = answerIn(await askReader({ system: ALLOCATION_SYSTEM, userText, files: [file_path], maxTokens: 300 }));
  // Anything short of a confident yes is flagged, including a reply without `matches`.
  const isSure = answer.matches === true && confidenceOf(answer) >= CONFIDENCE_MIN;
  return { ...verdictOf(isSure ? 'verified' : 'flagged', answer), target: { sha, transfer } };
}

/** A verdict as the gate gives it back, which may be another device's. */
export function readVerdict(out: unknown): Verdict | null {
  // Nothing in the stored value is taken for granted. The status comes from the table by kind and
  // not from the stored copy, and an unknown kind gives no verdict at all.
  const stored = record(out);
  const kind = oneOf(stored.kind, ['superseded', 'unrelated', 'uncertain', 'verified', 'flagged']);
  if (!kind) return null;
  return {
    kind,
    status: VERDICTS[kind].status,
    confidence: numberOr(stored.confidence, 0),
    notes: record(stored.notes),
  };
}

/** Writes the verification of one link, named by its id or by its document and payment. */
export function setVerify(
  target: { linkId: number } | { invoiceId: number; mcId: number; transferId: string },
  { status, confidence, notes }: Verification,
): void {
  // Only one of two fixed conditions enters the SQL text. The values are bound by name, so the
  // keys of `target` must keep the names used here.
  const link =
    'linkId' in target
      ? 'id = @linkId'
      : 'invoice_id = @invoiceId AND managed_client_id = @mcId AND transfer_id = @transferId';
  sql(`
    UPDATE document_links
    SET verify_status = @status, verify_confidence = @confidence, verify_notes = @notes, verified_at = CURRENT_TIMESTAMP
    WHERE ${link}
  `).run({ ...target, status, confidence, notes: JSON.stringify(notes) });
}

type FormerVerdict = Pick<LinkRow, 'id' | 'verify_status' | 'verify_confidence' | 'verify_notes' | 'verified_at'>;

/** Makes a payment's links wait for the chain check again. Answers the verdicts that they had. */
export function clearVerify(mcId: number, transferId: string): FormerVerdict[] {
  // The same condition serves the reading and the clearing, so the verdicts returned are those of
  // the links that were emptied.
  const judged = "managed_client_id = ? AND transfer_id = ? AND status = 'active' AND verify_status IS NOT NULL";
  // Read before the update, which would otherwise destroy what `restoreVerify` needs.
  const former = sql<FormerVerdict>(
    `SELECT id, verify_status, verify_confidence, verify_notes, verified_at FROM document_links WHERE ${judged}`,
  ).all(mcId, transferId);
  sql(`
    UPDATE document_links SET verify_status = NULL, verify_confidence = NULL, verify_notes = NULL, verified_at = NULL
    WHERE ${judged}
  `).run(mcId, transferId);
  return former;
}

/** Gives the links that have no new verdict their former one. */
export function restoreVerify(former: readonly FormerVerdict[]): void {
  // The test for an empty status protects verdicts that were written since the clearing. The
  // parameters carry the column names, so a former row can be bound as it is.
  const restore = sql(`
    UPDATE document_links SET verify_status = @verify_status, verify_confidence = @verify_confidence,
      verify_notes = @verify_notes, verified_at = @verified_at
    WHERE id = @id AND verify_status IS NULL
  `);
  for (const verdict of former) restore.run(verdict);
}
