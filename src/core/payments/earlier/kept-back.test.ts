import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { bookInvoiceReceipts } from '#core/invoicing/documents';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { connectBank } from '#testing/fixtures/bank';
import { addPayment } from '#testing/fixtures/documents';
import { startInvoicing } from '#testing/fixtures/invoicing';
import { approvedBill, FROM_BANK } from '#testing/fixtures/paying';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { succeeded } from '#testing/fixtures/provisioning';
import { AURELIA } from '#testing/sync-log';

test('a bill is asked about if its payee may have kept just that back from an invoice of ours', async () => {
  const core = await startInvoicing();
  const { bridge, mcId, clock, sandbox, broker, sent } = core;
  const { id } = await connectBank(core);
  const charterer = sandbox.network.invoicing.addClient(AURELIA, 'Ada Lindqvist', { email: 'ada@lindqvist.example' });
  const invoiced = (amount: number, client = broker) =>
    sent({
      client: { id: client.id },
      lines: [{ name: 'Charter fee', amount_minor: amount * 100, exempt_note: 'None' }],
    });
  const [fee, byBroker, byHand] = [await invoiced(50_000), await invoiced(20_000, charterer), await invoiced(30_000)];
  const inHalves = await invoiced(9000);
  await invoiced(6000);
  for (const amount_minor of [2_600_000, 400_000])
    succeeded(await bridge.invPayment(mcId, byHand.id, { amount_minor, paid_on: '2026-06-15' }));
  await bridge.invRead(mcId);
  await backgroundIdle();
  const received = { date: '2026-06-15', direction: 'in', partnerName: broker.name } as const;
  addPayment(id, 'fee', -42_500, { ...received, reference: fee.number });
  addPayment(id, 'by broker', -17_000, { ...received, reference: byBroker.number });
  addPayment(id, 'half', -4500, { ...received, reference: inHalves.number });
  bookInvoiceReceipts(mcId);

  const vendor = { ...SUPPLIERS.chandler, name: broker.name };
  const bill = await approvedBill(core, { vendor, total: 7500 });
  expect(await clock.run(bridge.billPay(id, bill.id, FROM_BANK))).toMatchObject({
    error: expect.stringMatching(
      `^€7,500.00 may have been kept back from what ${broker.name} paid for invoice ${fee.number} on 15 Jun 2026. .*mark it as paid`,
    ),
  });

  const commission = { ...FUEL_PAYMENT, beneficiaryName: broker.name, reference: 'Commission', amount: 7500 };
  const asked = async (more: object) => (await bridge.paymentEarlier(id, { ...commission, ...more })) !== null;
  expect({
    'the missing rest': await asked({}),
    'of money that came for another': await asked({ amount: 3000 }),
    'recorded by hand': await asked({ amount: 4000 }),
    'another payee': await asked({ beneficiaryName: 'Riviera Bunkers' }),
    'another sum': await asked({ amount: 7500.01 }),
    'another currency': await asked({ currency: 'USD' }),
    'the other half': await asked({ amount: 4500 }),
    'an invoice that is not paid at all': await asked({ amount: 6000 }),
  }).toEqual({
    'the missing rest': true,
    'of money that came for another': true,
    'recorded by hand': true,
    'another payee': false,
    'another sum': false,
    'another currency': false,
    'the other half': false,
    'an invoice that is not paid at all': false,
  });
});
