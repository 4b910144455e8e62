/*
 * Checks the wording that invoice screens show, by calling the word functions directly and
 * comparing whole strings, so a change of separator or capital fails too. Two tables cover a
 * line's tax cell and an invoice's source. The remaining tests cover the menu, times, states and a
 * filled-in sentence.
 */
import { expect, test } from 'vitest';
import type { InvoiceTax } from '#shared/invoicing/records';
import { dayTime } from '#shared/written-days';
import { iw, timeOf, whenShort } from './fill';
import { menuOf, sourceWords, stateWord, taxCell } from './invoice';

function taxed(rate_bp: number, exempt_note: string | null, name = ''): { tax: InvoiceTax; tax_minor: number } {
  // 550 basis points become "5.50", which the cell is expected to show as 5.5%. The tax stays at
  // 2000 minor units even at a zero rate, so those cases also prove that no amount is printed.
  return { tax: { id: 1, name, rate_bp, rate_percent: (rate_bp / 100).toFixed(2), exempt_note }, tax_minor: 2000 };
}

test.each([
  [taxed(2000, null), '20% · €20.00', '20%'],
  [taxed(550, null), '5.5% · €20.00', '5.5%'],
  [{ tax: null, tax_minor: 0 }, 'No VAT', '0%'],
  [taxed(0, 'APA advance — not a supply'), 'No VAT · advance', 'No VAT · advance'],
  [taxed(0, null, 'disbursement at cost · no VAT'), 'No VAT · at cost', 'No VAT · at cost'],
  [taxed(0, 'Exempt, Art.148 (a) — supplies to a vessel'), '0% · art. 148(a)', '0%'],
  [taxed(0, null, '0.00 %'), '0%', '0%'],
  [taxed(0, 'Owner charter · no VAT'), '0% · Owner charter · no VAT', '0%'],
  [taxed(0, 'Outside the EU — export — proof kept'), '0% · Outside the EU', '0%'],
])('the tax cell of a line, case %#', (line, long, short) => {
  expect([taxCell(line), taxCell(line, 'EUR', { short: true })]).toEqual([long, short]);
});

// Plain objects inherit a "constructor" key, so a bare table lookup by type would find a function
// there instead of nothing.
test.each([
  [{ type: 'order', label: null, order: { order: 'o', number: 'PO-7' } }, 'From Tolvik · PO-7'],
  [{ type: 'order', label: null, order: null }, 'From Tolvik · an order'],
  [{ type: 'apa_topup', label: 'Lindqvist', order: null }, 'APA top-up · Lindqvist'],
  [{ type: 'apa', label: null, order: null }, 'Charter'],
  [{ type: 'constructor', label: 'x', order: null }, null],
  [null, null],
])('the source words of %j', (source, words) => {
  expect(sourceWords({ source })).toBe(words);
});

test('the menu is the service’s, else the company kind’s', () => {
  const types = (...args: Parameters<typeof menuOf>) => menuOf(...args).map(({ type }) => type);
  // An unknown type from the service is dropped.
  expect(types('vessel', ['manual', 'unheard_of'])).toEqual(['manual']);
  expect(types('supplier')).toEqual(['order', 'manual']);
  expect(types('holding')).toEqual(['bills', 'manual']);
  expect(menuOf('vessel')[0]?.sub).toBe('to a charterer or a broker, no VAT · made from the charter’s APA');
});

test('a moment is told in the company’s time zone, and a state that is not known in its own word', () => {
  // Summer time still holds on that day, so 06:30 UTC is 08:30 in Monaco.
  expect(dayTime('2026-10-19T06:30:00Z', 'Europe/Monaco')).toBe('Mon 19 Oct 08:30');
  expect([whenShort('2026-10-19'), timeOf('2026-10-19')]).toEqual(['19 Oct', '']);
  expect([stateWord('canceled'), stateWord('frozen')]).toEqual(['Cancelled', 'frozen']);
  expect(iw('payment.too_much', { due_minor: 100_000 }, 'GBP')).toContain('£1,000.00 is due');
});
