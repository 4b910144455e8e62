/** Finds the file of a card's document: here, at an address, or by fetching it. */
import { subtle } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile, rename, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { ensureDir, safeFileName } from '#core/base/files';
import { randomHex } from '#core/base/hash';
import { personDownload } from '#core/network/client';
import { primaryOf } from '#core/store/companies';
import { clientFolder } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { type CardDocument, LOCAL_REF } from '#shared/company/card/records';
import { errorText } from '#shared/errors';
import { record } from '#shared/values';
import { type CompanyDocument, listCompanyDocuments } from '../../papers/documents';
import { isOnThisMac } from '../../papers/files';
import { DOCUMENT_GONE, refusalWords, WRONG_FILE_KIND } from '../model/answers';
import { type CardCompany, cardCompany, cardUrl, confirmedCard } from '../store/rows';
import { fileKind } from './kinds';

const EXTENSIONS = { pdf: '.pdf', jpeg: '.jpg', png: '.png' };
/**
 * A path with one of these endings is opened as it is. The list is wider than what fileKind knows:
 * webp and heic papers open from here but could not be kept under their kind.
 */
const PAPER_NAME = /\.(pdf|jpe?g|png|webp|heic)$/i;

/**
 * Holds one of three outcomes: a file on this Mac, an address to open, or words for the person.
 */
export type Openable = { path: string } | { url: string } | { error: string };

/** The system opens a file by its extension, so that comes from the bytes: a name from outside could make it a program. */
async function keepUnderItsKind(primary: number, bytes: Buffer, name: string): Promise<Openable> {
  const kind = fileKind(bytes);
  if (!kind) return { error: WRONG_FILE_KIND };
  // Only a paper's ending is cut off, so "Licence.PDF" becomes "Licence", while "Licence.command"
  // stays whole and ends up as "Licence.command.pdf".
  const stem = safeFileName(name.replace(PAPER_NAME, ''));
  // Six bytes give twelve hex digits. Papers with the same name but other content thus get files
  // of their own, and the same paper is found again below.
  const hash = Buffer.from(await subtle.digest('SHA-256', new Uint8Array(bytes))).toString('hex', 0, 6);
  const path = join(ensureDir(clientFolder(primary, 'company')), `${hash}-${stem}${EXTENSIONS[kind]}`);
  if (!existsSync(path)) {
    // The bytes go to a randomly named neighbour first and are then renamed, so a write that
    // breaks off does not leave half a file at the path that existsSync trusts next time.
    const partial = `${path}.${randomHex(4)}.part`;
    await writeFile(partial, bytes);
    await rename(partial, path);
  }
  return { path };
}

/** A paper that came from a colleague's Mac bears the name that it was given there. */
async function fileOf(primary: number, document: CompanyDocument | undefined): Promise<Openable | null> {
  const path = document?.filePath ?? null;
  // Null is not an error: it lets findFile go on to an address or a download.
  if (!isOnThisMac(path)) return null;
  return PAPER_NAME.test(path) ? { path } : keepUnderItsKind(primary, await readFile(path), basename(path));
}

async function download({ primary, uid }: CardCompany, document: CardDocument): Promise<Openable> {
  const answer = await personDownload(cardUrl(uid, `/documents/${encodeURIComponent(document.ref)}`), uid);
  if (answer.bytes) return keepUnderItsKind(primary, answer.bytes, answer.name ?? document.filename ?? document.name);
  // An answer without bytes may carry an address instead, so that is looked at before the answer
  // is treated as a failure.
  const { external_url: url } = record(answer.body);
  if (typeof url === 'string') return { url };
  if (answer.status === 0) return { error: `No connection — the file opens once ${SERVICE_NAME} answers.` };
  return { error: refusalWords(answer) };
}

async function findFile(primary: number, ref: string): Promise<Openable> {
  const kept = listCompanyDocuments(primary);
  if (ref.startsWith(LOCAL_REF)) {
    const local = kept.find(({ externalRef }) => LOCAL_REF + externalRef === ref);
    const url = local?.hostedUrl;
    // The file itself comes first, then the hosted address, and words only when both are missing.
    return (await fileOf(primary, local)) ?? (url ? { url } : { error: 'The file is not on this Mac any more.' });
  }
  const company = cardCompany(primary);
  const document = company && confirmedCard(company.uid)?.documents?.find((each) => each.ref === ref);
  if (!document) return { error: DOCUMENT_GONE };
  const hash = document.sha256?.toLowerCase();
  // A local copy with the same content saves the download. When the card gives no hash, no copy
  // matches.
  const copy = await fileOf(
    primary,
    kept.find(({ fileHash }) => hash && fileHash?.toLowerCase() === hash),
  );
  if (copy) return copy;
  // The address is used only when the card holds no file of its own.
  if (!document.has_file && document.external_url) return { url: document.external_url };
  return download(company, document);
}

/** Never fails. */
export function documentToOpen(mcId: number, ref: string): Promise<Openable> {
  return findFile(primaryOf(mcId), ref).catch((error) => ({ error: errorText(error) }));
}
