/*
 * Checks the inbox model on plain records, without a page or a service. The company helper builds
 * one company's answer, inboxModel turns such companies, the decided rows and a fixed time into
 * sections, and the tests compare the words, chips and order that come out. Some expectations go
 * through filtered and doneMoveCard as well. The time is chosen so that the day in UTC and the day
 * in the company's zone differ, which shows whose day is used.
 */
import { expect, test } from 'vitest';
import type { DoneItem, InboxCompany, InboxItem } from '#core/payments/inbox/records';
import { doneMoveCard } from './cards';
import { filtered, inboxModel } from './model';

/**
 * In Monaco, two hours ahead of UTC on this date, this is already 00:30 on 20 October.
 */
const NOW = '2026-10-19T22:30:00Z';

/**
 * Items to decide are marked can_decide, since the model drops those without it; waiting ones stay
 * as given. The counts follow the lengths of both lists, and changes come last so that a test can
 * replace any field.
 */
function company(items: InboxItem[], waiting: InboxItem[] = [], changes: Partial<InboxCompany> = {}): InboxCompany {
  return {
    mcId: 1,
    name: 'Aurelia',
    role: 'manager',
    personName: 'Marco Bellandi',
    abilities: ['budget.read', 'payments.approve'],
    dept: null,
    lead: false,
    tz: 'Europe/Monaco',
    ok: true,
    answer: {
      items: items.map((item) => ({ ...item, can_decide: true })),
      waiting_for_others: waiting,
      count: { decide: items.length, waiting_for_others: waiting.length },
    },
    rules: null,
    bills: {},
    readAt: '2026-10-19T22:25:00Z',
    ...changes,
  };
}

test('cards of several companies stand by kind, each with its company and its rule', () => {
  const move = { kind: 'move', move: 'm', amount_minor: 150_000, needs: 'manager', asked: { role: 'captain' } };
  const bill = { kind: 'bill', bill: 7, due: '2026-03-01', at: NOW, rule: 'Aurelia’s rule' };
  const boreas = company([{ kind: 'order', number: 'PO-1', lines: 1, budget: { level: 'red' } }], [], {
    name: 'Boreas',
  });
  // Two things must vanish: the item of an unknown kind, and the whole third company, which is not
  // ok. That is why the context below counts 2 companies.
  const model = inboxModel(
    [company([move, bill, { kind: 'other' }]), boreas, company([bill], [], { ok: false })],
    [],
    NOW,
  );
  // The move was given before the bill, yet the order comes first, then the bill, then the move.
  // The bill's small print has no company in front, because its rule already names Aurelia.
  expect(model.decide.cards).toMatchObject([
    { title: 'PO-1', sub: '1 line', meta: 'Boreas', chips: [{ text: 'Over', tone: 'bad' }] },
    { id: '7', sub: 'To Pay · due Sun 1 Mar · Not from an order', meta: 'arrived Tue 20 Oct 00:30 · Aurelia’s rule' },
    { title: 'Move €1,500', meta: 'Aurelia', chips: [{ text: 'Above the captain’s €1,000 limit' }] },
  ]);
  expect(model.context).toMatch(/^As of Tue 20 Oct 2026, 00:30 Monaco · 2 companies · Marco Bellandi, manager/);
  expect(filtered(model, 'bills')).toMatchObject({ decide: [{ kind: 'bill' }], banners: false });
});

test('a bill that nobody can approve yet says why, and can still be asked about or rejected', () => {
  const bills = { 7: { blocked: 'Correct the IBAN first.' } };
  const { decide } = inboxModel([company([{ kind: 'bill', bill: 7 }], [], { bills })], [], NOW);
  // The reason lands on approve alone; the other two have no off at all.
  expect(decide.cards[0]?.actions.map(({ id, off }) => [id, off])).toEqual([
    ['approve', 'Correct the IBAN first.'],
    ['ask', undefined],
    ['reject', undefined],
  ]);
});

test('a proposed budget is a banner, and what waits for others has no actions', () => {
  // A banner has no kind. It is counted among the 2 that wait, but only the order becomes a card.
  const budget = { banner: true, fiscal_year: 2027, total_minor: 123_456, waiting_for_name: 'Helena Voss' };
  const model = inboxModel([company([], [budget, { kind: 'order', needs: 'manager+second' }])], [], NOW);
  expect(model.chip).toEqual({ text: 'Nothing to decide · 2 waiting for someone else', tone: 'line' });
  expect(model.banners).toMatchObject([
    { title: 'Budget 2027 · waiting for Helena', text: expect.stringMatching(/^€1,234.56 proposed by the/) },
  ]);
  // The item still names Helena, but this person may approve budgets, so the banner speaks to
  // them.
  const secondOwner = company([], [budget], { abilities: ['budget.read', 'budget.approve'], personName: 'Ruben Voss' });
  expect(inboxModel([secondOwner], [], NOW).banners).toMatchObject([{ title: 'Budget 2027 · waiting for you' }]);
  expect(model.waiting.cards).toMatchObject([
    { title: 'Order · yours', meta: 'waiting for the manager and a second approver', actions: [] },
  ]);
  expect(filtered(model, 'budgets')).toEqual({ decide: [], waiting: [], banners: true });
});

test('a head of department hears of today’s answers, today being the company’s', () => {
  // 22:05 UTC is 00:05 on the 20th in Monaco, so this row is of today. The copy at 21:00 UTC falls
  // at 23:00 on the 19th and must not show up.
  const row: DoneItem = {
    ...{ mcId: 1, kind: 'move', id: 'm', title: '', sub: '', state: '', tone: 'ok', currency: 'EUR' },
    ...{ amount_minor: 50_000, at: '2026-10-19T22:05:00Z', mine_asked: true, by_label: 'Marco', verb: 'applied' },
  };
  const stew = company([], [], { role: 'crew', dept: 'interior', lead: true, abilities: ['prov.request'] });
  const model = inboxModel([stew], [row, { ...row, at: '2026-10-19T21:00:00Z' }], NOW);
  // Without the abilities for bills and budgets their filters are missing. The decided move was
  // this person's own ask, so it is told under what waits and done stays null.
  expect(model).toMatchObject({
    filters: ['all', 'orders', 'moves'],
    decide: { empty: { title: null } },
    waiting: { empty: 'Nothing is waiting for someone else: Marco applied your €500 move at 00:05.' },
    done: null,
    side: [{ title: 'How your asks are decided' }],
  });
  expect(doneMoveCard(row)).toMatchObject({ title: 'Move €500 · applied', done: { by_you: false } });
});
