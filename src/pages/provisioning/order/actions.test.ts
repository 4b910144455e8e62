/*
 * Checks which steps a person is offered on an order, who is offered to make orders, and how an
 * order's state is marked. For the steps, a person from a small cast and a few order fields go
 * through a helper, which fills in the rest from defaults and a fixture page and turns the result
 * into one line of step names. Those names come in the order in which `actionsOf` lists its steps,
 * so the expected texts must keep that order. The other functions are called directly.
 */
import { expect, test } from 'vitest';
import type { ProvState } from '#core/provisioning/state';
import type { OrderBody } from '#shared/provisioning/records';
import type { StatusFacts } from '#shared/provisioning/words/sentences';
import { orderPage } from '#testing/fixtures/order-pages';
import { type Actor, actionsOf, chipOf, type OrderActions, ordersOwn } from './actions';

const CAN = {
  request: false,
  receive: false,
  manage: false,
  approve: false,
  budget: false,
  prefs: false,
  apa: false,
  txn: false,
  maint: false,
};
/**
 * `relief` and `operator` bring no `can` and fall back to `CAN`, where every right is off, so what
 * the relief is offered comes from `covers` alone. `satisfies` keeps the names as literal keys,
 * against which the table's first column is type-checked.
 */
const OF = {
  chef: { me: 'chef', role: 'crew', dept: 'galley', lead: 'galley', can: { ...CAN, request: true, receive: true } },
  sousChef: { me: 'sous', role: 'crew', dept: 'galley', can: { ...CAN, request: true } },
  stew: { me: 'stew', role: 'crew', dept: 'interior', lead: 'interior', can: { ...CAN, request: true } },
  relief: { me: 'relief', role: 'crew', covers: true },
  captain: { me: 'captain', role: 'captain', can: { ...CAN, request: true, manage: true, approve: true } },
  operator: { me: 'operator', role: 'operator' },
  admin: { me: 'admin', role: 'manager', godmode: true, can: { ...CAN, request: true, receive: true, approve: true } },
} satisfies Record<string, Partial<Actor>>;

/**
 * `can_refuse` follows `can_decide` unless it is given, so a lone false shuts out refusing as well
 * as approving.
 */
function offered(who: keyof typeof OF, order: Partial<OrderBody>, can_decide = true, can_refuse = can_decide): string {
  const actor: Actor = { dept: null, lead: null, covers: false, godmode: false, can: CAN, ...OF[who] };
  const actions = actionsOf(orderPage({ order, approver: { can_decide, can_refuse } }).answer, actor);
  return Object.keys(actions)
    .filter((step) => actions[step as keyof OrderActions])
    .join(' ');
}

/**
 * With no maker named, a draft opens to those of its department who may request, for `edit` and
 * `submit`, and to whoever has `manage`, for `edit` alone.
 */
const NAMELESS = { made: null, by: null };
const DECISIONS = 'approve send_back reject';

// The rows for a sent order show two rights apart: the captain approves, so he may cancel but not
// confirm, while the sous-chef belongs to the order's department and may confirm but not cancel.
test.each<[keyof typeof OF, Partial<OrderBody>, string]>([
  ['chef', { state: 'draft' }, 'edit submit cancel'],
  ['chef', { state: 'draft', made: { by: 'qz:person:CHEF' } }, 'edit submit cancel'],
  ['sousChef', { state: 'draft' }, ''],
  ['sousChef', { state: 'draft', ...NAMELESS }, 'edit submit'],
  ['captain', { state: 'draft', ...NAMELESS }, 'edit'],
  ['chef', { state: 'submitted' }, `${DECISIONS} cancel`],
  ['chef', { state: 'submitted', review: { state: 'returned' } }, 'edit submit cancel'],
  ['captain', { state: 'submitted', review: { state: 'returned' } }, DECISIONS],
  ['relief', { state: 'submitted' }, DECISIONS],
  ['operator', { state: 'submitted' }, ''],
  ['stew', { state: 'approved' }, ''],
  ['stew', { state: 'approved', dept: 'interior' }, 'send cancel'],
  ['relief', { state: 'approved' }, 'send cancel'],
  ['captain', { state: 'sent' }, 'supplier_reply cancel'],
  ['sousChef', { state: 'sent' }, 'supplier_reply confirm'],
  ['chef', { state: 'part_received' }, 'receive'],
  ['admin', { state: 'submitted' }, ''],
  ['admin', { state: 'sent' }, ''],
])('the %s is offered, on %j: %s', (who, order, steps) => {
  expect(offered(who, order)).toBe(steps);
});

test('a manager makes the orders where nobody on board does', () => {
  const ashore = { name: 'Helena', role: 'owner', dept: null, lead: false };
  const chef = { name: 'Mathieu', role: 'crew', dept: 'galley', lead: true };
  const isOffered = (...people: ProvState['people'][string][]) =>
    ordersOwn({
      godmode: false,
      role: 'manager',
      can: { ...CAN, request: true },
      people: Object.fromEntries(people.entries()),
    });
  expect(isOffered(ashore)).toBe(true);
  expect(isOffered(ashore, chef)).toBe(false);
  // Any `standing` takes a person out of those on board, so the manager makes the orders again.
  expect(isOffered(ashore, { ...chef, standing: 'left' })).toBe(true);
});

test('whoever takes over from an author who has left goes on in their place', () => {
  // `taken_over` counts the order as the captain's own, whoever made it.
  const { answer } = orderPage({ order: { state: 'quoting' }, taken_over: true });
  const captain = { dept: null, lead: null, covers: false, godmode: false, ...OF.captain };
  expect(actionsOf(answer, captain)).toMatchObject({ edit: true, submit: true, cancel: true });
});

test('nobody is offered a decision that the core says is not theirs', () => {
  // The captain has `can.approve`, so what stops him here is the page's `approver`.
  expect(offered('captain', { state: 'submitted' }, false)).toBe('');
  // He has approved it already, and a second person must.
  expect(offered('captain', { state: 'submitted' }, false, true)).toBe('send_back reject');
});

test.each<[Partial<StatusFacts>, string, string | null]>([
  [{ state: 'submitted' }, 'To approve', 'rose'],
  [{ state: 'submitted', level: 'over' }, 'To approve · over plan', 'warn'],
  [{ state: 'submitted', returned: true }, 'Sent back', 'warn'],
  [{ state: 'sent', arrives_at: '2026-06-15T08:30:00Z' }, 'Sent · arrives 10:30', null],
  [{ state: 'confirmed', reapproval: true }, 'Confirmed · needs approving again', 'warn'],
  [{ state: 'closed' }, 'Closed · bill matched', 'ok'],
])('an order with %j is marked “%s”', (facts, text, tone) => {
  const plain = { ...orderPage().answer.summary.status_facts, ...facts };
  // 08:30 UTC is 10:30 in Monaco in June, so the row with an arrival also proves that the zone is
  // passed on.
  expect(chipOf({ status_facts: plain }, 'Europe/Monaco')).toEqual({ text, tone });
});
