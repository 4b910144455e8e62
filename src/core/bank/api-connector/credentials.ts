/** Checks of what a person types to connect an API bank. */
import { createPrivateKey } from 'node:crypto';
import { WebbankError } from '../errors';

export function misconfigured(message: string): WebbankError {
  return new WebbankError(message, 400, 'CONFIG');
}

export function isRsaPrivateKey(pem: string): boolean {
  try {
    return createPrivateKey(pem).asymmetricKeyType === 'rsa';
  } catch {
    return false;
  }
}
