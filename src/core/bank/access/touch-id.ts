import { host } from '#core/base/host';

/** Asked before a secret of this Mac goes elsewhere. Where Touch ID cannot prompt, the person's click stands. */
export async function touchId(reason: string): Promise<boolean> {
  const { system } = host();
  return !system.canPromptTouchId() || system.promptTouchId(reason);
}
