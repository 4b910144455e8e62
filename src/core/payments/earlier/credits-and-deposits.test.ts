/*
 * Checks what a payer hears about money that has already moved between them and the same supplier:
 * credit notes, deposits on pro formas, part payments and bills marked as paid. Each test gets its
 * own core and id from startPaying, fills the records with documents and payments, links some of
 * them, and then asks through paymentEarlier, pay or billPay. The answer is null or a plain
 * success where nothing needs telling, and otherwise a text whose sums, dates and advice are
 * matched. Where a bill was marked as paid or rejected, syncLogNow runs before paymentEarlier is
 * asked, so that order matters when steps are added.
 */
import { describe, expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { approvedBill, FROM_BANK, startPaying, toldOf } from '#testing/fixtures/paying';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { sampleFile } from '#testing/fixtures/sample-files';

describe('an invoice that was paid', () => {
  test('less a credit note is paid whole', async () => {
    const { core, id } = await startPaying();
    const invoice = { ...FUEL_PAYMENT, sourceInvoiceId: addDocument(id, { total: 1250.5 }) };
    // Credit notes lie in the records with a negative total. Here 1250.50 less 250.50 leaves 1000,
    // exactly what is paid below, so the rest has to come out as 0 and not as 250.50.
    const papers = [invoice.sourceInvoiceId, addDocument(id, { document_type: 'credit_note', total: -250.5 })];
    addPayment(id, 'by hand', 1000);
    // Linking both papers to the one payment is what ties the credit to this invoice. The next
    // test leaves its notes unlinked and must reach the same rest.
    for (const paper of papers) linkDocument(paper, 'by hand');
    expect(await pay(core, core, id, invoice)).toMatchObject({
      earlier: expect.stringContaining('€250.50 was credited'),
      rest: 0,
    });
  });

  test('less two credit notes that nobody has matched is paid whole, too', async () => {
    const { core, id } = await startPaying();
    const payee = { ...FUEL_PAYMENT, beneficiaryName: 'Harbour Supplies Ltd' };
    const invoice = { ...payee, sourceInvoiceId: addDocument(id, { total: 1250.5 }) };
    // Neither note alone explains the gap between 1250.50 and the 1000 paid. Only 200 and 50.50
    // together make the missing 250.50, so unmatched notes have to be added up, not tried one at a
    // time.
    for (const total of [-200, -50.5]) addDocument(id, { document_type: 'credit_note', total });
    linkDocument(invoice.sourceInvoiceId, addPayment(id, 'by hand', 1000));
    expect(await pay(core, core, id, invoice)).toMatchObject({ rest: 0 });
  });

  test('less a credit note that nobody has matched is paid whole, too, and the credit is told before', async () => {
    const { core, id, sent } = await startPaying();
    const bill = await approvedBill(core);
    const credited = { document_type: 'credit_note', total: -180, issue_date: '2026-06-14' };
    addDocument(id, { ...credited, vendor_name: SUPPLIERS.chandler.name });
    // Same sum and date as the note above, but from another supplier. If names were ignored, this
    // one would still be left over when the next invoice is asked about below, and the null
    // expected there would fail.
    addDocument(id, { ...credited, vendor_name: 'Somebody else' });
    // The same press is made before and after the part payment, so only the advice changes: first
    // to pay the rest, then to mark the bill as paid.
    const press = () => core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
    const credit = '€180.00 was credited on 14 Jun 2026';
    const question = `${credit}. That may have been for something else. If that was a part of this bill, pay only the rest`;
    expect(await press()).toMatchObject({ error: expect.stringContaining(question) });

    const payee = { beneficiaryName: SUPPLIERS.chandler.name };
    // The bill is for 1180, so paying 1000 leaves exactly the 180 that was credited. The
    // sourceInvoiceId ties this payment to the bill's document, which lets the view show nothing
    // open on it.
    const less = { ...FUEL_PAYMENT, ...payee, amount: 1000, sourceInvoiceId: bill.invoiceId };
    expect(await pay(core, core, id, less)).toMatchObject({ status: 'executed' });
    expect(await press()).toMatchObject({
      error: expect.stringMatching(`${credit}. If that covers all of this bill, mark it as paid`),
    });
    expect(await core.clock.run(core.bridge.toPayView(id))).toMatchObject({ open: [{ restMinor: 0 }] });
    // One order of 1000 went out in all. Neither press may have sent anything, as both ended in a
    // question.
    expect(sent()).toEqual([1000]);

    await core.clock.jump(2 * DAY_MS);
    const next = { ...less, sourceInvoiceId: addDocument(id, { total: 1000, vendor_name: payee.beneficiaryName }) };
    // The bill that was paid 180 short has used up the supplier's credit of 180, so a new invoice
    // for 1000 hears nothing of it.
    expect(await core.bridge.paymentEarlier(id, next)).toBeNull();

    // The bill accounts for the first credit alone.
    await core.clock.run(core.bridge.billPay(id, bill.id, { method: 'outside' }));
    await core.clock.run(core.bridge.syncLogNow(null));
    // A twin of the first note in sum, date and supplier. One bill can use up one credit, so the
    // second must be told again; treating equal notes as duplicates would hide it.
    addDocument(id, { ...credited, vendor_name: SUPPLIERS.chandler.name });
    expect(await core.bridge.paymentEarlier(id, next)).toContain(credit);
  });

  // The sign of the total tells the two cases apart: a deposit is 180 that was paid, a credit note
  // is -180 for which no money left.
  test.each([
    ['deposit', 'proforma', 180],
    ['credit note', 'credit_note', -180],
  ])(
    'less a %s names that, too, when it comes again, corrected or dearer by a fee',
    async (_, document_type, total) => {
      const { core, id } = await startPaying();
      const vendor_name = SUPPLIERS.chandler.name;
      const before = addDocument(id, { document_type, total, issue_date: '2026-06-04', vendor_name });
      const payBy = (date: string, amount: number) => addPayment(id, date, amount, { date, partnerName: vendor_name });
      // Only the pro forma gets a payment of its own. For the credit note the 180 has to be found
      // without one.
      if (total > 0) linkDocument(before, payBy('2026-06-05', total));
      const bill = await approvedBill(core, { number: 'RB-1001' });
      // 1000 paid and 180 from the earlier paper make the 1180 of the bill, which is then marked
      // as paid.
      linkDocument(bill.invoiceId, payBy('2026-06-12', 1000));
      await core.clock.run(core.bridge.billPay(id, bill.id, { method: 'outside' }));
      await core.clock.run(core.bridge.syncLogNow(null));
      // The invoice returns under the same number but 40 dearer, at 1220 instead of 1180. Neither
      // 1000 nor 1180 equals the new sum, so a comparison of sums alone would miss it, and both
      // parts must be named.
      const again = { invoice_number: 'RB-1001', total: 1220, issue_date: '2026-06-14', vendor_name };
      const draft = { ...FUEL_PAYMENT, beneficiaryName: vendor_name, amount: 1220 };
      const earlier = await core.bridge.paymentEarlier(id, { ...draft, sourceInvoiceId: addDocument(id, again) });
      expect(earlier).toContain('€1,000.00 was paid');
      expect(earlier).toContain('€180.00 was');
    },
  );

  test.each(['Records', 'To Pay'])(
    'in place of a wrong one is not lowered by the credit note in %s for that, once its bill was rejected',
    async (place) => {
      const { core, id } = await startPaying();
      const { bridge, clock } = core;
      // Gives the id of the new bill in To Pay, or an empty string if no bill was added. The total
      // is 1500 unless the facts say otherwise, so the wrong invoice and its credit note cancel
      // out.
      const add = async (facts: SampleFacts) =>
        (await clock.run(bridge.billAddFiles(id, [await sampleFile({ total: 1500, ...facts })]))).added[0]?.bill ?? '';
      const wrong = await add({ number: 'KM-1' });
      const vendor_name = SUPPLIERS.chandler.name;
      // A credit note added as a file has a positive 1500, while the one put straight into the
      // records has -1500. Both must lead to the same answers below.
      if (place === 'To Pay') await add({ type: 'credit_note', number: 'C-1' });
      else addDocument(id, { document_type: 'credit_note', total: -1500, vendor_name });
      const right = { beneficiaryName: vendor_name, amount: 1180, sourceInvoiceId: addDocument(id, { vendor_name }) };
      const earlier = async () => {
        // Rejecting a bill changes To Pay, so the log is synced before each question; the answer
        // is then about the present state of the bills.
        await clock.run(bridge.syncLogNow(null));
        return bridge.paymentEarlier(id, { ...FUEL_PAYMENT, ...right });
      };
      expect(await earlier()).toContain('€1,500.00 was credited');
      const reject = (bill: string) => bridge.billAct(id, bill, 'decide', { decision: 'deny', reason: 'Wrong' });
      await reject(wrong);
      // The credit of 1500 belongs to the rejected bill of 1500, which will not be paid. It must
      // therefore not lower the right invoice of 1180.
      expect(await earlier()).toBeNull();
      // Then only a copy was rejected, and another note.
      await add({ number: 'KM-1', date: '2026-06-09' });
      await reject(await add({ type: 'credit_note', number: 'C-2' }));
      expect(await earlier()).toContain('€1,500.00 was credited');
    },
  );

  test('in half is owed the other half, though the supplier once refunded such a sum', async () => {
    const { core, id } = await startPaying();
    addDocument(id, { document_type: 'credit_note', total: -500, issue_date: '2026-05-20' });
    const sourceInvoiceId = addDocument(id, { total: 1000 });
    const invoice = { ...FUEL_PAYMENT, beneficiaryName: 'Harbour Supplies Ltd', amount: 1000, sourceInvoiceId };
    linkDocument(sourceInvoiceId, addPayment(id, 'half', 500, { date: '2026-06-11' }));
    // Half of 1000 is missing and a credit of 500 exists, so the credit could have settled the
    // invoice and is told.
    expect(await core.bridge.paymentEarlier(id, invoice)).toContain('was credited');
    // Money coming back is a negative payment. It has the sum of the credit note and a date two
    // days before it, so the note counts as refunded and can no longer stand for the missing half.
    addPayment(id, 'refund', -500, { date: '2026-05-18' });
    expect(await core.bridge.paymentEarlier(id, invoice)).toMatch(/11 Jun 2026. €500.00 of €1,000.00 is still owed/);
  });

  test('less a credit note that another invoice was paid less by is still owed its rest', async () => {
    const { core, id } = await startPaying();
    addDocument(id, { document_type: 'credit_note', total: -180, issue_date: '2026-05-20' });
    // Two invoices of 1180 were each paid 1000, but there is only one credit of 180. The later
    // invoice is added first, so whichever gets the credit must be chosen by date and not by the
    // order of adding.
    const invoices = ['2026-06-12', '2026-06-05'].map((date) => {
      const sourceInvoiceId = addDocument(id, { total: 1180, issue_date: date });
      linkDocument(sourceInvoiceId, addPayment(id, date, 1000, { date }));
      return { ...FUEL_PAYMENT, beneficiaryName: 'Harbour Supplies Ltd', amount: 1180, sourceInvoiceId };
    });
    // The results keep the order of the dates above, hence later before first. The invoice of 5
    // June takes the credit and the one of 12 June is left owing 180.
    const [later, first] = await Promise.all(invoices.map((invoice) => core.bridge.paymentEarlier(id, invoice)));
    expect(first).toContain('€180.00 was credited');
    expect(later).toContain('€180.00 of €1,180.00 is still owed');
  });

  test('is told of a credit note that came after another invoice was paid, until something is paid less by it', async () => {
    const { core, id } = await startPaying();
    const bought = (issue_date: string) => addDocument(id, { total: 1180, issue_date });
    // The day serves as the key of the payment, its date and the date of the invoice, so each call
    // needs a day of its own.
    const pays = (day: string, amount: number) => linkDocument(bought(day), addPayment(id, day, amount, { date: day }));
    pays('2026-06-10', 1180);
    // The invoice of 10 June was already paid in full, 1180 of 1180, so it did not take this 180
    // off, even though the note bears an earlier date.
    addDocument(id, { document_type: 'credit_note', total: -180, issue_date: '2026-06-08' });
    const payee = { ...FUEL_PAYMENT, beneficiaryName: 'Harbour Supplies Ltd', amount: 1180 };
    const next = { ...payee, sourceInvoiceId: bought('2026-06-08') };
    expect(await core.bridge.paymentEarlier(id, next)).toContain('€180.00 was credited');
    // This invoice of 1180 is paid 1000. The missing 180 uses up the credit, and the next one is
    // asked about no more.
    pays('2026-06-12', 1000);
    expect(await core.bridge.paymentEarlier(id, next)).toBeNull();
  });

  test('is told of a larger one that was credited whole', async () => {
    const { core, id } = await startPaying();
    const theirs = { vendor_name: SUPPLIERS.chandler.name, issue_date: '2026-06-08' };
    linkDocument(addDocument(id, { ...theirs, total: 1730 }), addPayment(id, 'by hand', 1730));
    addDocument(id, { ...theirs, total: -1730, document_type: 'credit_note', issue_date: '2026-06-12' });
    const next = { ...FUEL_PAYMENT, beneficiaryName: theirs.vendor_name, sourceInvoiceId: addDocument(id, theirs) };
    // The payment is only 100, far below the credit of 1730. A credit must be told even when it is
    // larger than what is about to be paid.
    expect(await core.bridge.paymentEarlier(id, { ...next, amount: 100 })).toContain('€1,730.00 was credited');
  });

  test('is told of a credit note once, also on the day on which others were paid, unless it was there before it', async () => {
    const { core, id } = await startPaying();
    const vendor_name = SUPPLIERS.chandler.name;
    const payee = { ...FUEL_PAYMENT, beneficiaryName: vendor_name };
    // Each call adds another invoice to the records, so next is kept in a variable and asked about
    // repeatedly, while the later calls stand for new purchases.
    const buy = (amount: number, issue_date = '2026-06-08') => ({
      ...payee,
      amount,
      sourceInvoiceId: addDocument(id, { total: amount, vendor_name, issue_date }),
    });
    expect(await pay(core, core, id, buy(990))).toMatchObject({ status: 'executed' });
    // The note arrives on the same day as the payment of 990, only a minute later. Dates alone
    // could not show that the payment was made without knowing of the credit.
    await core.clock.advance(MINUTE_MS);
    const added = await core.clock.run(
      core.bridge.billAddFiles(id, [await sampleFile({ type: 'credit_note', total: 180 })]),
    );
    await core.clock.run(core.bridge.syncLogNow(null));
    const next = buy(1180);
    const waiting = await pay(core, core, id, next);
    // The note is told while it still waits in To Pay, and below again after it went to the
    // records. An unanswered question pays nothing and must not count as having told it.
    expect(waiting).toMatchObject({ earlier: expect.stringMatching(/^€180.00 was credited on 1 Jun 2026/) });
    await core.clock.run(core.bridge.billToRecords(id, added.added[0]?.bill ?? ''));
    const asked = await pay(core, core, id, next);
    expect(asked).toMatchObject({ earlier: expect.stringMatching(/^€180.00 was credited on 1 Jun 2026/) });
    // Passing back what was told lets the payment through. From then on the credit counts as
    // known, so the next invoice of 8 June hears nothing.
    expect(await pay(core, core, id, next, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });
    expect(await core.bridge.paymentEarlier(id, buy(640))).toBeNull();
    // This invoice is dated 28 May, before the credit note of 1 June, so the note may well be for
    // it and is told once more.
    expect(await core.bridge.paymentEarlier(id, buy(640, '2026-05-28'))).toContain('€180.00 was credited');
  });

  test('in part is still owed its rest beside a deposit of that sum, which is told until it is matched', async () => {
    const { core, id } = await startPaying();
    const earlier = (amount: number, sourceInvoiceId: number) =>
      core.bridge.paymentEarlier(id, {
        ...FUEL_PAYMENT,
        beneficiaryName: 'Harbour Supplies Ltd',
        amount,
        sourceInvoiceId,
      });
    const proforma = addDocument(id, { document_type: 'proforma', total: 500, issue_date: '2026-06-05' });
    const deposit = addPayment(id, 'deposit', 500, { date: '2026-06-06' });
    linkDocument(proforma, deposit);
    const [inHalves, final] = [addDocument(id, { total: 1000 }), addDocument(id, { total: 1800 })];
    linkDocument(inHalves, addPayment(id, 'half', 500, { date: '2026-06-12' }));
    const told = '€500.00 was paid from Tolvik on a pro forma on 6 Jun 2026';
    // The missing half is 500 and so is the deposit, which nobody has matched to an invoice. It
    // could be either, hence "may still be owed" and not "is".
    expect(await earlier(1000, inHalves)).toContain(`${told}. €500.00 of €1,000.00 may still be owed`);
    expect(await earlier(1800, final)).toContain(told);
    // Deposits are often half of what is bought, and then look like the bill for the other half.
    const otherHalf = addDocument(id, { total: 500 });
    expect(await earlier(500, otherHalf)).toContain(
      `${told}. That may have been for something else, or a deposit, and this is the rest`,
    );
    linkDocument(final, addPayment(id, 'rest', 1300, { date: '2026-06-13' }));
    // 1300 of 1800 is paid and the gap is again exactly the deposit, so the wording stays cautious
    // until somebody links the two.
    expect(await earlier(500, final)).toContain(`${told}. €500.00 of €1,800.00 may still be owed`);

    // Now 1300 and 500 make up the 1800 and the deposit is spent. The half-paid invoice is owed
    // its 500 for certain, and a new invoice of 700 hears nothing.
    linkDocument(final, deposit);
    // The pattern allows no comma after the first sum and nothing after the last sentence, so a
    // deposit still listed beside the half payment would fail it.
    expect(await earlier(1000, inHalves)).toMatch(/^€500.00 was paid [^,]*\. €500.00 of €1,000.00 is still owed\.$/);
    expect(await earlier(700, addDocument(id, { total: 700 }))).toBeNull();
  });

  test('less a deposit, which whoever types the rest by hand names, is not said to be owed in part', async () => {
    const { core, id } = await startPaying();
    const sourceInvoiceId = addDocument(id, { document_type: 'proforma', invoice_number: 'PF-77', total: 3000 });
    expect(await pay(core, core, id, { ...FUEL_PAYMENT, amount: 3000, sourceInvoiceId })).toMatchObject({
      status: 'executed',
    });
    // The deposit is named only in the typed reference. The 7000 is what remains after it, so the
    // text must end after one sentence; adding that a part is owed would be wrong.
    const rest = { ...FUEL_PAYMENT, amount: 7000, reference: 'AC-12 less PF-77' };
    expect(await core.bridge.paymentEarlier(id, rest)).toMatch(/^€3,000.00 was paid from Tolvik on [^.]*\.$/);
  });

  test('with a pro forma, and marked as paid, accounts for that deposit alone', async () => {
    const { core, id } = await startPaying();
    const { name: vendor_name, iban: beneficiaryIban } = SUPPLIERS.chandler;
    const payee = { ...FUEL_PAYMENT, beneficiaryName: vendor_name, beneficiaryIban };
    const proformaPaid = (date: string) => {
      const proforma = addDocument(id, { document_type: 'proforma', total: 500, issue_date: date, vendor_name });
      linkDocument(proforma, addPayment(id, date, 500, { date, partnerName: vendor_name }));
    };
    const earlier = (sourceInvoiceId: number, amount: number) =>
      core.bridge.paymentEarlier(id, { ...payee, amount, sourceInvoiceId });
    proformaPaid('2026-06-05');
    // This bill has the sum of the pro forma paid on 5 June. Marked as paid, it uses up that one
    // deposit and no later one.
    const marked = await approvedBill(core, { total: 500 });
    await core.clock.run(core.bridge.billPay(id, marked.id, { method: 'outside' }));
    await core.clock.run(core.bridge.syncLogNow(null));

    const inHalves = addDocument(id, { total: 1000, vendor_name });
    const payHalf = (date: string) =>
      linkDocument(inHalves, addPayment(id, date, 500, { date, partnerName: vendor_name }));
    payHalf('2026-06-10');
    // The deposit of 5 June is spent on the marked bill, so it cannot be the missing half, and the
    // text says "is still owed" without doubt.
    expect(await earlier(inHalves, 1000)).toContain('€500.00 of €1,000.00 is still owed');
    payHalf('2026-06-11');

    proformaPaid('2026-06-12');
    const final = addDocument(id, { total: 1800, issue_date: '2026-06-14', vendor_name });
    // The pattern starts at the beginning of the text, so the deposit of 12 June must come first.
    // The one of 5 June and both halves are accounted for.
    expect(await earlier(final, 1800)).toMatch(/^€500.00 was paid from Tolvik on a pro forma on 12 Jun 2026/);
  });

  test('less the deposit on its pro forma may be paid whole, and says so before its rest is paid', async () => {
    const { core, id } = await startPaying();
    const vendor_name = SUPPLIERS.chandler.name;
    const proforma = addDocument(id, { document_type: 'proforma', total: 500, issue_date: '2026-05-28', vendor_name });
    linkDocument(proforma, addPayment(id, 'deposit', 500, { date: '2026-06-05', partnerName: vendor_name }));
    const bill = await approvedBill(core);
    // 500 and 680 make the 1180 of the bill, but no link says that the deposit was for it. Both
    // ways out are therefore offered: mark it as paid, or pay the remaining 500.
    linkDocument(bill.invoiceId, addPayment(id, 'rest', 680, { date: '2026-06-12', partnerName: vendor_name }));
    expect(await core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK))).toMatchObject({
      error: expect.stringMatching(
        /on a pro forma .* may still be owed\. If all of that was for this bill, only mark it/,
      ),
      rest: { amount: 500 },
    });
  });

  test('beside a deposit, as somebody chose to, can be finished though the answer to its order was lost', async () => {
    const { core, id, sent } = await startPaying();
    const bill = await approvedBill(core);
    addPayment(id, 'deposit', 500, { date: '2026-06-05', partnerName: SUPPLIERS.chandler.name });
    const press = (input: object) => core.clock.run(core.bridge.billPay(id, bill.id, { method: 'bank', ...input }));
    const asked = await press(FROM_BANK);
    // Has to come before the press that sends the order, since it affects the next POST /pay. That
    // order then gets no answer.
    core.sandbox.dropNext('POST /pay');
    await press({ ...FROM_BANK, told: asked.ok ? [] : asked.told });
    // Pressed without a bank account to pay from, the bill opens the payment that was begun. Its
    // own idempotency key is used in both calls below, so the order is finished and not made anew.
    const opened = await press({});
    const payment = (opened.ok && opened.payment) || expect.unreachable();
    const told = toldOf(await pay(core, core, id, payment, payment.idempotencyKey));
    expect(await pay(core, core, id, payment, payment.idempotencyKey, told)).toMatchObject({ status: 'executed' });
    // One order for the full 1180, not two, and not 680: whoever answered the question chose to
    // pay the whole beside the deposit of 500.
    expect(sent()).toEqual([1180]);
  });

  test('by hand, and marked as paid, accounts for that payment, not for a deposit of its sum', async () => {
    const { core, id } = await startPaying();
    const vendor_name = SUPPLIERS.chandler.name;
    const proforma = addDocument(id, { document_type: 'proforma', total: 500, issue_date: '2026-06-05', vendor_name });
    linkDocument(proforma, addPayment(id, 'deposit', 500, { date: '2026-06-05', partnerName: vendor_name }));
    const marked = await approvedBill(core, { total: 500 });
    // Two payments of 500 could explain the marked bill. The narrative does not name it, yet this
    // one must be taken, as the other is already linked to a pro forma.
    addPayment(id, 'by hand', 500, { date: '2026-06-10', narrative: 'thanks', partnerName: vendor_name });
    await core.clock.run(core.bridge.billPay(id, marked.id, { method: 'outside' }));
    await core.clock.run(core.bridge.syncLogNow(null));
    const final = addDocument(id, { total: 1800, issue_date: '2026-06-14', vendor_name });
    const invoice = { ...FUEL_PAYMENT, beneficiaryName: vendor_name, amount: 1800, sourceInvoiceId: final };
    const deposit = 'on a pro forma on 5 Jun 2026';
    expect(await core.bridge.paymentEarlier(id, invoice)).toContain(deposit);
    linkDocument(marked.invoiceId, 'by hand');
    // The answer must be the same whether the payment by hand is linked or only presumed.
    // Otherwise matching it would make the deposit vanish from the question.
    expect(await core.bridge.paymentEarlier(id, invoice)).toContain(deposit);
  });

  test('on its pro forma or another scan, at a bank that is not read here, is asked about, but not the next one', async () => {
    const { core, id } = await startPaying();
    const { name: vendor_name, iban: beneficiaryIban } = SUPPLIERS.chandler;
    // No payment is ever added in this test. That a bill was paid is known only from its mark in
    // To Pay.
    const markPaid = async (facts: Parameters<typeof approvedBill>[1]) => {
      const bill = await approvedBill(core, { date: '2026-06-05', ...facts });
      await core.clock.run(core.bridge.billPay(id, bill.id, { method: 'outside' }));
      await core.clock.run(core.bridge.syncLogNow(null));
    };
    // Asking also leaves an invoice in the records. Later questions in this test depend on the
    // ones before, so their order cannot be changed freely.
    const earlier = (total: number, issue_date: string, invoice_number: string | null = null) => {
      const sourceInvoiceId = addDocument(id, { total, issue_date, vendor_name, invoice_number });
      const payee = { beneficiaryName: vendor_name, beneficiaryIban };
      const invoice = { ...FUEL_PAYMENT, ...payee, amount: total, sourceInvoiceId };
      return core.bridge.paymentEarlier(id, invoice);
    };
    await markPaid({ type: 'proforma', number: 'PF-9', total: 500 });
    const ofDeposit = JSON.stringify({ lineItems: [{ description: 'Avans, PF-9' }] });
    // This invoice has the sum of the deposit and names PF-9 in its line, so it is the paper for
    // the deposit itself and not the purchase that takes it off.
    addDocument(id, { total: 500, issue_date: '2026-06-08', vendor_name, parsed_json: ofDeposit });
    addDocument(id, { total: 500, issue_date: '2026-06-12', vendor_name });
    // An invoice of 80 is not asked about beside a deposit of 500, but one of 700 is. Further down
    // 850 is asked about beside 900, so an invoice somewhat below the deposit counts, too.
    expect(await earlier(80, '2026-06-10')).toBeNull();
    expect(await earlier(700, '2026-06-11')).toBe(
      '€500.00 was paid as a bill in To Pay on a pro forma (“PF-9”). That may have been for something else, or a deposit, and this is the rest.',
    );
    expect(await earlier(500, '2026-06-12')).toBeNull();
    // Fewer nights than were estimated, and a smaller purchase in between.
    await markPaid({ type: 'proforma', number: 'PF-10', total: 900, date: '2026-06-13' });
    addDocument(id, { total: 600, issue_date: '2026-06-13', vendor_name });
    expect(await earlier(850, '2026-06-14')).toContain('€900.00 was paid as a bill in To Pay on a pro forma (“PF-10”)');
    // The question before left an invoice of 850 dated 14 June in the records. That one takes off
    // the deposit, so the same sum a day later is not asked about.
    expect(await earlier(850, '2026-06-15')).toBeNull();
    // The last invoice takes off all that was paid ahead.
    await markPaid({ type: 'proforma', number: 'PF-11', total: 1000, date: '2026-06-16' });
    addDocument(id, { total: 1000, issue_date: '2026-06-17', vendor_name, parsed_json: ofDeposit });
    // Nothing is left to pay on this one, as its 800 and 200 of VAT equal the 1000 paid on PF-11.
    // A total of 0 must still be seen as using up the deposit.
    addDocument(id, { total: 0, subtotal: 800, vat_amount: 200, issue_date: '2026-06-18', vendor_name });
    expect(await earlier(840, '2026-06-19')).toBeNull();

    await markPaid({ number: 'A-1', total: 410 });
    // Same sum and date as A-1 but without a number, as another scan might be. With a date a week
    // later it is taken for the next purchase.
    expect(await earlier(410, '2026-06-05')).toContain('€410.00 was paid as a bill in To Pay (“A-1”)');
    expect(await earlier(410, '2026-06-12')).toBeNull();
    expect(await earlier(410, '2026-06-12', 'A-1')).toBeNull();
    // Of its correction already whoever approves it is asked, as it may be paid there, too.
    const file = await sampleFile({ number: 'A-1-R', total: 390, date: '2026-06-12' });
    const { added } = await core.clock.run(core.bridge.billAddFiles(id, [file]));
    expect(await core.bridge.billAct(id, added[0]?.bill ?? '', 'decide', { decision: 'approve' })).toMatchObject({
      ok: false,
      error: expect.stringContaining('€410.00 was paid as a bill in To Pay (“A-1”)'),
    });
  });

  test('is told of a deposit by card, though its pro forma was marked as paid, until the invoice is, too', async () => {
    const { core, id } = await startPaying();
    const proforma = await approvedBill(core, { type: 'proforma', number: 'PF-9', total: 500 });
    const merchant = SUPPLIERS.chandler.name;
    // A card payment here has no partner name, so the supplier can be recognised only by the
    // merchant.
    addPayment(id, 'deposit', 500, { date: '2026-06-10', partnerName: null, merchant, cardLast4: '4411' });
    const mark = async (bill: string, method: string) => {
      await core.clock.run(core.bridge.billPay(id, bill, { method }));
      await core.clock.run(core.bridge.syncLogNow(null));
    };
    await mark(proforma.id, 'card');
    const [final, next] = [
      await approvedBill(core, { number: 'RB-2026/17', total: 1800 }),
      await approvedBill(core, { number: 'A-2', total: 640 }),
    ];
    const press = (bill: string) => core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    const told = {
      error: expect.stringMatching(/^€500.00 was paid from Tolvik on a pro forma .*until it is matched to its invoice/),
    };
    // 1800 less the deposit of 500 leaves 1300, which is offered as the part to pay.
    expect(await press(final.id)).toMatchObject({ ...told, part: { amount: 1300, billId: final.id } });
    // Linking the deposit to its pro forma shows what it was, but not which invoice took it off.
    // The question therefore stays as it was.
    linkDocument(proforma.invoiceId, 'deposit');
    expect(await press(final.id)).toMatchObject(told);

    // By hand, as the question says.
    addPayment(id, 'rest', 1300, { date: '2026-06-12', narrative: 'RB-2026/17', partnerName: merchant });
    expect(await press(next.id)).toMatchObject(told);
    // The 1300 by hand and the deposit of 500 make up the 1800. Only once this invoice is marked
    // as paid is the deposit spent and the other bill free to go.
    await mark(final.id, 'outside');
    expect(await press(next.id)).toMatchObject({ ok: true });
  });

  test('is told before the deposits of a year, of which only some are named', async () => {
    const { core, id } = await startPaying();
    const vendor_name = SUPPLIERS.chandler.name;
    const invoice = addDocument(id, { invoice_number: 'KM-7', total: 1180, issue_date: '2026-06-10', vendor_name });
    linkDocument(invoice, addPayment(id, 'by hand', 1180, { date: '2026-06-11' }));
    for (const month of [1, 2, 3, 4, 5]) {
      // Gives five deposits of 501 to 505, one on the 20th of each month from January to May, so
      // every sum shows which month it belongs to.
      const [issue_date, total] = [`2026-0${month}-20`, 500 + month];
      const proforma = addDocument(id, { document_type: 'proforma', total, issue_date, vendor_name });
      linkDocument(proforma, addPayment(id, issue_date, total, { date: issue_date, partnerName: vendor_name }));
    }
    const draft = { ...FUEL_PAYMENT, beneficiaryName: vendor_name, amount: 1180, sourceInvoiceId: invoice };
    const earlier = await core.bridge.paymentEarlier(id, draft);
    // The payment of the invoice itself must lead, though it would otherwise be one of six. Three
    // of the five deposits are named and the other 2 only counted.
    expect(earlier).toMatch(/^€1,180.00 was paid from Tolvik on 11 Jun 2026, €503.00 .*€505.00 .*, and 2 more/);

    const { id: bill } = await approvedBill(core, { number: 'KM-8', total: 700 });
    expect(await core.clock.run(core.bridge.billPay(id, bill, FROM_BANK))).toMatchObject({
      error: expect.stringMatching(
        /If that covers all of this bill, .* If that was a part of this bill, pay only the rest/,
      ),
    });
  });

  test('in part is paid less that, also where several were paid at once since', async () => {
    const { core, id } = await startPaying();
    const bill = await approvedBill(core);
    const { name: partnerName } = SUPPLIERS.chandler;
    addPayment(id, 'deposit', 400, { date: '2026-06-05', partnerName });
    // 3000 is more than the whole bill of 1180, so it cannot be a part of it. Only the 400 is
    // taken off, which leaves 780.
    addPayment(id, 'several', 3000, { date: '2026-06-12', narrative: 'Old invoices', partnerName });
    const press = () => core.clock.run(core.bridge.billPay(id, bill.id, FROM_BANK));
    const ways = /If that covers all of this bill, mark it .* If that was a part of this bill, pay only the rest/;
    expect(await press()).toMatchObject({ error: expect.stringMatching(ways), part: { amount: 780 } });
    addPayment(id, 'its sum', 1180, { date: '2026-06-13', partnerName });
    // A payment of exactly 1180 may have settled the bill, so no part is offered any more.
    expect(await press()).not.toHaveProperty('part');
  });

  test('in dollars is not said to be paid by a deposit in euros', async () => {
    const { core, id } = await startPaying();
    const { id: bill, invoiceId } = await approvedBill(core, { currency: 'USD', total: 14_000 });
    // Euros on a bill in dollars: 3000 cannot be subtracted from 14,000, so the text gives the sum
    // paid and names no remaining figure.
    linkDocument(invoiceId, addPayment(id, 'deposit', 3000, { date: '2026-06-11' }));
    const press = () => core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    expect(await press()).toMatchObject({ error: expect.stringMatching(/€3,000\.00 was paid .*pay only the rest/) });
    linkDocument(invoiceId, addPayment(id, 'part', 4000, { currency: 'USD' }));
    // Even with 4000 in dollars the rest is not simply 10,000, because the euros count for
    // something, too. Nothing may be said to be owed.
    expect(await press()).toMatchObject({ error: expect.not.stringContaining('owed') });
    // A larger figure is not more money.
    linkDocument(invoiceId, addPayment(id, 'yen', 300_000, { currency: 'JPY' }));
    expect(await press()).toMatchObject({ error: expect.stringContaining('pay only the rest') });
  });

  test('in dollars is not said to be paid by a deposit in euros that nobody has matched', async () => {
    const { core, id } = await startPaying();
    const { id: bill } = await approvedBill(core, { currency: 'USD', total: 14_000, number: 'HP-2026/41' });
    // Without a link, the number in the narrative and the supplier's name are what connect the
    // payment to the bill. The answer has to be as careful as for a linked one.
    const words = { narrative: 'Deposit HP-2026/41', partnerName: SUPPLIERS.chandler.name };
    addPayment(id, 'deposit', 3000, { date: '2026-06-11', ...words });
    const asked = await core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    expect(asked).toMatchObject({ error: expect.stringMatching(/€3,000\.00 was paid .*pay only the rest/) });
  });

  test('is asked about after one transfer for two, which names in full only the other one that waits in To Pay', async () => {
    const { core, id } = await startPaying();
    const { id: bill } = await approvedBill(core, { number: 'RB-1002' });
    await core.clock.run(core.bridge.billAddFiles(id, [await sampleFile({ number: 'RB-1001', total: 12_600 })]));
    await core.clock.run(core.bridge.syncLogNow(null));
    // The second number is shortened to 1002, so only RB-1001 is found in full. The sum shows that
    // both are meant: 12,600 and 1180 make 13,780. The transfer must not be put down to RB-1001
    // alone.
    const words = { narrative: 'RB-1001, 1002', partnerName: SUPPLIERS.chandler.name };
    addPayment(id, 'both', 13_780, { date: '2026-06-11', ...words });
    const asked = await core.clock.run(core.bridge.billPay(id, bill, FROM_BANK));
    expect(asked).toMatchObject({ error: expect.stringContaining('€13,780.00 was paid') });
  });
});
