import { BILL_BEING_PAID } from '#sandbox/demo/bills';
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { TRADERS } from '#sandbox/demo/books/traders';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import type { PaymentDraft } from '#shared/payment-draft';
import type { Visit } from './visit';

const RELIEF_ENGINEER: PaymentDraft = {
  type: 'sepa',
  fromAccount: ACCOUNTS.aurelia.main.number,
  amount: 12_400,
  currency: 'EUR',
  reference: 'Relief chief engineer, four weeks',
  beneficiaryName: TRADERS.crew.name,
  beneficiaryIban: TRADERS.crew.iban,
};

/** Leaves a payment of the yacht waiting for the owner, and its payee among the saved ones. */
export async function askTheOwner({ bridge, mcIdOf }: Visit): Promise<void> {
  const mcId = mcIdOf('aurelia');
  await bridge.beneficiariesAdd(mcId, { name: TRADERS.crew.name, iban: TRADERS.crew.iban, currency: 'EUR' });
  const asked = await bridge.paymentAskOwner(mcId, RELIEF_ENGINEER, 'Cover while our engineer is on leave.');
  if (!asked.ok) throw new Error(`The owner was not asked: ${asked.error}`);
}

/** Presses Pay on an approved bill, which leaves its payment ready to be signed. */
export async function beginToPayBill({ bridge, sandbox, mcIdOf }: Visit): Promise<void> {
  const bills = sandbox.network.bills.of(DEMO_COMPANIES.aurelia.uid);
  const bill = bills.find(({ body }) => body.money.invoice_number === BILL_BEING_PAID);
  const order = { method: 'bank', fromAccount: ACCOUNTS.aurelia.main.number };
  const begun = await bridge.toPayPay(mcIdOf('aurelia'), bill?.id ?? '', order);
  if (!begun.ok) throw new Error(`The bill ${BILL_BEING_PAID} is not being paid: ${begun.error}`);
}
