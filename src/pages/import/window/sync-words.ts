/** What the last step says of an import before and after it is written. */
import { SERVICE_NAME } from '#shared/addresses';
import type { CommitResult, ImportCounts, ImportSummary } from '#shared/import/sessions';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { shortDayText } from '#shared/written-days';
import { formatCount } from '#shared/written-money';

/** A count and what it counts. */
export type Tally = [count: number, words: string][];

/**
 * Feeds the tally shown both on the ready page and while the import is being written, so it speaks
 * of plans, not results. Rows with a count of zero stay in the list; the tally in sync.ts marks
 * them rather than dropping them.
 */
export function plannedTally(counts: ImportCounts): Tally {
  // Undecided lines are written nowhere, so they are added to the skipped ones below and named in
  // brackets there. With 3 skipped and 2 undecided the row reads 5 "skipped (2 not decided)"; with
  // none undecided the brackets fall away.
  const undecided = counts.undecided > 0 ? ` (${formatCount(counts.undecided)} not decided)` : '';
  return [
    [counts.match, 'matched to a payment'],
    [counts.noPayment, 'no payment yet'],
    [counts.cash, 'paid in cash → Cash onboard'],
    [counts.enrich, 'add to what is held'],
    [counts.duplicate, 'already held'],
    [counts.bill, `To Pay ${pluralWord(counts.bill, 'bill')} already`],
    [counts.skip + counts.undecided, `skipped${undecided}`],
    [counts.notOurs, 'not ours'],
    [counts.withFile, 'with their file'],
  ];
}

export function resultTally(result: CommitResult): Tally {
  // A result may come without this count, which then stands for zero. Its row is the one that
  // vanishes at zero, while the other rows stay with their 0.
  const { mergedReceipts = 0 } = result;
  return [
    [result.imported, `${pluralWord(result.imported, 'document')} written`],
    [result.matched, 'linked to their payment'],
    [result.receipts, pluralWord(result.receipts, 'receipt sent as a receipt', 'receipts sent as receipts')],
    ...(mergedReceipts > 0 ? ([[mergedReceipts, 'merged with a receipt already held']] satisfies Tally) : []),
    [result.cash, 'paid in cash'],
    [result.toPay, 'put in To Pay'],
    [result.enriched, `held ${pluralWord(result.enriched, 'document')} added to`],
    [result.merged, 'already in Records (same file)'],
    [result.noPayment, 'no payment yet'],
    [result.duplicates, 'already held'],
    [result.skipped + result.notOurs, 'skipped or not ours'],
    [result.withoutFile, 'without a file yet'],
  ];
}

/**
 * Explains both answers of the To Pay question, whose buttons are built in sync.ts. The
 * consequences told here have to stay true to what importUnpaidToPay makes of yes and no.
 */
export function unpaidWords(unpaid: number): string {
  const invoices = `${unpaid} purchase ${pluralWord(unpaid, 'invoice')} with no payment found.`;
  return `${invoices} Yes: each becomes a To Pay bill (not a Records document). No: they go to Records, unlinked.`;
}

/**
 * Some lines written while the import is still open means an earlier Sync stopped halfway, so the
 * promise that nothing has been written must not be shown then.
 */
export function readyWords({ written, lines }: Pick<ImportSummary, 'written' | 'lines'>): string {
  if (written > 0) {
    // The verb follows the written lines, not the total: 1 of 10 lines "is", 3 of 10 lines "are".
    const share = `${formatCount(written)} of ${plural(lines, 'line')} ${pluralWord(written, 'is', 'are')}`;
    return `Sync was interrupted: ${share} written already. Press Sync to write the rest. What is written can be changed in Records and To Pay.`;
  }
  return `Nothing has been written yet. Sync writes the documents into Records, links them to their payments and sends them to ${SERVICE_NAME} through the app’s own sync. Until then everything here can be undone.`;
}

export const HIDDEN_PAYMENTS =
  'Your role doesn’t show you this company’s payments, so invoices that are already paid count as unpaid here. Whoever sees the payments can match them.';

/**
 * Quotes the label of the "Undo every decision" button on the ready page, so a new label there has
 * to be carried over here.
 */
export const NO_BANK_YET =
  'No bank of this company has been read yet, so invoices that are already paid count as unpaid here. Connect the bank first, then press “Undo every decision”: each line finds its payment.';

/** Many companies begin with a new account, beside one at a bank that can't be connected. */
export function paymentsSinceWords(day: string): string {
  // The “No” it advises is the second choice of the To Pay question, drawn right under this
  // warning.
  return `Payments are known from ${shortDayText(day)} on, so invoices that were paid before that, or from another account, count as unpaid here. If there are any, answer “No” and add only the unpaid ones in To Pay, or the others are paid twice.`;
}

/** They go to Records, which nobody pays from. */
export function withoutFileWords(count: number): string {
  const invoices = `${count} unpaid ${pluralWord(count, 'invoice has', 'invoices have')} no file, and To Pay takes none without.`;
  return `${invoices} Add the file on each line, or add the bill in To Pay later.`;
}

type Outcome = Pick<ImportSummary, 'status' | 'companyLabel' | 'stillLinked'>;

export function outcomeWords({ status, companyLabel, stillLinked }: Outcome): string {
  // Any status but "undone" gets the sentence of a written import, so callers must not pass one
  // that is still open; draw sends those to the ready page.
  if (status !== 'undone') {
    return `The documents are in ${companyLabel}’s Records; the app’s sync sends them to ${SERVICE_NAME}.`;
  }
  const gone = 'What this import wrote is gone again; nothing of it had left this Mac.';
  // Taking back removes what the import wrote, but links it gave to documents held before can
  // remain. Only then is the second sentence added: for 2 it says that 2 documents are still
  // linked to their payments.
  if (stillLinked === 0) return gone;
  const [documents, their] = [
    plural(stillLinked, 'document'),
    pluralWord(stillLinked, 'its payment', 'their payments'),
  ];
  return `${gone} ${documents} that you had before ${pluralWord(stillLinked, 'is', 'are')} still linked to ${their}: unlink in Records what is wrong.`;
}

/**
 * Expects at least one receipt, as the outcome page asks for it only when something is unsent. The
 * closing condition matters to whoever entered the receipts by hand; "Don’t send" is their way
 * out.
 */
export function unsentWords(count: number): string {
  const receipts = `${plural(count, 'receipt')} ${pluralWord(count, 'is', 'are')} not on ${SERVICE_NAME} yet`;
  return `${receipts}, and the cash book lacks what was paid in cash. Send ${pluralWord(count, 'it', 'them')} once you are online and signed in, unless you have typed ${pluralWord(count, 'it', 'them')} into the cash book meanwhile.`;
}

/**
 * Gives only the title and message; dropReceipts adds the button's label and the danger mark
 * before asking.
 */
export function dropQuestion(count: number): { title: string; message: string } {
  return {
    title: `Leave ${plural(count, 'receipt')} unsent?`,
    message: `The ${pluralWord(count, 'document stays', 'documents stay')} in Records, and the cash book gets nothing from ${pluralWord(count, 'it', 'them')}.`,
  };
}

export function takenBackWords({ takenBack, alreadySent }: { takenBack: number; alreadySent: number }): string {
  // With nothing sent already the second part is false instead of "0 already on" the service, so
  // the toast tells only what was taken back.
  return joinPresent([`${takenBack} taken back`, alreadySent > 0 && `${alreadySent} already on ${SERVICE_NAME}`]);
}

/**
 * The third point says "above" because the card with these points is drawn below the To Pay
 * question. Moving either one makes that word wrong.
 */
export const SYNC_POINTS = [
  `A receipt becomes one record, as a Mossbinder receipt does: its document, its expense on ${SERVICE_NAME}, and its link to the payment.`,
  'Paid in cash: the receipt goes into the Cash onboard book (its box and its rules) — never matched to a bank line.',
  'An invoice with its payment: the document, linked. Unpaid: To Pay, if you said so above.',
  'Already held: nothing new — “add to” fills only what the document held lacks (its picture, number, VAT, supplier, due date, category, payment).',
  'Skipped, not ours, To Pay bills already: nothing.',
];
