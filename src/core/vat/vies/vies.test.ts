/*
 * Runs VIES checks against the sandbox register, with a clock that the tests move. Passes store
 * answers, and those answers decide which invoices have their fiscal check done again and what a
 * VAT run reports. Several tests therefore depend on the order of trade, pass, check and jump in
 * time.
 */
import { expect, test } from 'vitest';
import { range } from '#shared/collections';
import { DAY_MS } from '#shared/days';
import { startCore } from '#testing/core';
import { addBank, column, insertRow } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY, LAW_FIRM, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { ensureFiscalCheck } from '../fiscal-validity/pass';
import { prepareVatRun } from '../runs';
import { runViesPass } from '.';

test('a pass asks forty numbers, and asks none again for ninety days', async () => {
  const { clock } = await startCore();
  const mcId = addBank();
  // The endings 100 to 144 make 45 different numbers, five more than a pass asks by default. They
  // are written with spaces, so the invoices can only be found again by the spelling on the
  // document.
  for (const index of range(45)) addReadInvoice(mcId, { vendor: { ...LAW_FIRM, vatId: `DE 123 456 ${100 + index}` } });
  await ensureFiscalCheck(mcId);

  expect(await runViesPass(mcId)).toEqual({ asked: 40, answered: 40, left: 5 });
  // Only the 40 invoices whose numbers were just answered lost their earlier check.
  expect(await ensureFiscalCheck(mcId)).toEqual({ checked: 40, remaining: 0 });
  expect(await runViesPass(mcId)).toEqual({ asked: 5, answered: 5, left: 0 });
  await clock.jump(89 * DAY_MS);
  expect(await runViesPass(mcId, 1)).toMatchObject({ asked: 0 });
  // Now 91 days have gone by, past the 90 for which an answer is fresh, so all 45 are due: one is
  // asked and 44 are left.
  await clock.jump(2 * DAY_MS);
  expect(await runViesPass(mcId, 1)).toMatchObject({ asked: 1, left: 44 });
});

test('a check is proven only when the company names itself, and an outage stores nothing', async () => {
  const { bridge, sandbox } = await startCore();
  const mcId = addBank();
  expect(await bridge.vatViesCheck(mcId, '12')).toEqual({ ok: false, error: 'Not a VAT number' });
  // The company has no card yet, so there is no requester and the plain look-up answers without a
  // consultation number.
  expect(await bridge.vatViesCheck(mcId, 'GR 801234561')).toMatchObject({ ok: true, valid: true, consultation: null });

  // This number has no country prefix, so the tax country has to supply it before the company can
  // be named as requester.
  insertRow('company_profile', { managed_client_id: mcId, vat_number: '1234 5634', tax_country: 'MT' });
  sandbox.vies.register({ ...CHARTER_COMPANY, address: 'Valletta' });
  expect(await bridge.vatViesCheck(mcId, 'GR801234561')).toMatchObject({
    valid: true,
    consultation: expect.stringMatching(/^WAPI/),
  });

  sandbox.vies.setOutage(true);
  expect(await bridge.vatViesCheck(mcId, LAW_FIRM.vatId)).toEqual({
    ok: false,
    error: 'VIES did not answer — try again later.',
  });
  // Two answers were logged, both under EL, the code VIES uses for Greece, though GR was typed.
  // The refused number and the outage left no row.
  expect(column('SELECT vat_id FROM vies_log')).toEqual(['EL801234561', 'EL801234561']);
});

test('a run that asks VIES asks about its customers too', async () => {
  const { bridge } = await startCore();
  const mcId = addBank();
  await bridge.vatProfileSave(mcId, MALTESE_CHARTER);
  addReadInvoice(mcId, { vendor: CHARTER_COMPANY, buyer: LAW_FIRM, rate: 18 });
  // Keeps only the gaps that mention VIES, so that other gaps in the run cannot upset the counts.
  const viesGaps = async (askVies: boolean) => {
    const { summary } = await prepareVatRun(mcId, '2026-04-01', '2026-06-30', { askVies });
    return summary.gaps.filter((gap) => gap.includes('VIES'));
  };
  expect(await viesGaps(false)).toHaveLength(1);
  expect(await viesGaps(true)).toEqual([]);
  expect(column('SELECT vat_id FROM vies_log')).toContain(LAW_FIRM.vatId);
});

test('who leaves VIES, as a supplier or a customer, is asked about with later invoices only', async () => {
  const { bridge, sandbox, clock } = await startCore();
  const mcId = addBank();
  await bridge.vatProfileSave(mcId, MALTESE_CHARTER);
  insertRow('company_profile', { managed_client_id: mcId, vat_number: CHARTER_COMPANY.vatId, tax_country: 'MT' });
  for (const party of [CHARTER_COMPANY, LAW_FIRM]) sandbox.vies.register({ ...party, address: '' });
  // Asks VIES as part of the run, then counts what is left to review in that month. Day 28 exists
  // in every month and lies after both dates used here.
  const toCheck = async (month: string) => {
    const { summary } = await prepareVatRun(mcId, `${month}-01`, `${month}-28`, { askVies: true });
    return summary.review.length;
  };
  // Each call adds a purchase and a sale, so the law firm is met both as supplier and as customer.
  const trade = (issueDate: string) => {
    const facts = { ...LEGAL_FEES, vatScheme: 'reverse_charge' as const, issueDate };
    addReadInvoice(mcId, facts);
    addReadInvoice(mcId, { ...facts, vendor: CHARTER_COMPANY, buyer: LAW_FIRM, invoiceNumber: `A-${issueDate}` });
  };
  trade('2026-05-12');
  expect(await toCheck('2026-05')).toBe(0);
  sandbox.vies.strikeOff(LAW_FIRM.vatId);
  // One day past freshness, so both numbers are due again and the pass learns that the law firm
  // was struck off.
  await clock.jump(91 * DAY_MS);
  expect(await runViesPass(mcId)).toMatchObject({ answered: 2 });
  // The May invoices had come while the earlier valid answer stood, so judgeAgain leaves their
  // check in place.
  expect(await ensureFiscalCheck(mcId)).toMatchObject({ checked: 0 });
  trade('2026-09-01');
  // May stays at 0. September has two to review, one for each side on which the law firm appears.
  expect([await toCheck('2026-05'), await toCheck('2026-09')]).toEqual([0, 2]);
});
