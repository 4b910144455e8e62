import { expect, test } from 'vitest';
import { allStoredCompany } from '#core/ledger/transaction-lists';
import { startOfflineCore } from '#testing/core';
import { addPayment } from '#testing/fixtures/documents';
import { statementRequest } from '#testing/fixtures/statements';
import { addBank } from '#testing/fixtures/store';
import { fillMay, MAY } from '#testing/fixtures/tax-period';
import { gatherExportData } from './gather';

test('a purchase stays one when money came in under the same id at another bank of the company', async () => {
  await startOfflineCore();
  const mcId = addBank();
  fillMay(mcId);
  addPayment(addBank('Aurora · Corvane'), 'paint', -500, { date: '2026-05-05', direction: 'in' });

  const transactions = allStoredCompany(mcId, { dateFrom: MAY.from, dateTo: MAY.to });
  const request = statementRequest({ ...MAY, managedClientId: mcId, docType: 'vat', transactions });
  const { vat } = await gatherExportData(request);
  expect(vat?.summary).toMatchObject({ output: { totalTax: 7560 }, input: { totalTax: 700 } });
});
