/*
 * Checks that marking a bill as paid ties it to the payment that settled it, not to one that
 * merely looks close. Each test approves its bills and adds the bank payments before it marks
 * anything, so the matching has the rival payments and bills before it.
 */
import { expect, test } from 'vitest';
import { addPayment } from '#testing/fixtures/documents';
import { startMarking, TO_SUPPLIER } from '#testing/fixtures/marked-bills';

test.each([
  [
    'two instalments that name it',
    { first: [354.11, 'KM-6120'], second: [825.89, 'KM-6120'] },
    [],
    ['first', 'second'],
  ],
  ['one payment for it and another bill', { both: [1653.4, 'Invoices'] }, [473.4], ['both']],
  ['one payment that is still to come, beside the payment for two others', {}, [704.15, 470.85], []],
] as const)(
  'a bill that was paid by %s is not matched to another purchase of nearly its sum',
  async (_how, payments, others, own) => {
    const { mcId, approve, mark, paidBy } = await startMarking();
    const bills = [await approve({ number: 'KM-6120' })];
    for (const [index, total] of others.entries()) bills.push(await approve({ number: `KM-713${index}`, total }));
    addPayment(mcId, 'near', 1175, TO_SUPPLIER);
    for (const [id, [sum, narrative]] of Object.entries(payments))
      addPayment(mcId, id, sum, { ...TO_SUPPLIER, narrative });
    for (const bill of bills) await mark(bill);
    const isOwn = (id: string) => paidBy(id).includes('KM-6120');
    expect(['near', ...Object.keys(payments)].filter(isOwn)).toEqual(own);
  },
);

test('a marked bill has its payee’s payment though somebody else got the same sum nearer to its day', async () => {
  const { mcId, approve, mark, paidBy } = await startMarking();
  const bill = await approve({ number: 'KM-6120', date: '2026-06-08' });
  // This one has the bill's very sum and day, so only the payee can rule it out.
  addPayment(mcId, 'else', 1180, { partnerName: 'Sultana', date: '2026-06-08' });
  addPayment(mcId, 'own', 1180, TO_SUPPLIER);
  await mark(bill);
  expect(['else', 'own'].map(paidBy)).toEqual([[], ['KM-6120']]);
});
