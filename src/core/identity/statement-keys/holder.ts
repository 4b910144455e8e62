/** The holder that a document names, and whether a certificate is for that holder. */
import { SERVICE_NAME } from '#shared/addresses';
import { collapseSpaces } from '#shared/text';
import { isPresent, parseJson, record, text, textOrNull } from '#shared/values';

/** In code points. */
export const HOLDER_MAX = 80;

export function holderLine(name: string): string {
  return [...collapseSpaces(name).trim()].slice(0, HOLDER_MAX).join('');
}

function normHolder(name: string): string {
  return holderLine(name.normalize('NFKC')).trim().toLowerCase();
}

/** A certificate that names no company serves any. */
export function certMatches(certJson: string, holder: string, companyUid: string): boolean {
  const cert = record(parseJson(certJson));
  if (typeof cert.holder !== 'string' || normHolder(cert.holder) !== normHolder(holder)) return false;
  return !isPresent(cert.uid) || text(cert.uid).toLowerCase() === companyUid.toLowerCase();
}

/** Null when the certificate matches. */
export function notCertifiedWhy(certJson: string, holder: string, companyUid: string): string | null {
  if (certMatches(certJson, holder, companyUid)) return null;
  const card = holderLine(textOrNull(record(parseJson(certJson)).holder) ?? '');
  return card && normHolder(card) !== normHolder(holder)
    ? `Not certified by ${SERVICE_NAME}: this document names ${holderLine(holder)}, the company card names ${card}. Correct the company card, then issue it again.`
    : `Not certified by ${SERVICE_NAME}: its certificate is for another company. Issue it again from this company, or ask Tolvik.`;
}
