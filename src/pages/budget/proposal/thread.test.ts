/*
 * Checks which thread latestThread picks and whose comment it takes as the answer.
 */
import { expect, test } from 'vitest';
import { latestThread } from './thread';

function said(role: string, at: string) {
  return { id: at, line: '', by: role, name: role, role, text: '', at: `2026-11-20T${at}:00Z` };
}

test('the thread on which the owner asked last is told of, with the first answer after that', () => {
  const first = { line: 'one', comments: [said('owner', '09:00'), said('captain', '09:30')] };
  // Out of time order: sorted, the owner's 10:00 is followed by the manager's 10:10, so the
  // captain's 10:20 isn't the answer.
  const second = {
    line: 'two',
    comments: [said('captain', '10:20'), said('manager', '10:10'), said('owner', '10:00')],
  };
  const third = {
    line: 'three',
    comments: [said('captain', '11:00'), said('captain', '11:10'), said('crew', '11:20')],
  };
  expect(latestThread([first, second, third])).toMatchObject({
    line: 'two',
    count: 3,
    ask: { by: 'owner' },
    answer: { by: 'manager' },
  });
  // Without an owner's comment the threads tie, and the stable sort keeps the first.
  expect(latestThread([third, { line: 'four', comments: [said('crew', '12:00')] }])).toMatchObject({
    line: 'three',
    ask: null,
    answer: null,
  });
  expect(latestThread([])).toBeNull();
});
