/** Which of today's documents the kept returns hold. */
import { perRun } from '#core/base/lifecycle';
import { CORRECTED_WITHIN } from '#core/documents/repeated-papers/of-one-supplier';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { getOrCreate, sumBy } from '#shared/collections';
import { daysBetween, localDay } from '#shared/days';
import { round2 } from '#shared/money';
import { firstInvoiceNo } from '#shared/papers/invoice-numbers';
import { supplierKey } from '#shared/supplier-names';
import { isOneOf } from '#shared/values';
import { type FrozenRunSummary, getVatRun, listVatRuns, wasLook } from '../frozen-runs';
import { type PaperNames, type RunDocument, UNDECIDED, type VatRunPreview, type VatRunSummary } from './record';
import type { KeptRun } from './returns';

export interface KeptDocument extends RunDocument {
  name: string;
  run: KeptRun;
  traits: Traits;
  said: Said;
}

type Facts = Record<'seller' | 'invoiceNo' | 'date' | 'amounts', string | null>;

/**
 * Which facts two papers must share for one to have taken the place of the other, the surest first. One of the four facts may have
 * been misread, or the invoice have been issued again with another day and sum. A bad scan may show both its number and its sum
 * wrongly.
 */
const TELLING: readonly (keyof Facts)[][] = [
  ['seller', 'invoiceNo', 'date', 'amounts'],
  ['seller', 'invoiceNo', 'date'],
  ['seller', 'invoiceNo', 'amounts'],
  ['invoiceNo', 'date', 'amounts'],
  ['seller', 'date', 'amounts'],
  ['seller', 'invoiceNo'],
  ['seller', 'date'],
];

/** A document's facts for each entry of `TELLING`. Null where one of these facts is missing. */
type Traits = (string | null)[];

function traitsOf({ vendor, number, date, sign, totals, lines }: RunDocument): Traits {
  const facts: Facts = {
    seller: supplierKey(vendor),
    invoiceNo: firstInvoiceNo(number),
    date,
    amounts: `${totals.vat} ${round2(sumBy(lines, ({ net }) => net))}`,
  };
  return TELLING.map((names) => {
    const told = names.map((name) => facts[name]);
    return told.every(Boolean) ? JSON.stringify([sign, names, told]) : null;
  });
}

/** The name of a document that had no vault uid yet when its run was kept. It holds only on the device that kept the run. */
const hereOf = ({ invoiceId, vendor }: PaperNames) => `#${invoiceId} ${(vendor ?? '').toLowerCase()}`;

const keptDocuments = perRun(() => new Map<string, Map<string, KeptDocument>>());

/** What people have said of a document's VAT. */
interface Said {
  shares: string;
  /** What was bought, if people have said so for this document or for its supplier. */
  natures: string;
  /** The VAT of lines that deduct nothing. How much of the others is deducted may follow from the company's profile alone. */
  lost: number;
}

export function saidOf({ isSettled, lines }: RunDocument): Said {
  const told = lines.filter(({ natureFrom }) => isOneOf(natureFrom, ['override', 'supplier']));
  return {
    shares: isSettled ? lines.map(({ deductiblePct }) => deductiblePct).join() : '',
    natures: told.map(({ nature }) => nature).join(),
    lost: sumBy(lines, ({ vat, selfAssessed, recoverable }) => (recoverable === 0 ? vat + selfAssessed : 0)),
  };
}

/**
 * Whether the document's VAT could be deducted if the company had a registration for it. A new company may get its number later,
 * and that may hold for these days as well.
 */
export function lacksRegistration({ status, lines }: RunDocument): boolean {
  return status === 'not-recoverable' && lines.some((line) => line.deductiblePct > 0 && line.recovery === 'none');
}

/**
 * Whether the document is in the run's figures. One that is still to be read or decided is only listed, and so is one that was
 * taken for no purchase or sale of the company.
 */
function isCounted(document: RunDocument): boolean {
  const { status, direction } = document;
  return direction !== 'none' && !isOneOf(status, UNDECIDED) && !lacksRegistration(document);
}

/**
 * The documents of a kept run, by their names. They are remembered, since a kept run never changes, without the pages of answers
 * that it holds for each of them.
 */
function documentsOf(run: KeptRun): Map<string, KeptDocument> {
  return getOrCreate(keptDocuments(), run.runId, () => {
    const counted = (getVatRun(run.runId)?.items.documents ?? []).filter(isCounted);
    return new Map(
      counted.map((document) => {
        const name = document.ref || hereOf(document);
        const facts = { name, run, traits: traitsOf(document), said: saidOf(document) };
        return [name, { ...document, lines: [], cites: [], ...facts }];
      }),
    );
  });
}

/**
 * Leaves out what says nothing of the figures: the ids of documents, which differ between devices, and how often a state takes
 * returns.
 */
const withoutNotes = (key: string, value: unknown) => (isOneOf(key, ['documents', 'otherFiling']) ? undefined : value);

/** What a run files, and the answers on which that rests, as one text to compare. */
function filedBy(run: VatRunSummary, counted: readonly RunDocument[]): string {
  const taxes = counted.map(({ ref, status, totals }) => ({ ref, status, totals }));
  const entries = [...run.returns, ...run.refunds, ...run.ecSales, ...run.transactions.byType, ...taxes];
  return JSON.stringify([run.documents, ...entries.map((entry) => JSON.stringify(entry, withoutNotes)).sort()]);
}

/**
 * How much of a run people have confirmed: the company's profile, and the VAT numbers with VIES. They often do so after the run was
 * kept, without changing its figures.
 */
function confirmedIn({ profileConfirmed, gaps }: VatRunSummary): number {
  return Number(profileConfirmed) + Number(!gaps.some((gap) => gap.includes('VIES')));
}

/** The run that was last kept for these days, on whatever device. Null if the new one says something that it doesn't. */
export function keptAlike({ summary, items }: VatRunPreview): FrozenRunSummary | null {
  const last = listVatRuns(summary.mcId).find(({ from, to }) => from === summary.from && to === summary.to);
  if (!last || confirmedIn(summary) > confirmedIn(last)) return null;
  if (wasLook(last) && localDay() > last.to) return null;
  const isAlike =
    filedBy(last, [...documentsOf(last).values()]) === filedBy(summary, items.documents.filter(isCounted));
  return isAlike ? last : null;
}

/**
 * Whether a kept document is this one. Documents of two devices may have the same id and even the same supplier, but hardly the
 * same number or day.
 */
const isItself = (kept: KeptDocument, { number, date }: PaperNames) => kept.number === number || kept.date === date;

/**
 * Answers what these runs hold of a document, whatever was corrected in it since. If several have it, the first one counts. An
 * invoice may also have come after its till receipt was filed: then the invoice is counted by now, but its VAT was deducted with
 * the receipt.
 */
export function keptIn(runs: readonly KeptRun[]): (document: RunDocument) => ReplacedDocument | undefined {
  const held = runs.map(documentsOf);
  const find = (paper: PaperNames) => {
    const here = hereOf(paper);
    for (const byName of held) {
      const ofThatId = byName.get(here);
      const own = byName.get(paper.ref ?? '') ?? (ofThatId && isItself(ofThatId, paper) ? ofThatId : null);
      if (own) return own;
    }
    return undefined;
  };
  const isDeducted = (kept: KeptDocument | undefined) => isOneOf(kept?.status, ['claimable', 'refund']);
  return (document) => {
    const own = find(document);
    if (own || !document.copies) return own;
    const copies = document.copies.toSorted((one, other) => Number(other.isSure) - Number(one.isSure));
    const filed = copies.find((copy) => isDeducted(find(copy)));
    const copy = filed && find(filed);
    if (!copy || filed.isSure) return copy;
    return isAnother(document) ? undefined : { ...copy, isUnsure: true };
  };
}

/** What these runs hold of papers that have been deleted since. */
export function removedFrom(primary: number, runs: readonly KeptRun[]): KeptDocument[] {
  const kept = runs.flatMap((run) => [...documentsOf(run).values()]);
  const scope = scopeSql(primary);
  const here = (condition: string) => `EXISTS (SELECT 1 FROM parsed_invoices WHERE ${scope.sql} AND ${condition})`;
  const removed = sql<number>(`
    SELECT key FROM json_each(?) AS kept WHERE NOT iif(kept.value ->> 0 <> '',
      ${here('vault_uid = kept.value ->> 0')},
      ${here(`id = kept.value ->> 1 AND vendor_name IS kept.value ->> 2
        AND (invoice_number IS kept.value ->> 3 OR issue_date IS kept.value ->> 4)`)}
    )
  `).pluck();
  const names = kept.map(({ ref, invoiceId, vendor, number, date }) =>
    ref ? [ref] : [null, invoiceId, vendor, number, date],
  );
  const found = removed.all(JSON.stringify(names), ...scope.args, ...scope.args);
  return found.flatMap((index) => kept[index] ?? []);
}

/** Whether the document is surely another one than a paper that an earlier return has, or whether that makes no difference. */
function isAnother(document: RunDocument): boolean {
  return isOwed(document) || document.isSettled || !isOneOf(document.status, ['claimable', 'refund', ...UNDECIDED]);
}

export interface ReplacedDocument extends KeptDocument {
  /** Set if only a person can tell whether this took the place of a deleted paper, or is another purchase like it. */
  isUnsure?: boolean;
}

/**
 * The deleted papers, by the id of the paper that took the place of each, as a better scan does. No paper takes the place of two.
 * Next month's bill takes that of none, though it may bear the same number.
 */
export function replacedBy(
  documents: readonly RunDocument[],
  removed: readonly KeptDocument[],
): Map<number, ReplacedDocument> {
  if (removed.length === 0) return new Map();
  const newcomers = documents.map((document) => ({ ...document, traits: traitsOf(document) }));
  const replaced = new Map<number, ReplacedDocument>();
  const taken = new Set<string>();
  for (const [rank, facts] of TELLING.entries()) {
    // Without the number, two purchases may share all these facts.
    const isNumberAlike = facts.includes('invoiceNo');
    // A run of an earlier version names no vault uids, so its papers may only seem to be deleted. Then supplier and day alone are
    // too little to go by.
    const isEnoughAlone = isNumberAlike || facts.includes('amounts');
    const byTrait = Map.groupBy(removed, ({ traits }) => traits[rank]);
    byTrait.delete(null);
    for (const { traits, ...document } of newcomers) {
      const { invoiceId, date } = document;
      if (replaced.has(invoiceId) || (!isNumberAlike && isAnother(document))) continue;
      const isNear = (kept: KeptDocument) =>
        Math.abs(daysBetween(kept.date ?? '', date ?? '')) <= CORRECTED_WITHIN && !taken.has(kept.name);
      const gone = byTrait.get(traits[rank])?.find((kept) => isNear(kept) && (kept.ref || isEnoughAlone));
      if (!gone) continue;
      replaced.set(invoiceId, { ...gone, isUnsure: !isNumberAlike && Boolean(gone.ref) });
      taken.add(gone.name);
    }
  }
  return replaced;
}

/** Whether the company owes VAT for it, as for a sale, or for a purchase under reverse charge. */
export function isOwed({ direction, totals }: RunDocument): boolean {
  return direction === 'sale' || totals.selfAssessedOutput !== 0;
}
