/** An invoice outside the app: its PDF, and the service's own page on which a draft is changed or deleted. */
import { OWNER_ONLY, writeFileAtomic } from '#core/base/files';
import { host } from '#core/base/host';
import { temporaryPath } from '#core/base/temporary-files';
import { openDocumentFile } from '#core/documents/open';
import { quendrillApiBase } from '#core/network/endpoint';
import { SERVICE_NAME } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { pdf } from './client';
import { companyOf } from './kept';
import { showOne } from './read';
import { fail, NO_UID } from './refusals';

const FOLDER = 'Tolvik invoices';

/**
 * The steps run in order, and the first that fails is the answer: the invoice is read through
 * showOne, its PDF is fetched, then written to a temporary file, and only then opened.
 */
export async function openPdf(mcId: number, id: number) {
  const company = companyOf(mcId);
  if (!company) return NO_UID;
  const shown = await showOne(mcId, id);
  if (!shown.ok) return shown;
  const file = await pdf(company.uid, shown.invoice);
  if (!file.ok) return fail(file.error);
  // Each run of characters other than ASCII letters, digits, underscore, dot and hyphen becomes
  // one underscore, so number 2024/017 B gives 2024_017_B.pdf. A slash left in would be taken as a
  // folder.
  const path = temporaryPath(FOLDER, `${shown.invoice.number.replace(/[^\w.-]+/g, '_')}.pdf`);
  writeFileAtomic(path, file.bytes, OWNER_ONLY);
  try {
    await openDocumentFile(path, 'openPath');
    return { ok: true as const, path };
  } catch (error) {
    return fail(errorText(error));
  }
}

export async function openEdit(id: number) {
  // A base that ends in /api/v2/quendrill loses that ending, and one without it stays whole.
  const site = quendrillApiBase().replace(/\/api\/v\d+\/quendrill\/?$/, '');
  const url = `${site}/account/invoices/${encodeURIComponent(id)}/edit`;
  // Checked before openExternal, which hands an address to whatever app the system has for its
  // scheme.
  if (!url.startsWith('https://')) return fail(`${SERVICE_NAME}’s address is not known on this Mac`);
  try {
    await host().shell.openExternal(url);
    return { ok: true as const, url };
  } catch (error) {
    return fail(errorText(error));
  }
}
