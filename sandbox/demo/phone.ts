/** The phone of Aurelia's chief stewardess. */
import { receiptPhoto } from '#sandbox/model/samples';
import { type SampleFacts, sampleReading } from '#sandbox/model/samples/reading';
import type { Sandbox } from '#sandbox/sandbox';
import { CARDS } from './books/accounts';
import { MARKET_PURCHASE } from './books/stories';
import { TRADERS } from './books/traders';
import { DEMO_COMPANIES, DEMO_PEOPLE } from './people';

/** Sends the till slip of her latest card payment, which the demo leaves without one. */
export async function sendMarketReceipt({ network, portal }: Sandbox): Promise<void> {
  const [vendor, total, number] = [TRADERS.provisions, MARKET_PURCHASE, 'T-4471'];
  // Searches from the newest row back for money out of exactly this amount, so the books must be
  // seeded first. If no row matches, the date is undefined and the slip goes without one.
  const date = portal.holder('aurelia').state.rows.findLast(({ amount }) => amount === -total)?.date;
  const slip: SampleFacts = { type: 'receipt', vendor, total, number, date };
  // Net and VAT are worked out from the same slip that the photo is made of, so that the picture
  // and the fields sent with it agree.
  const { subtotal, vatAmount } = sampleReading(slip);
  const bytes = await receiptPhoto(slip);
  const fields = {
    actor_label: DEMO_PEOPLE.crew.name,
    supplier_name: vendor.name,
    supplier_vat_id: vendor.vatId,
    invoice_number: number,
    issue_date: date,
    subtotal,
    vat_amount: vatAmount,
    total,
    currency: 'EUR',
    paid: { method: 'card', card_last4: CARDS.aurelia.stewardess.last4 },
  };
  // The fields and the picture go together, under the uid of the company and the person who sends
  // them.
  network.phoneReceipts.sendToLog(DEMO_COMPANIES.aurelia.uid, DEMO_PEOPLE.crew, fields, { bytes, mime: 'image/jpeg' });
}
