/*
 * Builds the cover band of a statement: the holder's details beside a list of label and value
 * rows. `renderCoverBand` starts with the period and issue date, then adds rows according to the
 * kind of statement. With a cash book, `cashRows` supplies the box, its balances and its entry
 * counts in place of the transaction and account counts. The order of the pushes is the order of
 * the rows handed to `renderCover`.
 */
import { joinPresent } from '#shared/text';
import { issueDate } from '../../fingerprint';
import type { CashBookSection, StatementMeta, StatementRequest } from '../../records';
import { DASH, isCompany, signed, upTo } from '../../vocabulary';
import { block, type Html } from '../html';
import { type CoverRow, renderCover, renderHolder } from '../page';
import { cashClosing, periodWords } from '../vocabulary';

function cashRows(cashBook: CashBookSection, request: StatementRequest, meta: StatementMeta): CoverRow[] {
  const { boxName, currency, opening, closing, moves } = cashBook;
  const counted = request.transactions.length;
  const voided = moves.filter((move) => move.state === 'void').length;
  // Waiting entries are what remains once counted and void ones are taken away, so
  // `request.transactions` must hold just the posted entries of the box. With 10 moves, 7
  // transactions and 2 void, 1 is waiting.
  const waiting = moves.length - counted - voided;
  // The count is turned into text because "0" is truthy where the number 0 is not, so a box
  // without posted entries still states its count.
  const entries = [String(counted), voided > 0 && `${voided} void`, waiting > 0 && `${waiting} waiting for approval`];
  return [
    ['Cash box', `${boxName} · ${currency}`],
    ['Opening balance', `${signed(opening, currency)} ${currency}`],
    [cashClosing(request, meta).label, `${signed(closing, currency)} ${currency}`],
    ['Entries', joinPresent(entries)],
  ];
}

export function renderCoverBand(request: StatementRequest, meta: StatementMeta, docLine: string): Html {
  const { accountHolder: holder, banks, cashBook, dataUntil } = request;
  const coverRows: CoverRow[] = [
    ['Period', periodWords(request)],
    ['Issued', issueDate(meta.issuedAt)],
  ];
  if (isCompany(request) && banks?.length) coverRows.push(['Banks', banks.join(' · ')]);
  if (cashBook) coverRows.push(...cashRows(cashBook, request, meta));
  else coverRows.push(['Transactions', request.transactions.length], ['Accounts', request.accounts?.length ?? 0]);
  // The date up to which bank data runs is left out for a cash book, even when the request carries
  // one.
  if (!cashBook && dataUntil) coverRows.push(['Bank data', upTo(dataUntil)]);
  if (docLine) coverRows.push(['Documentation', docLine]);

  return renderCover({
    holderLabel: isCompany(request) ? 'Company' : 'Account holder',
    holderHtml: holder
      ? renderHolder(holder, ['registrationNumber', 'vatNumber', 'customerId', 'tolvikUid', 'email'])
      : block('dim', DASH),
    detailsLabel: 'Statement details',
    coverRows,
  });
}
