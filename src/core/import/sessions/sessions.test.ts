/*
 * Drives whole imports against an offline core: an export is written to a temporary folder, read,
 * turned into a session, and then decided, searched, summed up or discarded. Most tests go through
 * `start`, which takes the reader's own proposal for the columns, and then check what the line
 * views and summaries say. Payments and documents are put straight into the store, before or after
 * the session begins, since a session has to notice both. Calls name lines from 0, while messages
 * to the person count from 1.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import excel from 'exceljs';
import { beforeEach, describe, expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { sql } from '#core/store/db';
import { remove } from '#core/store/remove-client';
import type { ImportReadAnswer, ReadOverride } from '#shared/import/lines';
import type { ImportSummary, LineDecision } from '#shared/import/sessions';
import { startOfflineCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { addBank } from '#testing/fixtures/store';
import { temporaryFolder } from '#testing/folder';
import { decide, fillInLine, setAutoAccept, setUnpaidToPay } from './decisions';
import { lineView, searchPayments } from './line-view';
import { sessionRow, stagingDir, whileCommitting } from './session';
import { discardSession, listSessions, readImportFile, startSession } from './start';
import { summaryOf } from './summary';
import { upsertLine } from './tables';

/**
 * Rows are matched to these columns by place. "10/06/2026,Kalkara,1,45," is invoice number 1 with
 * a total of 45, and its last comma leaves "Paid with" empty.
 */
const HEADER = 'Date,Supplier,Number,Total,Paid with';

let core: Awaited<ReturnType<typeof startOfflineCore>>;
let mcId: number;
let folder: string;

// Each test gets its own core, bank and folder. The checks that count whole tables, or update them
// without a WHERE, depend on finding no sessions of another test.
beforeEach(async () => {
  core = await startOfflineCore();
  mcId = addBank();
  folder = temporaryFolder();
});

/**
 * A second call with the same name overwrites the first file, so files that must exist side by
 * side need names of their own.
 */
function file(content: string | Uint8Array, name = 'export.csv'): string {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
}

/**
 * Nothing is corrected between reading and starting, so the header must have names that the reader
 * recognises by itself.
 */
async function start(rows: string[], header = HEADER): Promise<ImportSummary> {
  const path = file([header, ...rows].join('\n'));
  const { platform, mapping, options } = await readImportFile(path);
  return startSession(path, mcId, platform, mapping, options);
}

/**
 * A table name cannot be bound as a parameter, so it is written into the query.
 */
const stored = (table: string) => sql<number>(`SELECT count(*) FROM ${table}`).pluck().get();

describe('reading an export', () => {
  test('a file that cannot be imported says why', async () => {
    const endless = join(folder, 'endless.csv');
    // Opening a pipe that nobody writes to blocks, so a reader that simply opened it would hang
    // instead of refusing. `mkfifo` also ties this test to Unix-like systems.
    execFileSync('mkfifo', [endless]);
    // All files are written before the first is read. The large one is a single byte over 60 ×
    // 1024 × 1024, and the last has a second row of blank cells only, which gets another message
    // than a file with no second row.
    const refusals = [
      [join(folder, 'gone.csv'), 'That file is not there any more — choose it again.'],
      [folder, 'That is a folder, not a file.'],
      [endless, 'The file could not be read.'],
      [file(''), 'That file is empty.'],
      [
        file(Buffer.alloc(60 * 1024 * 1024 + 1), 'large.csv'),
        'That file is larger than 60 MB — export a shorter period.',
      ],
      [file('Date,Total', 'one.csv'), 'That file has no lines to import.'],
      [file('Date,Total\n , \n', 'header.csv'), 'That file has a header but no lines under it.'],
    ] as const;
    for (const [path, words] of refusals) await expect(readImportFile(path)).rejects.toThrow(words);
  });

  test('shows how it is read, and what is missing', async () => {
    // The title puts the header in the second row, which is 1 counted from 0. "When" is not
    // guessed to be a date, so both lines lack one. "1,000" may be a thousand or one with three
    // decimals, and the 5 beside it does not settle that.
    const path = file('Expenses\nWhen,Supplier,Total\n01/02/2026,Kalkara,5\n\n02/02/2026,Kalkara,"1,000"\n');
    const read = await readImportFile(path);
    expect(read).toMatchObject({
      headerRow: 1,
      rows: 3,
      samples: [
        ['01/02/2026', 'Kalkara', '5'],
        ['02/02/2026', 'Kalkara', '1,000'],
      ],
      platform: 'csv',
      confident: false,
      mappingFrom: 'guess',
      decimal: { ambiguous: true },
      problems: [
        'Choose the column with the date.',
        '2 of 2 lines have something that could not be read — they show it.',
      ],
    });
    // These numbers are rows of the file counted from 1, with the title, the header and the blank
    // row included, so the two lines stand in 3 and 5.
    expect(read.preview.map(({ rows }) => rows)).toEqual([[3], [5]]);
    const { platform, options } = read;
    // A mapping with only one of date and total is told which column is missing. With neither, the
    // answer is about the lines instead.
    const begin = (mapping: object) => startSession(path, mcId, platform, mapping, options);
    await expect(begin({ total: 2 })).rejects.toThrow('Choose the column with the date first.');
    await expect(begin({ date: 0 })).rejects.toThrow('Choose the column with the total first.');
    await expect(begin({ supplier: 1 })).rejects.toThrow('No line of the file reads as a document');
    // A refused start leaves nothing behind, neither a session nor a mapping that the next file
    // would be read by.
    expect([stored('import_sessions'), stored('import_mappings')]).toEqual([0, 0]);
  });

  test('counts the sheets that are left, since many lists have one for each month', async () => {
    const book = new excel.Workbook();
    for (const month of ['January', 'February', 'March']) {
      book.addWorksheet(month).addRows([
        ['Date', 'Total'],
        ['01/02/2026', 5],
      ]);
    }
    // This sheet has no list in it, so `otherSheets` is 2, for February and March, and not 3.
    book.addWorksheet('Notes').addRow(['Ask the accountant', 'about fuel']);
    const path = file(new Uint8Array(await book.xlsx.writeBuffer()), 'list.xlsx');
    expect(await readImportFile(path)).toMatchObject({ sheet: 'January', lines: 1, otherSheets: 2 });
  });

  test('the next file with the same columns is read as before', async () => {
    // The options go against the usual reading on purpose, so that the second file shows whether
    // they were remembered rather than guessed again.
    const first = file('When,Total,Supplier\n01/02/2026,"1,000",A');
    const mapping = { date: 0, total: 1 };
    const options = { dateOrder: 'mdy', decimal: 'comma', defaultCurrency: 'USD', defaultSide: 'sales' } as const;
    expect(await startSession(first, mcId, 'csv', mapping, options)).toMatchObject({
      lines: 1,
      cursor: 0,
      status: 'open',
    });

    const next = file('*total,When,SUPPLIER\n', 'next.csv');
    writeFileSync(next, 'WHEN,total,supplier\n03/04/2026,"2,000",B');
    const read = (override?: ReadOverride) => readImportFile(next, override);
    // Only the letter case of the header differs from the first file, which `signatureOf` ignores,
    // so the saved row is found.
    const again = await read();
    expect(again).toMatchObject({
      mappingFrom: 'saved',
      confident: true,
      mapping,
      options,
      date: { ambiguous: false },
    });
    // With the saved options 03/04/2026 is 4 March and "2,000" is 2. Day first and a decimal point
    // would give 3 April and 2000.
    expect(again.preview).toMatchObject([{ date: '2026-03-04', total: 2, currency: 'USD', side: 'sales' }]);
    // Null is a choice that replaces the saved USD, where a missing member would have left it.
    expect((await read({ options: { defaultCurrency: null } })).options.defaultCurrency).toBeNull();
    // Naming another platform sets the saved mapping aside for that platform's preset.
    expect(await read({ platform: 'xero' })).toMatchObject({
      mappingFrom: 'preset',
      confident: true,
      mapping: { total: 1 },
    });
    expect(await read({ mapping })).toMatchObject({ mappingFrom: 'saved' });

    // The signature drops the nameless column and sorts the rest, so it stays the same.
    // `inOrderOf` then finds the names in their new places: the date moves from 0 to 3 and the
    // total from 1 to 2.
    writeFileSync(next, 'Supplier,,Total,When\nB,,"2,000",03/04/2026');
    expect((await read()).preview).toMatchObject([{ date: '2026-03-04', total: 2 }]);

    // There is no month 13, so the file itself proves the day comes first, and that outweighs the
    // saved month-first order.
    writeFileSync(next, 'When,Total,Supplier\n13/04/2026,5,B');
    const certain: ImportReadAnswer = await read();
    expect([certain.options.dateOrder, certain.date.ambiguous]).toEqual(['dmy', false]);
  });
});

describe('deciding the lines', () => {
  // A payment's key is its bank's id and its own id, joined by a colon.
  const choose = (transferKey: string): LineDecision => ({ action: 'match', transferKey });

  test('one by one, coming round to those left out', async () => {
    addPayment(mcId, 'a', 45, { partnerName: 'Kalkara' });
    addPayment(mcId, 'b', 45, { partnerName: 'Zed' });
    // This payment has its document before the import begins, so no line may choose it.
    linkDocument(addDocument(mcId), addPayment(mcId, 'done', 9));
    const { id } = await start(['10/06/2026,Kalkara,1,45,', '10/06/2026,Kalkara,2,45,', '10/06/2026,Kalkara,3,9,']);

    expect(decide(id, 1, choose(`${mcId}:a`))).toMatchObject({
      next: 2,
      summary: { counts: { match: 1, undecided: 2 } },
    });
    expect(() => decide(id, 0, choose(`${mcId}:a`))).toThrow('That payment is chosen for line 2 already.');
    expect(() => decide(id, 0, choose(`${mcId}:done`))).toThrow('That payment has an invoice or receipt already.');
    expect(() => decide(id, 0, { action: 'match' })).toThrow('Choose the payment first.');
    expect(() => decide(id, 0, { action: 'enrich' })).toThrow('Which document held is it?');
    expect(() => decide(id, 3, { action: 'skip' })).toThrow('No such line.');
    expect(decide(id, 2, { action: 'skip' }).next).toBe(0);
    expect(decide(id, 0, choose(`${mcId}:b`)).next).toBeNull();
    // Choosing the same payment for the same line again is no clash, since only other lines are
    // held against it.
    expect(decide(id, 1, choose(`${mcId}:a`)).next).toBeNull();
    expect(decide(id, 1, null)).toMatchObject({ next: 1, summary: { counts: { undecided: 1 } } });
  });

  test('a line shows what was found for it, and is where the import goes on after a restart', async () => {
    addPayment(mcId, 'a', 45, { partnerName: 'Kalkara Marine' });
    addPayment(mcId, 'b', 7, { partnerName: 'Kalkara Marine' });
    // The held document says KM-2 and the export KM-02, so the second line is recognised only if
    // leading zeros do not count.
    addDocument(mcId, { invoice_number: 'KM-2', vendor_name: 'Kalkara Marine', download_status: 'missing' });
    const { id } = await start([
      '10/06/2026,Kalkara Marine,KM-1,45,',
      '10/06/2026,Kalkara Marine,KM-02,7,',
      '10/06/2026,Bar,,8,cash',
    ]);
    // An index outside the list is brought to its nearest end: -5 shows the first line and 99 the
    // last.
    expect(await lineView(id, -5)).toMatchObject({
      index: 0,
      total: 3,
      suggested: 'match',
      clear: `${mcId}:a`,
      candidates: [{ bankName: null, exact: true }],
      fileState: 'none',
    });
    expect(await lineView(id, 1)).toMatchObject({ suggested: 'enrich', duplicates: [{ adds: ['payment link'] }] });
    expect(await lineView(id, 99)).toMatchObject({ index: 2, suggested: 'cash' });
    await core.restart();
    expect(listSessions(null)).toMatchObject([{ id, cursor: 2 }]);
  });

  test('any payment can be searched, and names its bank when there are several', async () => {
    const second = addBank('Sea Holly Ltd', { bank_kind: 'wise' });
    addPayment(mcId, 'a', 12.5, { date: '2026-06-01' });
    // The name contains "12,50" while the amount is 99, so one query has to find a payment by its
    // sum and another by its words.
    addPayment(second, 'b', 99, { partnerName: 'Twelve 12,50 Ltd', date: '2026-06-02' });
    addPayment(mcId, 'c', -1250.5, { partnerName: 'Guest' });
    const { id } = await start(['10/06/2026,Kalkara,1,12.5,']);
    const keys = async (query: string) => (await searchPayments(id, 0, query)).map(({ key }) => key);
    expect(await keys('12,50')).toEqual([`${mcId}:a`, `${second}:b`]);
    expect(await keys(' GUEST ')).toEqual([`${mcId}:c`]);
    // The sign of a payment is ignored when the query has none, so this finds -1250.5. A query
    // with a minus finds nothing, and an empty one lists all three.
    expect(await keys('€1,250.50')).toEqual([`${mcId}:c`]);
    expect(await keys('-1250.50')).toEqual([]);
    expect(await keys('')).toHaveLength(3);
    const [found] = await searchPayments(id, 0, 'twelve');
    expect(found).toMatchObject({ bankName: 'Wise Business', words: ['the expected direction'], strength: 'weak' });

    // Or the line would come back with another payment chosen, for the next Enter to take.
    decide(id, 0, choose(`${second}:b`));
    // The chosen payment leads although the other one has the line's exact sum of 12.5.
    const { candidates, suggested, clear } = await lineView(id, 0);
    expect([candidates.map(({ key }) => key), suggested, clear]).toEqual([[`${second}:b`, `${mcId}:a`], 'match', null]);
  });

  test('a bank that is connected meanwhile brings its payments', async () => {
    const { id, isBankRead } = await start(['10/06/2026,Kalkara,1,45,']);
    expect(isBankRead).toBe(false);
    expect((await lineView(id, 0)).candidates).toEqual([]);
    addPayment(mcId, 'P-1', 45, { date: '2026-06-10' });
    // The view before this one found no payments. `ledgerFor` compares the number of payments with
    // the one it kept, so the new one shows at once and not after five minutes.
    expect((await lineView(id, 0)).candidates).toMatchObject([{ key: `${mcId}:P-1`, exact: true }]);
    expect(summaryOf(id).isBankRead).toBe(true);
    // Most banks book their fee within what they take.
    addPayment(mcId, 'P-2', 45.61, { date: '2026-06-10', fee: { amount: 0.61, currency: 'EUR' } });
    // The second payment took 45.61 with a fee of 0.61 in it, which leaves the 45 of the invoice,
    // so both are exact.
    expect((await lineView(id, 0)).candidates).toMatchObject([{ exact: true }, { exact: true }]);
  });

  test('clear matches are accepted, and no payment twice', async () => {
    addPayment(mcId, 'a', 45, { partnerName: 'Kalkara Marine' });
    addPayment(mcId, 'b', 60, { partnerName: 'Kalkara Marine' });
    addPayment(mcId, 'c', 70, { partnerName: 'Kalkara Marine' });
    addDocument(mcId, { invoice_number: 'KM-3', vendor_name: 'Kalkara Marine' });
    // Only the first line can be accepted. The second wants the same payment of 45, the third is a
    // document already held, and the fourth was paid in cash.
    const { id } = await start([
      '10/06/2026,Kalkara Marine,KM-1,45,',
      '10/06/2026,Kalkara Marine,KM-2,45,',
      '10/06/2026,Kalkara Marine,KM-3,60,',
      '10/06/2026,Kalkara Marine,KM-4,70,cash',
    ]);
    const { accepted, summary } = await setAutoAccept(id, true);
    expect([accepted, summary.autoAccept, summary.counts]).toMatchObject([
      1,
      true,
      { match: 1, auto: 1, undecided: 3 },
    ]);
    expect((await lineView(id, 0)).decision).toMatchObject({
      transferLabel: '2026-06-10 · Kalkara Marine',
      auto: true,
    });
    // Switching it off accepts nothing more, but the match accepted before stays.
    expect(await setAutoAccept(id, false)).toMatchObject({
      accepted: 0,
      summary: { autoAccept: false, counts: { match: 1 } },
    });
  });

  test('an invoice is unpaid up to 60 days after it was due, if it comes with a file, and unless the export says that it was paid', async () => {
    const header = 'Date,Due date,Link,Paid with,Total';
    // The limit falls between 15 and 16 April: 60 days after the 16th is 15 June 2026, which the
    // counts below take as today. The first two rows show that the due date counts before the
    // invoice date, and the others have no due date.
    const due = [
      '10/03/2026,16/04/2026,,',
      '10/03/2026,15/04/2026,,',
      '16/04/2026,,,',
      '16/04/2026,,,',
      '16/04/2026,,https://files.example/a.pdf,',
      '16/04/2026,,https://files.example/b.pdf,Card',
      '15/04/2026,,https://files.example/c.pdf,',
    ];
    const { id } = await start(
      due.map((days, index) => `${days},${index + 1}`),
      header,
    );
    const staged = {
      path: '',
      name: 'a.pdf',
      sha256: '0',
      mime: 'application/pdf',
      bytes: 1,
      origin: 'drop',
      why: null,
    } as const;
    // A line counts as unpaid only after it was decided to have no payment, so all seven are
    // decided first. The first three then get a file without one being on disk.
    for (const index of due.keys()) decide(id, index, { action: 'no-payment' });
    for (const index of [0, 1, 2]) upsertLine(id, index, { files: [staged] });
    expect(setUnpaidToPay(id, false)).toMatchObject({
      unpaidToPay: false,
      counts: { unpaid: 3, unpaidWithoutFile: 1, withFile: 3 },
    });
  });
});

test('an invoice that was paid on its term finds its payment, also where the export does not say when it was due', async () => {
  const marine = (id: string, amount: number, date: string) =>
    addPayment(mcId, id, amount, { date, partnerName: 'Kalkara Marine' });
  marine('term', 118, '2026-06-10');
  marine('later', 77, '2026-06-10');
  // Three equal payments a month apart make it impossible to tell by the sum alone which one
  // belongs to an invoice.
  for (const month of ['04', '05', '06']) marine(`berth-${month}`, 900, `2026-${month}-28`);
  const { id } = await start(
    [
      '11/04/2026,10/06/2026,Kalkara Marine,KM-1,118,EUR',
      '12/05/2026,,Kalkara Marine,KM-2,77,EUR',
      '15/05/2026,,Kalkara Marine,KM-3,900,EUR',
    ],
    'Date,Due date,Supplier,Number,Total,Currency',
  );
  const views = await Promise.all([0, 1, 2].map((index) => lineView(id, index)));
  // The first has its payment on the very due date, so it is clear. The second was paid 29 days
  // after its date with no due date to confirm it, so it is suggested but not clear. The third has
  // several rivals, so none is suggested.
  expect(views.map(({ suggested, clear }) => [suggested, clear])).toEqual([
    ['match', `${mcId}:term`],
    ['match', null],
    ['no-payment', null],
  ]);
  // Last month's invoice and next month's have theirs.
  for (const month of ['04', '06']) linkDocument(addDocument(mcId), `berth-${month}`);
  // With April and June taken, May's payment is the only free one and comes first. The empty
  // objects match anything, but still require three candidates.
  expect(await lineView(id, 2)).toMatchObject({
    suggested: 'match',
    candidates: [{ key: `${mcId}:berth-05` }, {}, {}],
  });
});

test('monthly invoices with a term find their own payments, also in an export that begins with the newest', async () => {
  const paid = (id: string, date: string) => addPayment(mcId, id, 1000, { date, partnerName: 'ACI Marina' });
  // April is added apart because it has no 31st.
  for (const month of ['03', '05']) paid(month, `2026-${month}-31`);
  paid('04', '2026-04-30');
  const { id } = await start(
    [
      '01/06/2026,01/07/2026,ACI Marina,M-6,1000,EUR',
      '01/05/2026,31/05/2026,ACI Marina,M-5,1000,EUR',
      '01/04/2026,01/05/2026,ACI Marina,M-4,1000,EUR',
      '01/03/2026,31/03/2026,ACI Marina,M-3,1000,EUR',
    ],
    'Date,Due date,Supplier,Number,Total,Currency',
  );
  const found: unknown[] = [];
  // Each line is decided before the next is viewed, as a person would do it, so a wrong choice for
  // a newer invoice would take the payment of an older one.
  for (const index of [0, 1, 2, 3]) {
    const { suggested, candidates } = await lineView(id, index);
    const transferKey = candidates[0]?.key;
    found.push(suggested === 'match' ? transferKey : suggested);
    decide(id, index, suggested === 'match' ? { action: 'match', transferKey } : { action: 'no-payment' });
  }
  // M-6 is dated one day after May's payment, yet that belongs to M-5, due on the 31st. M-4 is due
  // on 1 May and was paid the day before.
  expect(found).toEqual(['no-payment', `${mcId}:05`, `${mcId}:04`, `${mcId}:03`]);
  // One that was paid in advance has no rival.
  addPayment(mcId, 'booked', 340, { date: '2026-05-30', partnerName: 'Yard' });
  const booked = await start(
    ['01/06/2026,01/07/2026,Yard,Y-1,340,EUR'],
    'Date,Due date,Supplier,Number,Total,Currency',
  );
  expect(await lineView(booked.id, 0)).toMatchObject({ suggested: 'match', candidates: [{ key: `${mcId}:booked` }] });
});

// The empty currency stands for a list that names none. The payment comes 23 days after the
// invoice and must be suggested either way.
test.each(['EUR', ''])(
  'an invoice paid weeks later has the one payment of its sum, in a list with currency "%s"',
  async (currency) => {
    addPayment(mcId, 'paid', 3872, { date: '2026-05-28', partnerName: 'Yard' });
    const { id } = await start([`05/05/2026,Yard,Y-1,3872,${currency}`], 'Date,Supplier,Number,Total,Currency');
    expect(await lineView(id, 0)).toMatchObject({ suggested: 'match' });
  },
);

test('an unpaid invoice may have been paid before the known payments begin', async () => {
  const { id } = await start(['05/05/2026,Yard,Y-1,3872,']);
  addPayment(mcId, 'first', 20, { date: '2026-05-20' });
  // The line is still undecided, so there is no unpaid invoice to warn about.
  expect(summaryOf(id).paymentsSince).toBeNull();
  decide(id, 0, { action: 'no-payment' });
  expect(summaryOf(id).paymentsSince).toBe('2026-05-20');
  addPayment(mcId, 'earlier', 20, { date: '2026-05-05' });
  // The known payments now reach back to the day of the invoice itself, so none before them could
  // have paid it.
  expect(summaryOf(id).paymentsSince).toBeNull();
});

test('an import is discarded with its files, but not while it is written or afterwards', async () => {
  const { id } = await start(['10/06/2026,Kalkara,1,45,']);
  decide(id, 0, { action: 'skip' });
  // The path is worked out now because `sessionRow` throws once the session is gone.
  const staging = stagingDir(sessionRow(id));
  mkdirSync(staging, { recursive: true });

  // `whileCommitting` sets a flag that both calls run into, and clears it when the work ends. The
  // refusals after it therefore come from the status, which is set by hand here instead of by a
  // real commit.
  await whileCommitting(id, async () => {
    expect(() => decide(id, 0, null)).toThrow('This import is being written');
    expect(() => discardSession(id)).toThrow('This import is being written');
  });
  sql("UPDATE import_sessions SET status = 'committed'").run();
  expect(() => discardSession(id)).toThrow('take it back instead');
  expect(() => decide(id, 0, null)).toThrow('This import is finished');
  expect(summaryOf(id)).toMatchObject({ status: 'committed', notSentYet: 0 });

  // An import that was taken back can be discarded, and its lines and staged files go with it.
  sql("UPDATE import_sessions SET status = 'undone'").run();
  discardSession(id);
  expect([stored('import_sessions'), stored('import_session_lines'), existsSync(staging)]).toEqual([0, 0, false]);
  expect(() => summaryOf(id)).toThrow('That import is not on this Mac any more.');
});

test('an import under way goes on when the company’s first bank is removed, and leaves with its last', async () => {
  const next = addBank();
  const session = await start(['2026-06-01,Kalkara,1,5,']);
  decide(session.id, 0, { action: 'no-payment' });
  mkdirSync(stagingDir(session), { recursive: true });
  remove(mcId);
  // The session has passed to the bank that is left, with its decision kept. Only the removal of
  // that one takes the rows and the folder away.
  expect(listSessions(next)).toMatchObject([{ id: session.id, mcId: next, counts: { noPayment: 1 } }]);
  remove(next);
  expect([stored('import_sessions'), stored('import_session_lines'), existsSync(stagingDir(session))]).toEqual([
    0,
    0,
    false,
  ]);
});

test('the person writes what could not be read of a line, which then finds its payment', async () => {
  addPayment(mcId, 'berth', 45, { date: '2026-06-10', partnerName: 'Kalkara' });
  // The second line is readable because a file in which no line reads as a document cannot be
  // started.
  const { id } = await start(['soon,Kalkara,K-1,n/a,card', '10/06/2026,Marina,M-1,7,card']);
  const problems = (await lineView(id, 0)).line.problems;
  expect(problems).toEqual(['the total “n/a” is not an amount', 'the date “soon” could not be read', 'no amount']);
  // February has no 30th and a total must be above zero, so neither fact is usable and the call is
  // refused as if nothing had been written.
  expect(() => fillInLine(id, 0, { date: '2026-02-30', total: 0 })).toThrow('Write the date or the amount first.');
  fillInLine(id, 0, { date: '2026-06-09' });
  // The total is written in a second call, which must not lose the date from the first.
  fillInLine(id, 0, { total: 45 });
  // After the restart the lines are read from the store again, so this shows that the typed facts
  // were saved and are laid over the line, which clears its problems. The payment a day later is
  // then found.
  await core.restart();
  const { line, candidates, suggested } = await lineView(id, 0);
  expect(line).toMatchObject({ date: '2026-06-09', total: 45, problems: [] });
  expect([candidates[0]?.label, suggested]).toEqual(['Kalkara', 'match']);
});
