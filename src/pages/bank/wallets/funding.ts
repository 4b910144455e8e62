import type { FundingInstruction } from '#core/bank/records';
import { bridge } from '#pages/kit/bridge';
import type { WalletAccount } from '#shared/bank-records';

/** Asks the bank how an account is paid into: the instruction in the account's currency, else the first. */
export async function fundingOf(
  bank: number,
  account: Pick<WalletAccount, 'number' | 'currency'>,
): Promise<FundingInstruction | null> {
  const instructions = await bridge.bankFundingInstructions(bank, account.number);
  return instructions.find(({ currency }) => currency === account.currency) ?? instructions[0] ?? null;
}
