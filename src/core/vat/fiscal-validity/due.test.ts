import { expect, test } from 'vitest';
import { getTxnCompliance } from '#core/documents/compliance/reports';
import { linkDocument } from '#core/documents/links';
import { addBankConnection } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { add } from '#core/store/managed-clients';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { addPayment } from '#testing/fixtures/documents';
import { addBank, column } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY } from '#testing/fixtures/vat';
import { FISCAL_RULES_VERSION } from '../versions';
import { remainingToCheck } from './due';
import { ensureFiscalCheck } from './pass';

test('a document is due until it is checked under the current rules, and a payslip never is', async () => {
  await startOfflineCore();
  const checkedAt = '2025-01-01 00:00:00';
  const cases = [
    { source: null, checkedAt: null, version: FISCAL_RULES_VERSION, due: 1 },
    { source: null, checkedAt, version: null, due: 1 },
    { source: null, checkedAt, version: 'tolvik-fiscal-rules/5', due: 1 },
    { source: null, checkedAt, version: FISCAL_RULES_VERSION, due: 0 },
    // By a colleague's later release.
    { source: null, checkedAt, version: 'tolvik-fiscal-rules/100', due: 0 },
    { source: 'payslip', checkedAt: null, version: null, due: 0 },
  ];
  for (const [index, document] of cases.entries()) {
    const { id } = add({ label: `Company ${index}`, crm_email: `office${index}@example.com` });
    sql(
      'INSERT INTO parsed_invoices (managed_client_id, source, fiscal_checked_at, fiscal_rules_version) VALUES (?, ?, ?, ?)',
    ).run(id, document.source, document.checkedAt, document.version);
    expect(remainingToCheck(id), JSON.stringify(document)).toBe(document.due);
  }
});

test('an invoice dated ahead is judged again once its day has come', async () => {
  const { clock } = await startOfflineCore();
  const mcId = addBank();
  addReadInvoice(mcId, { issueDate: '2026-06-20' });
  addReadInvoice(mcId, { issueDate: '1926-06-20' });
  const passes = async () =>
    [await ensureFiscalCheck(mcId), await ensureFiscalCheck(mcId)].map(({ checked }) => checked);
  const misdated = () => column("SELECT issue_date FROM parsed_invoices WHERE instr(fiscal_flags, 'issue-date')");
  expect(await passes()).toEqual([2, 0]);
  expect(misdated()).toEqual(['2026-06-20', '1926-06-20']);
  await clock.jump(5 * DAY_MS);
  expect(await passes()).toEqual([1, 0]);
  expect(misdated()).toEqual(['1926-06-20']);
});

test('a payment from the company’s second bank is documented once its invoice is found valid', async () => {
  const { clock } = await startOfflineCore();
  const mcId = addBank(CHARTER_COMPANY.name);
  const { id: second } = addBankConnection(mcId, 'revolut');
  const invoice = addReadInvoice(mcId, { issueDate: '2026-06-20' });
  linkDocument(invoice, addPayment(second, 't'), { txnMc: second });
  await ensureFiscalCheck(mcId);
  await clock.advance(MINUTE_MS);
  expect(getTxnCompliance(second, 't')).toMatchObject({ status: 'unverified' });
  await clock.jump(5 * DAY_MS);
  await ensureFiscalCheck(mcId);
  await clock.advance(MINUTE_MS);
  expect(getTxnCompliance(second, 't')).toMatchObject({ status: 'complete' });
});
