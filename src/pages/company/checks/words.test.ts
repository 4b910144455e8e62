/*
 * Holds the wording of checks to its rules: the state chip, the AML chip with its longer title,
 * and the details of a person and of a company's people. The inputs carry just the fields that
 * each wording reads. Their stamp, 10:00 UTC, falls on 14 March from UTC−10 to UTC+13.
 */
import { expect, test } from 'vitest';
import { amlWords, checkedPeople, personDetails, stateWords } from './words';

test('only a decided check names its day, and an unknown state is still waiting', () => {
  const decided = { decided_at: '2026-03-14T10:00:00Z', status: 'Declined' };
  expect(stateWords({ ...decided, state: 'declined' }).text).toBe('Declined · 14 Mar 2026');
  // The unknown state has a decision time too, yet no day is shown.
  expect(stateWords({ ...decided, state: 'resubmitted' }).text).toBe('Waiting');
});

test('a screening lists its hits, and who asked for it', () => {
  // The score 86.6 is rounded to 87, and the empty hit still gets a line, a lone dash.
  const hits = [{ caption: 'V. Dragomir', kinds: ['PEP', 'SIP'], match_score: 86.6, review: 'Unreviewed' }, {}];
  const screening = { status: 'Odd', decided_at: '2026-03-14T10:00:00Z', requested_by: 'Marco', summary: { hits } };
  expect(amlWords(screening)).toMatchObject({
    text: 'AML: Odd',
    title: 'V. Dragomir (PEP, SIP) · match 87 · Unreviewed\n—\nScreened 14 Mar 2026 by Marco',
  });
});

test('a check tells what was shown, whom it covers and how many matches wait for a review', () => {
  const summary = { person: { document: 'Passport', country: 'DE' }, aml_hits: 2 };
  // The address is given here as well, but approval makes it irrelevant.
  expect(personDetails({ state: 'approved', sent_to: 'a@b.example', summary })).toBe(
    'Passport · DE · 2 AML matches to review',
  );
  expect(personDetails({ sent_to: 'a@b.example', summary: { aml_hits: 1 } })).toBe(
    'link e-mailed to a@b.example · 1 AML match to review',
  );
  const people = [{ name: 'Helena', role: 'Director', share: 100 }, { name: 'Anton' }];
  expect(checkedPeople({ state: 'approved', summary: { people } })).toBe(
    'Owners and officers checked: Helena (Director 100%), Anton.',
  );
});
