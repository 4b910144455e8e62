import type { FundingInstruction } from '#core/bank/records';
import { bridge } from '#pages/kit/bridge';
import type { WalletAccount } from '#shared/bank-records';

/** How an account is paid into, as the bank told it once: the instruction in the account's currency, else the first. */
export async function fundingOf(
  bank: number,
  account: Pick<WalletAccount, 'number' | 'currency'>,
  options?: { anew: boolean },
): Promise<FundingInstruction | null> {
  const instructions = await bridge.bankFundingInstructions(bank, account.number, options);
  return instructions.find(({ currency }) => currency === account.currency) ?? instructions[0] ?? null;
}
