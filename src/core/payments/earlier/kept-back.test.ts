/*
 * Asks the app, through the bridge of a test core, whether a payment about to be made may already
 * have been settled: kept back by the payer from money that came in, or paid by an agent who
 * billed it on. Each test first files the invoices, logged charters and bank lines, then asks
 * about one sum at a time and expects either a sentence naming the earlier payment or null. The
 * sums do the work: each is chosen to fit just one way of paying, or to miss it narrowly. Charters
 * reach the app only through the log, so they must be synced before the questions.
 */
import { expect, test } from 'vitest';
import { emptyParsed } from '#core/ai/reading/validate';
import { backgroundIdle } from '#core/base/background';
import { linkDocument } from '#core/documents/links';
import { bookMoneyReceived } from '#core/invoicing/money-received';
import { setCategory } from '#core/ledger/transactions';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { setUpPaymentKey } from '#testing/addon';
import { startOfflineCore } from '#testing/core';
import { connectBank } from '#testing/fixtures/bank';
import { logForAurelia, startWithBudget } from '#testing/fixtures/budget';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { startInvoicing } from '#testing/fixtures/invoicing';
import { approvedBill, FROM_BANK } from '#testing/fixtures/paying';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { succeeded } from '#testing/fixtures/provisioning';
import { addBank } from '#testing/fixtures/store';
import { AURELIA } from '#testing/sync-log';

test('a bill is asked about if its payee may have kept just that back from an invoice of ours', async () => {
  const core = await startInvoicing();
  const { bridge, mcId, clock, sandbox, broker, sent } = core;
  const { id } = await connectBank(core);
  const charterer = sandbox.network.invoicing.addClient(AURELIA, 'Ada Lindqvist', { email: 'ada@lindqvist.example' });
  // Takes whole euros and bills them in cents. The client is the broker unless another is given,
  // which is how the charterer's invoice comes to be paid by someone it wasn't addressed to.
  const invoiced = (amount: number, client = broker) =>
    sent({
      client: { id: client.id },
      lines: [{ name: 'Charter fee', amount_minor: amount * 100, exempt_note: 'None' }],
    });
  const [fee, byBroker, byHand] = [await invoiced(50_000), await invoiced(20_000, charterer), await invoiced(30_000)];
  const inHalves = await invoiced(9000);
  await invoiced(6000);
  // 26,000 and 4000 make up the whole 30,000, so nothing is left open on that invoice. The 4000
  // must still be asked about below, as a commission may have been written down as if it were
  // money received.
  for (const amount_minor of [2_600_000, 400_000])
    succeeded(await bridge.invPayment(mcId, byHand.id, { amount_minor, paid_on: '2026-06-15' }));
  await bridge.invRead(mcId);
  await backgroundIdle();
  const received = { date: '2026-06-15', direction: 'in', partnerName: broker.name } as const;
  // Money in is a negative sum here, as money out is positive. 42,500 of 50,000 leaves 7500
  // missing, 17,000 of 20,000 leaves 3000, and 4500 of 9000 leaves as much again, which is a
  // second instalment and no commission.
  addPayment(id, 'fee', -42_500, { ...received, reference: fee.number });
  addPayment(id, 'by broker', -17_000, { ...received, reference: byBroker.number });
  addPayment(id, 'half', -4500, { ...received, reference: inHalves.number });
  bookMoneyReceived(mcId);

  const vendor = { ...SUPPLIERS.chandler, name: broker.name };
  const bill = await approvedBill(core, { vendor, total: 7500 });
  // The bill is approved and could be paid, so the answer must come as an error that stops the
  // payment, and must tell the person the way out: to mark the bill as paid.
  expect(await clock.run(bridge.billPay(id, bill.id, FROM_BANK))).toMatchObject({
    error: expect.stringMatching(
      `^€7,500.00 may have been kept back from what ${broker.name} paid for invoice ${fee.number} on 15 Jun 2026. .*mark it as paid`,
    ),
  });

  const commission = { ...FUEL_PAYMENT, beneficiaryName: broker.name, reference: 'Commission', amount: 7500 };
  // Changes one thing at a time against a commission of 7500 that is known to be asked about, so
  // each false below is due to that one change.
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

// Here the invoice is a filed document whose parsed vendor is the company itself. The broker isn't
// its buyer, so only the sums can connect the money with it.
test('so it is if another program has written our invoice, which is only filed here', async () => {
  const { bridge } = await startOfflineCore({ now: '2026-06-15T09:00:00Z' });
  const mcId = addBank('Zora d.o.o.');
  const broker = 'Adria Charter d.o.o.';
  const ours = { ...emptyParsed(), vendor: { name: 'Zora d.o.o.' }, buyer: { name: 'Ada Lindqvist' } };
  const files = { parsed_json: JSON.stringify(ours), invoice_number: '12/1/1', issue_date: '2026-06-08', total: 6215 };
  addDocument(mcId, files);
  // 900 less the 800 received would leave 100, but this paper doesn't name the company as its
  // vendor. It must not count as an invoice of ours, so 100 gives null below.
  addDocument(mcId, { ...files, invoice_number: '77', total: 900, parsed_json: '{}' });
  const received = { date: '2026-06-04', direction: 'in', partnerName: broker } as const;
  // 6215 less 4972 is 1243, a fifth of the invoice. The money came four days before the invoice
  // was issued, which must not rule it out.
  addPayment(mcId, 'less commission', -4972, received);
  addPayment(mcId, 'of a purchase', -800, received);
  // A cheaper week, of which the broker kept nothing.
  const cheaper = addDocument(mcId, { ...files, invoice_number: '13/1/1', total: 5000 });
  // The link settles this invoice with its 5000. Without it, that money could be read as the 6215
  // invoice less 1215, which is the third sum asked about in vain below.
  linkDocument(cheaper, addPayment(mcId, 'all of it', -5000, received));
  addDocument(mcId, { ...files, invoice_number: '14/1/1', total: 41_000 });
  // Half of 41,000 is 20,500, and 14,350 is that less 6150, which is 15 % of the whole price and
  // not of the half.
  addPayment(mcId, 'half, less commission', -14_350, received);

  const asked = (amount: number, beneficiaryName = broker) =>
    bridge.paymentEarlier(mcId, { ...FUEL_PAYMENT, beneficiaryName, reference: 'Commission', amount });
  expect(await asked(1243)).toMatch(
    /^€1,243.00 may have been kept back from what Adria .* paid for invoice 12\/1\/1 on 4 Jun/,
  );
  expect(await asked(6150)).toContain('for a charter');
  expect(await Promise.all([asked(1243.5), asked(100), asked(1215), asked(1243, 'Riviera Bunkers')])).toEqual([
    null,
    null,
    null,
    null,
  ]);
});

test('so it is if nobody has invoiced the charter here, by the fee in the calendar', async () => {
  const broker = 'Azure Coast Charters';
  // Who also manages the yacht.
  const core = await startWithBudget({ P04: { match: { counterparties: [broker] } } });
  const { bridge, mcId, clock, sandbox, sync } = core;
  const week = { kind: 'charter', starts_on: '2026-07-04', ends_on: '2026-07-11' };
  const charter = (id: string, fee_minor: number, status = 'confirmed') =>
    logForAurelia(sandbox, 'rec.period', `qz:rec:${id}`, { ...week, status, charter: { fee_minor } });
  // The fees are in cents. Those below differ enough that a commission points to one charter: 15 %
  // is 7500 here, 12,300 of the next and 4500 of the third.
  charter('paid at once', 5_000_000);
  charter('less it in the first half', 8_200_000);
  charter('less it in both halves', 3_000_000);
  charter('called off', 900_000, 'cancelled');
  charter('paid whole', 2_400_000);
  charter('paid with VAT', 6_000_000);
  charter('paid with VAT and the advance', 4_400_000);
  charter('with an advance apart', 6_800_000);
  const paidIn = (id: string, minor: number) =>
    logForAurelia(sandbox, 'apa.charter', `qz:apa:${id}`, {
      period: `qz:rec:${id}`,
      currency: 'EUR',
      received: [{ minor, on: '2026-06-10' }],
    });
  // The advance is logged apart from the fee. This one came in one sum with the fee and VAT:
  // 44,000 and 12 % VAT and 13,000 make 62,280, and less 6600 that is 55,680.
  paidIn('paid with VAT and the advance', 1_300_000);
  paidIn('with an advance apart', 2_040_000);
  await sync();
  const malta = { country: 'MT', vatNumber: 'MT26413737', kind: 'established', primary: true } as const;
  await bridge.vatProfileSave(mcId, { establishment: 'MT', registrations: [malta] });
  // A bank has taken 15 off the first.
  for (const amount of [42_485, 28_700, 12_750, 7650, 24_000, 61_800, 55_680, 20_400]) {
    // The sums follow the charters above. For example, 28,700 is half of 82,000 less 12,300,
    // 12,750 is half of 30,000 less 2250, and 61,800 is 60,000 with 18 % VAT less 9000.
    addPayment(mcId, `${amount}`, -amount, { date: '2026-06-10', direction: 'in', partnerName: broker });
    setCategory(mcId, `${amount}`, 'Charter & revenue', 'manual');
  }

  const asked = (amount: number, beneficiaryName = broker, reference = 'Commission') =>
    bridge.paymentEarlier(mcId, { ...FUEL_PAYMENT, beneficiaryName, reference, amount });
  expect(await asked(7500)).toMatch(
    /^€7,500.00 may have been kept back from what Azure .* paid for a charter on 10 Jun/,
  );
  for (const commission of [12_300, 4500, 1350, 9000, 6600])
    expect(await asked(commission)).toEqual(expect.any(String));
  // A payee of another name is still asked about here, and the answer names who paid the charter.
  // The first of the others below changes both the name and the reference, and gets null.
  expect(await asked(7500, 'Riviera Yachts')).toContain('Azure');
  // 6000 is the commission on what was paid whole, though another charter’s fee less it is of that sum. 19,780 is missing of a
  // price with its advance, but is no commission. And 13,600 off half a fee leaves just what an advance came to.
  const others = [await asked(7500, 'Riviera Bunkers', 'Fuel')];
  // 19,780 is about what 42,485 lacks of 62,280, the price with VAT and advance, yet it is nearly
  // 45 % of the 44,000 fee. 13,600 is a fifth of 68,000, but half of that less 13,600 is 20,400,
  // the logged advance.
  for (const amount of [6000, 19_780, 13_600]) others.push(await asked(amount));
  expect(others).toEqual(others.map(() => null));

  // The fee comes without it already, so it is no cost of the year.
  await setUpPaymentKey(core);
  for (const total of [7500, 9000, 8050]) {
    const { id } = await approvedBill(core, { vendor: { ...SUPPLIERS.chandler, name: broker }, total });
    // A bill that is marked as paid outside the app goes through without the question, even at
    // 7500 and 9000, which are commissions of charters above.
    expect(await clock.run(bridge.billPay(mcId, id, { method: 'outside' }))).toMatchObject({ state: 'paid' });
  }
  await sync();
  const report = await bridge.budget2Report(mcId, 2026);
  // Only the 8050 counts, as it fits no charter's commission. It isn't unbudgeted, since the
  // broker is a counterparty of P04.
  expect(report?.totals).toMatchObject({ committed_minor: 805_000, unbudgeted_minor: 0 });
});

test('so it is however the fee came, also from a charter that was called off, but not if it came whole', async () => {
  const { bridge, mcId, sandbox, sync } = await startWithBudget({});
  const malta = { country: 'MT', vatNumber: 'MT26413737', kind: 'established', primary: true } as const;
  const france = { country: 'FR', vatNumber: 'FR83404833048' };
  await bridge.vatProfileSave(mcId, { establishment: 'MT', registrations: [malta, france] });
  const week = { kind: 'charter', starts_on: '2026-07-04', ends_on: '2026-07-11' };
  // Each has a broker of its own, who keeps 15 % unless it says otherwise.
  const cases: {
    /**
     * Serves as the charter's id in the log and as the payer's name, so the money of one case
     * can't be taken for another's.
     */
    broker: string;
    /**
     * In whole euros. Zero stands for a fee that nobody noted, so the price must be told from the
     * receipts: 50,000 and 32,300 lack 17,700 of two equal halves.
     */
    fee: number;
    /**
     * Needed where the receipts add up to the fee: 65,200 and 97,800 make 163,000, but with 20 %
     * VAT 195,600 was due, so 32,600 is missing. The same pattern without a noted rate, at Ionian,
     * counts as paid whole.
     */
    commission_bp?: number;
    /**
     * Instalments are of various shares. 15,150 is 30 % of 101,000 less the whole commission,
     * while 27,285 and 63,665 are 30 % and 70 % of 107,000, each less its own 15 %.
     */
    came: number[];
    /**
     * It may be less than all that was kept: 4087.50 is 15 % of one quarter of 109,000, and 8350
     * is a third of the 25,050 missing of 167,000.
     */
    bill: number;
    billedBy?: string;
    status?: string;
    /**
     * Left out where the question is expected. False marks near misses, such as 44,700, a plain 30
     * % of 149,000, or three parts of 151,000 that are only 25 short.
     */
    isKept?: false;
  }[] = [
    { broker: 'Azure Coast: off the first', fee: 101_000, came: [15_150], bill: 15_150 },
    { broker: 'Blue Lagoon: off the last', fee: 103_000, came: [25_750, 61_800], bill: 15_450 },
    { broker: 'Cape Verity: off each', fee: 107_000, came: [27_285, 63_665], bill: 16_050 },
    { broker: 'Dolphin Bay: off each with a bill of its own', fee: 109_000, came: [46_325, 23_162.5], bill: 4087.5 },
    { broker: 'Eastwind: with VAT', fee: 113_000, came: [23_052], bill: 16_950 },
    { broker: 'Fairlead: a fifth', fee: 127_000, came: [12_700], bill: 25_400 },
    { broker: 'Gannet: called off', fee: 131_000, came: [45_850], bill: 19_650, status: 'cancelled' },
    { broker: 'Halyard: settled for a sixth', fee: 137_000, came: [19_550], bill: 3450, status: 'cancelled' },
    { broker: 'Lagoon: at a rate of its own', fee: 157_000, came: [53_380, 78_500], bill: 25_120 },
    {
      broker: 'Mistral: a fifth, and as much VAT',
      fee: 163_000,
      commission_bp: 2000,
      came: [65_200, 97_800],
      bill: 32_600,
    },
    { broker: 'Nautica: shared', fee: 167_000, came: [141_950], bill: 8350 },
    { broker: 'Orion: for another', fee: 173_000, came: [147_050], bill: 17_300, billedBy: 'Pelican Yachts' },
    { broker: 'Quay: nobody noted the fee', fee: 0, came: [50_000, 32_300], bill: 17_700 },
    {
      broker: 'Rigel: nobody noted the fees, and all came',
      fee: 0,
      came: [61_000, 61_000, 43_000, 43_000],
      bill: 18_000,
      isKept: false,
    },
    { broker: 'Ionian: whole', fee: 139_000, came: [41_700, 97_300], bill: 27_800, isKept: false },
    { broker: 'Juniper: whole as yet', fee: 149_000, came: [44_700], bill: 22_350, isKept: false },
    { broker: 'Kestrel: in three', fee: 151_000, came: [75_500, 37_750, 37_725], bill: 22_650, isKept: false },
  ];
  for (const { broker, fee, commission_bp, came, billedBy = broker, status = 'confirmed' } of cases) {
    const charter = { fee_minor: fee * 100, commission_bp, broker: { name: billedBy } };
    logForAurelia(sandbox, 'rec.period', `qz:rec:${broker}`, { ...week, status, charter });
    for (const amount of came)
      addPayment(mcId, `${amount}`, -amount, { date: '2026-06-10', direction: 'in', partnerName: broker });
  }
  await sync();

  const kept: string[] = [];
  for (const { broker, bill, billedBy = broker } of cases) {
    // The reference says nothing of a commission, so the sums and names alone must bring up the
    // question.
    const payment = { ...FUEL_PAYMENT, beneficiaryName: billedBy, reference: 'Invoice 17', amount: bill };
    if (await bridge.paymentEarlier(mcId, payment)) kept.push(broker);
  }
  expect(kept).toEqual(cases.flatMap(({ broker, isKept }) => (isKept === false ? [] : broker)));

  // A quarter of the first commission, by chance.
  const beneficiaryName = 'Sirena Chandlery';
  addPayment(mcId, 'refund', -120, { date: '2026-06-10', direction: 'in', partnerName: beneficiaryName });
  // 3787.50 is a quarter of 15,150. The payee has sent money before, but only a refund of 120,
  // which must not tie it to a charter.
  expect(await bridge.paymentEarlier(mcId, { ...FUEL_PAYMENT, beneficiaryName, amount: 3787.5 })).toBeNull();
});

test('an invoice is asked about if an agent’s own lists it', async () => {
  const { bridge } = await startOfflineCore({ now: '2026-08-03T09:00:00Z' });
  const mcId = addBank('Zora d.o.o.');
  // Files a bill whose lines carry what was paid for others. Its own total stays 60,000 whatever
  // the lines add up to, so only the lines can match.
  const listing = (vendor: string, buyer: string, ...lines: [description: string, total: number][]) => {
    const lineItems = lines.map(([description, total]) => ({ description, total }));
    const parties = { vendor: { name: vendor }, buyer: { name: buyer } };
    const parsed_json = JSON.stringify({ ...emptyParsed(), ...parties, lineItems });
    addDocument(mcId, { vendor_name: vendor, issue_date: '2026-07-31', total: 60_000, parsed_json });
  };
  listing(
    'Port Agents SL',
    'Zora d.o.o.',
    ['Fuel, invoice F-7781', 38_400],
    ['Berth 12–20 July', 9312.5],
    ['Water, Marina Azul', 700],
    ['Food, M-22', 4250],
    ['Agency fee', 2500],
    ['Rope, 12 mm', 49.9],
  );
  // What was passed on to a client.
  listing('Zora d.o.o.', 'Ada Lindqvist', ['Fuel, invoice F-7790', 12_000]);

  const asked = (
    invoice_number: string,
    total: number,
    vendor_name = 'Bunkers SL',
    { issue_date = '2026-07-20', beneficiaryName = vendor_name } = {},
  ) => {
    // The invoice is filed before each question, as the payment refers to it by id and its number,
    // vendor and day are compared from there.
    const sourceInvoiceId = addDocument(mcId, { invoice_number, total, vendor_name, issue_date });
    const payment = { ...FUEL_PAYMENT, beneficiaryName, reference: invoice_number, amount: total };
    return bridge.paymentEarlier(mcId, { ...payment, sourceInvoiceId });
  };
  expect(await asked('F-7781', 38_400)).toBe(
    '€38,400.00 was paid by Port Agents SL, as billed on 31 Jul 2026 (“Fuel, invoice F-7781”). That may have been for something else.',
  );
  // Neither this number nor the vendor is in the agent's line, so the unusual sum is enough. The
  // next two also have the vendor's name or the invoice number in the line.
  expect(await asked('2026-0710', 9312.5)).toContain('Berth');
  expect(await asked('2026-0712', 700, 'Marina Azul SL')).toContain('Water');
  expect(await asked('M-22', 4250)).toContain('Food');
  // Each lacks one thing: 2500 is the agent's fee, F-7790 was billed by the company itself, the
  // line of 38,400 names another invoice, and an invoice of 1 August can't be on a bill of 31
  // July.
  const others = [
    await asked('2026-0711', 2500),
    await asked('F-7790', 12_000),
    await asked('F-7782', 38_400),
    await asked('2026-0801', 700, 'Marina Azul SL', { issue_date: '2026-08-01' }),
    // A sum as small is the same by chance.
    await asked('2026-0713', 49.9),
    // The agent's own, to an account that bears another name.
    await asked('PA-630', 9312.5, 'Port Agents SL', { beneficiaryName: 'Luis Ferrer' }),
  ];
  expect(others).toEqual(others.map(() => null));
});
