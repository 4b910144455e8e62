/*
 * Pins down what statements contain: which rows count as the company's own movements, how
 * documents are numbered and hashed, how the CSV and the workbook are laid out, and what files are
 * called. Fixtures supply a default request, transactions and data, and each case changes only the
 * fields it is about. Expected references, digests and names are written out in full, so a change
 * in format fails here.
 */
import excel from 'exceljs';
import { describe, expect, test } from 'vitest';
import { sha256Hex } from '#core/base/hash';
import { cashBook, statementData, statementDoc, statementRequest, statementTxn } from '#testing/fixtures/statements';
import { buildStatementArtifacts } from './artifact';
import { suggestedFilename } from './filename';
import { buildStatementMeta, certificateHash, statementHash } from './fingerprint';
import type { StatementRequest, StatementTransaction } from './records';
import { statementRows } from './rows';

type Fields = Partial<StatementTransaction>;

/**
 * Answers the ids of the rows marked as own movements, in the order of the statement. An empty
 * list means that none was marked.
 */
function ownIds(transactions: StatementTransaction[], request: Partial<StatementRequest> = {}, data = statementData()) {
  const rows = statementRows(statementRequest({ transactions, ...request }), data);
  return rows.flatMap((row) => (row.internal ? row.txn.id : []));
}

describe('own movements', () => {
  const own = { partnerName: 'Sea Holly Limited' };

  // Each row changes the arrival, and the flag says whether it still pairs with the payment. The
  // payment is dated 2025-03-10, so 03-11 is one day away and pairs, while 03-12 is two days away
  // and does not.
  test.each<[string, Fields, boolean]>([
    ['another wallet, the next day', { date: '2025-03-11' }, true],
    ['what a person calls a loan', { category: 'Shareholder loan', categorySource: 'manual' }, false],
    ['its own account', { partnerName: 'Transfer', partnerAccount: 'MT84 0000' }, true],
    ['a client', { partnerName: 'Halden Brokers' }, false],
    ['two days apart', { date: '2025-03-12' }, false],
    ['the same wallet', { walletLabel: '40012345 - EUR' }, false],
    ['another currency', { currency: 'USD' }, false],
    ['no date', { date: null }, false],
    ['neither in nor out', { direction: 'neutral' }, false],
  ])('pairing with %s', (_, arrival, pairs) => {
    // The IBAN has no space here but has one in the "its own account" case, where the partner's
    // name gives no hint. The two spellings must match.
    const accounts = [{ number: '1', iban: 'MT840000', name: 'Main', currency: 'EUR', balance: 0 }];
    // The payment names a supplier, so nothing but the arrival can make it an own movement.
    const paid = statementTxn('out', -100, { partnerName: 'Kalkara Marine' });
    const marked = ownIds([paid, statementTxn('in', 100, { walletLabel: 'Card', ...own, ...arrival })], { accounts });
    // A pair marks both rows or neither. An arrival that names the company itself is not enough
    // without its payment.
    expect(marked).toHaveLength(pairs ? 2 : 0);
  });

  test('what all screens take for money spent is spent here too', () => {
    // The payment has a document attached, which makes it spending, although amount, day and
    // partner would let it pair.
    const docsByTransfer = new Map([['out', [statementDoc(1)]]]);
    const supplier = (fields?: Fields) => statementTxn('out', -100, { partnerName: 'Kalkara Marine', ...fields });
    const arrival = (fields?: Fields) => statementTxn('in', 100, { ...own, walletLabel: 'Card', ...fields });
    expect(ownIds([supplier(), arrival()], {}, statementData({ docsByTransfer }))).toEqual([]);
    // The rows are at two banks of one company and the data lists no own transfers, so neither is
    // marked.
    const banks = [supplier({ bankMc: 4 }), arrival({ bankMc: 5 })];
    expect(ownIds(banks, { docType: 'company_statement' }, statementData({ ownTransfers: [] }))).toEqual([]);
  });

  test('the first payment out takes the first arrival of the request, not the nearest', () => {
    const later = statementTxn('later', 100, { ...own, walletLabel: 'Card', date: '2025-03-11' });
    const sameDay = statementTxn('same day', 100, { ...own, walletLabel: 'Card' });
    // The arrival of 03-11 stands first in the request and is taken, although the other is on the
    // payment's own day. The result begins with "later" because the newest row comes first.
    expect(ownIds([statementTxn('a', -100), later, sameDay])).toEqual(['later', 'a']);
    // One arrival serves one payment: "a" takes it and "b" stays an ordinary payment.
    expect(ownIds([statementTxn('a', -100), statementTxn('b', -100), sameDay])).toEqual(['a', 'same day']);
  });

  // A single row has nothing to pair with, so its own fields decide. An exchange counts when the
  // partner is the company itself, but not when it is a card payment at a shop.
  test.each<[Fields, boolean]>([
    [{ sameProfile: true }, true],
    [{ category: 'Internal transfer' }, true],
    [{ isExchange: true, partnerName: 'Sea Holly Limited, USD' }, true],
    [{ isExchange: true, cardLast4: '4417', partnerName: 'Market' }, false],
  ])('by its own facts: %o', (fields, own) => {
    expect(ownIds([statementTxn('t', -5, fields)])).toHaveLength(own ? 1 : 0);
  });

  test('one id at two banks is two rows', () => {
    // Own transfers are listed as bank and id, so "4:7" marks the row at bank 4 and leaves id 7 at
    // bank 5 alone. Going by the id alone would mark both.
    const txns = [statementTxn('7', -1, { bankMc: 4 }), statementTxn('7', -2, { bankMc: 5 })];
    expect(ownIds(txns, { docType: 'company_statement' }, statementData({ ownTransfers: ['4:7'] }))).toHaveLength(1);
  });
});

describe('numbers and fingerprints', () => {
  // A reference is made of a prefix for the type, the client id and, for most types, the period
  // without hyphens. A payment confirmation uses the date and id of its transaction instead, and
  // "TX-1/9" is cut down to "TX19".
  test.each<[Partial<StatementRequest>, string]>([
    [{}, 'QZL-12-20250301-20250331'],
    [{ docType: 'company_statement' }, 'QZG-12-20250301-20250331'],
    [{ docType: 'bank', cashBook: cashBook() }, 'QCB-12-20250301-20250331-EUR-2c81e0'],
    [{ docType: 'payment_confirmation', transactions: [statementTxn('TX-1/9', -1)] }, 'QZP-12-20250310-TX19'],
    [{ docType: 'account_certificate' }, 'QZC-12-21/12/2025'],
    [{ docType: 'vat' }, 'QZV-12-20250301-20250331'],
  ])('number %#', (fields, ref) => {
    expect(buildStatementMeta(statementRequest(fields), [], statementData()).ref).toBe(ref);
  });

  test('a statement is the digest of a fixed text, newest row first and undated last', () => {
    // The undated row is given first, to show that sorting puts it last.
    const transactions = [statementTxn('a', 1, { date: null }), statementTxn('b', -12.5)];
    const request = statementRequest({ transactions, accounts: [], accountHolder: { name: 'Ø', email: undefined } });
    // The text is spelled out because its key names, their order and the nulls are all part of the
    // digest. If one of them changed, the same statement would get another hash. The undefined
    // e-mail is written as null.
    expect(statementHash(request, statementRows(request, statementData()))).toBe(
      sha256Hex(
        '{"accounts":[],"from":"2025-03-01","holder":{"email":null,"name":"Ø"},"rows":[' +
          '{"a":-12.5,"b":null,"c":"EUR","d":"2025-03-10","dir":"out","id":"b","n":null,"t":"10:00"},' +
          '{"a":1,"b":null,"c":"EUR","d":null,"dir":"in","id":"a","n":null,"t":"10:00"}],"to":"2025-03-31"}',
      ),
    );
  });

  test('a certificate covers routing in one spelling, and no balance or absent identifier', () => {
    // Spaces and letter case must not matter: "4 1" is hashed as "41", "mt 84" as "MT84" and
    // "tolv" as "TOLV". The balance of 9 does not appear, so a certificate keeps its hash when
    // money moves.
    const request = statementRequest({
      accountHolder: { name: 'A', companyName: 'A', registrationNumber: null },
      accounts: [{ number: '4 1', name: 'Main', currency: 'EUR', balance: 9, iban: 'mt 84', bic: 'tolv' }],
    });
    expect(certificateHash(request)).toBe(
      sha256Hex('{"accounts":[{"bic":"TOLV","c":"EUR","iban":"MT84","n":"41"}],"address":null,"holder":"A"}'),
    );
    // The same details on an account card give another digest, so one cannot pass for the other.
    expect(certificateHash({ ...request, docType: 'account_card' })).not.toBe(certificateHash(request));
  });
});

describe('spreadsheets', () => {
  // The narrative holds both quotes and a comma, the two things that force quoting in a CSV.
  const txn = statementTxn('9', -1250.5, {
    narrative: 'He said "hi", please',
    ownBankName: 'Wise',
    fee: { amount: 2, currency: 'EUR' },
  });
  const company: Partial<StatementRequest> = { docType: 'company_statement', banks: ['Wise'], transactions: [txn] };

  test('the CSV quotes what needs it and puts a company’s bank first', async () => {
    // The document has no number, vendor or link, so the row falls back to its kind and id,
    // "invoice:3".
    const docs = [statementDoc(3, { docNumber: null, vendorName: null, capabilityUrl: null })];
    const data = statementData({ docsByTransfer: new Map([['12:9', docs]]), ownTransfers: ['12:9'] });
    const artifact = await buildStatementArtifacts(statementRequest({ ...company, format: 'csv' }), data);
    // Every line ends with CRLF, the last one too, so splitting leaves an empty third part. The
    // heading starts with a byte order mark.
    const [heads, row, end] = artifact.kind === 'csv' ? artifact.text.split('\r\n') : [];
    expect(heads).toMatch(/^\uFEFFBank,Date,Time,.*,Transaction ID,Own transfer$/);
    expect(heads?.split(',')).toHaveLength(38);
    expect(row).toMatch(
      /^Wise,2025-03-10,10:00,[^,]*,Out,-1250.5,EUR,.*,"He said ""hi"", please",.*invoice:3,,,9,Yes$/,
    );
    expect(end).toBe('');
  });

  test('the workbook freezes its header block and keeps amounts as numbers', async () => {
    const artifact = await buildStatementArtifacts(statementRequest({ ...company, format: 'xlsx' }), statementData());
    if (artifact.kind !== 'xlsx') throw new Error('Not a workbook.');
    // The copy gets a buffer of exactly its own length; the buffer behind a Node Buffer can be
    // larger than the data.
    const workbook = await new excel.Workbook().xlsx.load(new Uint8Array(artifact.bytes).buffer);
    const sheet = workbook.getWorksheet('Transactions');
    // Ten rows stay in place: the headings are in row 10 and the first transaction is in row 11.
    expect(sheet?.views).toMatchObject([{ state: 'frozen', ySplit: 10 }]);
    expect(sheet?.getCell('A10').value).toBe('Bank');
    expect(sheet?.getCell('F11')).toMatchObject({ value: -1250.5, numFmt: '#,##0.00;[Red]-#,##0.00' });
    expect(sheet?.getCell('AB11')).toMatchObject({ value: 2, numFmt: '#,##0.00;[Red]-#,##0.00' });
  });
});

// Names are cleaned but stay readable: "../mt" becomes "MT", a slash in a box name becomes a
// hyphen, and letters such as Đ remain. An ampersand is dropped without closing the gap, hence the
// two spaces. A label with nothing usable in it falls back to "Tolvik".
test.each<[Partial<StatementRequest>, string]>([
  [{ clientLabel: '?!', walletLabel: 'All wallets', format: 'csv' }, 'Tolvik — March-2025 — All-wallets.csv'],
  [{ docType: 'vat_return', vatReturnCountry: '../mt' }, 'Sea Holly Ltd — VAT return MT — March-2025.pdf'],
  [{ docType: 'payment_confirmation' }, 'payment — payment confirmation.pdf'],
  [{ docType: 'vat', clientLabel: 'Đurđević & Šimić' }, 'Đurđević  Šimić — VAT statement — March-2025.pdf'],
  [{ cashBook: cashBook({ boxName: 'Deck/galley' }) }, 'Sea Holly Ltd — March-2025 — Deck-galley (cash) EUR.pdf'],
])('suggested file name %#', (fields, name) => {
  expect(suggestedFilename(statementRequest(fields))).toBe(name);
});
