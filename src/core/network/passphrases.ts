/** The publish settings file: where the encrypted store is, and the secrets of the older keys. Nothing is cached. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ONLY, readJsonFile, userDataPath, writeFileAtomic } from '#core/base/files';
import { host } from '#core/base/host';
import { log } from '#core/base/log';
import { legacyKeysAllowed } from '#core/identity/one-sign-in';
import { canEncrypt, decryptOrEmpty, encryptText, NO_STORAGE_FOR_PASSWORDS } from '#core/store/secret-files';
import { textSetting } from '#core/store/settings';
import { ENCRYPTED_STORE_URL } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { isOneOf, record, text } from '#shared/values';

const LOCAL = 'local';

/** Only earlier versions wrote a plain one. */
interface SecretSlot {
  v: 'enc' | 'plain';
  d: string;
}

/** By managed-client id. */
type Slots = Record<string, SecretSlot>;

export interface PublishConfig {
  /** Empty for the network service's store, "local" for the default folder, else an address or a folder. */
  endpoint: string;
  token: string;
  /** Whether `token` is encrypted. */
  enc: boolean;
  passphrases: Slots;
  /** The earlier passphrase that still holds the company's locators. */
  rotations: Slots;
}

function configPath(): string {
  return userDataPath('lanternwick-publish.json');
}

function slotsOf(stored: unknown): Slots {
  const slots = Object.entries(record(stored)).flatMap(([id, slot]) => {
    const { v, d } = record(slot);
    return isOneOf(v, ['enc', 'plain']) ? [[id, { v, d: text(d) }] as const] : [];
  });
  return Object.fromEntries(slots);
}

export function readConfig(): PublishConfig {
  const stored = record(readJsonFile(configPath()));
  return {
    endpoint: text(stored.endpoint),
    token: text(stored.token),
    enc: stored.enc === true,
    passphrases: slotsOf(stored.passphrases),
    rotations: slotsOf(stored.rotations),
  };
}

export function writeConfig(config: PublishConfig): void {
  writeFileAtomic(configPath(), JSON.stringify(config, null, 2), OWNER_ONLY);
}

export function enc(secret: string): SecretSlot {
  if (!canEncrypt()) throw new Error(NO_STORAGE_FOR_PASSWORDS);
  return { v: 'enc', d: encryptText(secret) };
}

/** Empty when there is no slot, or it does not open. */
export function dec(slot: SecretSlot | undefined): string {
  if (!slot) return '';
  return slot.v === 'plain' ? slot.d : decryptOrEmpty(slot.d);
}

/** Empty when there is none, and always while older keys are not allowed. */
export function getLanternwickPassphrase(mcId: number): string {
  return legacyKeysAllowed() ? dec(readConfig().passphrases[mcId]) : '';
}

export function storeToken(config: PublishConfig): string {
  return process.env.QUENDRILL_ENC_TOKEN || dec({ v: config.enc ? 'enc' : 'plain', d: config.token });
}

function defaultLocalDir(): string {
  return join(host().app.path('appData'), 'tolvik-enc-sync');
}

export function chosenEndpoint(configured: string): string {
  return (process.env.QUENDRILL_ENC_ENDPOINT || configured).trim();
}

export function resolveEndpoint(configured: string): string {
  const chosen = chosenEndpoint(configured);
  return chosen.toLowerCase() === LOCAL ? defaultLocalDir() : chosen || ENCRYPTED_STORE_URL;
}

export function publishEndpoint(): string {
  return resolveEndpoint(readConfig().endpoint);
}

/** Any other endpoint is a folder. */
export function isRemote(endpoint: string): boolean {
  return /^https?:\/\//i.test(endpoint);
}

/** An empty endpoint once meant the local folder. A file from that time goes on publishing there. */
export function migrateEncEndpointSemantics(): void {
  try {
    const migrated = textSetting('enc_endpoint_migrated');
    if (migrated.get() !== null) return;
    const config = readConfig();
    if (existsSync(configPath()) && !config.endpoint) writeConfig({ ...config, endpoint: LOCAL });
    migrated.set('1');
  } catch (error) {
    log.warn(`[lanternwickPublish] the endpoint was not migrated — ${errorText(error, 160)}`);
  }
}
