/*
 * Turns one period's answers, VAT profile and bank rows into the summary that is kept and shown as
 * its run. The documents are first narrowed to those the run counts, and the status counts,
 * returns, refund claims, sales list, lost VAT, review list and hash all rest on that narrowed
 * list. The gaps get the whole input as well, since they also name documents that are in no
 * figure. They read the status counts, returns and movements too, so those have to be worked out
 * before them.
 */
import { sha256Hex } from '#core/base/hash';
import { compareText } from '#shared/text';
import { rounderFor } from '../amounts';
import type { TxnVatClassification } from '../bank-rows/record';
import type { VatProfile } from '../profile/record';
import { ecSalesList, filingsOf } from './filings';
import { gapsOf } from './gaps';
import { movementsOf } from './movements';
import { countedIn, MISSING, type Period, type RunDocument, type VatRunSummary } from './record';

export interface RunInput extends Period {
  mcId: number;
  profile: VatProfile;
  profileConfirmed: boolean;
  /** Those of other days are left out. One without a date can't be placed, and so is named in every run. */
  documents: RunDocument[];
  /** Those of this period only. */
  transactions: TxnVatClassification[];
  extraGaps: string[];
}

/**
 * Each status starts at 0, so one without documents still has a figure. A new status needs its key
 * here, or its count becomes NaN.
 */
function countByStatus(documents: RunDocument[]): VatRunSummary['byStatus'] {
  const counts = { claimable: 0, refund: 0, 'not-recoverable': 0, review: 0, 'not-read': 0, output: 0, none: 0 };
  for (const { status } of documents) counts[status]++;
  return counts;
}

/**
 * If 50 of 200 VAT is lost on a claimable document, 50 is listed with "Only a part is lost". A
 * document that is wholly lost but has 0 in `notRecoverable` is listed with its full 200.
 */
function lostVat(documents: RunDocument[]): VatRunSummary['notRecoverable'] {
  return documents
    .filter(({ status, totals }) => status === 'not-recoverable' || (totals.notRecoverable > 0 && status !== 'review'))
    .map(({ invoiceId, status, totals, currency, summary }) => ({
      invoiceId,
      vat: rounderFor(currency)(totals.notRecoverable || totals.vat),
      currency: currency ?? MISSING,
      reason: status === 'not-recoverable' ? summary : `Only a part is lost: ${summary}`,
    }));
}

function sortedAsText(entries: (string | number)[][]): (string | number)[][] {
  const written = entries.map((entry) => ({ entry, text: entry.join() }));
  return written.sort((a, b) => compareText(a.text, b.text)).map(({ entry }) => entry);
}

/**
 * The profile's `updatedAt` and `updatedBy` are blanked, so saving it again unchanged keeps the
 * hash. Documents and bank rows are sorted, so the order in which they were loaded doesn't count
 * either.
 */
function runHash({ from, to, profile, transactions }: RunInput, documents: RunDocument[]): string {
  const inputs = {
    from,
    to,
    profile: { ...profile, updatedAt: null, updatedBy: null },
    docs: sortedAsText(documents.map(({ invoiceId, inputsHash }) => [invoiceId, inputsHash])),
    txns: sortedAsText(transactions.map(({ ref, type, scope, amount }) => [ref, type, scope, amount])),
  };
  return sha256Hex(JSON.stringify(inputs));
}

/** Builds the run. It reads nothing but its input, so the same input always gives the same run. */
export function buildRun(input: RunInput): VatRunSummary {
  const { mcId, from, to, profile, profileConfirmed } = input;
  // Taken before the documents are narrowed, so the versions are known even if none of those given
  // counts in this period.
  const [anyAnswer] = input.documents;
  const documents = countedIn(input.documents, input);
  const byStatus = countByStatus(documents);
  const { returns, refunds } = filingsOf(documents, profile, input);
  const transactions = movementsOf(input.transactions);
  return {
    mcId,
    from,
    to,
    engineVersion: anyAnswer?.engineVersion ?? '',
    lawVersion: anyAnswer?.lawVersion ?? '',
    kbVersion: anyAnswer?.kbVersion ?? '',
    profileConfirmed,
    documents: documents.length,
    byStatus,
    returns,
    refunds,
    ecSales: ecSalesList(documents),
    notRecoverable: lostVat(documents),
    review: documents
      .filter(({ status }) => status === 'review')
      .map(({ invoiceId, review }) => ({ invoiceId, reasons: review })),
    gaps: gapsOf(input, { byStatus, returns, transactions }),
    transactions,
    inputsHash: runHash(input, documents),
  };
}
