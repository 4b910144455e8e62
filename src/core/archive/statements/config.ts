/** The endpoint to which the older keys post each issued document. */

import { assertLegacyKeys } from '#core/identity/one-sign-in';
import { readConfigFile, wipeConfigToken, writeConfigFile } from '#core/store/config-file';
import { canEncrypt, decryptOrEmpty, encryptText } from '#core/store/secret-files';
import { isPresent, text } from '#shared/values';

const CONFIG_FILE = 'statement-archive.json';

/** A member that is left out keeps its stored value. */
export interface EndpointPatch {
  endpoint?: string | null;
  token?: string | null;
}

/** Empty when none is set. */
export function getEndpoint(): string {
  return (process.env.QUENDRILL_ARCHIVE_ENDPOINT || text(readConfigFile(CONFIG_FILE).endpoint)).trim();
}

/** Empty when none is set, or it does not open. */
export function getToken(): string {
  if (process.env.QUENDRILL_ARCHIVE_TOKEN) return process.env.QUENDRILL_ARCHIVE_TOKEN;
  const { token, enc } = readConfigFile(CONFIG_FILE);
  return enc === true ? decryptOrEmpty(text(token)) : Buffer.from(text(token), 'base64').toString();
}

/** An empty token leaves the stored one. */
export function patchConfig({ endpoint, token }: EndpointPatch): void {
  const config = readConfigFile(CONFIG_FILE);
  if (token) {
    assertLegacyKeys('archive token');
    if (!canEncrypt())
      throw new Error('Secure storage is unavailable; refusing to save the archive token in plaintext.');
    config.token = encryptText(token);
    config.enc = true;
  }
  if (endpoint?.trim()) assertLegacyKeys('archive address');
  if (isPresent(endpoint)) config.endpoint = endpoint.trim();
  writeConfigFile(CONFIG_FILE, config);
}

/** Answers whether there was one. */
export function wipeArchiveToken(): boolean {
  return wipeConfigToken(CONFIG_FILE);
}
