/** The endpoint to which the older keys post each issued document. */
import { OWNER_ONLY, readJsonFile, userDataPath, writeFileAtomic } from '#core/app/files';
import { assertLegacyKeys } from '#core/identity/one-sign-in';
import { canEncrypt, decryptOrEmpty, encryptText } from '#core/store/secret-files';
import { isPresent, type JsonRecord, record, text } from '#shared/values';

const CONFIG_FILE = 'statement-archive.json';

/** A member that is left out keeps its stored value. */
export interface EndpointPatch {
  endpoint?: string | null;
  token?: string | null;
}

function readConfig(): JsonRecord {
  return record(readJsonFile(userDataPath(CONFIG_FILE)));
}

function writeConfig(config: JsonRecord): void {
  writeFileAtomic(userDataPath(CONFIG_FILE), JSON.stringify(config, null, 2), OWNER_ONLY);
}

/** Empty when none is set. */
export function getEndpoint(): string {
  return (process.env.QUENDRILL_ARCHIVE_ENDPOINT || text(readConfig().endpoint)).trim();
}

/** Empty when none is set, or it does not open. */
export function getToken(): string {
  if (process.env.QUENDRILL_ARCHIVE_TOKEN) return process.env.QUENDRILL_ARCHIVE_TOKEN;
  const { token, enc } = readConfig();
  return enc === true ? decryptOrEmpty(text(token)) : Buffer.from(text(token), 'base64').toString();
}

/** An empty token leaves the stored one. */
export function patchConfig({ endpoint, token }: EndpointPatch): void {
  const config = readConfig();
  if (token) {
    assertLegacyKeys('archive token');
    if (!canEncrypt())
      throw new Error('Secure storage is unavailable; refusing to save the archive token in plaintext.');
    config.token = encryptText(token);
    config.enc = true;
  }
  if (isPresent(endpoint)) config.endpoint = endpoint.trim();
  writeConfig(config);
}

/** Answers whether there was one. */
export function wipeArchiveToken(): boolean {
  const { token, enc: _enc, ...rest } = readConfig();
  if (!token) return false;
  writeConfig(rest);
  return true;
}
