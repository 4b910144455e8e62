/** Documents already held that may be the one of an import line. */

import { getOrCreate, unique } from '#shared/collections';
import { daysBetween } from '#shared/days';
import type { ImportLine } from '#shared/import/lines';
import type { Duplicate } from '#shared/import/sessions';
import { mayBeOneSupplier } from '#shared/supplier-names';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { shortDayText } from '#shared/written-days';
import { plainAmount } from '#shared/written-money';
import { currenciesAgree, isSameAmount } from './amounts';
import { normNumber } from './numbers';
import { earlierRefs, isEarlierImport, ownRef } from './references';

export interface HeldDocument {
  id: number;
  vendor: string | null;
  number: string | null;
  total: number | null;
  currency: string | null;
  date: string | null;
  due: string | null;
  vat: number | null;
  category: string | null;
  /** The hash of its file as it is here, and as it was first stored. */
  sha: string | null;
  fileHash: string | null;
  ref: string | null;
  source: string | null;
  hasFile: boolean;
  /** It belongs to a payment. */
  linked: boolean;
}

/** What the line could bring to a held document. */
interface Bringing {
  file: boolean;
  /** A free payment that fits exactly. */
  payment: boolean;
}

type Verdict = Pick<Duplicate, 'rule' | 'strength' | 'words'>;

const LEAST_NUMBER = 2;
/** An export may give another of the invoice's days. */
const MOST_DAYS_APART = 180;

/** "Kalkara Marine · no. KM-5109 · 8 Jun 2026 · 1864.40 EUR" */
function docLabel({ vendor, number, date, total, currency }: HeldDocument): string {
  const amount = total !== null && plainAmount(total, currency);
  return joinPresent([vendor || 'A document', number && `no. ${number}`, date && shortDayText(date), amount]);
}

/** What the held document lacks and the line has, in words. */
function addsTo(document: HeldDocument, line: ImportLine, { file, payment }: Bringing): string[] {
  const additions: [word: string, isNew: boolean][] = [
    ['picture', file && !document.hasFile],
    ['number', Boolean(line.number) && !document.number],
    ['VAT', line.vat !== null && document.vat === null],
    ['supplier', Boolean(line.supplier) && !document.vendor],
    ['due date', Boolean(line.dueDate) && !document.due],
    ['category', Boolean(line.category) && !document.category],
    ['payment link', payment && !document.linked],
  ];
  return additions.flatMap(([word, isNew]) => (isNew ? word : []));
}

function isSameSum(line: ImportLine, document: HeldDocument): boolean {
  return isSameAmount(line.total, document.total) && currenciesAgree(line.currency, document.currency);
}

function isSameNumber(line: ImportLine, document: HeldDocument): boolean {
  const number = normNumber(line.number);
  if (number.length < LEAST_NUMBER || number !== normNumber(document.number)) return false;
  const isSupplier = mayBeOneSupplier(line.supplier, document.vendor, { byMostWords: isSameSum(line, document) });
  return isSupplier || (!line.supplier && !document.vendor);
}

/** Whether a number that both have may name two invoices: many suppliers number each year from 1. */
export function areYearsApart(date: string | null, other: string | null): boolean {
  return date !== null && other !== null && Math.abs(daysBetween(date, other)) > MOST_DAYS_APART;
}

function judge(line: ImportLine, refs: string[], document: HeldDocument, fileSha: string | null): Verdict | null {
  if (isEarlierImport(line, document, refs)) {
    return { rule: 'ref', strength: 'same', words: 'imported before from an export' };
  }
  if (fileSha && hashesOf(document).includes(fileSha.toLowerCase())) {
    return { rule: 'content', strength: 'same', words: 'the same file is already in Records' };
  }
  if (isSameNumber(line, document)) {
    const party = line.supplier ? 'supplier' : 'party';
    const words = `the same number (${line.number}) from the same ${party}`;
    if (!areYearsApart(line.date, document.date)) return { rule: 'number+supplier', strength: 'same', words };
    return { rule: 'number+supplier', strength: 'maybe', words: `${words}, in another year` };
  }
  const isSameDay = line.date !== null && line.date === document.date;
  if (!isSameDay || !isSameSum(line, document)) return null;
  const known = mayBeOneSupplier(line.supplier, document.vendor) ? ', from the same supplier' : '';
  return { rule: 'amount+date', strength: 'maybe', words: `the same amount on the same day${known}` };
}

function hashesOf({ sha, fileHash }: HeldDocument): string[] {
  return [sha, fileHash].filter(isPresent).map((hash) => hash.toLowerCase());
}

/** Where a document is looked for. Every rule asks for one of these to be equal. */
function keysOf(refs: (string | null)[], number: string | null, date: string | null, hashes: string[]): string[] {
  const keys = [
    ...refs.map((ref) => ref && `ref ${ref}`),
    ...hashes.map((hash) => `file ${hash}`),
    normNumber(number) && `number ${normNumber(number)}`,
    date && `date ${date}`,
  ];
  return keys.filter((key): key is string => Boolean(key));
}

export type DuplicateFinder = (line: ImportLine, fileSha?: string | null, has?: Partial<Bringing>) => Duplicate[];

/**
 * Looks many lines up among the same documents, which are indexed once. The sure duplicates come first, each group in
 * the order of the documents.
 */
export function duplicateFinder(held: readonly HeldDocument[]): DuplicateFinder {
  const places = new Map<string, number[]>();
  held.forEach((document, place) => {
    const keys = keysOf([document.ref && ownRef(document.ref)], document.number, document.date, hashesOf(document));
    for (const key of keys) getOrCreate(places, key, () => []).push(place);
  });
  return function findDuplicates(line, fileSha = null, { file = false, payment = false } = {}) {
    const refs = earlierRefs(line);
    const keys = keysOf(refs, line.number, line.date, fileSha ? [fileSha.toLowerCase()] : []);
    const near = unique(keys.flatMap((key) => places.get(key) ?? [])).sort((one, other) => one - other);
    const found = near.flatMap((place): Duplicate[] => {
      const document = held[place];
      const verdict = document && judge(line, refs, document, fileSha);
      if (!verdict) return [];
      const adds = addsTo(document, line, { file, payment });
      return [{ invoiceId: document.id, ...verdict, label: docLabel(document), source: document.source, adds }];
    });
    return [
      ...found.filter(({ strength }) => strength === 'same'),
      ...found.filter(({ strength }) => strength === 'maybe'),
    ];
  };
}
