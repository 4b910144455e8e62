/** Which of today's documents the kept returns hold. */
import { perRun } from '#core/base/lifecycle';
import { CORRECTED_WITHIN } from '#core/documents/repeated-papers/of-one-number';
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
 * What tells that one paper took the place of another, the surest first: one fact of the four may have been misread, or an
 * invoice issued again with another day and sum. A bad scan may tell both its number and its sum wrongly.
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

/** In the order of `TELLING`; null where a fact is missing. */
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

/** Names a document that had no vault uid when its run was kept, on the device that kept it. */
const hereOf = ({ invoiceId, vendor }: PaperNames) => `#${invoiceId} ${(vendor ?? '').toLowerCase()}`;

const keptDocuments = perRun(() => new Map<string, Map<string, KeptDocument>>());

/** What people have said of a document's VAT. */
interface Said {
  shares: string;
  /** What was bought, where they or the rule of its supplier tell. */
  natures: string;
  /** The VAT of which nothing is deducted. How much is of the rest may follow from the company's profile alone. */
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
 * Its VAT could be deducted, but the company has no registration for that. A new company's number may come later, and hold for
 * these days.
 */
export function lacksRegistration({ status, lines }: RunDocument): boolean {
  return status === 'not-recoverable' && lines.some((line) => line.deductiblePct > 0 && line.recovery === 'none');
}

/** What was still to be read or decided, or was taken for no purchase or sale of the company, is in the run, but in no figure. */
function isCounted(document: RunDocument): boolean {
  const { status, direction } = document;
  return direction !== 'none' && !isOneOf(status, UNDECIDED) && !lacksRegistration(document);
}

/** By their names. A kept run never changes, and holds an answer of some pages for each document, of which little is needed. */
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

/** The ids of documents are another device's, and how often a state takes returns changes no figure. */
const withoutNotes = (key: string, value: unknown) => (isOneOf(key, ['documents', 'otherFiling']) ? undefined : value);

/** What a run files and rests on. */
function filedBy(run: VatRunSummary, counted: readonly RunDocument[]): string {
  const taxes = counted.map(({ ref, status, totals }) => ({ ref, status, totals }));
  const entries = [...run.returns, ...run.refunds, ...run.ecSales, ...run.transactions.byType, ...taxes];
  return JSON.stringify([run.documents, ...entries.map((entry) => JSON.stringify(entry, withoutNotes)).sort()]);
}

/** What people confirm after a run, often without changing its figures: the company's profile, and the VAT numbers with VIES. */
function confirmedIn({ profileConfirmed, gaps }: VatRunSummary): number {
  return Number(profileConfirmed) + Number(!gaps.some((gap) => gap.includes('VIES')));
}

/** The run that was last kept for these days, on whatever device, if this one would say nothing that it doesn't. */
export function keptAlike({ summary, items }: VatRunPreview): FrozenRunSummary | null {
  const last = listVatRuns(summary.mcId).find(({ from, to }) => from === summary.from && to === summary.to);
  if (!last || confirmedIn(summary) > confirmedIn(last)) return null;
  if (wasLook(last) && localDay() > last.to) return null;
  const isAlike =
    filedBy(last, [...documentsOf(last).values()]) === filedBy(summary, items.documents.filter(isCounted));
  return isAlike ? last : null;
}

/** Another device's document of that id may be from the same supplier, but tells another number and day. */
const isItself = (kept: KeptDocument, { number, date }: PaperNames) => kept.number === number || kept.date === date;

/**
 * What the first of these runs that has it holds of a document, whatever was corrected in it since. An invoice may come after its
 * till receipt was filed, and is then the one that is counted: its VAT was deducted with the receipt.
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

/** What these runs hold of papers that are no longer here. */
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

/** Whether it is clear, or of no matter, that it is no paper that an earlier return has. */
function isAnother(document: RunDocument): boolean {
  return isOwed(document) || document.isSettled || !isOneOf(document.status, ['claimable', 'refund', ...UNDECIDED]);
}

export interface ReplacedDocument extends KeptDocument {
  /** Nothing but a person tells whether it was replaced, or removed and another purchase alike. */
  isUnsure?: boolean;
}

/**
 * The removed papers by the id of the one that took their place, as a better scan does. Each stands for one only, and next
 * month's bill for none, though it may bear the same number.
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
    // Two purchases may have all but the number in common.
    const isNumberAlike = facts.includes('invoiceNo');
    // An older run names no vault uids, and then each of its papers is sought by what it says: more than supplier and day.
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
