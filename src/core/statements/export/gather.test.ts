import { expect, test } from 'vitest';
import { noteUnreadHistory } from '#core/ledger/history-state';
import { allStoredCompany } from '#core/ledger/transaction-lists';
import { markDisconnected } from '#core/store/companies/disconnected';
import { startOfflineCore } from '#testing/core';
import { addPayment } from '#testing/fixtures/documents';
import { statementRequest } from '#testing/fixtures/statements';
import { addBank } from '#testing/fixtures/store';
import { fillMay, MAY } from '#testing/fixtures/tax-period';
import type { StatementRequest } from '../records';
import { gatherExportData } from './gather';
import { buildDocument } from './steps';

test('no statement is signed for months that a bank has not given yet', async () => {
  await startOfflineCore();
  const [mcId, other] = [addBank(), addBank()];
  const request = { managedClientId: mcId, to: '2026-05-31' };
  const build = (from: string, asked: Partial<StatementRequest> = {}) =>
    buildDocument(statementRequest({ ...request, from, ...asked }));
  await expect(build('')).resolves.toBeDefined();
  noteUnreadHistory(mcId, { page: 3, lacks: { from: '2026-04-02', until: '2026-05-10' } });
  const refusal = 'broke off before all payments of this period were read';
  await expect(build('2026-05-10')).rejects.toThrow(refusal);
  await expect(build('2026-05-11')).resolves.toBeDefined();
  await expect(build('2026-01-01', { to: '2026-04-01' }), 'read whole before').resolves.toBeDefined();

  const ofCompany = { docType: 'company_statement', managedClientId: other } as const;
  await expect(build('2026-05-01', ofCompany)).rejects.toThrow(refusal);
  markDisconnected(mcId);
  await expect(build('2026-05-01', ofCompany), 'the bank may never come back').resolves.toBeDefined();
});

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
