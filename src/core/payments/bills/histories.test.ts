/** Random bills, however their papers came and whoever paid them. What the screens say is held against what truly happened. */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { sha256Hex } from '#core/base/hash';
import { atOnce } from '#core/base/steps';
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
import { billDetailOf } from '#shared/bills/detail';
import { range, sumBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { startWithBudget } from '#testing/fixtures/budget';
import { addDocument } from '#testing/fixtures/documents';
import { logOf } from '#testing/fixtures/log';
import { insertRow } from '#testing/fixtures/store';
import { Random } from '#testing/simulation/random';
import { restsOf } from '../to-pay/facts/rests';
import { matchPaidAnew } from './filing/marked/paid-anew';
import { documentOfBill } from './filing/papers';
import { billsGivenBack } from './money-back';
import { paidBeforeRefusal } from './paid-before';

/**
 * Histories run with seeds FIRST to FIRST + N - 1, and a failure names its seed as "history 40".
 * FIRST=40 with N=1 then replays that one alone, as all of a bill that counts is drawn from the
 * seed.
 */
const FIRST = Number(process.env.FIRST ?? 0);
const HISTORIES = Number(process.env.N ?? 25);
const REPAIRS = 'Maintenance & repairs';
const SUPPLIERS = [
  ['Kalkara Marine Ltd', 'MT78HRBR22013000000040018823761'],
  ['Gozo Market', 'DE89370400440532013000'],
] as const;
/**
 * Emptied before each history, since the totals at the end are compared with the bills of that one
 * seed only.
 */
const TABLES = [
  ...['document_links', 'document_decisions', 'document_aliases', 'document_merge_log', 'parsed_invoices'],
  ...['bank_transactions', 'outgoing_payments'],
];

/** What a device hears of one bill, in this order. */
type News = [what: string, arrive: () => void][];

const { receive } = logOf(DEMO_COMPANIES.aurelia.uid);

/** What share of a bill each payment makes. A yard often asks for two instalments of one size. */
function partsOf(random: Random, way: string, deposit: number): number[] | undefined {
  // Drawn before the table, which is built in full whatever the way is. So its two random.of calls
  // also run each time, and a bill uses up as many draws here for "cash" as for "parts".
  const isInstalment = random.oneIn(3);
  const shares: Record<string, number[]> = {
    app: [1],
    hand: [1],
    'less a credit': random.of([[0.8], [0.8], [0.2, 0.6], [0.2]]),
    'less a deposit': random.of([[0.3], [0.3, 0.4]]),
    'a part': isInstalment ? [0.3, 0.3] : [deposit],
    parts: isInstalment ? [0.3, 0.3, 0.4] : [deposit, 1 - deposit],
  };
  // Undefined for "cash", "card", "not" and "denied", which have no bank payment of their own.
  // Callers must allow for that.
  return shares[way];
}

/**
 * Draws one bill and returns three things that must agree: the news to deliver, `told`, which
 * reads the screens afterwards, and `truth`, which is worked out from the draws alone. The steps
 * share `paper` and `tied`, so what one of them does depends on which have run before it.
 */
function makeBill(random: Random, mcId: number, id: string) {
  // A way that is listed twice is drawn twice as often: "parts" in 2 of 13 bills, "cash" in 1 of
  // 13.
  const way = random.of([
    ...['app', 'hand', 'hand', 'parts', 'parts', 'a part', 'a part', 'less a credit', 'less a deposit'],
    ...['cash', 'card', 'not', 'denied'],
  ]);
  const isCredited = way === 'less a credit';
  /** It asks only for what a deposit on its pro forma has left. */
  const isLess = way === 'less a deposit';
  // A credit note may be taken off any invoice of its supplier, and a deposit that nothing ties to one is asked about with each.
  const isAlone = isCredited || (way === 'parts' && random.oneIn(2));
  // A bill that must stand alone gets a supplier made from its own id. The others share two
  // suppliers, so that several bills of one history may come from the same one.
  const [name, iban] = isAlone ? [`${sha256Hex(id).replaceAll(/\d/g, '')} Ltd`, `MT${id}`] : random.of(SUPPLIERS);
  // Of an uneven sum, what somebody else was paid is asked about, too.
  const cents = random.of([100_000, 100_000, 70_000]);
  const date = addDays('2026-03-01', random.below(60));
  const money = {
    amount: `${isLess ? 0.7 * cents : cents}`,
    currency: 'EUR',
    invoice_number: `KM-2026-${id}`,
    issue_date: date,
  };
  const file = sha256Hex(id);
  const shares = partsOf(random, way, random.of([0.4, 0.4, 0.5, 0.6]));
  // In whole cents: shares of 0.3, 0.3 and 0.4 of 70000 make 21000, 21000 and 28000.
  const parts = shares?.map((part) => Math.round(part * cents));
  const isByApp = way === 'app' || (way !== 'hand' && random.oneIn(3));
  // The share of `cents` that bank payments have to reach before the bill is settled. A deposit
  // has already taken 0.3 off what the bill asks, and a credit note covers 0.2.
  const payable = { 'less a deposit': 0.7, 'less a credit': 0.8 }[way] ?? 1;
  // Shares are compared as rounded tenths, because sums of fractions may be slightly off. With a
  // deposit, 0.3 + 0.4 gives 7 against 7 and is whole, while 0.3 alone gives 3 and isn't. Without
  // shares the sum is 0, so "not" and "denied" are never whole.
  const isWhole =
    ['cash', 'card'].includes(way) || Math.round(sumBy(shares ?? [], (share) => share) * 10) === payable * 10;
  const isBack = parts !== undefined && way !== 'a part' && random.oneIn(3);
  const isAnew = isBack && random.oneIn(2);
  /** Otherwise at the bank itself, where nobody matches it. */
  const isAnewByApp = isAnew && (!isWhole || random.oneIn(2));
  const isBackTwice = isAnewByApp && random.oneIn(2);
  // A bill may be told as paid only when it is whole. For a card that always happens, as no bank
  // payment would show it otherwise.
  const isToldPaid = isWhole && (way === 'card' || random.oneIn(2));
  /** Somebody corrects the bill to what its first payment or the credit has left of it. */
  const isCorrected =
    (isCredited && !isWhole) || (['a part', 'parts', 'less a credit'].includes(way) && random.oneIn(2));
  // Of 100000 paid in 0.3, 0.3 and 0.4, the first payment leaves 70000 to ask for. With a credit
  // note it is 80000, whatever was paid.
  const left = isCredited ? 0.8 : 1 - (shares?.[0] ?? 0);
  const asked = isCorrected ? { ...money, amount: `${Math.round(left * cents)}` } : money;
  // The VAT lines add up to all of `cents`, also where the bill asks for less: 90000 + 10000
  // against an amount of 70000. After a deposit they are always there, as nothing else in the
  // bill's body tells the whole sum.
  const vat = isLess || random.oneIn(2) ? { lines: [{ base: `${cents - 10_000}`, vat: '10000' }] } : null;
  /** Of two halves that were paid by hand, nobody could tell which the bill asks for. */
  const isFiledLate = isCorrected && !isCredited && vat && (isByApp || shares?.[0] !== 0.5) && random.oneIn(2);
  /** Nothing ties its deposit to it. */
  const isLoose = way === 'parts' && isAlone && isToldPaid && !isCorrected;
  // Which payment comes back: the last one for a loose or corrected bill, else the first or the
  // last. A corrected bill already counts on its first payment, so with several parts that one has
  // to stand.
  const returned = isLoose || isCorrected || random.oneIn(2) ? (parts?.length ?? 0) - 1 : 0;
  const back = isBack ? (parts?.[returned] ?? 0) : 0;
  // What has left for good. Of 100000 paid by hand, a return leaves 0. Paid anew, the return and
  // the second try cancel out and 100000 is gone. If that comes back too, it is 0 again. A card
  // payment counts as 0 here, as no bank line tells of it.
  const sent = way === 'cash' ? cents : sumBy(parts ?? [], (part) => part) - (isAnew && !isBackTwice ? 0 : back);

  const invoice: DocumentColumns = {
    ...{ vendor_name: name, invoice_number: money.invoice_number },
    total: (random.oneIn(2) ? Number(money.amount) : cents) / 100,
    ...{ issue_date: date, due_date: addDays(date, 30) },
  };
  /** People tie payments to the first paper, also once it was folded into another. */
  let paper = '';
  // Looked up by file on each call and never kept, because papers are folded at random moments and
  // the id may change. It is 0 while no paper has come.
  const documentId = () => documentsOfFiles(mcId, [paper])[0]?.id ?? 0;
  // The first file to arrive stays in `paper`, even if others follow. A file that is already known
  // adds no second document, so the colleague's and the bank's copy of one file make a single row.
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
    ...(isCorrected || isLess ? [] : [['it is scanned', () => add(scan, {})] as News[number]]),
  ];
  const docs = [{ sha256: file }];
  // The approval of a correction has to fall between the events around it. A credit note is of day
  // 4, so its correction is approved on day 5. Otherwise the first payment is of day 9 and the
  // second of day 14, so it is day 11. `told === money` compares the objects, which are the same
  // one when nothing was corrected.
  const approvalsOf = (told: typeof money) => [
    { at: `${addDays(date, told === money ? 2 : isCredited ? 5 : 11)}T12:00:00Z`, covers: true },
  ];
  const state = (now: string, told = money): News[number] => [
    `${now}, ${told.amount}`,
    () => {
      const method = isByApp ? 'bank' : way === 'card' ? 'card' : 'outside';
      const payment = now === 'paid' && { method, paid_at: `${addDays(date, 20)}T12:00:00Z` };
      const body = { state: now, money: told, payee: { name, iban }, docs, budget: { category: REPAIRS } };
      receive('bill', `qz:bill:${id}`, { ...body, vat, approvals: approvalsOf(told), payment });
    },
  ];
  // `amount` is in cents and negative for money that goes out. The category is set by hand on each
  // line, returns included, so that both count towards the same budget line.
  const line = (transfer: string, amount: number, fields: Partial<BankTransaction>) => {
    const party = { partnerName: name, partnerAccount: iban };
    upsertTransactions(mcId, [bankTransaction({ ...party, id: transfer, amount: amount / 100, ...fields })]);
    setCategory(mcId, transfer, REPAIRS, 'manual');
  };
  const tied: string[] = [];
  // Goes over all payments tied so far and not just the newest, since a document that is filed
  // late finds earlier ones waiting.
  const tie = () => {
    const by = isByApp ? 'auto' : 'manual';
    for (const transfer of tied) linkDocument(documentId(), transfer, { by, force: true });
  };
  /** By the app, or by hand at the bank. `backOn` is the day on which the money came back. */
  const transfer = (
    key: string,
    part: number,
    date: string,
    isOurs: boolean,
    backOn: string | null,
    narrative?: string,
  ) => {
    // Only a payment by the app leaves a row that names the bill. For one made at the bank, the
    // bank line is all there is.
    if (isOurs) {
      insertRow('outgoing_payments', {
        ...{ managed_client_id: mcId, source_invoice_id: documentId() || null, bill_id: id },
        ...{ bank_transfer_id: key, idempotency_key: key, payment_type: 'sepa' },
        ...{ amount: part / 100, currency: 'EUR', beneficiary_name: name, beneficiary_iban: iban },
        ...{ status: backOn ? 'failed' : 'executed', error: backOn && 'The bank gave the money back.' },
        ...{ created_at: `${date} 10:00:00`, executed_at: `${date} 10:00:05` },
      });
    }
    // A payment that came back stays as a RETURNED line, and an incoming line of the same sum and
    // bank reference offsets it.
    line(key, -part, { date, narrative, bankReference: key, state: backOn ? 'RETURNED' : 'COMPLETED' });
    if (backOn) line(`${key}-back`, part, { type: 'SEPA_INCOMING', bankReference: key, date: backOn });
  };
  // Payments go out on days 9, 14 and 19. A return follows on day 22, after all of them, then a
  // second try on day 23 or 24, and its own return on day 27.
  const pay = (part: number, index: number): News[number] => [
    `${part} of it is paid`,
    () => {
      // The first payment of a loose bill is neither tied to the document nor noted as the app's,
      // since either would tell which bill it was for.
      const key = `${id}-${index}`;
      const isTied = !isLoose || index > 0;
      const comesBack = isBack && index === returned;
      transfer(key, part, addDays(date, 9 + 5 * index), isByApp && isTied, comesBack ? addDays(date, 22) : null);
      if (comesBack && isAnew) {
        const backOn = isBackTwice ? addDays(date, 27) : null;
        // Only the log, which tells nothing here, knows the day on which the app's own payment came back.
        transfer(`${key}-anew`, part, addDays(date, isByApp ? 24 : 23), isAnewByApp, backOn, money.invoice_number);
      }
      // The key has to be in `tied` before `tie` runs. The second try is left out of it, and has
      // just the invoice number in its narrative and, if the app made it, its own row.
      if (isTied) tied.push(key);
      tie();
    },
  ];
  const spend = () => {
    const spent = { kind: 'expense', state: 'posted', currency: 'EUR', date, amount_minor: -cents };
    receive('cash.move', `qz:cash:${id}`, { ...spent, doc: documentRow(documentId())?.qzid });
  };
  // Comes after the payments in the news, because it may be linked to the first one's transfer.
  // Its total is negative: -200 for a bill of 100000 cents.
  const credit = () => {
    const note = { vendor_name: name, document_type: 'credit_note', issue_date: addDays(date, 4) };
    const document = addDocument(mcId, { ...note, total: -0.2 * (cents / 100) });
    if (isBack || random.oneIn(2)) linkDocument(document, `${id}-0`);
  };
  const fileLate = () => {
    add(file, { source: 'bill', external_ref: id, total: Number(asked.amount) / 100 });
    tie();
  };
  // One paper comes ahead of the bill, so payments have a document to be tied to. `splice` takes
  // it out of `papers`, and what remains may arrive later at any moment.
  const first = isFiledLate ? [] : papers.splice(random.below(papers.length), 1);
  const last = isToldPaid ? 'paid' : way === 'denied' ? 'denied' : 'approved';
  // The order within a bill matters. A correction goes in after the first payment, which it takes
  // into account: with 0.4 and 0.6 of 100000 that is 40000 paid, corrected to 60000, then 60000
  // paid. With a credit it goes in before any payment.
  const news: News = [
    ...first,
    state(way === 'denied' ? 'denied' : 'approved'),
    ...(parts ?? []).map(pay).toSpliced(isCredited ? 0 : 1, 0, ...(isCorrected ? [state('approved', asked)] : [])),
    ...(way === 'cash' ? [['it is paid in cash', spend] as News[number]] : []),
    ...(isCredited ? [['a part of it is credited', credit] as News[number]] : []),
    ...(isFiledLate ? [['its document is made of the corrected bill', fileLate] as News[number]] : []),
    ...(isToldPaid ? [state('paid', asked)] : []),
  ];

  /** Whoever sends an invoice twice makes two bills, of which people drop the second. */
  const again = (now: string): News[number] => [
    `it came twice, ${now}`,
    () => {
      const body = { state: now, money, payee: { name, iban }, docs: [{ sha256: sha256Hex(`${id} again`) }], vat };
      receive('bill', `qz:bill:${id}-again`, { ...body, budget: { category: REPAIRS } });
    },
  ];
  // The second bill has a queue of its own, so it may be heard of before the first one. It asks
  // for the same sum under the same invoice number, but with another file.
  const copy = random.oneIn(3) ? [[again('to_review'), again(random.of(['duplicate', 'denied']))]] : [];

  /** What the screens say of it. */
  const told = async () => {
    const body = { money: asked, payee: { name, iban }, vat: vat ?? undefined };
    const read = billDetailOf({ bill: randomUUID(), state: last, body, approvals: approvalsOf(asked), docs });
    // The detail is read under a random UUID and then given the bill's real id, by which the log
    // and the payments know it.
    const bill = { ...(read ?? expect.unreachable()), bill: id };
    const isAsked = (sourceInvoiceId: number | null) =>
      paidBefore({
        mcId,
        sourceInvoiceId,
        amount: Number(asked.amount) / 100,
        currency: 'EUR',
        beneficiaryIban: iban,
      }) !== null;
    const givenBack = (billsGivenBack(mcId).get(id)?.amount ?? 0) * 100;
    const due = atOnce(openInvoices([mcId], { from: '2026-01-01', atMost: 99 }));
    // Only an approved bill can still be paid, so only then is a refusal asked for. Without one,
    // the whole amount counts as offered. With one, it is the rest or else the part that the
    // refusal names.
    const refusal = last === 'approved' ? await paidBeforeRefusal(mcId, bill) : null;
    const offered = refusal && Math.round(((refusal.rest ?? refusal.part)?.amount ?? 0) * 100);
    // `last` picks which screen tells what is open: the money that came back for a paid bill, the
    // rest for an approved one. A loose bill isn't asked about at all, and counts as asking
    // because its first payment always stands.
    return {
      toPay: { paid: givenBack, denied: 0, approved: restsOf(mcId, [bill]).get(id) ?? Number(asked.amount) }[last],
      offered: last === 'approved' ? (offered ?? Number(asked.amount)) : null,
      asksInToPay: isLoose || isAsked(documentOfBill(mcId, bill)),
      asksInRecords: isLoose || isAsked(documentId()),
      isDueAtHome: due.some((invoice) => invoice.id === documentId()),
    };
  };
  const isPaid = sent > 0 || way === 'card' || isCredited;
  // Taken from the first amount and not the corrected one, since `sent` holds all payments. Of
  // 100000 with 20000 paid and 20000 credited, 60000 is left. After a deposit, 70000 less 30000
  // leaves 40000.
  const toPay = way === 'denied' || way === 'card' ? 0 : Number(money.amount) - sent - (isCredited ? 0.2 * cents : 0);
  const how = { isByApp, isCorrected, isFiledLate, isLoose, isBack, isAnew, isAnewByApp, isBackTwice, vat };
  const what = Object.entries(how).flatMap(([name, holds]) => (holds ? name : []));
  // Each entry of `news` is a queue that keeps its own order, while the queues of all bills are
  // mixed at random. A late paper is a queue of one, and comes in one case of three.
  return {
    ...{ id, sent, told, what: `${id}: ${cents} ${way} ${what}` },
    truth: {
      ...{ toPay, offered: last === 'approved' ? toPay : null },
      ...{ asksInToPay: isPaid, asksInRecords: isPaid, isDueAtHome: isBack && toPay > 0 },
    },
    // What a card has paid is committed until its bank line comes.
    committed: way === 'card' ? cents : toPay,
    news: [news, ...copy, ...(isFiledLate ? [] : papers).filter(() => random.oneIn(3)).map((each) => [each])],
  };
}

test('what is owed and spent for each bill is what truly happened, in whatever order it is heard of', async () => {
  const { bridge, mcId } = await startWithBudget({ P09: { annual_minor: 10_000_000 } });
  for (const seed of range(HISTORIES).map((each) => FIRST + each)) {
    for (const table of TABLES) sql(`DELETE FROM ${table}`).run();
    sql("DELETE FROM sync_objects WHERE type IN ('bill', 'cash.move')").run();
    const random = new Random(seed);
    const bills = range(1 + random.below(3)).map((index) => makeBill(random, mcId, `${seed}-${index}`));
    const heard = bills.map(({ what }) => what);
    const waiting = bills.flatMap(({ id, news }) => news.map((each) => ({ id, each })));
    // Takes the next step from a random queue until all are used up. The fallbacks are there for
    // the types alone, as the index is always within range and drained queues are removed.
    while (waiting.length > 0) {
      const index = random.below(waiting.length);
      const { id = '', each = [] } = waiting[index] ?? {};
      const [what, arrive] = each.shift() ?? [];
      arrive?.();
      heard.push(`${id}: ${what}`);
      if (each.length === 0) waiting.splice(index, 1);
      // Folding may happen between any two steps, so the outcome must not depend on which paper is
      // the one that remains.
      if (random.oneIn(4)) heard.push(`${consolidateDocuments([mcId]).merged} papers are folded`);
    }

    // Runs once all the news is in, and before any screen is read, so that second tries made at
    // the bank can count.
    matchPaidAnew(mcId);
    const totals = (await bridge.budget2Report(mcId, 2026))?.totals;
    const shown = {
      bills: await Promise.all(bills.map(({ told }) => told())),
      paid: totals?.paid_minor,
      committed: totals?.committed_minor,
    };
    // All sums are in cents. The message lists the steps in the order in which they were heard,
    // with the folding between them, so a failure can be followed without running it again.
    expect(shown, [`history ${seed}`, ...heard].join('\n')).toEqual({
      bills: bills.map(({ truth }) => truth),
      paid: sumBy(bills, ({ sent }) => sent),
      committed: sumBy(bills, ({ committed }) => committed),
    });
  }
}, 600_000);
