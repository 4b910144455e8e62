/** A table row as other devices get it. */
import { type JsonRecord, jsonOrText, parseJson, textOrNull } from '#shared/values';

/** The columns of a payment that the log does not carry. */
export const PAY_OMIT = [
  'managed_client_id',
  'document_path',
  'approval_json',
  'bank_checked_at',
  'bill_id',
  'own_transfer_id',
  'beneficiary_address',
  'beneficiary_city',
  'beneficiary_zip',
] as const;

/** Columns of later releases. Leaving them out while empty keeps an older row's body, and so its revision, unchanged. */
const LEFT_OUT_WHEN_NULL = ['bank_ref', 'bank_state'];

export function sharedColumns(row: JsonRecord, omit: readonly string[]): JsonRecord {
  const body: JsonRecord = {};
  for (const [column, value] of Object.entries(row)) {
    if (column === 'managed_client_id' || omit.includes(column)) continue;
    if (value === null && LEFT_OUT_WHEN_NULL.includes(column)) continue;
    if (column === 'approval_request_json') {
      const request = parseJson(textOrNull(value));
      if (request !== null) body.approval_request = request;
    } else {
      body[column] = column.endsWith('_json') && typeof value === 'string' ? jsonOrText(value) : value;
    }
  }
  return body;
}
