/** Sends the papers that this Mac keeps to the company's card. */
import { parse } from 'node:path';
import { readUpTo } from '#core/base/files';
import { canAct } from '#core/identity/access';
import { type FullAnswer, personRequest } from '#core/network/client';
import { isOnline } from '#core/network/installation';
import { CARD_DOC_TYPES, DOC_MAX_BYTES } from '#shared/company/card/records';
import { MINUTE_MS } from '#shared/days';
import { clippedOrNull, oneOf } from '#shared/values';
import { type CompanyDocument, listCompanyDocuments } from '../../papers/documents';
import { givenName } from '../../papers/files';
import { classifyAnswer } from '../model/answers';
import { storeAnsweredCard } from '../store/mirror';
import { isResting, rest } from '../store/resting';
import { broadcast, cardCompany, cardMode, cardUrl, confirmedCard } from '../store/rows';
import { hashesOf } from '../store/view';
import { fileKind } from './kinds';

const UPLOAD_TIMEOUT_MS = 2 * MINUTE_MS;
/**
 * Counts papers that the card accepted, so skipped and refused ones do not use up the pass.
 */
const MOST_PER_PASS = 3;
const LONGEST_NAME = 255;
const LONGEST_FILE_NAME = 180;

type DocumentFacts = Pick<CompanyDocument, 'docType' | 'name' | 'documentNumber' | 'issueDate' | 'expiryDate'> & {
  fiscalRegistrationRef?: string | null;
};

/**
 * The cut is made at the end: a name of 200 characters keeps its first 180 and loses its
 * extension.
 */
export function sentFile(path: string, bytes: Buffer): { content_base64: string; name: string } {
  return { content_base64: bytes.toString('base64'), name: givenName(path).slice(0, LONGEST_FILE_NAME) };
}

/**
 * A type that the card does not know goes as "other". The name falls back from the given one to
 * the file's name without its extension, then to a fixed title. An empty fiscal reference becomes
 * undefined, as if not given.
 */
export function postDocument(uid: string, path: string, bytes: Buffer, facts: DocumentFacts): Promise<FullAnswer> {
  const body = {
    doc_type: oneOf(facts.docType, CARD_DOC_TYPES) ?? 'other',
    name:
      clippedOrNull(facts.name, LONGEST_NAME) ?? clippedOrNull(parse(path).name, LONGEST_NAME) ?? 'Company document',
    document_number: facts.documentNumber,
    issue_date: facts.issueDate,
    expiry_date: facts.expiryDate,
    fiscal_registration_ref: facts.fiscalRegistrationRef || undefined,
    file: sentFile(path, bytes),
  };
  return personRequest('POST', cardUrl(uid, '/documents'), uid, body, { timeoutMs: UPLOAD_TIMEOUT_MS });
}

/** Sends a few of the papers that the card lacks, newest first, and answers how many. */
export async function syncCardDocuments(mcId: number): Promise<number> {
  const company = cardCompany(mcId);
  if (!company || cardMode(mcId) !== 'live' || !canAct(company.primary, 'docs.add') || !isOnline()) return 0;
  const onCard = confirmedCard(company.uid)?.documents;
  // Without a confirmed card there is no telling which papers it lacks, so none are sent.
  if (!onCard) return 0;
  const known = hashesOf(onCard);
  let sent = 0;
  for (const document of listCompanyDocuments(company.primary)) {
    if (sent >= MOST_PER_PASS) break;
    const { filePath, fileHash } = document;
    const hash = fileHash?.toLowerCase();
    // Hashes are compared in lower case throughout. Papers without a hash or file are passed over,
    // as are those already on the card or resting.
    if (!hash || !filePath || known.has(hash) || isResting(hash)) continue;
    // A file that cannot be read is skipped like one that is too large, so it does not stop the
    // papers after it.
    const bytes = await readUpTo(DOC_MAX_BYTES, filePath).catch(() => null);
    if (!bytes || !fileKind(bytes)) continue;
    const answer = await postDocument(company.uid, filePath, bytes, document);
    const outcome = classifyAnswer(answer.status, answer.code);
    // No usable answer ends the pass. The paper is not put to rest, so the next pass tries it
    // again.
    if (outcome === 'retry') break;
    if (outcome === 'ok') {
      storeAnsweredCard(company, answer);
      sent += 1;
    } else {
      // Another pass would offer the same refused paper again, so its hash rests until
      // addCardDocument ends that.
      rest(hash);
    }
  }
  // One broadcast covers the whole pass, and a pass that sent nothing makes none.
  if (sent > 0) broadcast(company.primary);
  return sent;
}
