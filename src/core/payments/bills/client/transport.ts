/** The person-signed calls that bills and payment requests share. */
import { log } from '#core/base/log';
import { personRequest } from '#core/network/client';
import { uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { NeedsSignIn } from '#core/network/errors';
import { SERVICE_NAME } from '#shared/addresses';
import { billCodeSentence } from '#shared/bills/words';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import type { PaymentDraft } from '#shared/payment-draft';
import { isRecord, type JsonRecord, record } from '#shared/values';

const TIMEOUT_MS = 30 * SECOND_MS;

export interface Failure {
  ok: false;
  code: number | null;
  error: string;
  /** The feature is off for the company. */
  off?: true;
  /** No answer came. */
  offline?: true;
  /** The bill that the refusal names: for a duplicate file, the one that holds it. */
  bill?: string;
  details?: JsonRecord;
  /** It seems to be paid. Whoever pays it all the same sends this back. */
  told?: string[];
  /** Whoever pays was told of it as they approved the bill, and so isn't asked again. */
  isAnswered?: boolean;
  /** The payment of what is still owed of it: a part, or the whole when the money came back. */
  rest?: PaymentDraft;
  /** The same where what was paid may be a part of it. Its sum is 0 where only the person can tell what is left. */
  part?: PaymentDraft;
  cameBack?: true;
  /** The owner said no to a payment of it, so `rest` is put before them. */
  isDeclined?: true;
}

export type Result<Data> = ({ ok: true } & Data) | Failure;

export interface ServiceCall {
  method: 'GET' | 'POST';
  /** What follows the company's address, query included. */
  path: string;
  payload?: unknown;
  timeoutMs?: number;
}

export interface ServiceAnswer {
  status: number;
  code: number | null;
  message: string;
  json: unknown;
  data: JsonRecord;
}

export function failed(error: string, code: number | null = null): Failure {
  return { ok: false, code, error };
}

export function unreadable(): Failure {
  return failed(`${SERVICE_NAME} answered something this app does not read`);
}

/** Succeeds whenever the service answered, whatever it said. `tag` begins the log line when it did not. */
export async function callService(mcId: number, tag: string, call: ServiceCall): Promise<Result<ServiceAnswer>> {
  const { method, path, payload, timeoutMs = TIMEOUT_MS } = call;
  const uid = uidOf(mcId);
  if (!uid) return failed('This company has no Tolvik UID yet');
  try {
    const url = companyUrl(uid, path);
    const { status, code, message, body } = await personRequest(method, url, uid, payload, { timeoutMs });
    if (status === 0) throw new Error(message);
    const data = record(isRecord(body) && 'data' in body ? body.data : body);
    return { ok: true, status, code, message, json: body, data };
  } catch (error) {
    log.info(`${tag} mc=${mcId} ${method} ${path.split('?')[0]}: ${errorText(error, 120)}`);
    return { ...failed(billCodeSentence(null, error instanceof NeedsSignIn ? 401 : 0)), offline: true };
  }
}
