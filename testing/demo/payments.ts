import { pushVault } from '#core/sync/vault/push';
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { TRADERS } from '#sandbox/demo/books/traders';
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
export async function askTheOwner({ bridge, clock, mcIdOf }: Visit): Promise<void> {
  const mcId = mcIdOf('aurelia');
  await bridge.beneficiariesAdd(mcId, { name: TRADERS.crew.name, iban: TRADERS.crew.iban, currency: 'EUR' });
  const asked = await bridge.paymentAskOwner(mcId, RELIEF_ENGINEER, 'Cover while our engineer is on leave.');
  if (!asked.ok) throw new Error(`The owner was not asked: ${asked.error}`);
  // The payment reaches the owner through the vault, whose own push would come after the visit has ended.
  await clock.run(pushVault(mcId, undefined, { vaultAreasOnly: true }));
}
