/*
 * Checks how a budget move is matched to an inbox card and told in words and figures. Small
 * builders make lines, moves and facts around one €1,500 move from Repairs to Yard, and each test
 * changes only what it is about. The first test follows a move that still waits, the second one
 * that was applied and then the same move declined. Times are given in UTC and expected in Monaco
 * time, two hours ahead on these dates.
 */
import { expect, test } from 'vitest';
import type { Move } from '#pages/budget/versions/waiting-move';
import type { ReportLine } from '#shared/budget/report/records';
import type { InboxCard } from './model/cards';
import { type MoveFacts, moveOf, moveStory } from './move-model';

/**
 * Every line has 100,000 already spent and nothing committed, so what is left is the budget less
 * €1,000: €10,000 leaves €9,000.
 */
function line(qzid: string, name: string, budget_minor: number): ReportLine {
  return { qzid, name, head: qzid.toUpperCase(), budget_minor, spent_minor: 100_000, committed_minor: 0 } as ReportLine;
}

/**
 * The changes are spread last and win over the defaults. By default the amount of 150,000 lies
 * above the captain's limit of 100,000.
 */
function move(changes: Partial<Move>): Move {
  const asked = { by: 'qz:person:CAP', at: '2026-10-19T08:00:00Z', role: 'captain' };
  const lines = { from: 'o08', to: 'p10', amount_minor: 150_000, captain_limit_minor: 100_000 };
  return { qzid: 'm1', plan: 'p', state: 'asked', reason: 'Seals', rule: 'manager', asked, ...lines, ...changes };
}

const CARD: InboxCard = {
  ...{
    mcId: 1,
    kind: 'move',
    id: 'm1',
    tag: 'Move',
    title: 'Move €1,500',
    note: null,
    cautions: [],
    meta: '',
    chips: [],
  },
  ...{ sub: 'Repairs → Yard', amount_minor: 150_000, currency: 'EUR', payee: null },
  actions: [{ id: 'apply', label: 'Apply', primary: true }],
};

/**
 * Only the captain is among the people, under the normalised key "cap" that stands for
 * "qz:person:CAP". Other deciders have no name here and test the fallback words.
 */
function facts(...moves: Move[]): MoveFacts {
  const captain = { name: 'Callum Reid', role: 'captain', dept: null, lead: false };
  const plan = { currency: 'EUR', time_zone: 'Europe/Monaco' } as MoveFacts['report']['plan'];
  const lines = [line('o08', 'Repairs', 1_000_000), line('p10', 'Yard', 500_000)];
  return { plan: { moves }, report: { plan, lines }, people: { cap: captain } };
}

test('a move that waits foretells both lines, and tells what the first has given already', () => {
  const decided = { by: 'qz:person:man', at: '2026-10-19T09:00:00Z' };
  // Applied an hour after the waiting move was asked for, from the same line, so it must show
  // among what Repairs gave.
  const earlier = move({ qzid: 'm0', state: 'applied', amount_minor: 50_000, decided });
  const known = facts(earlier, move({}));
  expect(moveStory(CARD, move({}), known)).toMatchObject({
    lead: 'Repairs (O08) → Yard (P10)',
    asked: 'Callum Reid, captain · Mon 19 Oct 10:00',
    limit: { value: '€1,000', sub: 'Above it: the manager decides.' },
    chip: null,
    table: { lines: [{ budget: ['€10,000', '€8,500'], left: ['€9,000', '€7,500'] }, { budget: ['€5,000', '€6,500'] }] },
    given: ['Repairs already gave €500 to Yard on Mon 19 Oct at 11:00 (the manager).'],
  });
});

test('an applied move is found by its lines, and its figures hold it already', () => {
  const applied = move({
    qzid: 'other',
    state: 'applied',
    decided: { by: 'qz:person:me', at: '2026-10-19T12:00:00Z' },
  });
  const card: InboxCard = { ...CARD, actions: [], done: { by_you: true, by_label: null, verb: 'applied' } };
  const known = facts(applied);
  // The plain card is not done, so it looks for a move in state "asked". The applied move differs
  // in id and in state, and nothing matches.
  expect(moveOf(CARD, known)).toBeNull();
  // With the verb "applied" on the card, state, amount and line names agree, and the move is found
  // although its id is "other".
  expect(moveOf(card, known)).toBe(applied);
  expect(moveStory(card, applied, known)).toMatchObject({
    lead: 'Repairs (O08) → Yard (P10) · applied by you at 14:00',
    chip: { text: 'Applied', tone: 'ok' },
    table: { lines: [{ budget: ['€11,500', '€10,000'] }, { budget: ['€3,500', '€5,000'] }] },
    told: 'Callum Reid is told',
    listed: 'Applied · Mon 19 Oct 14:00',
  });
  // A declined move has changed no line.
  const declined = { ...applied, state: 'declined' } as const;
  // The card still says applied, but the table goes by the state of the move itself.
  expect(moveStory(card, declined, known).table.lines).toEqual([]);
});
