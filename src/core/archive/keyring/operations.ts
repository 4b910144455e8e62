/*
 * Binds the keyring functions to the names the bridge calls, turning the sent passphrase into text
 * on the way.
 */
import type { Operations, Sender } from '#bridge/operations';
import { renderQrSvg } from '#core/base/qr';
import { text } from '#shared/values';
import {
  enableOperatorKeyring,
  operatorKeyringQr,
  operatorKeyringStatus,
  publishOperatorKeyring,
  setOperatorKeyringPassphrase,
} from './index';

export const keyringOperations = {
  operatorKeyringStatus: () => operatorKeyringStatus(),
  operatorKeyringEnable: () => enableOperatorKeyring(),
  operatorKeyringSetPassphrase: (_sender: Sender, passphrase: string) => setOperatorKeyringPassphrase(text(passphrase)),
  // The caller can pass no options: a publish asked for by hand is always forced, with a fixed
  // reason.
  operatorKeyringPublish: () => publishOperatorKeyring({ force: true, reason: 'publish now' }),
  operatorKeyringQr: () => operatorKeyringQr(renderQrSvg),
} satisfies Operations;
