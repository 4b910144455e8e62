/** A company statement's money, bank by bank. */
import { unique } from '#shared/collections';
import { compareText } from '#shared/text';
import type { StatementAccount, StatementRequest, StatementRow } from '../../records';
import { externalRows, flowOf } from '../../rows';
import { balanceOf, currencyOf } from '../../vocabulary';
import { type Content, type Html, html } from '../html';
import { balanceCell, flowCells, table, totalCells, wideRow } from '../tables';
import { balancesAsAt, section } from '../vocabulary';

/**
 * The phrase from `balancesAsAt` is spliced into a sentence that already says "its balance". Where
 * it contains "as at its", the replacement shortens that to "at its", giving "its balance at its
 * latest record"; any other wording passes through unchanged.
 */
function noteOf(request: StatementRequest): string {
  const asAt = balancesAsAt(request, 'its latest record').replace('as at its', 'at its');
  return `Each bank’s money in and out for the period, as its own records show them, and its balance ${asAt}. The company line leaves out money moved between the company’s own banks (marked OWN TRANSFER in the ledger).`;
}

interface BankLine {
  bank: string;
  rows: StatementRow[];
  accounts: StatementAccount[];
}

/**
 * A missing bank name becomes the empty string, so such rows share one key. `renderBankTotals`
 * applies the same rule to accounts, and `currencyRows` prints that key as "Bank".
 */
export function ownBankOf({ txn }: StatementRow): string {
  return txn.ownBankName ?? '';
}

function currencyRows(currency: string, lines: readonly BankLine[]): Content {
  // Only the company line is filtered through `externalRows`, while each bank line counts all its
  // rows. If 100 moves from one own bank to another, it shows as out at the first and in at the
  // second but not here, so the bank lines need not add up to this total.
  const companyFlow = flowOf(lines.flatMap((line) => externalRows(line.rows)));
  const companyBalance = balanceOf(lines.flatMap((line) => line.accounts));
  return [
    wideRow('group', 5, currency),
    lines.map(
      ({ bank, rows, accounts }) =>
        html`<tr><td>${bank || 'Bank'}</td>${flowCells(flowOf(rows), currency)}${balanceCell(balanceOf(accounts), currency)}</tr>`,
    ),
    html`<tr class="total">
      <td>Company, excluding transfers between its banks</td>${totalCells(companyFlow, currency)}${balanceCell(companyBalance, currency)}
    </tr>`,
  ];
}

export function renderBankTotals(rows: readonly StatementRow[], request: StatementRequest): Html | null {
  const accounts = request.accounts ?? [];
  // A non-empty `request.banks` decides which banks can have a line and in what order; otherwise
  // the rows supply the names.
  const banks = unique(request.banks?.length ? request.banks : rows.map(ownBankOf));
  // Accounts contribute currencies too, so one that has a balance but no movement still gets its
  // group.
  const currencies = unique([...rows.map((row) => row.txn), ...accounts].map(currencyOf)).sort(compareText);
  if (currencies.length === 0) return null;

  // A bank is dropped from a currency in which it has neither rows nor accounts, but it can still
  // appear under another.
  const linesIn = (currency: string): BankLine[] =>
    banks
      .map((bank) => ({
        bank,
        rows: rows.filter((row) => ownBankOf(row) === bank && currencyOf(row.txn) === currency),
        accounts: accounts.filter((account) => (account.bank ?? '') === bank && currencyOf(account) === currency),
      }))
      .filter((line) => line.rows.length > 0 || line.accounts.length > 0);
  const body = currencies.map((currency) => currencyRows(currency, linesIn(currency)));
  const figures = ['Money in', 'Money out', 'Net', 'Balance'];
  return section('By bank', noteOf(request), table({ heads: ['Bank'], figures, rows: body }));
}
