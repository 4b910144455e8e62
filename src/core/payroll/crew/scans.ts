/** Reads a certificate from its scan. Nothing is stored but the file: a person checks the fields and saves them. */
import { join } from 'node:path';
import { neededObjectIn } from '#core/ai/answers';
import { isConfigured } from '#core/ai/credentials';
import { runMessage } from '#core/ai/messages';
import { ensureDir } from '#core/base/files';
import { host } from '#core/base/host';
import { mimeFor } from '#core/documents/files';
import { assertCan } from '#core/identity/access';
import { withCompany } from '#core/identity/company-context';
import type { CertificateFields, KeptScan, ScanAnswer } from '#shared/crew';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { keepInPayrollFolder, payrollDir } from '../files';
import { certificateFields } from './rows';

const FOLDER = 'certificates';

/**
 * The keys asked for are those that certificateFields reads, so a key renamed here must be renamed
 * there too. A type in the list that isCertType does not know would arrive in the form as other.
 */
const SCAN_SYSTEM = `You read one seafarer's certificate or identity document, a scan or a photo, for a yacht's payroll office.
Answer with exactly one JSON object and nothing else, with these keys:
- "type": one of
  "stcw_basic" (STCW basic safety training: personal survival, fire fighting, first aid, PSSR),
  "medical" (ENG1, ML5 or another seafarer medical certificate),
  "passport",
  "seamans_book" (a seaman's or seafarer's discharge book),
  "coc" (a certificate of competency, for example OOW, Master, Chief Mate, Y4, Y3, Engineer),
  "visa" (a visa, for example C1/D or Schengen),
  "other".
- "name": the document's own title as printed, short.
- "number": the document or certificate number as printed, or null.
- "issuer": who issued it (authority, flag state, training centre), or null.
- "issued_on": the issue date as YYYY-MM-DD, or null.
- "expires_on": the expiry or valid-until date as YYYY-MM-DD, or null.
Never guess a date or a number that is not printed: give null.`;

/**
 * Stands in for the fields when the scan is kept but could not be read, leaving the person an
 * empty form.
 */
const BLANK: CertificateFields = {
  type: 'other',
  name: '',
  number: null,
  issuer: null,
  issuedOn: null,
  expiresOn: null,
};

async function keepScan(mcId: number, source: string): Promise<KeptScan> {
  // The folder is made first because the file's new name lies inside it.
  ensureDir(join(payrollDir(mcId), FOLDER));
  const { path, sha256 } = await keepInPayrollFolder(mcId, source, join(FOLDER, 'cert'), 16);
  return { filePath: path, sha256, mime: mimeFor(path) };
}

async function readScan(filePath: string): Promise<CertificateFields> {
  const answer = await runMessage({
    task: 'reader',
    system: SCAN_SYSTEM,
    userText: 'Read this document.',
    documents: [{ filePath }],
    maxTokens: 600,
    timeoutMs: 90 * SECOND_MS,
  });
  // The answer goes through the same tidying as a database row, so a date in another shape than
  // YYYY-MM-DD reaches the form as null.
  return certificateFields(neededObjectIn(answer, 'The reader returned nothing to fill in'));
}

/** Null when the person cancels. */
export async function pickCertificateScan(mcId: number): Promise<ScanAnswer | null> {
  // Checked before the dialog opens, so a person without the right is not asked to choose a file.
  assertCan(mcId, 'payroll.run');
  // Only the first file is taken. An empty answer leaves chosen undefined.
  const [chosen] = await host().dialogs.openFiles({
    parent: host().windows.pages()[0],
    title: 'Choose the certificate (a scan or a photo)',
    filters: [{ name: 'Certificate (PDF or image)', extensions: ['pdf', 'png', 'jpg', 'jpeg', 'webp'] }],
  });
  if (!chosen) return null;

  // Kept before any reading is tried, so the answers below, failed ones too, all carry the file's
  // path and hash, and the details can be typed in beside it.
  const kept = await keepScan(mcId, chosen);
  const unread = (error: string) => ({ ...kept, fields: BLANK, error });
  // Tested after the file is kept, so a company without a reader can still add certificates by
  // hand.
  if (!isConfigured(mcId)) return unread('Reading documents is set up by Tolvik — type the details in.');
  try {
    // The await has to be inside the try: without it fields would hold a promise, and a failed
    // reading would slip past the catch.
    return { ...kept, fields: await withCompany(mcId, () => readScan(kept.filePath)) };
  } catch (error) {
    return unread(`Could not read it (${errorText(error, 120)}) — type the details in.`);
  }
}
