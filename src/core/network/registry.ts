/** What this Mac knows of the service's log (its type registry and signing device), and the switches on syncing. */

import { background } from '#core/base/background';
import { isSha } from '#core/base/hash';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { REGISTRY_SHA256, REGISTRY_VERSION } from '#shared/log-types';
import { integerOrNull, isRecord, record, text } from '#shared/values';
import { recall, remember } from './remembered';

const REGISTRY_KEY = 'sync:registry';
const SERVER_DEVICE_KEY = 'sync:server_device';

export interface KnownRegistry {
  version: number;
  sha256: string;
  seenAt: string;
}

/** The device that signs the entries which the service writes itself. */
export interface ServerDevice {
  qzid: string;
  pubkey: string;
}

interface State {
  /** Undefined until read; null when nothing is stored. */
  registry?: KnownRegistry | null;
  serverDevice?: ServerDevice | null;
  updateRequired: boolean;
  onUpdateGate: ((required: boolean) => void) | null;
  whenEnabled: Set<() => void>;
}

const state = perRun<State>(() => ({ updateRequired: false, onUpdateGate: null, whenEnabled: new Set() }));

function parseRegistry(value: unknown, seenAt: string): KnownRegistry | null {
  const version = integerOrNull(record(value).version);
  const sha256 = text(record(value).sha256).toLowerCase();
  return version !== null && isSha(sha256) ? { version, sha256, seenAt } : null;
}

function parseServerDevice(value: unknown): ServerDevice | null {
  if (!isRecord(value)) return null;
  const qzid = text(value.qzid);
  const pubkey = text(value.pubkey);
  return /^qz:device:[0-9a-f]{64}$/.test(qzid) && /^[\w-]{43}$/.test(pubkey) ? { ...value, qzid, pubkey } : null;
}

export function knownRegistry(): KnownRegistry | null {
  const held = state();
  if (held.registry === undefined) {
    const stored = recall(REGISTRY_KEY);
    held.registry = parseRegistry(stored, text(record(stored).seenAt));
  }
  return held.registry;
}

/** Keeps the `registry` member of an answer of the service. A malformed one is ignored. */
export function rememberRegistry(answer: unknown): void {
  const registry = parseRegistry(record(answer).registry, nowIso());
  if (!registry) return;
  const wasEnabled = syncLogEnabled();
  remember(REGISTRY_KEY, registry);
  state().registry = registry;
  if (registry.sha256 !== REGISTRY_SHA256 && registry.version >= REGISTRY_VERSION) {
    log.warn(
      `[sync] ${SERVICE_NAME}'s type registry is v${registry.version} (${registry.sha256.slice(0, 12)}), this app's is ` +
        `v${REGISTRY_VERSION} (${REGISTRY_SHA256.slice(0, 12)}) — update the app for the new types`,
    );
  }
  if (wasEnabled || !syncLogEnabled()) return;
  log.info('[sync] the sync log is on');
  for (const callback of state().whenEnabled) background('[sync] starting the sync log', callback);
}

/** Whether the service knows kinds of change that this build does not. An older service never holds us back. */
export function registryBehind(): boolean {
  const known = knownRegistry();
  if (!known || known.version < REGISTRY_VERSION) return false;
  return known.version !== REGISTRY_VERSION || known.sha256 !== REGISTRY_SHA256;
}

export function serverDevice(): ServerDevice | null {
  const held = state();
  if (held.serverDevice === undefined) held.serverDevice = parseServerDevice(recall(SERVER_DEVICE_KEY));
  return held.serverDevice;
}

/** Until the service's device is known, its entries cannot be told from others'. */
export function mayBeService({ device }: { device: string | null }): boolean {
  const service = serverDevice();
  return service === null || device === service.qzid;
}

export function rememberServerDevice(value: unknown): void {
  const device = parseServerDevice(value);
  if (!device) return;
  remember(SERVER_DEVICE_KEY, device);
  state().serverDevice = device;
}

/** While the gate is on, this version is too old for the service: nothing syncs and no bank is asked. */
export function setUpdateGate(required: boolean): void {
  const held = state();
  if (held.updateRequired === required) return;
  held.updateRequired = required;
  background('[sync] update gate', () => held.onUpdateGate?.(required));
}

export function updateGateOn(): boolean {
  return state().updateRequired;
}

/** Replaces the gate's one listener. */
export function onUpdateGate(listener: State['onUpdateGate']): void {
  state().onUpdateGate = listener;
}

export function syncLogEnabled(): boolean {
  return process.env.SYNC_LOG !== '0';
}

export function whenSyncLogEnabled(callback: () => void): void {
  state().whenEnabled.add(callback);
}
