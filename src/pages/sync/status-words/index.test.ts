/*
 * Pins the wording of the status line and the order in which troubles displace each other. States
 * go through `quietState`, `bottomLine` and `lineText`, so the sentences checked are whole ones,
 * with any time joined on. Each test holds the clock at `NOON`, and ages and retry times are
 * written as offsets from it. Two further tests call `jobSentence` and `shareOutcome` directly,
 * for wording that depends on several jobs or on the result of a share run.
 */
import { expect, test } from 'vitest';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { logStatus, NOON } from '#testing/fixtures/sync-records';
import { lineText, shareOutcome } from './index';
import { bottomLine, jobSentence } from './rules';
import { bottomStateFromLog, type FailedJob, type QuietState, quietState } from './state';

/**
 * The run of three spaces is deliberate input: `fitName` collapses it before measuring. At the
 * limit of 24 the name becomes 23 characters and an ellipsis, and at the 16 used for jobs it
 * becomes "Aurelia Yachtin…".
 */
const LONG_NAME = 'Aurelia Yachting and   Charter Holdings';
const job = (company: string, kind: FailedJob['job'], retryAt: number | null = null) => ({
  company,
  job: kind,
  retryAt,
});
const bank = (name: string) => ({ bank: name, company: 'Aurelia', mcId: 1 });
/**
 * The default answer at `NOON` is fresh, so neither the checking row nor the silence row speaks
 * unless a case sets `answeredAt` itself.
 */
const said = (state: Partial<QuietState>) => lineText(bottomLine(quietState({ answeredAt: NOON, ...state }), NOON));

// The table reads from most to least pressing, in the order of `RULES`. A new rule needs an entry
// at the matching height.
test('each trouble is said once every more pressing one has gone', () => {
  const ladder: [Partial<QuietState>, string][] = [
    [
      bottomStateFromLog(logStatus({ lastError: errorText({ code: 'SQLITE_FULL' }) })),
      'The disk is full — colleagues’ changes wait',
    ],
    [{ signIn: 'expired' }, 'Sign in again to share your changes — nothing is lost'],
    [{ online: false }, 'Offline — 1,200 changes kept on this Mac'],
    [{ update: true }, 'Update required — 1,200 changes kept on this Mac'],
    [{ resuming: 0 }, 'Resuming sync for 1 company…'],
    [
      { code: { companies: 1, names: [LONG_NAME], verb: 'Renew' } },
      'Sync paused for Aurelia Yachting and Ch… — renew with your passkey',
    ],
    [{ unverified: { companies: ['A', 'B'] } }, 'Can’t verify 2 companies’ changes — contact Tolvik'],
    [
      { refused: { changes: 2, companies: [], registryBehind: false } },
      'Tolvik Online didn’t accept 2 changes for 1 company',
    ],
    [{ lost: 1 }, 'Somebody else was first with 1 change of yours'],
    [
      { jobs: [job('Aurelia', 'copy', NOON + 5 * MINUTE_MS)] },
      'Couldn’t share Aurelia’s latest copy — trying again at 12:05',
    ],
    [{ ending: { at: NOON + 20 * MINUTE_MS, verb: 'Enter code' } }, 'Tolvik admin access ends at 12:20'],
    [{ bringing: { done: 1, total: 3 } }, 'Bringing your companies to this Mac — 1 of 3'],
    [{ answeredAt: NOON - DAY_MS }, 'Can’t reach Tolvik Online — 1,200 changes kept here'],
    [{ kept: 1200 }, 'Sharing 1,200 changes…'],
    [{ working: { label: 'Reading documents…', done: 0, total: 0 } }, 'Reading documents…'],
    [{ banks: [bank('Revolut')] }, 'Revolut for Aurelia needs you to authorise again'],
    [{ signIns: ['A', 'B', 'A', 'C', 'D'].map(bank) }, '5 banks need a sign-in — A, B and 2 more'],
    [{ left: 1 }, 'Shared, but for 1 change of a colleague’s · 12:00'],
    [{}, 'Everything is shared · 12:00'],
  ];
  let state: Partial<QuietState> = {};
  // Walks from the calmest entry up and keeps each earlier trouble in the state, so every sentence
  // has to win over all those below it. That is also why the offline sentence counts 1,200
  // changes: `kept` was set further down the table and is still there.
  for (const [trouble, sentence] of ladder.toReversed()) {
    state = { ...state, ...trouble };
    expect(said(state)).toBe(sentence);
  }
});

// The first two cases sit on either side of the answer window: exactly two minutes old still
// counts as shared, one millisecond more is stale. That millisecond also moves the clock time
// shown from 11:58 to 11:57. The last case has a retry time already past, which gives "soon"
// instead of a time.
test.each<[Partial<QuietState>, string]>([
  [{ answeredAt: NOON - 2 * MINUTE_MS }, 'Everything is shared · 11:58'],
  [{ answeredAt: NOON - 2 * MINUTE_MS - 1 }, 'Last confirmed with Tolvik Online at 11:57'],
  [{ answeredAt: NOON - DAY_MS }, 'Last confirmed with Tolvik Online at yesterday 12:00'],
  [{ answeredAt: null }, 'Checking with Tolvik Online…'],
  [{ answeredAt: null, failing: true }, 'Can’t reach Tolvik Online'],
  [{ jobs: [job('A', 'keys', NOON - 1)] }, 'Couldn’t get A’s bank details — trying again soon'],
])('the age of an answer: %j', (state, sentence) => {
  expect(said(state)).toBe(sentence);
});

test('failed jobs make one sentence', () => {
  // Two jobs of one company count as one company, but their kinds differ, so the general "finish
  // sharing" replaces the specific verb.
  expect(jobSentence([job(LONG_NAME, 'copy'), job(LONG_NAME, 'keys')])).toBe(
    'Couldn’t finish sharing Aurelia Yachtin…',
  );
  expect(jobSentence([job('A', 'copy'), job('B', 'copy')])).toBe('Couldn’t share the latest copy for 2 companies');
  expect(jobSentence([job('A', 'copy'), job('B', 'records')])).toBe('Couldn’t finish sharing for 2 companies');
});

// Each case overrides a run of three companies without failures. The blank error is skipped in
// favour of the trimmed "no route", which counts as a failure of 1 company even with `failed` at
// 0. Once an enabled log is present, its row decides and the error text is ignored.
test.each([
  [{ asked: 0 }, 'No company on this Mac shares with Tolvik Online'],
  [{ failed: 3 }, 'Couldn’t share any of the companies — try again in a moment'],
  [{ errors: [' ', ' no route '] }, 'Couldn’t share 1 company — no route'],
  [{ errors: ['no route'], log: logStatus() }, 'Shared with Tolvik Online'],
  [{ log: logStatus({ pending: 1, waiting: 1, online: false }) }, 'Offline — 2 changes kept on this Mac'],
])('the outcome of sharing now: %#', (run, sentence) => {
  expect(shareOutcome({ asked: 3, failed: 0, errors: [], log: null, ...run }, NOON)).toBe(sentence);
});
