/*
 * Checks which steps between payment states are allowed, how a floor holds a status up, and which
 * field of a body decides its state.
 */
import { expect, test } from 'vitest';
import { appStatusOfBody, machineStep, PAY_STATES, payStateOf, storedPayState } from './payment-states';

test.each([
  [null, 'posted', null],
  ['draft', 'sent', null],
  ['approved', 'cancelled', null],
  ['failed', 'failed', null],
  ['failed', 'cancelled', 'nothing follows failed'],
  ['posted', 'cancelled', 'a posted order cannot become cancelled'],
  ['sent', 'approved', 'state approved is behind sent'],
  ['sent', 'lost', 'unknown state lost'],
])('a step from %s to %s', (from, to, why) => {
  expect(machineStep(PAY_STATES, from, to)).toEqual({ ok: why === null, why });
});

// "pending" stays approved over a failed floor, because a floor counts only while both states are
// live.
test.each([
  ['awaiting_bank', 'sent', 'sent'],
  ['pending', 'failed', 'approved'],
  ['cancelled', 'posted', 'cancelled'],
  ['unknown', 'sent', null],
])('%s over the floor %s is %s', (status, floor, state) => {
  expect(payStateOf(status, { floor })).toBe(state);
});

test('a body is read by the field that says most', () => {
  // "approved" is a state but no app status, so it is passed over and "sent" is translated to
  // "executed".
  expect(appStatusOfBody({ status: 'approved', state: 'sent' })).toBe('executed');
  expect(appStatusOfBody({ app_status: 'scheduled', state: 'sent' })).toBe('scheduled');
  // Here `state` wins over `app_status`, the reverse of the order above.
  expect(storedPayState('{"state":"approved","app_status":"draft"}')).toBe('approved');
  expect(storedPayState('["sent"]')).toBeNull();
});
