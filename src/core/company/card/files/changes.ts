/** Adding and removing the card's documents, and its logo. */
import { background } from '#core/base/background';
import { readUpTo } from '#core/base/files';
import { assertCan } from '#core/identity/access';
import { type FullAnswer, personRequest, UPLOAD_TIMEOUT_MS } from '#core/network/client';
import { primaryOf } from '#core/store/companies';
import { SERVICE_NAME } from '#shared/addresses';
import { isLocked, itemKey } from '#shared/company/card/paths';
import { type CardView, DOC_MAX_BYTES, LOCAL_REF, LOGO_MAX_BYTES } from '#shared/company/card/records';
import { plural } from '#shared/text';
import { isOneOf, record } from '#shared/values';
import { addCompanyDocument, listCompanyDocuments, removeCompanyDocument } from '../../papers/documents';
import { gapFillSoon } from '../edits/gap-fill';
import {
  CARD_CODES,
  classifyAnswer,
  FILE_TOO_LARGE,
  LOGO_TOO_LARGE,
  refusalWords,
  VERIFIED_DOCUMENT_STAYS,
  WRONG_FILE_KIND,
} from '../model/answers';
import { storeAnsweredCard } from '../store/mirror';
import { refreshCard } from '../store/reading';
import { endRest } from '../store/resting';
import { broadcast, type CardCompany, cardCompany, cardMode, cardUrl, confirmedCard, markAbsent } from '../store/rows';
import { cardView } from '../store/view';
import { fileKind } from './kinds';
import { postDocument, sentFile } from './uploads';

/**
 * What a change answers with: the card's view as it stands afterwards, and the sentence that tells
 * the person what happened.
 */
interface FileResult {
  view: CardView;
  words: string;
}

/**
 * What the caller states about a paper. A given type or name wins over the one on the stored
 * document. The fiscal registration reference goes into the upload alone, so it has no effect when
 * no live card takes the paper.
 */
interface NewDocument {
  docType?: string;
  name?: string;
  fiscalRegistrationRef?: string;
}

/**
 * The view is built at the moment of the call, so callers store the server's answer and drop local
 * copies first.
 */
function done(primary: number, words: string): FileResult {
  broadcast(primary);
  return { view: cardView(primary), words };
}

/**
 * Null means that the card is not live: addCardDocument then keeps the paper here without an
 * upload, and setCardLogo refuses.
 */
function liveCompany(mcId: number): CardCompany | null {
  return cardMode(mcId) === 'live' ? cardCompany(mcId) : null;
}

/**
 * Throws before anything is stored or sent, so a refused file leaves no copy behind. An empty
 * buffer passes the size check but has no signature, so it is refused as the wrong kind.
 */
async function readDocumentFile(path: string): Promise<Buffer> {
  const bytes = await readUpTo(DOC_MAX_BYTES, path);
  if (!bytes) throw new Error(FILE_TOO_LARGE);
  if (!fileKind(bytes)) throw new Error(WRONG_FILE_KIND);
  return bytes;
}

function keptHereWords({ changed, parseError }: { changed: string[]; parseError: string | null }): string {
  if (parseError) return `Added, but it could not be read: ${parseError}`;
  return changed.length > 0 ? `Added. ${plural(changed.length, 'detail')} filled from it.` : 'Added.';
}

/**
 * Turns the server's answer into words and does not throw: by now the paper is kept on this Mac,
 * so even a refusal is told as a result.
 */
function afterUpload(company: CardCompany, answer: FullAnswer): string {
  switch (classifyAnswer(answer.status, answer.code)) {
    case 'ok':
      storeAnsweredCard(company, answer);
      // Only an explicit false means a duplicate; an answer without the field is told as a new
      // addition.
      return record(answer.body).created === false
        ? 'This file is already on the company card.'
        : 'Added to the company card.';
    case 'retry':
      return `Kept on this Mac — it goes to the company card when ${SERVICE_NAME} answers again.`;
    case 'legacy':
      markAbsent();
      return `Added on this Mac — it goes to ${SERVICE_NAME} the way it did before.`;
    default:
      return refusalWords(answer);
  }
}

/** `changed` names the profile's columns that the reading of the paper filled. */
export async function addCardDocument(
  mcId: number,
  path: string,
  { docType, name, fiscalRegistrationRef }: NewDocument = {},
): Promise<FileResult & { changed: string[] }> {
  const primary = primaryOf(mcId);
  assertCan(primary, 'docs.add');
  const company = liveCompany(primary);
  // The file is checked before addCompanyDocument stores it. Without a live card there is nothing
  // to send, so the bytes stay null and the size and kind checks here are skipped.
  const bytes = company && (await readDocumentFile(path));
  const added = await addCompanyDocument(primary, path, { docType, name, host: !company });
  const { document, changed, parseError } = added;
  if (!company || !bytes) return { ...done(primary, keptHereWords(added)), changed };

  const facts = { ...document, docType: docType ?? document.docType, name: name ?? document.name };
  // A resting hash is passed over by syncCardDocuments. Adding the paper by hand ends that rest,
  // so if this upload gets no answer, a later pass can still send it.
  if (document.fileHash) endRest(document.fileHash.toLowerCase());
  const answer = await postDocument(company.uid, path, bytes, { ...facts, fiscalRegistrationRef });
  const sent = afterUpload(company, answer);
  // A failed reading does not hold back the upload, so both outcomes are told in one sentence
  // after the other.
  const words = parseError ? `${sent} It could not be read: ${parseError}` : sent;
  if (changed.length > 0) gapFillSoon(primary);
  return { ...done(primary, words), changed };
}

export async function removeCardDocument(mcId: number, ref: string): Promise<FileResult> {
  const primary = primaryOf(mcId);
  assertCan(primary, 'docs.add');
  // A local ref names a paper kept on this Mac, so its removal needs no request.
  if (ref.startsWith(LOCAL_REF)) {
    removeCompanyDocument(primary, ref.slice(LOCAL_REF.length));
    return done(primary, 'Removed.');
  }
  const company = cardCompany(primary);
  const card = company && confirmedCard(company.uid);
  // A ref of dots alone would name another route.
  if (!card || /^\.*$/.test(ref)) throw new Error('That document is not on the company card.');
  if (isLocked(card, itemKey('documents', ref))) throw new Error(VERIFIED_DOCUMENT_STAYS);

  const { uid } = company;
  const answer = await personRequest('DELETE', cardUrl(uid, `/documents/${encodeURIComponent(ref)}`), uid);
  const outcome = classifyAnswer(answer.status, answer.code);
  // A document that the server no longer has counts as removed, so the local copies are still
  // cleared below. A 404 with another code remains a refusal.
  const wasGone = answer.status === 404 && answer.code === CARD_CODES.noDocument;
  if (outcome === 'retry') {
    throw new Error(`${SERVICE_NAME} did not answer — the document stays until it does. Try again in a moment.`);
  }
  if (outcome !== 'ok' && !wasGone) throw new Error(refusalWords(answer, card));
  // When the answer gave no card to store, the card is read again in the background, and the
  // removal does not wait for it.
  if (!storeAnsweredCard(company, answer)) {
    background('[company-card] reading after a removal', () => refreshCard(primary, { force: true }));
  }

  // A copy that stayed here would be sent to the card again.
  const hash = card.documents?.find((document) => document.ref === ref)?.sha256?.toLowerCase();
  // Matching goes by content, so copies under other names leave too. The check on hash matters:
  // without it, a card document lacking a hash would match each local paper that lacks one, and
  // remove it.
  for (const { externalRef, fileHash } of listCompanyDocuments(primary)) {
    if (hash && fileHash?.toLowerCase() === hash) removeCompanyDocument(primary, externalRef);
  }
  return done(primary, 'Removed from the company card.');
}

async function postLogo(uid: string, path: string): Promise<FullAnswer> {
  const bytes = await readUpTo(LOGO_MAX_BYTES, path);
  if (!bytes) throw new Error(LOGO_TOO_LARGE);
  // fileKind also knows PDF, which is fine for a document but not for a logo.
  if (!isOneOf(fileKind(bytes), ['png', 'jpeg'])) throw new Error('A logo is a PNG or JPEG picture.');
  const body = { file: sentFile(path, bytes) };
  return personRequest('POST', cardUrl(uid, '/logo'), uid, body, { timeoutMs: UPLOAD_TIMEOUT_MS });
}

/** Null removes the logo. */
export async function setCardLogo(mcId: number, path: string | null): Promise<FileResult> {
  assertCan(primaryOf(mcId), 'people.admin');
  const company = liveCompany(mcId);
  if (!company) throw new Error(`The logo is kept on the new company card, which ${SERVICE_NAME} does not have yet.`);
  const { primary, uid } = company;
  const answer = await (path === null ? personRequest('DELETE', cardUrl(uid, '/logo'), uid) : postLogo(uid, path));
  const outcome = classifyAnswer(answer.status, answer.code);
  // The picture is not kept here for a later pass, unlike a document, so the person has to try
  // again.
  if (outcome === 'retry') throw new Error(`${SERVICE_NAME} did not answer — try again in a moment.`);
  if (outcome !== 'ok') throw new Error(refusalWords(answer));
  storeAnsweredCard(company, answer);
  return done(primary, path === null ? 'Logo removed.' : 'Logo saved.');
}
