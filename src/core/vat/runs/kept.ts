/** The returns that were kept, and which of today's documents they hold. */
import { perRun } from '#core/base/lifecycle';
import { firstInvoiceNo } from '#core/documents/invoice-numbers';
import { CORRECTED_WITHIN } from '#core/documents/repeated-papers';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { getOrCreate, minBy, sumBy, uniqueBy } from '#shared/collections';
import { daysBetween } from '#shared/days';
import { round2 } from '#shared/money';
import { normVendor } from '#shared/supplier-names';
import { isOneOf } from '#shared/values';
import { type FrozenRunSummary, getVatRun, listVatRuns } from '../frozen-runs';
import { FILINGS } from '../profile/record';
import { isOfMonths, isReturnPeriod } from './filings';
import {
  type PaperNames,
  type Period,
  type RunDocument,
  UNDECIDED,
  type VatRunPreview,
  type VatRunSummary,
} from './record';

export interface KeptRun extends Period {
  runId: string;
  /** 1 where the company's states take no return for these days. Null where it has nothing to file. */
  isNoReturn?: number | null;
}

export interface KeptDocument extends RunDocument {
  name: string;
  run: KeptRun;
  traits: Traits;
  said: Said;
}

/** The newest first, and of each period only that. */
export function keptRuns(primary: number): KeptRun[] {
  const runs = sql<KeptRun>(`
    SELECT run_id AS runId, period_from AS "from", period_to AS "to", (
      SELECT min(value ->> 'otherFiling' IS NOT NULL) FROM json_each(iif(json_valid(summary), summary, '{}'), '$.returns')
    ) AS isNoReturn
    FROM vat_runs WHERE managed_client_id = ?
    ORDER BY created_at DESC, rowid DESC
  `).all(primary);
  return uniqueBy(runs, ({ from, to }) => `${from} ${to}`);
}

/** Days by which two months differ, or two quarters. */
const ALIKE_WITHIN = 3;

const lengthOf = ({ from, to }: Period) => daysBetween(from, to);
const unlike = (one: Period, other: Period) => Math.abs(lengthOf(one) - lengthOf(other));

/**
 * The year so far is kept as a look, though it may be nearly as long as a quarter. Two months, which Norway and Ireland ask for, are
 * a return only to other runs of two months.
 */
function isLookTo(period: Period, run: Period): boolean {
  const areOfTwoMonths = [period, run].every((days) => isOfMonths(2, days));
  return !areOfTwoMonths && !FILINGS.some((filing) => isReturnPeriod(filing, run));
}

/**
 * A run of the whole year sums up its quarters, unless the year is the return and they were looks. A quarter is no sum of the
 * one month that its accountant got by itself.
 */
function isSum(run: KeptRun, runs: readonly KeptRun[]): boolean {
  const parts = runs.filter((part) => part !== run && run.from <= part.from && part.to <= run.to);
  const filed = parts.filter(({ isNoReturn }) => isNoReturn !== null);
  const isReturn = !run.isNoReturn && filed.length > 0 && filed.every(({ isNoReturn }) => isNoReturn);
  return sumBy(parts, (part) => lengthOf(part) + 1) > lengthOf(run) && !isReturn;
}

/**
 * Those of other days, which follow each other without sharing any: beside the quarters, a run of the year so far is a look and
 * no return. Where one state takes a return each quarter and another each month, the months follow no quarter.
 */
export function otherReturns(period: Period, runs: readonly KeptRun[]): KeptRun[] {
  const isLook = (run: Period) => isLookTo(period, run);
  const beside = runs.filter(
    (run) => run.from <= period.to && run.to >= period.from && !isLook(run) && unlike(run, period) > ALIKE_WITHIN,
  );
  const isOfOtherKind = (run: KeptRun) => beside.some((other) => unlike(run, other) <= ALIKE_WITHIN);
  const isSide = (run: KeptRun) => isLook(run) || (beside.length === 0 && isSum(run, runs));
  const likeliest = runs.toSorted(
    (one, other) =>
      Number(isOfOtherKind(one)) - Number(isOfOtherKind(other)) ||
      Number(isSide(one)) - Number(isSide(other)) ||
      unlike(one, period) - unlike(other, period),
  );
  /** Of those as near, the likeliest. */
  const nearest = (among: readonly KeptRun[], daysTo: (run: KeptRun) => number) =>
    minBy(
      among.filter((run) => daysTo(run) > 0),
      daysTo,
    );
  // The first month that is filed by itself follows a quarter.
  const before = (day: string) => nearest(likeliest, ({ to }) => daysBetween(to, day));
  // So does the first year that is filed at once.
  const ofItsKind = likeliest.filter((run) => !isOfOtherKind(run));
  const longer = likeliest.filter((run) => !isLook(run) && lengthOf(run) > lengthOf(period));
  const after = (day: string) => {
    const daysTo = ({ from }: KeptRun) => daysBetween(day, from);
    return nearest(ofItsKind, daysTo) ?? nearest(longer, daysTo);
  };
  const returns: KeptRun[] = [];
  for (let run = before(period.from); run; run = before(run.from)) returns.push(run);
  for (let run = after(period.to); run; run = after(run.to)) returns.push(run);
  return returns;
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
    seller: normVendor(vendor),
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
