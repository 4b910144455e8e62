/** The directory of receiving accounts, as it is reached with the ingest key of the older key mode. */
import { refuseWebPage } from '#core/base/stray-page';
import { http, JSON_HEADERS, UPLOAD_TIMEOUT_MS } from '#core/network/client';
import { getToken, quendrillApiBase } from '#core/network/endpoint';
import { SERVICE_NAME } from '#shared/addresses';
import { withAbortAfter } from '#shared/async';
import { isConnectionUid } from '#shared/connection-uid';
import { type JsonRecord, record, records, text } from '#shared/values';

/**
 * Takes the place of a holder name that is missing or empty in an answer, so a listed entry still
 * shows a name.
 */
export const UNNAMED_HOLDER = 'Tolvik account';

export interface DirectoryAccount {
  iban: string;
  bic: string | null;
  bank_name: string | null;
  currency: string | null;
  label: string | null;
}

/**
 * The two keys and two signatures travel as headers, the rest as the JSON body, where the field
 * names go out as they are spelled here.
 */
export interface DirectoryPayload {
  tolvik_uid: string;
  holder_name: string;
  accounts: DirectoryAccount[];
  connection_uid?: string | null;
  bank_kind?: string | null;
  pubKeyB64url: string;
  sig: string;
  /** The key that held the entry so far, which hands it over by signing too. */
  oldPubKeyB64url?: string;
  oldSig?: string;
}

export interface DirectoryEntry {
  holderName: string;
  tolvikUid: string;
  accounts: JsonRecord[];
}

export async function publishDirectoryEntry(payload: DirectoryPayload): Promise<void> {
  const token = getToken();
  if (!token) throw new Error(`Set the ${SERVICE_NAME} ingest key in Settings first.`);
  const { pubKeyB64url, sig, oldPubKeyB64url, oldSig, connection_uid, bank_kind, ...entry } = payload;
  // A false value spreads to nothing. So without a valid connection_uid the body has neither
  // field, and a bank_kind alone is dropped; with a valid one, bank_kind joins it unless it is
  // null or empty.
  const connection = isConnectionUid(connection_uid) && { connection_uid, ...(bank_kind && { bank_kind }) };
  const headers = {
    ...JSON_HEADERS,
    authorization: `Bearer ${token}`,
    'X-Tolvik-Pubkey': pubKeyB64url,
    'X-Tolvik-Sig': sig,
    ...(oldPubKeyB64url && oldSig && { 'X-Tolvik-Old-Pubkey': oldPubKeyB64url, 'X-Tolvik-Old-Sig': oldSig }),
  };
  const body = JSON.stringify({ ...entry, ...connection });
  await withAbortAfter(UPLOAD_TIMEOUT_MS, async (signal) => {
    const response = await fetch(`${quendrillApiBase()}/directory`, { method: 'POST', headers, body, signal });
    // Read before the status is judged, because both refuseWebPage and the error message need the
    // text. The time limit covers this reading, too.
    const answer = await response.text();
    refuseWebPage(response, answer);
    if (!response.ok) throw new Error(`HTTP ${response.status} ${answer.slice(0, 300)}`.trim());
  });
}

/** The entry in an answer's data; null when it lists no account. */
export function directoryEntryOf(data: unknown, uid: string): DirectoryEntry | null {
  const { holder_name, tolvik_uid, accounts: listed } = record(data);
  const accounts = records(listed);
  if (accounts.length === 0) return null;
  // The accounts stay loose records that nobody has checked field by field. The uid that was asked
  // for fills in where the answer names none.
  return { holderName: text(holder_name) || UNNAMED_HOLDER, tolvikUid: text(tolvik_uid) || uid, accounts };
}

/** Null without an ingest key, and on any failure. */
export async function resolveDirectoryEntry(uid: string): Promise<DirectoryEntry | null> {
  const token = getToken();
  if (!token) return null;
  const url = `${quendrillApiBase()}/directory/${encodeURIComponent(uid.trim())}`;
  const answer = await http(url, { headers: { authorization: `Bearer ${token}` } }, UPLOAD_TIMEOUT_MS).catch(
    () => null,
  );
  // A failed request has become null by now, so a caller cannot tell an unreachable directory from
  // a company that lists no account.
  return answer && answer.status >= 200 && answer.status < 300 ? directoryEntryOf(answer.data, uid.trim()) : null;
}
