/** The company's two banks: how a device gets at one, and what each holds. */
import { signInToBank } from '#testing/fixtures/bank';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import { WISE_IBAN } from '#testing/fixtures/wise';
import type { Mac } from './mac';
import { type Action, NOTHING_AT_HAND, type Office } from './office';
import type { BankName } from './plan';
import { nth } from './random';

const RETURNED = 'RETURNED';

export const NO_BANK = 'the bank could not be reached';

export const PAYING_ACCOUNT: Record<BankName, string> = { portal: EUR_ACCOUNT.number, wise: WISE_IBAN };

interface HeldTransfer {
  key: string;
  isPaid: boolean;
  /** It was paid, and the money came back. */
  isReturned: boolean;
}

/** Takes the bank over and signs in to it, as a person would. */
export async function reachBank(office: Office, mac: Mac, bank: BankName): Promise<boolean> {
  const { clock, holder } = office;
  const id = mac.bankId(bank);
  // A connector is loaded on first use, which the clock cannot see.
  await mac.bridge.bankCapabilities(id);
  const lease = await clock.run(mac.bridge.bankLeaseTakeover(id));
  if (!lease.ok) return false;
  if (bank === 'portal') return (await signInToBank(office, mac, id, holder)).status === 'ok';
  // A device that loses the bank to another forgets its keys.
  const entering = mac.bridge.bankConnectorConfigure(id, office.wiseKeys);
  const status = await clock.run(entering.then(() => mac.bridge.bankConnectorAuthorize(id))).catch(() => null);
  return status?.connected === true;
}

export async function readBank(office: Office, mac: Mac, bank: BankName): Promise<string> {
  if (!(await reachBank(office, mac, bank))) return NO_BANK;
  const { count } = await office.clock.run(mac.bridge.bankSyncHistory(mac.bankId(bank)));
  return `${count} transactions at ${bank}`;
}

/** At either bank, paid or not. The portal takes plain letters only. */
export function transfersOf({ holder, profile }: Office, reference: string): HeldTransfer[] {
  const atPortal = holder.state.transfers.filter(({ narrative }) => plain(narrative) === plain(reference));
  const atWise = profile.state.transfers.filter((transfer) => transfer.reference === reference);
  return [
    ...atPortal.map(({ id, idempotencyKey, authorised }) => {
      const isReturned = holder.state.rows.some((row) => row.id === id && row.raw?.payment_state === RETURNED);
      return { key: idempotencyKey, isPaid: authorised && !isReturned, isReturned };
    }),
    ...atWise.map(({ customerTransactionId: key, status }) => {
      return { key, isPaid: status === 'outgoing_payment_sent', isReturned: status === 'funds_refunded' };
    }),
  ];
}

/** The payee's bank refuses a payment that was made, and the money comes back. */
export const returnPayment: Action = async ({ holder, profile }, _mac, { bank, picks }) => {
  if (bank === 'wise') {
    const transfer = nth(
      profile.state.transfers.filter(({ status }) => status === 'outgoing_payment_sent'),
      picks[0],
    );
    if (transfer) profile.endTransfer('funds_refunded', transfer);
    return transfer?.reference ?? NOTHING_AT_HAND;
  }
  const made = holder.state.transfers.filter(({ authorised }) => authorised).map(({ id }) => id);
  const row = nth(
    holder.state.rows.filter(({ id, raw }) => made.includes(id) && !raw),
    picks[0],
  );
  if (row) row.raw = { payment_state: RETURNED };
  return row?.narrative ?? NOTHING_AT_HAND;
};

function plain(text: string): string {
  return text.replace(/\W+/g, ' ');
}
