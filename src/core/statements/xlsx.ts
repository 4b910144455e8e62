/*
 * Turns the rows of a statement into an Excel workbook and answers its bytes. A block of facts
 * about issuer, holder and period comes first, then the column heads, then a line for each row.
 * One list of columns gives the heads, the cells and the widths, so these stay aligned.
 */
import { joinPresent } from '#shared/text';
import { type Cell, columnsOf, rowToColumns } from './columns';
import type { StatementData, StatementRequest, StatementRow } from './records';
import { isCompany, issuerName, upTo } from './vocabulary';

/**
 * The part after the semicolon is for negative amounts: −1234.5 shows in red as -1,234.50.
 */
const MONEY_FORMAT = '#,##0.00;[Red]-#,##0.00';

/**
 * A fact that is missing or empty gets no line at all, so the height of the header block varies.
 */
function knownFacts(facts: Record<string, Cell>): Cell[][] {
  return Object.entries(facts).filter(([, value]) => value);
}

function headerBlock(request: StatementRequest, { issuer, issuedAt }: StatementData): Cell[][] {
  const holder = request.accountHolder;
  const company = isCompany(request);
  const title = company ? 'Company statement compiled from the banks’ records' : 'Official account statement';
  return [
    [`${issuerName(issuer)} — ${title}`],
    ...knownFacts({
      'Issuer reg. no.': issuer.registrationNumber,
      'Issuer BIC': issuer.bic,
      Regulator: issuer.regulator,
    }),
    ['Account holder', holder?.name || request.clientLabel || ''],
    ...knownFacts({
      'Registration no.': holder?.registrationNumber,
      'VAT no.': holder?.vatNumber,
      'Customer ID': holder?.customerId,
      'Tolvik UID': holder?.tolvikUid,
    }),
    company ? ['Banks', joinPresent(request.banks ?? [])] : ['Wallet(s)', request.walletLabel ?? ''],
    ['Period', request.rangeLabel],
    ['From', request.from, 'To', request.to],
    ['Generated', issuedAt],
    ...knownFacts({ 'Bank data': request.dataUntil && upTo(request.dataUntil) }),
    [],
  ];
}

export async function buildXlsx(
  rows: readonly StatementRow[],
  request: StatementRequest,
  data: StatementData,
): Promise<Uint8Array> {
  // Loaded on the call, so that importing this module does not load the workbook library.
  const { default: writeWorkbook } = await import('write-excel-file/node');
  const columns = columnsOf(isCompany(request));
  // The heads must stay last here: the length of this list is the number of rows that stay in view
  // while scrolling.
  const header = [...headerBlock(request, data), columns.map((column) => column.head)];
  // The amount and the fee are the only numbers in a row.
  const lines = rows.map((row) =>
    rowToColumns(row, columns).map((cell) => (typeof cell === 'number' ? { value: cell, format: MONEY_FORMAT } : cell)),
  );
  // An empty text becomes an empty cell. The comparison is strict, so an amount of 0 is still
  // written.
  return writeWorkbook(
    [...header, ...lines].map((cells) => cells.map((cell) => (cell === '' ? null : cell))),
    {
      sheet: 'Transactions',
      columns: columns.map(({ width }) => ({ width })),
      stickyRowsCount: header.length,
    },
  ).toBuffer();
}
