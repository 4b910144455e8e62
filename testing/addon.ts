/** Steers the software add-on of a core, a second device or the app in a window. */
import { dirname } from 'node:path';
import type { Bridge } from '#bridge/page-bridge';
import { type Keychain, withKeychain } from '#sandbox/addon/addon';
import { keychainFile } from '#sandbox/addon/env';

/** Reads or changes the computer's keychain: `inKeychain(core, ({ refusals }) => refusals.push('canceled'))`. */
export function inKeychain<Result>({ userData }: { userData: string }, work: (keychain: Keychain) => Result): Result {
  return withKeychain(keychainFile(dirname(userData)), work);
}

/** Lets the signed-in person confirm acts. The service allows it for ten minutes after the sign-in. */
export async function setUpPaymentKey({ bridge }: { bridge: Pick<Bridge, 'paymentKeySetUp'> }): Promise<void> {
  const result = await bridge.paymentKeySetUp();
  if (!result.ok) throw new Error(`The payment key was not set up: ${result.error}`);
}
