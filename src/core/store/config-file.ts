/** The small JSON files in the user-data folder that hold an endpoint and, with the older keys, its sealed token. */
import { OWNER_ONLY, readJsonFile, userDataPath, writeFileAtomic } from '#core/base/files';
import { type JsonRecord, record } from '#shared/values';

/** A missing or damaged file reads as empty. */
export function readConfigFile(name: string): JsonRecord {
  return record(readJsonFile(userDataPath(name)));
}

export function writeConfigFile(name: string, config: object): void {
  writeFileAtomic(userDataPath(name), JSON.stringify(config, null, 2), OWNER_ONLY);
}

/** Removes the token and keeps the rest. Answers whether there was one. */
export function wipeConfigToken(name: string): boolean {
  const { token, enc: _enc, ...rest } = readConfigFile(name);
  if (!token) return false;
  writeConfigFile(name, rest);
  return true;
}
