/** The words and states of one payment's documents. */

import type { TxnCompliance } from '#core/documents/compliance/reports';
import type { DocumentLinkDto } from '#core/documents/links/lists';
import type { LinkRole } from '#core/documents/rows';
import type { TransactionLink } from '#core/documents/transaction-links';
import { dayWord, fmtMoney } from '#pages/kit/format';
import type { Tone } from '#pages/kit/tone';
import { SERVICE_NAME } from '#shared/addresses';
import { feeExemptWord } from '#shared/categories';
import { roleCaption } from '#shared/document-kinds';
import { readableFileName } from '#shared/file-names';
import { capitalize, joinPresent } from '#shared/text';

export type Status = TxnCompliance['status'];

/**
 * The record is keyed by the whole Status union, so a status added to the compliance report does
 * not compile here until it has words and a tone. `exempt` marks the statuses that ask for no
 * document. Without it on such a status, the rail would say "awaiting" and the timeline would
 * prompt for a file.
 */
export const STATUSES: Record<Status, { words: string; tone: Tone; exempt?: true }> = {
  complete: { words: 'Documented', tone: 'ok' },
  partial: { words: 'Partially documented', tone: 'warn' },
  missing: { words: 'Documentation pending', tone: 'bad' },
  unverified: { words: 'Needs verification', tone: 'warn' },
  exempt_own_funds: { words: 'Exempt — own funds', tone: 'neutral', exempt: true },
  exempt_fee: { words: 'Exempt — bank fee', tone: 'neutral', exempt: true },
  not_required: { words: 'No documentation required', tone: 'neutral', exempt: true },
};

/**
 * Keyed by the rule in the record's detail, which is a plain string here, so the compiler does not
 * catch a rule without a note. exemptDetail then gives an empty note.
 */
const EXEMPT_NOTES: Record<string, string> = {
  owner: '(owner)',
  internal: '(own accounts)',
  'own-bank': '(between the company’s own banks)',
  manual: '(set manually)',
};

/**
 * One active link in any of these roles counts as the final document: it fills the last step of
 * the rail and takes away the prompt to add one. A pro-forma or a payment proof does not.
 */
const PRIMARY_ROLES: readonly LinkRole[] = ['invoice', 'payslip', 'receipt', 'credit_note'];
/**
 * The order in which hosted documents are offered for scanning. It is kept apart from the primary
 * roles because a credit note has no rank of its own here and sorts with the remaining roles.
 */
const SHOWN_FIRST: readonly LinkRole[] = ['invoice', 'receipt', 'payslip'];

/**
 * The whole caption is lower-cased before its start is capitalized, so capitals further inside the
 * caption are lost.
 */
export function roleSentence(role: LinkRole): string {
  return capitalize(roleCaption(role).toLowerCase());
}

export function suggestedRoleFor({ isCard }: { isCard: boolean }): LinkRole {
  return isCard ? 'receipt' : 'invoice';
}

export function isExempt({ status }: TxnCompliance): boolean {
  return STATUSES[status].exempt ?? false;
}

/**
 * Superseded links are left out here. chainGroups and looseLinks go back to `record.links` where
 * they need those too.
 */
export function activeLinks({ links }: TxnCompliance): DocumentLinkDto[] {
  return links.filter(({ status }) => status === 'active');
}

/** A line that a person has marked says no more of itself. */
export function statusWords({ status, detail }: Pick<TxnCompliance, 'status' | 'detail'>): string {
  // The rule is looked up for fee exemptions alone. If the lookup gives nothing, or just "fee",
  // the table's own "Exempt — bank fee" is used; a word such as "tax" would give "Exempt — tax".
  const word = status === 'exempt_fee' && feeExemptWord(detail?.rule);
  return word && word !== 'fee' ? `Exempt — ${word}` : STATUSES[status].words;
}

export function statusTitle({ status, source, detail }: TxnCompliance): string {
  const words = statusWords({ status, detail });
  // Without detail the words stand alone, so "set manually" shows only on a record that carries
  // detail as well.
  if (!detail) return words;
  const { rule, covered, required = 0 } = detail;
  // A missing or zero `required` leaves the coverage out, so the title never reads "of 0.00". A
  // `covered` of 0 is still told: with 500 required it reads "0.00 of 500.00 covered". joinPresent
  // drops the parts that are false or absent.
  const coverage = covered !== undefined && required > 0 && `${covered.toFixed(2)} of ${required.toFixed(2)} covered`;
  return joinPresent([words, rule, coverage, source === 'manual' && 'set manually']);
}

export function exemptDetail({ detail }: TxnCompliance): string {
  // An intra-group exemption names the other client when its label is known. Without a label it
  // falls through to the notes, which have no entry for that rule, and nothing is added.
  if (detail?.rule === 'intra-group' && detail.peerClientLabel) return `(${detail.peerClientLabel})`;
  return EXEMPT_NOTES[detail?.rule ?? ''] ?? '';
}

/** The links in the order of the timeline. `rest` follows the prompt for a missing primary. */
export function chainGroups(record: TxnCompliance) {
  const active = activeLinks(record);
  const inRole = (wanted: LinkRole) => active.filter(({ role }) => role === wanted);
  // A superseded link goes with the pro-formas whatever its role was, after the active ones, and
  // so counts in the pro-forma step of the rail. An active link shows only if its role is in one
  // of the three groups, so a new role has to be added to one of them.
  return {
    proformas: [...inRole('proforma'), ...record.links.filter(({ status }) => status === 'superseded')],
    primaries: active.filter(({ role }) => PRIMARY_ROLES.includes(role)),
    rest: [...inRole('payment_proof'), ...inRole('other')],
  };
}

export interface RailNode {
  state: 'done' | 'warn' | 'half' | 'missing';
  label: string;
  caption: string;
}

/**
 * The label is left to railNodes, since it depends on the kind of payment. Without a primary
 * document only the exemption is asked. With one, the exemption no longer matters: an exempt fee
 * that has an invoice reads "attached", as a partial payment does.
 */
function finalStep(record: TxnCompliance, hasPrimary: boolean): Omit<RailNode, 'label'> {
  if (!hasPrimary) {
    return isExempt(record) ? { state: 'done', caption: 'not required' } : { state: 'missing', caption: 'awaiting' };
  }
  if (record.status === 'complete') return { state: 'done', caption: 'documented' };
  return record.status === 'unverified'
    ? { state: 'warn', caption: 'unverified' }
    : { state: 'half', caption: 'attached' };
}

export function railNodes(record: TxnCompliance, isCard: boolean, paidOn?: string | null): RailNode[] {
  const { proformas, primaries } = chainGroups(record);
  const nodes: RailNode[] = [
    { state: 'done', label: 'Payment', caption: paidOn ? dayWord(paidOn) : 'made' },
    { label: isCard ? 'Receipt' : 'Final invoice', ...finalStep(record, primaries.length > 0) },
  ];
  // A card payment gets no pro-forma step even when such a link exists. Otherwise the step goes in
  // front of the payment, and two or more links are counted, as in "2 received".
  if (isCard || proformas.length === 0) return nodes;
  const caption = proformas.length > 1 ? `${proformas.length} received` : 'received';
  return [{ state: 'done', label: 'Pro-forma', caption }, ...nodes];
}

export function promptWords(record: TxnCompliance, isCard: boolean): { label: string; hint: string } {
  const label = isCard ? '+ Add receipt' : '+ Add final invoice';
  // Only an active pro-forma changes the hint; a superseded one no longer does.
  if (activeLinks(record).some(({ role }) => role === 'proforma')) {
    return { label, hint: 'Final invoice arrived? Add it here — the pro-forma stays in history.' };
  }
  const hint = isCard
    ? 'A receipt is needed to document this payment.'
    : 'A final invoice is needed to document this payment.';
  return { label, hint };
}

/**
 * The VAT verdict is asked before the role, so a pro-forma reads "not for VAT" only when its
 * verdict is none of valid, review or pending. Reordering these branches changes what such a
 * document says.
 */
export function vatMark({ role, doc }: DocumentLinkDto): { text: string; tone: Tone; title: string } {
  if (doc.vatValid === 'valid') {
    return { text: 'VAT ✓', tone: 'ok', title: 'Verified VAT invoice — valid confirmation for VAT filing.' };
  }
  if (doc.vatValid === 'review') {
    const title = `VAT invoice to check — ${doc.vatReason || 'a check did not pass'}. No VAT is claimed until it is checked.`;
    return { text: 'VAT — to check', tone: 'warn', title };
  }
  // This has to come before the plain pending case below, which would otherwise take unread
  // documents too and say they are being verified.
  if (doc.vatValid === 'pending' && doc.vatUnread) {
    const title =
      'Not read from its file yet — Tolvik reads it in the background (VAT report → reading), then the VAT checks run. No VAT is claimed meanwhile.';
    return { text: 'VAT — not read yet', tone: 'warn', title };
  }
  if (doc.vatValid === 'pending') {
    const title = 'Looks like a tax invoice — verifying it is a valid VAT invoice…';
    return { text: 'verifying…', tone: 'warn', title };
  }
  if (role === 'proforma') {
    const title = 'Pro-forma — not a fiscal invoice; a final VAT invoice is needed for VAT filing.';
    return { text: 'not for VAT', tone: 'neutral', title };
  }
  // The reason is joined only if there is one: with "No buyer" the title begins "Not a valid VAT
  // invoice — No buyer.", and without it the dash goes as well.
  const title = `${joinPresent(['Not a valid VAT invoice', doc.vatReason], ' — ')}. It cannot document this payment for VAT.`;
  return { text: 'not a valid VAT invoice', tone: 'neutral', title };
}

export function entryTitle({ doc }: DocumentLinkDto): string {
  const day = doc.issueDate && dayWord(doc.issueDate);
  // The file name is used only when vendor, number and date are all absent. One of them is enough
  // to make a title.
  return joinPresent([doc.vendorName, doc.invoiceNumber, day]) || readableFileName(doc.fileName || 'Document');
}

/** The document's total, or the part of it that this payment settles with its share from 0 to 1. */
export function amountLine(link: DocumentLinkDto): { words: string; share?: number } | null {
  const { allocatedAmount, allocatedCurrency, doc } = link;
  // Without a total there is nothing to set the allocation against, so the line is left out even
  // when an amount is allocated.
  if (doc.total === null) return null;
  const total = Math.abs(doc.total);
  const totalWords = fmtMoney(total, doc.currency);
  // The signs were dropped above, so a negative total reads as a plain amount. A total of zero
  // stops here because the share below divides by it.
  if (allocatedAmount === null || total === 0) return { words: totalWords };
  const allocated = Math.abs(allocatedAmount);
  // The share is rounded to a whole percent and then capped: 500 of 800 is 62.5, rounds to 63 and
  // gives 0.63, while 900 of 800 gives 1. The words keep the uncapped amount.
  return {
    words: `${fmtMoney(allocated, allocatedCurrency ?? doc.currency)} allocated of ${totalWords}`,
    share: Math.min(100, Math.round((allocated / total) * 100)) / 100,
  };
}

/** The attached files that the chain does not already show as documents. */
export function looseLinks<Link extends Pick<TransactionLink, 'id' | 'link_type'>>(
  localLinks: readonly Link[],
  { links }: TxnCompliance,
): Link[] {
  // Superseded links count as shown too, because the chain still lists them. An attachment with id
  // 4 is matched by the reference "bank-att:4", so the prefix here must equal the one stored in
  // `externalRef`. Links of other types are kept in any case.
  const shown = new Set(links.map(({ doc }) => doc.externalRef));
  return localLinks.filter(({ id, link_type }) => link_type !== 'bank_attachment' || !shown.has(`bank-att:${id}`));
}

/** The documents that can be scanned, the most telling first, and those still on their way up. */
export function hosting(record: TxnCompliance): { hosted: DocumentLinkDto[]; pending: DocumentLinkDto[] } {
  // A role outside the list gets 3, behind the last listed rank of 2; a bare indexOf would give -1
  // and put it first. Links of equal rank keep the order of the record.
  const rank = ({ role }: DocumentLinkDto) => (SHOWN_FIRST.includes(role) ? SHOWN_FIRST.indexOf(role) : 3);
  // A link without an address is in neither list, so callers cannot take two empty lists to mean
  // that nothing is linked.
  const addressed = activeLinks(record).filter(({ doc }) => doc.capabilityUrl);
  return {
    hosted: addressed.filter(({ doc }) => doc.hostStatus === 'uploaded').sort((one, other) => rank(one) - rank(other)),
    pending: addressed.filter(({ doc }) => doc.hostStatus !== 'uploaded'),
  };
}

export interface Placeholder {
  kind: 'covered' | 'publishing' | 'unfiled' | 'failed' | 'drop';
  title: string;
  note: string;
}

/** What stands in the verification column while no document is hosted. */
export function placeholderWords(record: TxnCompliance, isCard: boolean): Placeholder {
  // A failure is looked for first, so one failed document is reported even while others are still
  // going up. It comes from the pending list and therefore needs an address to be noticed.
  const failed = hosting(record).pending.find(({ doc }) => doc.hostStatus === 'failed');
  if (failed) {
    const title = `Not published — ${failed.doc.hostError || `${SERVICE_NAME} did not take it`}; retrying`;
    return { kind: 'failed', title, note: 'It is tried again by itself; Retry asks now.' };
  }
  const linked = activeLinks(record);
  // `every` is true for an empty list, hence the check on the length. A single document that has a
  // file or an address is enough to move on to "Publishing".
  if (linked.length > 0 && linked.every(({ doc }) => !doc.capabilityUrl && !doc.hasFile)) {
    const note = 'Only its figures are here. Its QR appears once its file has come or is added.';
    return { kind: 'unfiled', title: 'No file to scan yet', note };
  }
  if (linked.length > 0) {
    const note = 'The document goes up now; its QR appears here in a moment.';
    return { kind: 'publishing', title: `Publishing on ${SERVICE_NAME}…`, note };
  }
  // From here on no active link exists, so a complete status must rest on something other than a
  // linked document.
  if (record.status === 'complete') {
    const note = 'Covered by a bank attachment or a manual mark — no hosted file to scan.';
    return { kind: 'covered', title: 'Documented', note };
  }
  const invoice = record.status === 'partial' ? 'final invoice' : 'invoice';
  const title = `Drop the ${isCard ? 'receipt' : invoice} here`;
  return { kind: 'drop', title, note: 'PDF or photo · parsed and linked to this line' };
}
