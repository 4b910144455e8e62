/** Hands keys made on this Mac to the network service, so that every Mac of the company receives them. */
import { denyReason, personModeFor } from '#core/identity/access';
import { hasFeature } from '#core/identity/features';
import type { Answer } from '#core/network/client';
import { signedCall } from '#core/network/company-calls';
import { isCredentialGap } from '#core/network/errors';
import { primaryOf } from '#core/store/companies';
import { ensureConnectionUid } from '#core/store/companies/connections';
import { get } from '#core/store/managed-clients';
import { REVOLUT_REDIRECT_URI, SERVICE_NAME } from '#shared/addresses';
import { isKeyOf } from '#shared/values';
import type { RevolutSecrets } from '../secrets';

/**
 * A longer label is cut, not refused: one of 200 characters is sent as its first 191.
 */
const LONGEST_LABEL = 191;
const LONGEST_QUOTE = 160;

const CODES = { cannotStore: 2110, notAccepted: 2271, wrongCertificate: 2273 } as const;
/**
 * Both ends are included. 2094 and 2095 fall inside the range but have their own texts in
 * REFUSALS, which is looked up first.
 */
const SIGN_IN_CODES = { first: 2090, last: 2097 } as const;

const ROLE =
  'Your role in this company does not let you set up its bank. Ask a manager to switch it on, or ask Tolvik.';

const REFUSALS = {
  2094: `You are not a member of this company on ${SERVICE_NAME}, so its bank cannot be set up from here.`,
  2095: ROLE,
  2270: ROLE,
  2272: `This bank connection belongs to another bank or company on ${SERVICE_NAME}. Close this and add the bank again.`,
  2273: 'The certificate is not the one made for this key. Start again from the first step — Revolut needs the new certificate.',
} as const;

/** "older" is a network service that does not have the route. */
export type MacOnlyWhy = 'cannot-store' | 'older';

/**
 * "mac-only" lets the set-up go on with the keys here, while "refused" stops it with a text for
 * the person.
 */
type SelfOutcome =
  { kind: 'stored' } | { kind: 'mac-only'; why: MacOnlyWhy } | { kind: 'refused'; text: string; startAgain: boolean };

/**
 * Asks about the company's primary client, not the bank's own id. The feature, the person mode and
 * the right to hold a bank must all be there, or keepKeys makes no call.
 */
export function keptByNetwork(mcId: number): boolean {
  const primaryId = primaryOf(mcId);
  return hasFeature('revolut_self_setup') && personModeFor(primaryId) && denyReason(primaryId, 'bank.hold') === null;
}

/** A call that got no answer has status 0, or 401 when nobody is signed in. */
export function selfSetUp(mcId: number, { environment, paymentsMode, revolut }: RevolutSecrets): Promise<Answer> {
  const path = `secrets/revolut/${encodeURIComponent(ensureConnectionUid(mcId) ?? '')}/self`;
  // A rejected call is turned into an answer as well, so selfOutcome can sort every result in one
  // place.
  return signedCall(primaryOf(mcId), 'POST', 'secrets', path, {
    client_id: revolut.clientId,
    private_key_pem: revolut.privateKeyPem,
    certificate_pem: revolut.certificatePem,
    redirect_uri: revolut.redirectUri || REVOLUT_REDIRECT_URI,
    issuer: revolut.issuer,
    environment,
    payments: paymentsMode,
    label: get(mcId)?.label.slice(0, LONGEST_LABEL),
  }).catch((error) => ({ status: isCredentialGap(error) ? 401 : 0, code: null, message: '', data: null }));
}

/**
 * Goes from the most exact reason to the least: 2094 gets its own text, 2092 asks for a new
 * sign-in, and status 0 without a code gets the general text that invites another try.
 */
function refusalText({ status, code, message }: Answer): string {
  if (isKeyOf(code, REFUSALS)) return REFUSALS[code];
  if (code === CODES.notAccepted) {
    return `Tolvik did not accept what was entered${message ? `: ${message.slice(0, LONGEST_QUOTE)}` : '.'}`;
  }
  const isSignInCode = code !== null && code >= SIGN_IN_CODES.first && code <= SIGN_IN_CODES.last;
  return status === 401 || isSignInCode
    ? `Sign in to ${SERVICE_NAME} again, then press Authorise.`
    : 'Tolvik could not keep the keys just now. Nothing was lost — press Authorise to try again.';
}

/**
 * Only status 200 counts as stored. A 503 or 404 keeps the set-up going on this Mac, whereas a 500
 * is a refusal.
 */
export function selfOutcome(answer: Answer): SelfOutcome {
  const { status, code } = answer;
  if (status === 200) return { kind: 'stored' };
  // The code decides here even when the status is not 503.
  if (code === CODES.cannotStore || status === 503) return { kind: 'mac-only', why: 'cannot-store' };
  if (status === 404 || status === 405) return { kind: 'mac-only', why: 'older' };
  return { kind: 'refused', text: refusalText(answer), startAgain: code === CODES.wrongCertificate };
}
