/** How far each company is from closing a month, and what its operators are asked for. */
import type { CloseCompanyFacts, CloseMonth, VatGlance } from '#core/homes/records';
import { bankDay } from '#shared/stamps';
import { joinPresent, joinWords, plural, pluralWord } from '#shared/text';
import { dayAndMonth } from '#shared/written-days';
import { quarterWord } from '../models/day';
import { shortWhen } from '../rules/words';

/**
 * The tone does more than colour: askOperatorsText takes up the bank, documents and VAT cells just
 * when theirs is "warn".
 */
export interface CloseCell {
  text: string;
  tone: 'ok' | 'warn' | 'muted' | 'none';
}

export interface CloseRow {
  mcId: number;
  company: string;
  bank: CloseCell;
  documents: CloseCell;
  vat: CloseCell;
  questions: CloseCell;
  /** What the questions ask for, without when somebody was asked. */
  missing: string;
  /**
   * Decides who can be downloaded and who is asked, so it must stay false for a row that is still
   * arriving.
   */
  complete: boolean;
  isArriving: boolean;
}

/** What of the month is done. */
interface Done {
  bank: boolean;
  documents: boolean;
}

const UNKNOWN: CloseCell = { text: 'not known yet', tone: 'muted' };

/**
 * Works out first what is done, then lets the cells, the missing words and the verdict all read
 * that one answer, so they can't contradict each other.
 */
export function closeRow(company: CloseCompanyFacts, month: CloseMonth, now: number): CloseRow {
  const { mcId, label, bankAt, documents, vat, openQuestions, askedAt } = company;
  // Comes before any fact is used: counts that haven't arrived would read as real ones, and 0 of 0
  // documents as done.
  if (company.isArriving) return arrivingRow(company);
  const readOn = bankDay(bankAt);
  // ISO days compare as text. For a month to 2026-06-30, a read on 2026-07-01 is enough and one on
  // 2026-06-30 isn't, since the day could still bring payments. A company that needs no documents
  // has them done.
  const done = {
    bank: readOn !== null && readOn > month.to,
    documents: documents.done >= documents.total,
  };
  const complete = done.bank && done.documents && openQuestions === 0 && isVatInOrder(vat, done, month);
  const missing = missingWords(company, done);
  // When somebody was asked no longer matters once the month is complete.
  const asked = !complete && askedAt && `asked ${shortWhen(askedAt, now)}`;
  return {
    mcId,
    company: label,
    bank: bankCell(readOn, done, month, company.endedBanks),
    documents: documentsCell(company, done),
    vat: vatCell(vat, done, month),
    questions:
      missing || asked ? { text: joinPresent([missing, asked]), tone: 'none' } : { text: 'none', tone: 'muted' },
    missing,
    complete,
    isArriving: false,
  };
}

function arrivingRow({ mcId, label }: CloseCompanyFacts): CloseRow {
  const cells = { bank: { ...UNKNOWN, text: 'still arriving' }, documents: UNKNOWN, vat: UNKNOWN, questions: UNKNOWN };
  return { mcId, company: label, ...cells, missing: '', complete: false, isArriving: true };
}

/**
 * A bank that was disconnected doesn't hold the month up, but is named beside the good news.
 */
function bankCell(readOn: string | null, done: Done, month: CloseMonth, without: string[] = []): CloseCell {
  if (readOn === null) return { text: 'not read yet', tone: 'warn' };
  if (done.bank) {
    // Whoever disconnected it may still use it.
    const leftOut = without.length > 0 && `without ${joinWords(without)}, which was disconnected`;
    return { text: joinPresent([`complete to ${dayAndMonth(month.to)}`, leftOut], ', '), tone: 'ok' };
  }
  return { text: `only to ${dayAndMonth(readOn)}`, tone: 'warn' };
}

function documentsCell({ documents, bankAt }: CloseCompanyFacts, done: Done): CloseCell {
  const { done: filed, total } = documents;
  // That no document is needed can be said once the bank has been read; before that, zero may just
  // mean that no payments are known.
  if (total === 0) return bankAt ? { text: 'none needed', tone: 'muted' } : UNKNOWN;
  return { text: `${filed} of ${total}`, tone: done.documents ? 'ok' : 'warn' };
}

/**
 * The order of the checks is the rule: first whether the run belongs to this month, then whether
 * it is kept, then what keeps it from being ready. A kept run is thus shown as kept even when the
 * bank needs reading again.
 */
function vatCell(vat: VatGlance | null, done: Done, month: CloseMonth): CloseCell {
  if (!vat) return { text: 'no VAT returns', tone: 'muted' };
  const quarter = quarterWord(vat);
  // For June, a run to 2026-03-31 is overdue, while one to 2026-09-30 falls to the next line and
  // is merely announced.
  if (vat.to < month.from) return { text: `${quarter} run not kept yet`, tone: 'warn' };
  if (vat.to !== month.to) return { text: `${quarter} ends ${dayAndMonth(vat.to)}`, tone: 'muted' };
  if (vat.kept) return { text: joinPresent([`${quarter} run kept`, vat.signed && 'signed']), tone: 'none' };
  if (!done.bank) return { text: 'waits for the bank', tone: 'muted' };
  // The count to check isn't shown while the judging still goes on.
  if (vat.isBeingJudged) return UNKNOWN;
  if (vat.toCheck > 0) return { text: `${vat.toCheck} to check`, tone: 'warn' };
  if (vat.returns.length + vat.refunds.length > 0) return { text: `${quarter} run ready`, tone: 'none' };
  return { text: done.documents ? 'no VAT documents' : 'not started', tone: 'muted' };
}

/** An earlier quarter's run that isn't kept is warned of, but this month's own papers are complete without it. */
function isVatInOrder(vat: VatGlance | null, done: Done, month: CloseMonth): boolean {
  // Must stay in step with vatCell: "waits for the bank", "not known yet" and "to check" are the
  // states that block.
  return !vat || vat.to !== month.to || vat.kept || (done.bank && !vat.isBeingJudged && vat.toCheck === 0);
}

function missingWords({ bankAt, documents, openQuestions }: CloseCompanyFacts, done: Done): string {
  const bank = bankAt ? 'bank needs reading again' : 'bank not read yet';
  // Named after the larger part: 2 cards of 3 missing gives 4 > 3 and "card receipt", while 1 of 2
  // gives 2 > 2, which fails, and "document".
  const kind = documents.cards * 2 > documents.missing ? 'card receipt' : 'document';
  return joinPresent([
    !done.bank && bank,
    !done.documents && `${plural(documents.missing, kind)} missing`,
    openQuestions > 0 && `${plural(openQuestions, 'question')} waiting`,
  ]);
}

export function closeLead(rows: readonly Pick<CloseRow, 'complete' | 'isArriving'>[]): string {
  const done = rows.filter(({ complete }) => complete).length;
  const arriving = rows.filter(({ isArriving }) => isArriving).length;
  // Holds because no row is both complete and arriving; one that were both would be subtracted
  // twice.
  const waiting = rows.length - done - arriving;
  // Goes before the next check, which 0 of 0 would pass as "All 0 companies".
  if (rows.length === 0) return 'No company to close yet.';
  if (done === rows.length)
    return rows.length === 1 ? 'The company is complete.' : `All ${rows.length} companies are complete.`;
  const companies = pluralWord(rows.length, 'company is', 'companies are');
  const operators = pluralWord(waiting, 'is waiting on its operator', 'are waiting on their operators');
  return joinPresent(
    [`${done} of ${rows.length} ${companies} complete.`, waiting > 0 && `${waiting} ${operators}.`],
    ' ',
  );
}

/** The note that asks a company's operators to finish the month. */
export function askOperatorsText({ company, bank, documents, vat, missing }: CloseRow, month: string): string {
  // Cells that are fine or still unknown add nothing, so the operators read what they can act on.
  // The missing words come last, as they may hold several points of their own.
  const parts = [
    bank.tone === 'warn' && `the bank is ${bank.text}`,
    documents.tone === 'warn' && `documents ${documents.text}`,
    vat.tone === 'warn' && `VAT ${vat.text}`,
    missing,
  ];
  // With no part left the text is empty, and a general request takes its place.
  return `To close ${month} for ${company}: ${joinPresent(parts, '; ') || 'please check the month'}.`;
}
