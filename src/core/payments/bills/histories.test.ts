/** Random bills, however their papers came and whoever paid them. What the screens say is held against what truly happened. */
import { expect, test } from 'vitest';
import { sha256Hex } from '#core/base/hash';
import { consolidateDocuments } from '#core/documents/consolidate';
import { documentsOfFiles } from '#core/documents/consolidate/identity';
import { linkDocument } from '#core/documents/links';
import { type DocumentColumns, documentRow } from '#core/documents/rows';
import { openInvoices } from '#core/homes/reads/invoices';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { paidBefore } from '#core/payments/earlier';
import { sql } from '#core/store/db';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import type { BankTransaction } from '#shared/bank-records';
import { moneyOf, payeeOf } from '#shared/bills/blocks';
import { range, sumBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { startWithBudget } from '#testing/fixtures/budget';
import { addDocument } from '#testing/fixtures/documents';
import { logOf } from '#testing/fixtures/log';
import { insertRow } from '#testing/fixtures/store';
import { Random } from '#testing/simulation/random';
import { restsOf } from '../to-pay/facts/rests';
import { matchPaidAnew } from './filing/marked';
import { documentOfBill } from './filing/papers';
import { billsGivenBack } from './money-back';

const HISTORIES = 25;
const REPAIRS = 'Maintenance & repairs';
const SUPPLIERS = [
  ['Kalkara Marine Ltd', 'MT78HRBR22013000000040018823761'],
  ['Gozo Market', 'DE89370400440532013000'],
] as const;
const TABLES = [
  ...['document_links', 'document_decisions', 'document_aliases', 'document_merge_log', 'parsed_invoices'],
  ...['bank_transactions', 'outgoing_payments'],
];

/** What a device hears of one bill, in this order. */
type News = [what: string, arrive: () => void][];

const { receive } = logOf(DEMO_COMPANIES.aurelia.uid);

function makeBill(random: Random, mcId: number, id: string) {
  const [name, iban] = random.of(SUPPLIERS);
  const cents = random.of([100_000, 100_000, 64_300]);
  const date = addDays('2026-03-01', random.below(60));
  const money = { amount: `${cents}`, currency: 'EUR', invoice_number: `KM-2026-${id}`, issue_date: date };
  const file = sha256Hex(id);
  const way = random.of(['app', 'hand', 'hand', 'parts', 'a part', 'cash', 'card', 'not', 'denied']);
  const isBack = (way === 'app' || way === 'hand') && random.oneIn(4);
  /** At the bank itself, where nobody matches it. */
  const isAnew = isBack && random.oneIn(2);
  const isToldPaid = way === 'card' || (way !== 'a part' && way !== 'not' && way !== 'denied' && random.oneIn(2));
  const parts = { parts: [0.4, 0.6], 'a part': [0.4], app: [1], hand: [1] }[way as string] ?? [];
  /** Somebody corrects the bill to what the first payment has left of it. */
  const isCorrected = (way === 'a part' || way === 'parts') && random.oneIn(2);
  const asked = { ...money, amount: `${isCorrected ? cents * 0.6 : cents}` };
  const sent = isBack && !isAnew ? 0 : way === 'cash' ? cents : Math.round(sumBy(parts, (part) => part * cents));

  const invoice: DocumentColumns = {
    ...{ vendor_name: name, invoice_number: money.invoice_number, total: cents / 100 },
    ...{ issue_date: date, due_date: addDays(date, 30) },
  };
  /** People tie payments to the first paper, also once it was folded into another. */
  let paper = '';
  const documentId = () => documentsOfFiles(mcId, [paper])[0]?.id ?? 0;
  const add = (sha256: string, columns: DocumentColumns) => {
    paper ||= sha256;
    const isHere = documentsOfFiles(mcId, [sha256]).length > 0;
    if (!isHere) addDocument(mcId, { ...invoice, file_hash: sha256, content_sha256: sha256, ...columns });
  };
  const scan = sha256Hex(`${id} scanned`);
  const papers: News = [
    ['its file comes from a colleague', () => add(file, { source: 'network' })],
    ['its file comes from the bank', () => add(file, { source: 'bank_attachment', file_hash: `bankatt:${id}` })],
    // A corrected bill is no longer known by the sum on another scan.
    ...(isCorrected ? [] : [['it is scanned', () => add(scan, {})] as News[number]]),
  ];
  const docs = [{ sha256: file }];
  const state = (now: string, told = money): News[number] => [
    `${now}, ${told.amount}`,
    () => {
      const body = { state: now, money: told, payee: { name, iban }, docs, budget: { category: REPAIRS } };
      receive('bill', `qz:bill:${id}`, body);
    },
  ];
  const line = (transfer: string, amount: number, fields: Partial<BankTransaction> = {}) => {
    const party = { partnerName: name, partnerAccount: iban, date: addDays(date, 9) };
    upsertTransactions(mcId, [bankTransaction({ ...party, id: transfer, amount: amount / 100, ...fields })]);
    setCategory(mcId, transfer, REPAIRS, 'manual');
  };
  const pay = (part: number, index: number): News[number] => [
    `${part} of it is paid`,
    () => {
      const transfer = `${id}-${index}`;
      if (way === 'app') {
        insertRow('outgoing_payments', {
          ...{ managed_client_id: mcId, source_invoice_id: documentId(), bill_id: id, bank_transfer_id: transfer },
          ...{ amount: cents / 100, currency: 'EUR', payment_type: 'sepa', idempotency_key: transfer },
          ...{ status: isBack ? 'failed' : 'executed', error: isBack ? 'The bank gave the money back.' : null },
          ...{ beneficiary_name: name, beneficiary_iban: iban, created_at: `${date} 10:00:00` },
        });
      }
      line(transfer, -part * cents, { state: isBack ? 'RETURNED' : 'COMPLETED' });
      if (isBack) line(`${transfer}-back`, cents, { type: 'SEPA_INCOMING', date: addDays(date, 12) });
      if (isAnew) line(`${transfer}-anew`, -cents, { narrative: money.invoice_number, date: addDays(date, 13) });
      linkDocument(documentId(), transfer, { by: way === 'app' ? 'auto' : 'manual', force: true });
    },
  ];
  const spend = () => {
    const spent = { kind: 'expense', state: 'posted', currency: 'EUR', date, amount_minor: -cents };
    receive('cash.move', `qz:cash:${id}`, { ...spent, doc: documentRow(documentId())?.qzid });
  };
  const first = papers.splice(random.below(papers.length), 1);
  const last = isToldPaid ? 'paid' : way === 'denied' ? 'denied' : 'approved';
  const news: News = [
    ...first,
    state(way === 'denied' ? 'denied' : 'approved'),
    ...parts.map(pay).toSpliced(1, 0, ...(isCorrected ? [state('approved', asked)] : [])),
    ...(way === 'cash' ? [['it is paid in cash', spend] as News[number]] : []),
    ...(isToldPaid ? [state('paid', asked)] : []),
  ];

  /** What the screens say of it. */
  const told = () => {
    const bill = {
      bill: id,
      state: last,
      approvals: [],
      docs,
      vat: null,
      payee: payeeOf({ name }),
      money: moneyOf(asked),
    };
    const isAsked = (sourceInvoiceId: number | null) =>
      paidBefore({
        mcId,
        sourceInvoiceId,
        amount: Number(asked.amount) / 100,
        currency: 'EUR',
        beneficiaryIban: iban,
      }) !== null;
    const givenBack = (billsGivenBack(mcId).get(id)?.amount ?? 0) * 100;
    const due = openInvoices([mcId], { from: '2026-01-01', atMost: 99 });
    return {
      toPay: { paid: givenBack, denied: 0, approved: restsOf(mcId, [bill]).get(id) ?? Number(asked.amount) }[last],
      asksInToPay: isAsked(documentOfBill(mcId, bill)),
      asksInRecords: isAsked(documentId()),
      isDueAtHome: due.some((invoice) => invoice.id === documentId()),
    };
  };
  const isPaid = sent > 0 || way === 'card';
  const toPay = way === 'denied' || way === 'card' ? 0 : cents - sent;
  return {
    ...{ id, sent, told, what: `${id}: ${cents} ${way}${isBack ? ', came back' : ''}${isAnew ? ', paid anew' : ''}` },
    truth: { toPay, asksInToPay: isPaid, asksInRecords: isPaid, isDueAtHome: isBack && !isAnew },
    // What a card has paid is committed until its bank line comes.
    committed: way === 'card' ? cents : toPay,
    news: [news, ...papers.filter(() => random.oneIn(3)).map((each) => [each])],
  };
}

test('what is owed and spent for each bill is what truly happened, in whatever order it is heard of', async () => {
  const { bridge, mcId } = await startWithBudget({ P09: { annual_minor: 10_000_000 } });
  for (const seed of range(HISTORIES)) {
    for (const table of TABLES) sql(`DELETE FROM ${table}`).run();
    sql("DELETE FROM sync_objects WHERE type IN ('bill', 'cash.move')").run();
    const random = new Random(seed);
    const bills = range(1 + random.below(3)).map((index) => makeBill(random, mcId, `${seed}-${index}`));
    const heard = bills.map(({ what }) => what);
    const waiting = bills.flatMap(({ id, news }) => news.map((each) => ({ id, each })));
    while (waiting.length > 0) {
      const index = random.below(waiting.length);
      const { id = '', each = [] } = waiting[index] ?? {};
      const [what, arrive] = each.shift() ?? [];
      arrive?.();
      heard.push(`${id}: ${what}`);
      if (each.length === 0) waiting.splice(index, 1);
      if (random.oneIn(4)) heard.push(`${consolidateDocuments([mcId]).merged} papers are folded`);
    }

    matchPaidAnew(mcId);
    const totals = (await bridge.budget2Report(mcId, 2026))?.totals;
    const shown = {
      bills: bills.map(({ told }) => told()),
      paid: totals?.paid_minor,
      committed: totals?.committed_minor,
    };
    expect(shown, [`history ${seed}`, ...heard].join('\n')).toEqual({
      bills: bills.map(({ truth }) => truth),
      paid: sumBy(bills, ({ sent }) => sent),
      committed: sumBy(bills, ({ committed }) => committed),
    });
  }
}, 60_000);
