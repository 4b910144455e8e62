/** The company's bank connections as the network service last listed them. */
import { log } from '#core/base/log';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { isRecord, list, textOrNull } from '#shared/values';
import { jsonSetting, type Setting } from '../settings';
import { recordAlias } from './aliases';

export interface NetworkBank {
  connection_uid: string;
  bank_kind: string | null;
  /** "merged" marks a connection that was folded into `merged_into`. */
  status: string | null;
  /** The bank that the company had before connection uids existed. */
  is_legacy_alias: boolean;
  merged_into: string | null;
  transactions: number | null;
}

function networkBanksSetting(companyUid: string): Setting<{ at: string; banks: NetworkBank[] }> {
  return jsonSetting(`network_banks:${companyUid.toLowerCase()}`);
}

function readNetworkBank(entry: unknown): NetworkBank | null {
  if (!isRecord(entry) || typeof entry.connection_uid !== 'string') return null;
  return {
    connection_uid: entry.connection_uid,
    bank_kind: textOrNull(entry.bank_kind),
    status: textOrNull(entry.status),
    is_legacy_alias: entry.is_legacy_alias === true || entry.is_legacy_alias === 1,
    merged_into: textOrNull(entry.merged_into),
    transactions: typeof entry.transactions === 'number' ? entry.transactions : null,
  };
}

/** Takes the list as the network service sent it. A missing or empty list changes nothing. */
export function rememberNetworkBanks(companyUid: string, conns: unknown): void {
  const banks = list(conns).flatMap((entry) => readNetworkBank(entry) ?? []);
  if (banks.length === 0) return;
  try {
    networkBanksSetting(companyUid).set({ at: nowIso(), banks });
  } catch (error) {
    log.warn(`[entity] ${companyUid.slice(0, 8)}: bank list not remembered — ${errorText(error)}`);
  }
  for (const bank of banks) {
    if (bank.status === 'merged' && bank.merged_into) {
      recordAlias(companyUid, bank.connection_uid, bank.merged_into, 'merged by the network service');
    }
  }
}

export function networkBanks(companyUid: string): NetworkBank[] | null {
  const banks = networkBanksSetting(companyUid).get()?.banks;
  return Array.isArray(banks) ? banks : null;
}

/** The connection uid of the company's legacy bank, unless that was merged away. */
export function networkOriginalBank(companyUid: string): string | null {
  const original = networkBanks(companyUid)?.find((bank) => bank.is_legacy_alias && bank.status !== 'merged');
  return original?.connection_uid ?? null;
}
