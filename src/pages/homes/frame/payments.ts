import { navigate } from '#pages/navigation/routes';
import { isPartOn } from '#pages/navigation/tab-switches';

/** What the owner decides. To Pay takes the Payments tab's place but lists only bills. */
export async function openOwnersPayments(mcId: number): Promise<void> {
  if (isPartOn('toPay', mcId)) (await import('#pages/payments/panel')).openPaymentsPanel(mcId);
  else navigate({ mcId, module: 'payments' });
}
