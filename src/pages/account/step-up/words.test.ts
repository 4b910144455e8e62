/*
 * Runs the lead sentence and the menu label from the same status, so the two wordings stay in
 * step. Each row overrides part of a paused base, without a passkey.
 */
import { expect, test } from 'vitest';
import type { StepUpStatus } from '#core/sign-in/step-up';
import { stepUpEntry } from '../chip/words';
import { stepUpLead } from './words';

/**
 * Five companies but three names, which makes the remainder "2 more".
 */
const PAUSED: StepUpStatus = {
  relevant: true,
  state: 'paused',
  until: null,
  companies: 5,
  names: ['A', 'B', 'C'],
  resumed: null,
  busy: false,
};

test.each<[Partial<StepUpStatus>, string, string | undefined]>([
  [{}, 'for 5 companies (A, B, C and 2 more) — your', 'Enter my code…'],
  [{ companies: 1, names: ['A'] }, 'for 1 company (A) — your', 'Enter my code…'],
  [{ names: [] }, 'for 5 companies — your', 'Enter my code…'],
  [{ state: 'ending' }, 'access ends soon.', 'Renew Tolvik admin access…'],
  [{ state: 'ok' }, 'access ends soon.', undefined],
])('the lead and the menu entry for %o', (changes, lead, entry) => {
  const stepUp = { ...PAUSED, ...changes };
  expect(stepUpLead(stepUp, false)).toContain(lead);
  expect(stepUpEntry(stepUp, false)?.label).toBe(entry);
});
