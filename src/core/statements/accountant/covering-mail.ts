/*
 * Writes the covering e-mail for a bundle and returns it as a mailto link. The body has one line
 * for each file, a sentence on the signatures and a list of what is not included. The link holds
 * text alone, so the files themselves still have to be attached from the folder.
 */
import { basename } from 'node:path';
import { STATEMENT_VERIFY_URL } from '#shared/addresses';
import { joinPresent } from '#shared/text';
import { BUNDLE_KIND } from '#shared/vat-words';
import type { BundleContents, BundleFile, SkippedItem } from './bundle';
import type { Accountant } from './index';

/**
 * A VAT run is several files, so its line names the folder and not a file. The line ends with a
 * mark when the file is unsigned, and with its note if it has one.
 */
function fileLine({ kind, path, ref, signed, note }: BundleFile): string {
  const line =
    kind === 'vat_run'
      ? `• The VAT run ${ref} (folder “VAT run”: returns, refund claims, EC sales list, every document and bank movement with the law each answer rests on)`
      : `• ${basename(path)} — ref ${ref}`;
  return joinPresent([line, !signed && 'not signed', note], ' — ');
}

function sealSentence(files: readonly BundleFile[]): string {
  if (!files.some((file) => file.signed)) return 'These documents could not be signed.';
  // With two signed files and one unsigned, the sentence speaks of documents "not marked
  // otherwise". It relies on the "not signed" mark that fileLine sets.
  const which = files.every((file) => file.signed) ? 'Every document' : 'Every document not marked otherwise';
  return `${which} is Ed25519-signed by Tolvik; scan the QR on its last page (or open ${STATEMENT_VERIFY_URL}/) to verify the seal.`;
}

function skippedLine(skipped: readonly SkippedItem[]): string {
  const items = skipped.map(({ kind, country, reason }) =>
    joinPresent([BUNDLE_KIND[kind], country, `(${reason})`], ' '),
  );
  return items.length > 0 ? `Not included: ${items.join('; ')}.` : '';
}

/** The mail that goes with a bundle, as a link that opens its draft. Null when there is nobody to send it to. */
export function coveringMail(
  accountant: Accountant | null,
  { rangeLabel, clientLabel }: { rangeLabel: string; clientLabel: string },
  { files, skipped }: BundleContents,
): string | null {
  // An accountant without an address counts like no accountant.
  if (!accountant?.email) return null;
  const subject = `${clientLabel} — ${rangeLabel} tax documents`;
  const body = [
    `Dear ${accountant.contact ?? accountant.firm},`,
    '',
    `Please find attached the ${rangeLabel} documents for ${clientLabel}:`,
    ...files.map(fileLine),
    '',
    `${sealSentence(files)} Data gaps are marked in the pack and counted in the sealed summary; nothing is estimated.`,
    skippedLine(skipped),
    '',
    'Kind regards',
  ].join('\n');
  // Each part is encoded by itself. An ampersand in a client label would otherwise end the
  // subject, and the line breaks of the body would not survive.
  return `mailto:${encodeURIComponent(accountant.email)}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`;
}
