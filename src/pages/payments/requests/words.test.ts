/*
 * Runs plain records through payreqOf and checks what the screens would say of them: steps, sub
 * line, chip and lanes. The mark on the QR code is checked on bare SVG strings, so neither a page
 * nor the bridge is needed.
 */
import { expect, test } from 'vitest';
import { type Payreq, payreqOf } from '#shared/payment-requests/records';
import { qrWithMark } from './qr-mark';
import { payreqChip, payreqLanes, payreqSteps, payreqSub } from './words';

/**
 * Goes through the real reader, so the tests see records as the program does; one it rejects fails
 * loudly here instead of as an odd null later.
 */
function request(state: string, fields = {}): Payreq {
  const read = payreqOf({ request: '9f1c2a40-0000-4a00-8000-00000000a001', state, ...fields });
  if (!read) throw new Error('The request was not read.');
  return read;
}

// A declined request keeps the standing of an unpaid one, with the first step done; only `closed`
// tells them apart.
test.each([
  ['open', 'now next next next', null],
  ['paid', 'done done now next', null],
  ['settled', 'done done done done', null],
  ['declined', 'done now next next', 'Declined by the payer — no reason given'],
])('the steps of a request that is %s', (state, standing, sentence) => {
  const { steps, closed } = payreqSteps(request(state));
  expect([steps.map(({ now }) => now).join(' '), closed]).toEqual([standing, sentence]);
});

// The lanes come back as open, paid, closed whatever the order of the input, and expired and
// declined share the last one.
test('a payment request says who has it now, and is listed among the open, paid or closed ones', () => {
  const company = { company_uid: 'a', name: 'Meridian' };
  const fields = { reference: 'QZ-1', due: '2026-10-03', to: company, payer: company };
  expect(payreqSub(request('open', fields))).toBe('QZ-1 · sent to Meridian · due 3 Oct');
  expect(payreqSub(request('claimed', fields))).toBe('QZ-1 · Meridian');
  expect(payreqChip(request('claimed', fields)).text).toBe('Scanned by Meridian');
  const lanes = payreqLanes(['expired', 'paid', 'declined', 'open'].map((state) => request(state)));
  expect(lanes.map(({ lane, rows }) => `${lane} ${rows.length}`)).toEqual(['open 1', 'paid 1', 'closed 2']);
});

// For 25 modules the share is 5.5, rounded to 6. The 19 left over are odd, so the plate grows to 7
// and starts at (25 − 7) / 2 = 9, a whole module. Without a viewBox, or below 21 modules, the SVG
// comes back unchanged.
test('the mark lies on whole modules, and only on a code', () => {
  expect(qrWithMark('<svg viewBox="0 0 25 25"></svg>')).toContain('<rect x="9" y="9" width="7"');
  for (const svg of ['<svg></svg>', '<svg viewBox="0 0 17 17"></svg>']) expect(qrWithMark(svg)).toBe(svg);
});
