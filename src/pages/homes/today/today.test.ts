/*
 * Checks how the facts of companies turn into rows to pay and into company cards, with no page
 * drawn and no bridge called. Small builders make a company, an invoice and the extra facts with
 * quiet defaults, and each test changes the few fields that it is about. A fixed NOW goes into the
 * functions that judge lateness, so the expected days do not depend on when the tests run. The
 * first test follows payRows into pressingRow; the later ones cover the grouping, chips and
 * wording of the cards.
 */
import { expect, test } from 'vitest';
import type { CrewReceipt, HomeExtra, InvoiceToPay } from '#core/homes/records';
import { cardAction } from '../models/cards';
import { ashoreWords, cardGroups, groupChip } from './groups';
import { type ApprovedPayment, payRows, pressingRow, type TodayCompany } from './rows';

/**
 * Without a zone the text is read as local time, so it is midday on 17 June wherever the tests
 * run, and the day counts hold.
 */
const NOW = new Date('2026-06-17T12:00').getTime();
const TODAY = new Date(NOW).toISOString();

function company(mcId: number, label: string, changes: Partial<TodayCompany> = {}): TodayCompany {
  const nothing = {
    ownerSaid: [],
    toPay: [],
    crew: [],
    payroll: null,
    renewals: [],
    vat: null,
    cash: null,
    bankAt: null,
    banks: 1,
  };
  // The changes are spread last, so they win over the defaults. hasNoDecider and extra are absent
  // unless a test gives them.
  return { mcId, label, ...nothing, ...changes };
}

function invoice(supplier: string, changes: Partial<InvoiceToPay> = {}): InvoiceToPay {
  const read = {
    invoiceId: 1,
    number: null,
    dueDate: null,
    readAt: null,
    amount: 10,
    currency: 'EUR',
    firstTime: null,
  };
  return { supplier, ...read, ...changes };
}

function extra(changes: Partial<HomeExtra> = {}): HomeExtra {
  const series = { days: [], balance: {}, flowDays: [], flow: {}, historyFrom: '2026-01-01' };
  const docs = { quarter: 'Q2 2026', filed: 1, toCheck: 1, total: 2, readThisWeek: 1 };
  // The cast allows a record with just the fields that these tests need.
  return { companyUid: null, entityType: 'shore', series, docs, position: null, ...changes } as HomeExtra;
}

test('what is due comes first, then what is to be sent, then what to ask about', () => {
  // Given out of order on purpose: New is due earliest but is a first payment, so it must still
  // come after the payment to send.
  const toPay = [
    invoice('New', { firstTime: 'payee', dueDate: '2026-06-01', number: 'N-1' }),
    invoice('Undated', { number: 'U-1' }),
    invoice('Late', { dueDate: '2026-06-16' }),
  ];
  // The managed client 8 differs from the company's 7, which lets the check on sheetMc below tell
  // the two apart.
  const approved = {
    item: { decisions: [{ decision: 'approved', by: 'Helena Voss', at: '2026-06-16T09:00:00Z' }] },
    pay: {
      beneficiaryName: null,
      reference: 'Audit',
      createdAt: '2026-06-10',
      managedClientId: 8,
      idempotencyKey: 'key',
    },
    company: { mcId: 7, label: 'Aurelia' },
  } as ApprovedPayment;
  const rows = payRows([company(7, 'Aurelia', { toPay })], [approved], NOW);
  expect(rows.map(({ name, action, sub, note }) => [name, action, sub, note])).toEqual([
    ['Late', 'pay', 'Read and not paid yet', 'Due 16 Jun — 1 day late'],
    ['Undated', 'pay', 'U-1', 'No due date on the invoice'],
    ['Audit', 'send', 'Audit', 'Helena approved it · 16 Jun'],
    ['New', 'ask', 'N-1 · 16 days overdue', 'First payment to this supplier'],
  ]);
  // The day's list says that New is late, and its link opens that one; while nothing is late, what the owner approved.
  expect(pressingRow(rows, NOW)?.name).toBe('New');
  // Undated and Audit alone: no row has a due day, so nothing is late and the approved payment
  // wins.
  expect(pressingRow(rows.slice(1, 3), NOW)?.name).toBe('Audit');
  // Neither a due day nor a payment to send is left, so the first row stands in.
  expect(pressingRow(rows.slice(1, 2), NOW)?.name).toBe('Undated');
  // With nobody to decide, the first-time invoice is no longer set apart and sorts by its due day,
  // 1 June, ahead of Late. Its note still tells that the supplier is new.
  const alone = payRows([company(7, 'Aurelia', { toPay, hasNoDecider: true })], [], NOW);
  expect(alone[0]).toMatchObject({ name: 'New', action: 'pay', note: 'First payment to this supplier' });
  // Lacking the right to pay has the same effect on the order, through mayPay instead of
  // hasNoDecider.
  const captains = payRows([company(7, 'Aurelia', { toPay })], [], NOW, () => false);
  expect(captains.map(({ name, action }) => [name, action])).toEqual([
    ['New', 'pay'],
    ['Late', 'pay'],
    ['Undated', 'pay'],
  ]);
  expect(rows[2]).toMatchObject({ sheetMc: 8, sheet: { resumeKey: 'key', locked: true } });

  // An approval entered for the owner must not name the person who entered it, so Callum is not in
  // the note.
  const decisions = [{ decision: 'approved', by: 'Callum Reid', via: 'recorded' }];
  const entered = { ...approved, item: { decisions } } as ApprovedPayment;
  expect(payRows([], [entered], NOW)).toMatchObject([{ note: 'The owner approved it' }]);
});

test('managed clients of one company share a card, and two companies of one name do not share their payments', () => {
  const crew = [{ matched: false } as CrewReceipt];
  const shared = extra({ companyUid: 'uid' });
  // The first two share a companyUid; the third has the same label as the second but no uid, so it
  // must get its own card.
  const companies = [
    company(1, 'Aurelia · Wise', { extra: shared, crew, cash: { byCurrency: { EUR: 5 }, asOf: TODAY }, bankAt: TODAY }),
    company(2, 'Aurelia', { extra: shared, crew, cash: { byCurrency: { EUR: 7 }, asOf: null }, banks: 2 }),
    company(3, 'Aurelia', { extra: extra(), toPay: [invoice('Late', { dueDate: '2026-06-14' })] }),
  ];
  // The joined card adds up both clients: 1 and 2 banks make 3 accounts, EUR 5 and 7 make 12. The
  // second has no bankAt, so it is the stale one. Due on 14 June, the other card's invoice is 3
  // days late.
  const [joined, other] = cardGroups(companies, payRows(companies, [], NOW), NOW);
  expect(joined).toMatchObject({
    mcId: 2,
    accounts: 3,
    cash: { byCurrency: { EUR: 12 } },
    toPay: 0,
    toCheck: 2,
    toMatch: 2,
    staleMc: 2,
  });
  expect(other).toMatchObject({ mcId: 3, toPay: 1, lateDays: 3, toMatch: 0 });
  expect(other && groupChip(other)).toEqual({ text: '1 to pay · 3 days late', tone: 'warn' });
});

test('only whoever sees the payroll is told that there is none', () => {
  const ashore = company(1, 'Meridian', { extra: extra() });
  expect([true, false].map((seesPay) => ashoreWords(ashore, seesPay).sub)).toEqual(['No payroll here', '']);
});

test('a company with nothing to do says how it stands', () => {
  const docs = { quarter: 'Q2 2026', filed: 0, toCheck: 0, total: 0, readThisWeek: 0 };
  // Gives the card's action and chip text together, for one company without rows. The defaults
  // have no papers, so each case below changes a single fact.
  const chipOf = (own: Partial<HomeExtra>) => {
    const [group] = cardGroups([company(1, 'Aurelia', { extra: extra({ docs, ...own }) })], [], NOW);
    return group && [cardAction(group), groupChip(group).text];
  };
  expect(chipOf({ docs: { ...docs, filed: 4, total: 4 } })).toEqual(['open', 'All filed']);
  expect(chipOf({ series: { ...extra().series, historyFrom: null } })).toEqual(['open', 'New on Tolvik']);
  expect(chipOf({ entityType: 'vessel' })).toEqual(['mmsi', 'Nothing to file this quarter']);
});
