/** Reads of the service whose last answer is kept: it is asked for only if it has changed, and serves while offline. */

import { sha256Hex } from '#core/base/hash';
import { refusal } from '#core/base/refusal';
import { currentPersonUid } from '#core/identity/session-store';
import { primaryOf } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import { bestEffort, jsonSetting } from '#core/store/settings';
import { nowIso } from '#shared/clock';
import { isRecord, type JsonRecord, record, textOrNull } from '#shared/values';
import { type CallResult, getEtag } from './transport';

const PATH_DIGITS = 24;

interface KeptAnswer {
  /** When the service last confirmed it. */
  at: string;
  etag: string | null;
  data: JsonRecord;
}

export type KeptRead = CallResult<{ data: JsonRecord; at: string; offline: boolean; status: 200 | 304 }>;

function settingOf(key: string) {
  return bestEffort(
    jsonSetting<KeptAnswer>(key, (stored) => {
      const { at, etag, data } = record(stored);
      return typeof at === 'string' && isRecord(data) ? { at, etag: textOrNull(etag), data } : null;
    }),
  );
}

export function keptKey(mcId: number, name: string): string {
  const primary = primaryOf(mcId);
  return `budget2:0250:${companyUidOf(primary) ?? `mc${primary}`}:${name}`;
}

export function kept(key: string): KeptAnswer | null {
  return settingOf(key).get();
}

export function keep(key: string, etag: string | null, data: JsonRecord): KeptAnswer {
  const answer = { at: nowIso(), etag, data };
  settingOf(key).set(answer);
  return answer;
}

/** Empty parameters are left out, and so is a season that means the whole year. */
export function withParameters(path: string, parameters: Record<string, string | null | undefined>): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(parameters)) {
    if (value && !(name === 'season' && value === 'all')) query.set(name, value);
  }
  return query.size > 0 ? `${path}?${query}` : path;
}

/** The service answers by the person's role and department, so what it told one is kept from the next to sign in here. */
export async function readKept(mcId: number, path: string): Promise<KeptRead> {
  const key = keptKey(mcId, sha256Hex(`${currentPersonUid()}|${path}`).slice(0, PATH_DIGITS));
  const before = kept(key);
  const answer = await getEtag(mcId, path, before?.etag ?? null);
  if (!answer.ok) {
    return answer.offline && before
      ? { ok: true, data: before.data, at: before.at, offline: true, status: 200 }
      : answer;
  }
  const data = answer.status === 304 ? before?.data : answer.data;
  if (!data || Object.keys(data).length === 0) return answeredNothing();
  return { ok: true, data, at: keep(key, answer.etag, data).at, offline: false, status: answer.status };
}

export function answeredNothing() {
  return refusal('the network service answered nothing');
}
