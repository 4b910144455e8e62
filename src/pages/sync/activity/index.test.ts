/*
 * Uses a fake clock to check which activity leads and when neglected ones end; all steps share one
 * module-level list, so their order matters.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { activityLead, setActivity } from './index';

test('the most work left leads, and an activity that nobody updates ends by itself', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  setActivity('bank', {}, 1000);
  expect(activityLead()).toMatchObject({ label: 'Working…', more: 0 });
  expect(activityLead(['bank'])).toBeNull();

  setActivity('vat', { label: 'VAT', current: 5, total: 10 }, 1000);
  setActivity('docs', { current: 2, total: 10 }, 1000);
  expect(activityLead()).toMatchObject({ key: 'docs', more: 2 });

  vi.advanceTimersByTime(999);
  // Renewed at 999 ms, 'vat' now lasts until 1999, while 'docs' ends at 1000.
  setActivity('vat', { current: 6 }, 1000);
  vi.advanceTimersByTime(999);
  expect(activityLead()).toEqual({ key: 'vat', label: 'VAT', current: 6, total: 10, more: 0 });
  vi.advanceTimersByTime(1);
  expect(activityLead()).toBeNull();
});
