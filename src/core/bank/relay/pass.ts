/** The short-lived passes with which the network service lets a company open tunnels. A pass is never logged. */
import { log } from '#core/base/log';
import { personCall, statusWords } from '#core/network/client';
import { personUrl } from '#core/network/endpoint';
import { isCredentialGap } from '#core/network/errors';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { LABELS } from '#shared/labels';
import { type JsonRecord, numberOr, numberOrNull, parseJson, record, text } from '#shared/values';
import type { BankEnvironment } from '../records';
import { relayFailure } from './errors';

/**
 * Taken off the stated expiry so that a tunnel is not asked for with a pass about to run out. A
 * pass that lives 60 seconds or less is past its `until` on arrival: it serves the call that
 * fetched it, and the next tunnel fetches another.
 */
const PASS_MARGIN_MS = 60 * SECOND_MS;
const NOT_ALLOWED_CODE = 2230;
const PASS_SHAPE = /^([^.]{4})\.([\w-]+)\.[\w-]+$/;
const IPV4_SHAPE = /^\d{1,3}(\.\d{1,3}){3}$/;

export interface RelayPass {
  pass: string;
  /** When another should be fetched. */
  until: number;
  /** The relay's public address, when the answer named it. */
  ipv4: string | null;
}

/**
 * Takes the first lifetime it can read: seconds from now, then a date, then the `exp` inside the
 * pass, which counts in seconds. With none of them the answer is now, so the pass is never served
 * from the cache.
 */
function expiryOf(data: JsonRecord, payload: string): number {
  const seconds = numberOr(data.expires_in, 0);
  if (seconds > 0) return now() + seconds * SECOND_MS;
  const stated = Date.parse(text(data.expires_at));
  if (!Number.isNaN(stated)) return stated;
  const exp = numberOrNull(record(parseJson(Buffer.from(payload, 'base64url').toString())).exp);
  return exp === null ? now() : exp * SECOND_MS;
}

function parsePass(data: JsonRecord): RelayPass | null {
  // Index 0 of a match is the whole text, so `pass` is the full string, while `tag` and `payload`
  // are its first two parts. Without a match all three are undefined.
  const [pass, tag, payload] = PASS_SHAPE.exec(text(data.pass)) ?? [];
  if (!pass || !payload || tag !== LABELS.relayPass) return null;
  const ipv4 = text(record(data.relay).ipv4);
  // An `expires_in` of 600 gives an `until` 540 seconds from now. A null `ipv4` makes the route
  // keep the address it knew before.
  return { pass, until: expiryOf(data, payload) - PASS_MARGIN_MS, ipv4: IPV4_SHAPE.test(ipv4) ? ipv4 : null };
}

export async function fetchPass(companyUid: string, env: BankEnvironment): Promise<RelayPass> {
  // Returns `never`, so it can stand as the last operand of `??` and in both arms of a
  // conditional.
  function fail(code: Parameters<typeof relayFailure>[0], why: string): never {
    log.warn(`[revolut] relay pass ${env}: ${why}`);
    throw relayFailure(code);
  }

  const body = { company_uid: companyUid, env };
  const answer = await personCall('POST', personUrl('relay/pass'), companyUid, body).catch((error) =>
    isCredentialGap(error)
      ? fail('RELAY_SIGN_IN', 'no sign-in on this computer')
      : fail('RELAY_UNREACHABLE', `${SERVICE_NAME} did not answer (${errorText(error, 80)})`),
  );
  if (answer.status === 200) {
    return parsePass(record(answer.data)) ?? fail('RELAY_UNREACHABLE', 'an answer without a pass');
  }
  const said = statusWords(answer);
  // Checked before the 401, so an answer with this code counts as a refusal even when its status
  // is 401.
  if (answer.status === 403 || answer.code === NOT_ALLOWED_CODE) fail('RELAY_REFUSED', `not allowed (${said})`);
  if (answer.status === 401) fail('RELAY_SIGN_IN', `sign in again (${said})`);
  return fail('RELAY_UNREACHABLE', said);
}
