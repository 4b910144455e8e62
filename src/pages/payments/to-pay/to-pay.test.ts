/*
 * Checks the words, chips, lanes and pay offers of To Pay against bills made from raw service
 * records. Small builders pass those records through billRowOf and billDetailOf, so a test covers
 * the reading of a record as well as the rule that is built on it. The remembered payee waits are
 * the one state that outlives a call, and just the last test touches them.
 */
import { expect, test } from 'vitest';
import { type BillDetail, billDetailOf } from '#shared/bills/detail';
import { type BillRow, billRowOf } from '#shared/bills/row';
import type { JsonRecord } from '#shared/values';
import { adviceOf, approvalWords, historyLines, unreviewedWords } from './classic/model';
import { laneOf, lanesOf, payreqAssurance, when } from './lanes';
import { dayWords, payreqBillChip, plainMoney, rowSub, rowTitle, trustChip, verdictChip } from './words';
import { billPayOffer, payNoteWords, payRefusedWords } from './words/offer';
import { payeeWaitOfBill, rememberPayeeWait } from './words/payee-waits';

const ID = '9f1c2a40-0000-4a00-8000-00000000a001';

function row(sent: JsonRecord): BillRow {
  const read = billRowOf({ bill: ID, ...sent });
  // Stops at the test's own data when the reader refuses the record, and not at some later
  // comparison.
  if (!read) throw new Error('Not a bill.');
  return read;
}

/**
 * A bill in review that the person may pay. What a test sends comes last and replaces a default
 * whole, so can: {} takes the right to pay away.
 */
function bill(sent: JsonRecord = {}): BillDetail {
  const read = billDetailOf({ bill: ID, state: 'to_review', payable: true, can: { pay: true }, ...sent });
  if (!read) throw new Error('Not a bill.');
  return read;
}

/**
 * A payment request on that bill, with strong assurance unless payreq says otherwise. What is
 * given as ai lands in the review, which is where the results of payeeChecks belong.
 */
function request(payreq: JsonRecord = {}, ai: JsonRecord = {}): BillDetail {
  const origin = { source: { payreq: `qz:rec:${ID}` }, lock: { payee: true } };
  return bill({ body: { ...origin, payreq: { assurance: 'strong', ...payreq }, review: { ai } } });
}

/**
 * Makes one payee_verified check for each verdict, so two verdicts stand for two checks of the
 * same payee.
 */
const payeeChecks = (...verdicts: string[]) => ({
  checks: verdicts.map((verdict) => ({ check: 'payee_verified', verdict })),
});

// Once a bill is approved, paid or withdrawn, its state decides and asked_of_me no longer counts.
// In review, a question to the person puts it in the asked lane.
test.each([
  [{ state: 'approved', asked_of_me: true }, 'ready'],
  [{ state: 'to_review', needs_info_from_me: true }, 'asked'],
  [{ state: 'paid', asked_of_me: true }, 'paid'],
  [{ state: 'reading' }, 'new'],
  [{ state: 'withdrawn', asked_of_me: true }, 'closed'],
])('%o stands in the lane %s', (sent, lane) => {
  expect(laneOf(row(sent))).toBe(lane);
});

test('lanes come in their own order, and only with bills', () => {
  // The paying bill is given first, to show that the order comes from lanesOf and not from the
  // rows.
  const rows = [row({ state: 'paying' }), row({ state: 'to_review', asked_of_me: true })];
  expect(lanesOf(rows).map(({ title }) => title)).toEqual(['Asked of you', 'Paying']);
});

test('the review of the payee overrules the request', () => {
  // An ordinary bill has no assurance at all. A verdict of check lowers strong to published, fine
  // raises none to strong, and one stop beside a fine gives the chip for none.
  expect(payreqAssurance(bill())).toBeNull();
  expect(payreqAssurance(request({}, payeeChecks('check')))).toBe('published');
  expect(payreqAssurance(request({ assurance: 'none' }, payeeChecks('fine')))).toBe('strong');
  expect(payreqBillChip(request({}, payeeChecks('fine', 'stop')))?.text).toBe('Tolvik can’t vouch for this account');
});

// Each row holds the bill, then show, onePress and why. The account is left as a company's, which
// is why the last reason names a manager.
test.each([
  ['a verified request', request(), true, true, null],
  ['an ordinary bill in review', bill(), false, false, null],
  ['an approved bill', bill({ state: 'approved' }), true, false, null],
  ['a request that the person may not pay', { ...request(), can: bill({ can: {} }).can }, false, false, null],
  ['a request without an amount', { ...request(), payable: false }, false, false, 'Fill in the amount first'],
  ['a stopped request', request({}, { verdict: 'stop' }), false, false, expect.stringContaining('review stopped')],
  ['a published payee', request({ assurance: 'published' }), false, false, expect.stringContaining('a manager')],
])('the pay offer for %s', (_name, detail, show, onePress, why) => {
  expect(billPayOffer(detail)).toEqual({ show, onePress, why });
});

test('the pay sheet says whose limit counts, and who can lift it', () => {
  expect(payNoteWords(request(), false)).toContain('within your company’s QR limit');
  expect(payNoteWords(request({ purpose: 'funding' }), true)).toContain('needs no QR limit');
  // The first case is over the limit in a company account, where the approvers can lift it. Each
  // later case changes one thing: a personal account, a limit kept in Settings, or another code.
  // Then the error stands alone.
  const over = { ok: false, code: 2707, error: 'Too much' } as const;
  expect(payRefusedWords(over, false)).toBe('Too much. It now waits in Approve — your approvers are told.');
  expect(payRefusedWords(over, true)).toBe('Too much');
  expect(payRefusedWords({ ...over, details: { settings: 'qr_limit' } }, false)).toBe('Too much');
  expect(payRefusedWords({ ...over, code: 2608 }, false)).toBe('Too much');
});

test('a mail from an unknown sender says so before anything else', () => {
  // No payee name is sent, so the title turns to the invoice number. In the chip, the unknown
  // sender wins over a known payee.
  const mail = row({ trust: 'unknown', invoice_number: 'INV-7', due: '2026-03-05' });
  expect(rowTitle(mail)).toBe('A mail · INV-7');
  expect(rowSub(mail)).toBe('Mail · not a Tolvik user · Accept or Discard · INV-7 · due 2026-03-05');
  expect(trustChip({ mailTrust: 'unknown', trust: 'known' })?.text).toBe('Unknown sender');
});

test('a mail from an unknown sender is read only once it is accepted', () => {
  // The trust is written both at the top and inside the mail source, because the same record feeds
  // the row and the detail.
  const mail = (trust: string) => ({ state: 'received', trust, body: { source: { mail: { trust } } } });
  const said = (trust: string) => [verdictChip(row(mail(trust))).text, unreviewedWords(bill(mail(trust)))];
  expect(said('unknown')).toEqual(['Received', 'Tolvik reads it once it is accepted.']);
  // A rejected bill shows its state, although it still has a verdict of fine.
  expect(verdictChip(row({ state: 'denied', verdict: 'fine' })).text).toBe('Rejected');
  expect(said('accepted')).toEqual(['being read', 'Tolvik is reading it — the review follows in a moment.']);
});

test('an amount without a currency is not shown as euros, and a moment goes by today, yesterday or its day', () => {
  expect([plainMoney('123456', 'EUR'), plainMoney('100', null)]).toEqual(['€1,234.56', '—']);
  expect([dayWords('2026-03-05'), dayWords(null)]).toEqual(['5 Mar', '']);
  const march = (date: number) => new Date(2026, 2, date, 1, 30);
  // The local moment as UTC text in the form YYYY-MM-DD HH:MM, without a zone. It has to be turned
  // back into local time, so 01:30 is expected in whatever zone the test runs.
  const stored = march(6).toISOString().slice(0, 16).replace('T', ' ');
  expect([6, 7, 9].map((date) => when(stored, march(date).getTime()))).toEqual([
    '01:30 today',
    'yesterday 01:30',
    '6 Mar',
  ]);
  expect(when('soon')).toBe('not yet');
});

test('the aside names stale approvals and the last four things that happened', () => {
  // The second approval has no covers, which brings in the words about an earlier version.
  const approvals = [{ is_me: true, covers: true }, { by_label: 'Ines' }];
  expect(approvalWords(bill({ approvals }))).toBe('Approved by you, Ines — an earlier version');
  // Six entries go in with the oldest first, and days 6, 5, 4 and 3 come out. An entry without
  // by_label is put down to Tolvik.
  const history = [1, 2, 3, 4, 5, 6].map((day) => ({ at: `2026-03-0${day}`, action: 'needs_info', note: 'PO?' }));
  expect(historyLines(bill({ history }))).toEqual([6, 5, 4, 3].map((day) => `${day} Mar · Tolvik · needs info — PO?`));
  const decided = { at: '2026-03-07', by_label: 'Ines', action: 'decide', from: 'to_review', to: 'approved' };
  expect(historyLines(bill({ history: [decided] }))).toEqual(['7 Mar · Ines · ready to pay']);
});

test('advice is a concern only for a whole word of doubt', () => {
  // A denial makes no difference: "no issue" still counts as a concern.
  expect(['Looks fine, no issue', 'Nothing to add'].map(adviceOf)).toEqual(['concern', 'ok']);
});

test('a wait ends with its time, and with the account of the new payee', () => {
  const payee = { iban: 'DE89' };
  const [over, running] = [
    { bill: 'over', payee },
    { bill: 'running', payee },
  ] as const;
  // A time that has passed is dropped as it is stored. The later one is kept under bill and IBAN
  // together, so the corrected bill, with MT78 in place of DE89, finds no wait.
  rememberPayeeWait(over, '2001-01-01T00:00:00Z');
  rememberPayeeWait(running, '2999-01-01T00:00:00Z');
  const corrected = { ...running, payee: { iban: 'MT78' } };
  expect([over, running, corrected].map(payeeWaitOfBill)).toEqual([null, '2999-01-01T00:00:00Z', null]);
});
