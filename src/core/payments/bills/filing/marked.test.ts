import { expect, test } from 'vitest';
import { signals } from '#core/base/signals';
import { listLinksForTransfer } from '#core/documents/links/lists';
import { documentRow } from '#core/documents/rows';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { MINUTE_MS } from '#shared/days';
import { setUpPaymentKey } from '#testing/addon';
import { addPayment } from '#testing/fixtures/documents';
import { sampleFile } from '#testing/fixtures/sample-files';
import { startSignedIn } from '#testing/sign-in';

const TO = { partnerName: 'Kalkara Marine Supplies Ltd', date: '2026-06-15' };

async function start() {
  const core = await startSignedIn();
  const { bridge, clock, mcId } = core;
  await setUpPaymentKey(core);
  const approve = async (facts: SampleFacts) => {
    const { added } = await clock.run(bridge.billAddFiles(mcId, [await sampleFile(facts)]));
    const id = added[0]?.bill ?? '';
    await clock.run(bridge.billAct(mcId, id, 'decide', { decision: 'approve' }));
    return id;
  };
  const mark = async (bill: string) => {
    expect(await clock.run(bridge.billPay(mcId, bill, { method: 'outside' }))).toMatchObject({ ok: true });
    await clock.advance(MINUTE_MS);
  };
  const readBank = async () => {
    signals().historySynced(mcId);
    await clock.advance(MINUTE_MS);
  };
  const paidBy = (payment: string) =>
    listLinksForTransfer(mcId, payment).map(({ invoiceId }) => documentRow(invoiceId)?.invoice_number);
  return { core, mcId, approve, mark, readBank, paidBy };
}

test.each([
  ['of the same sum', 1180],
  ['of nearly the same sum', 1170],
])('a bill paid in cash leaves the bank’s payment to another %s that is still to be marked', async (_like, total) => {
  const { mcId, approve, mark, readBank, paidBy } = await start();
  const [inCash, byBank] = [await approve({ number: 'KM-6120' }), await approve({ number: 'KM-6121', total })];
  await mark(inCash);
  addPayment(mcId, 'p', total, { ...TO, narrative: 'KM-6121' });
  await readBank();
  expect(paidBy('p')).toEqual([]);
  await mark(byBank);
  expect(paidBy('p')).toEqual(['KM-6121']);
});

test('a bill is not matched to what was paid after it was marked, and is looked at again only when the bank shows more', async () => {
  const { core, mcId, approve, mark, readBank, paidBy } = await start();
  await mark(await approve({ number: 'KM-6120' }));
  addPayment(mcId, 'next', 1180, { ...TO, date: '2026-06-25' });
  await readBank();
  expect(paidBy('next')).toEqual([]);
  const looks = () => core.events('reconcileChanged').length;
  const before = looks();
  await readBank();
  expect(looks()).toBe(before);
  addPayment(mcId, 'own', 1175, TO);
  await readBank();
  expect(paidBy('own')).toEqual(['KM-6120']);
});
