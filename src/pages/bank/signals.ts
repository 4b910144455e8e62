/** What a piece of the Bank tab tells those that rest on it. `initPortal` says what follows from each. */
interface BankSignals {
  /** An account, a card or a figure on the tiles has changed. */
  walletChanged(options?: { animate: boolean }): void;
  /** The person gave a row's category back to the classifier. */
  categoryCleared(): Promise<void>;
  /** The person wants the banks in view asked again. */
  refreshAsked(): Promise<void>;
  /** The person wants to sign in to the bank. */
  signInAsked(): Promise<void>;
  /** The company banks elsewhere than where it is asked to sign in. */
  otherBankAsked(): Promise<void>;
}

let current: BankSignals | null = null;

export function setBankSignals(reactions: BankSignals): void {
  current = reactions;
}

export function bankSignals(): BankSignals {
  if (!current) throw new Error('The Bank tab has no reactions to its signals yet.');
  return current;
}
