/** The set-up keys that this Mac holds. A bank's key itself lies with its connection's secrets. */
import { perRun } from '#core/base/lifecycle';
import { deleteSecret, readSecret, storeSecret } from '#core/store/secret-files';
import { parseJson, record } from '#shared/values';
import { encryptionAvailable } from '../sealed-files';

const SECRET_ID = 'setup-keys';

export const BANK_KEY_KINDS = ['revolut', 'wise'] as const;
export type BankKeyKind = (typeof BANK_KEY_KINDS)[number];

export interface SetupInfo {
  /** The service's; it changes when the key does. */
  fingerprint: string;
  setBy: string | null;
  setAt: string | null;
}

interface ModelKey extends SetupInfo {
  key: string;
}

interface BankEntry extends SetupInfo {
  kind: BankKeyKind;
  mcId: number;
  /** When this Mac made the keys itself and the service agreed to keep them. */
  selfAt?: number;
}

export interface SetupKeys {
  /** The model key for all of the person's companies. */
  wideClaude: ModelKey | null;
  /** By company uid. */
  companyClaude: Record<string, ModelKey>;
  /** By connection uid. */
  banks: Record<string, BankEntry>;
}

const state = perRun<{ keys?: SetupKeys }>(() => ({}));

function noKeys(): SetupKeys {
  return { wideClaude: null, companyClaude: {}, banks: {} };
}

function read(): SetupKeys {
  try {
    return { ...noKeys(), ...record(parseJson(readSecret(SECRET_ID))) };
  } catch {
    // Nothing is lost: the next refresh fetches every key again.
    return noKeys();
  }
}

export function load(): SetupKeys {
  const held = state();
  held.keys ??= read();
  return held.keys;
}

/** Without secure storage the keys last for this run only. */
export function save(keys: SetupKeys): void {
  state().keys = keys;
  if (encryptionAvailable()) storeSecret(SECRET_ID, JSON.stringify(keys));
}

export function clear(): void {
  state().keys = noKeys();
  deleteSecret(SECRET_ID);
}
