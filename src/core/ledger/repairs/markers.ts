/** Each repair runs once for a connection, and leaves a marker in the settings. */
import { jsonSetting, type Setting, settingKeys, textSetting } from '#core/store/settings';
import { integerOrNull, type JsonRecord, recordOrNull } from '#shared/values';

const MARKER_NAMES = {
  wallets: 'wallet-repair-1008',
  thinRows: 'txn-repair-1008',
  reread: 'txn-reread-1008',
  categorySources: 'txn-catsrc-1008',
  /** Kept under the company's primary managed client. */
  freshVault: 'readers-fresh-1008',
};

type Repair = keyof typeof MARKER_NAMES;

export function markerKey(repair: Repair, mcId: number): string {
  return `${MARKER_NAMES[repair]}:${mcId}`;
}

export function marker(repair: Repair, mcId: number): Setting<JsonRecord> {
  return jsonSetting(markerKey(repair, mcId), recordOrNull);
}

/** Also true of a marker that cannot be read. */
export function isMarked(repair: Repair, mcId: number): boolean {
  return textSetting(markerKey(repair, mcId)).get() !== null;
}

export function markedClients(repair: Repair): number[] {
  const prefix = `${MARKER_NAMES[repair]}:`;
  return settingKeys(prefix)
    .flatMap((key) => integerOrNull(key.slice(prefix.length)) ?? [])
    .sort((one, other) => one - other);
}
