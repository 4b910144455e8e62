/** Where documents are served from and, with the older keys, where this Mac uploads them itself. */

import { assertLegacyKeys, legacyKeysAllowed } from '#core/identity/one-sign-in';
import { readConfigFile, wipeConfigToken, writeConfigFile } from '#core/store/config-file';
import { canEncrypt, decryptText, encryptText } from '#core/store/secret-files';
import { DOCUMENT_SERVE_URL } from '#shared/addresses';
import { stripTrailingSlashes } from '#shared/text';
import { isPresent, text, trimmedOrNull } from '#shared/values';

const CONFIG_FILE = 'document-host.json';

/** An empty address clears the stored one; an empty token leaves the stored one. */
export interface DocHostPatch {
  endpoint?: string | null;
  serveBase?: string | null;
  token?: string | null;
}

export function serveBase(): string {
  const chosen =
    trimmedOrNull(process.env.QUENDRILL_HOST_SERVEBASE) ?? trimmedOrNull(readConfigFile(CONFIG_FILE).serveBase);
  return stripTrailingSlashes(chosen ?? DOCUMENT_SERVE_URL);
}

/** Empty when none is set. */
export function hostEndpoint(): string {
  return trimmedOrNull(process.env.QUENDRILL_HOST_ENDPOINT) ?? text(readConfigFile(CONFIG_FILE).endpoint).trim();
}

export function hostToken(): string | null {
  if (!legacyKeysAllowed()) return null;
  if (process.env.QUENDRILL_HOST_TOKEN) return process.env.QUENDRILL_HOST_TOKEN;
  const { token, enc } = readConfigFile(CONFIG_FILE);
  if (!token || enc !== true || !canEncrypt()) return null;
  try {
    return decryptText(text(token));
  } catch {
    // Sealed under another Mac's key, which is as good as having none.
    return null;
  }
}

export function patchConfig(patch: DocHostPatch): void {
  const config = readConfigFile(CONFIG_FILE);
  if (patch.token) {
    assertLegacyKeys('document host token');
    if (!canEncrypt()) throw new Error('Secure storage is unavailable; refusing to save the host token in plaintext.');
    config.token = encryptText(patch.token);
    config.enc = true;
  }
  // Signed statements print links to it.
  if (patch.endpoint?.trim() || patch.serveBase?.trim()) assertLegacyKeys('document host address');
  if (isPresent(patch.endpoint)) config.endpoint = patch.endpoint.trim();
  if (isPresent(patch.serveBase)) config.serveBase = patch.serveBase.trim();
  writeConfigFile(CONFIG_FILE, config);
}

/** Answers whether there was one. */
export function wipeDocHostToken(): boolean {
  return wipeConfigToken(CONFIG_FILE);
}
