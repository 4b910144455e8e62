import { expect, test } from 'vitest';
import { sql } from '#core/store/db';
import { addPayment } from '#testing/fixtures/documents';
import { startInvoicing } from '#testing/fixtures/invoicing';
import { MALTESE_CHARTER } from '#testing/fixtures/vat';
import { bookInvoiceReceipts } from './documents';

const JUNE = ['2026-04-01', '2026-06-30'] as const;
const HOURS = { name: 'Deck hours', amount_minor: 70_100, tax_id: 1 };
/** The service's 20% is a French rate. */
const FRENCH = { country: 'FR', vatNumber: 'FR83404833048' };

async function startWithSale() {
  const core = await startInvoicing();
  const { bridge, mcId } = core;
  await bridge.vatProfileSave(mcId, { ...MALTESE_CHARTER, registrations: [FRENCH] });
  const prepared = async () => {
    const answer = await bridge.vatRunPrepare(mcId, ...JUNE);
    if (!answer.ok) throw new Error(answer.error);
    return answer.preview.summary;
  };
  return Object.assign(core, { prepared, invoice: await core.sent({ lines: [HOURS] }) });
}

test('an issued invoice is in the return of its period, paid or not, and leaves it when it is cancelled', async () => {
  const { bridge, mcId, prepared, invoice } = await startWithSale();
  const sale = { country: 'FR', lines: [{ code: 'OUT_SALES', net: 701, vat: 140.2 }], netDue: 140.2 };
  expect(await prepared()).toMatchObject({ documents: 1, returns: [sale] });
  expect(await prepared()).toMatchObject({ documents: 1, returns: [sale] });
  expect(await bridge.invCancel(mcId, invoice.id)).toMatchObject({ ok: true });
  expect(await prepared()).toMatchObject({ documents: 0, returns: [] });
});

test('the money that it brings is a sale, not funding', async () => {
  const { mcId, prepared, invoice } = await startWithSale();
  await prepared();
  addPayment(mcId, 'receipt', -841.2, { date: '2026-06-15', direction: 'in', reference: `Payment ${invoice.number}` });
  sql("UPDATE bank_transactions SET category = 'Owner funding', category_source = 'ai'").run();
  bookInvoiceReceipts(mcId);
  expect(sql('SELECT category, category_source FROM bank_transactions').all()).toEqual([
    { category: 'Charter & revenue', category_source: 'invoice' },
  ]);
  expect((await prepared()).transactions.byType).toMatchObject([{ type: 'sale', amount: 841.2 }]);
});
