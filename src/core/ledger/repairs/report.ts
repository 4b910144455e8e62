/** What the repair of one connection did, and the sentence that tells a person. */

import { utcDay } from '#shared/days';
import { joinWords, pluralWord } from '#shared/text';
import { dayAndMonth } from '#shared/written-days';
import { formatNumber } from '#shared/written-money';

export interface RepairCounts {
  /** Thin rows found. */
  rebuilt: number;
  restored: number;
  /** Of those restored: from the bank's own record, and to another day. */
  wholesale: number;
  datesMoved: number;
  /** On how many rows each field came back. */
  keys: Record<string, number>;
  changed: number;
  unheld: number;
  /** Rows that the bank is asked for again. */
  reread: number;
}

export interface RepairReport extends RepairCounts {
  mcId: number;
  label: string;
  /** Rows whose category got its source back. */
  sources: number;
  /** "the 3 Dec backup": the newest of the copies used. */
  backup: string | null;
  words: string | null;
}

const FIELD_WORDS: Record<string, string[]> = {
  'card digits': ['cardLast4', 'cardSettlement', 'cardTypeLocator', 'paymentCardTypeId'],
  'account names': ['accountName', 'accountType', 'walletLabel', 'walletKind'],
  times: ['time'],
  'transaction types': ['type', 'state'],
  'bank references': ['bankReference', 'reference'],
  'counterparty details': [
    'partnerAccount',
    'partnerAddress',
    'partnerCountryCode',
    'benefCity',
    'bankName',
    'bankSwift',
    'bankAddress',
    'bankCountryCode',
    'merchant',
    'merchantCity',
    'merchantCountry',
  ],
  'exchange flags': ['isExchange', 'isExpress', 'sameProfile'],
};

export function backupWords(writtenAt: number): string {
  return `the ${dayAndMonth(utcDay(writtenAt))} backup`;
}

function fieldWords(keys: RepairCounts['keys']): string {
  const groups = Object.entries(FIELD_WORDS).filter(([, fields]) => fields.some((field) => keys[field]));
  return joinWords(groups.map(([words]) => words)) || 'bank details';
}

export function reportWords(report: Omit<RepairReport, 'words'>): string | null {
  const { label, restored, datesMoved, sources, reread } = report;
  const rows = (count: number) => `${formatNumber(count, 0)} ${label} ${pluralWord(count, 'row')}`;
  const parts: string[] = [];
  if (restored > 0) {
    const moved = datesMoved > 0 ? ` (${formatNumber(datesMoved, 0)} back on the bank’s own day)` : '';
    parts.push(`restored ${fieldWords(report.keys)} on ${rows(restored)} from ${report.backup ?? 'a backup'}${moved}`);
  }
  if (sources > 0) {
    const categories = `${formatNumber(sources, 0)} ${label} ${pluralWord(sources, 'category', 'categories')}`;
    parts.push(`gave ${categories} back where ${pluralWord(sources, 'it', 'they')} came from (not the network)`);
  }
  if (reread > 0) parts.push(`will check ${rows(reread)} against the bank at its next Refresh`);
  return joinWords(parts) || null;
}
