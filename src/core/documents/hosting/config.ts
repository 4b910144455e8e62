/** Where documents are served from and, with the older keys, where this Mac uploads them itself. */
import { OWNER_ONLY, readJsonFile, userDataPath, writeFileAtomic } from '#core/app/files';
import { assertLegacyKeys, legacyKeysAllowed } from '#core/identity/one-sign-in';
import { canEncrypt, decryptText, encryptText } from '#core/store/secret-files';
import { DOCUMENT_SERVE_URL } from '#shared/addresses';
import { stripTrailingSlashes } from '#shared/text';
import { isPresent, type JsonRecord, record, text, trimmedOrNull } from '#shared/values';

const CONFIG_FILE = 'document-host.json';

/** An empty address clears the stored one; an empty token leaves the stored one. */
export interface DocHostPatch {
  endpoint?: string | null;
  serveBase?: string | null;
  token?: string | null;
}

function readConfig(): JsonRecord {
  return record(readJsonFile(userDataPath(CONFIG_FILE)));
}

function writeConfig(config: JsonRecord): void {
  writeFileAtomic(userDataPath(CONFIG_FILE), JSON.stringify(config, null, 2), OWNER_ONLY);
}

export function serveBase(): string {
  const chosen = trimmedOrNull(process.env.QUENDRILL_HOST_SERVEBASE) ?? trimmedOrNull(readConfig().serveBase);
  return stripTrailingSlashes(chosen ?? DOCUMENT_SERVE_URL);
}

/** Empty when none is set. */
export function hostEndpoint(): string {
  return trimmedOrNull(process.env.QUENDRILL_HOST_ENDPOINT) ?? text(readConfig().endpoint).trim();
}

export function hostToken(): string | null {
  if (!legacyKeysAllowed()) return null;
  if (process.env.QUENDRILL_HOST_TOKEN) return process.env.QUENDRILL_HOST_TOKEN;
  const { token, enc } = readConfig();
  if (!token || enc !== true || !canEncrypt()) return null;
  try {
    return decryptText(text(token));
  } catch {
    // Sealed under another Mac's key, which is as good as having none.
    return null;
  }
}

export function patchConfig(patch: DocHostPatch): void {
  const config = readConfig();
  if (patch.token) {
    assertLegacyKeys('document host token');
    if (!canEncrypt()) throw new Error('Secure storage is unavailable; refusing to save the host token in plaintext.');
    config.token = encryptText(patch.token);
    config.enc = true;
  }
  if (isPresent(patch.endpoint)) config.endpoint = patch.endpoint.trim();
  if (isPresent(patch.serveBase)) config.serveBase = patch.serveBase.trim();
  writeConfig(config);
}

/** Answers whether there was one. */
export function wipeDocHostToken(): boolean {
  const { token, enc: _enc, ...rest } = readConfig();
  if (!token) return false;
  writeConfig(rest);
  return true;
}
