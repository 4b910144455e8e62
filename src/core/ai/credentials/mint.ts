/**
 * Mints a short-lived token in three hops: a pass from the network service, an assertion from its issuer, and the
 * token from the vendor. None of the three is ever logged.
 */
import { AiAuthError, type AiAuthKind } from '#core/ai/errors';
import { API_VERSION, TOKEN_URL } from '#core/ai/vendor';
import { log } from '#core/base/log';
import { jsonAnswer } from '#core/base/stray-page';
import type { AiFederationInfo } from '#core/identity/features';
import { type Answer, personCall } from '#core/network/client';
import { personUrl } from '#core/network/endpoint';
import { isCredentialGap } from '#core/network/errors';
import { withAbortAfter } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { LABELS } from '#shared/labels';
import { type JsonRecord, record, textOrNull } from '#shared/values';

/**
 * Applies to each hop by itself, so the assertion and the token together may take up to 40
 * seconds.
 */
const HOP_TIMEOUT_MS = 20 * SECOND_MS;
/**
 * Used when the vendor gives no usable lifetime. `aiBearer` takes its margin of a minute off, so
 * such a token is kept for 240 seconds.
 */
const FALLBACK_LIFETIME_S = 300;
const JWT_BEARER_GRANT = 'urn:ietf:params:oauth:grant-type:jwt-bearer';
/**
 * Anchored at both ends and limited to word characters, hyphens and dots after the label, so that
 * no space or line break can get into the authorization header.
 */
const PASS_SHAPE = new RegExp(`^${LABELS.aiPass}\\.[\\w-]+\\.[\\w-]+$`);

/** The first rule with the answer's status or code decides. */
const PASS_REFUSALS: { kind: AiAuthKind; statuses: number[]; codes: number[] }[] = [
  { kind: 'not-allowed', statuses: [403, 422], codes: [2240, 2242] },
  { kind: 'off', statuses: [404], codes: [2241] },
  { kind: 'busy', statuses: [429], codes: [2243] },
  { kind: 'sign-in', statuses: [401], codes: [] },
];

interface Pass {
  pass: string;
  assertionUrl: string | null;
}

interface HopAnswer {
  status: number;
  body: JsonRecord;
}

/**
 * Never returns, which lets callers use it as an expression. The line goes to the log, so it may
 * hold statuses and purposes but no pass, assertion or token.
 */
function refuse(kind: AiAuthKind, line: string): never {
  log.warn(`[ai] ${line}`);
  throw new AiAuthError(kind);
}

/**
 * The order of the rules matters: 403 with code 2241 is 'not-allowed', because the first rule
 * matches the status. A missing code becomes 0, which no rule lists. Without a rule, a 5xx or a
 * 200 without a pass is blamed on the issuer, and anything else, such as 409, on the network.
 */
function passRefusalKind({ status, code }: Answer): AiAuthKind {
  const rule = PASS_REFUSALS.find(({ statuses, codes }) => statuses.includes(status) || codes.includes(code ?? 0));
  return rule?.kind ?? (status >= 500 || status === 200 ? 'issuer' : 'network');
}

async function getPass(uid: string, purpose: string): Promise<Pass> {
  // Both kinds of rejection end in `refuse`, so below this an answer with a status is certain.
  const answer = await personCall('POST', personUrl('ai/pass'), null, { company_uid: uid, purpose }).catch((error) =>
    isCredentialGap(error)
      ? refuse('sign-in', `pass ${purpose}: no sign-in on this computer`)
      : refuse('network', `pass ${purpose}: Tolvik did not answer`),
  );
  const { pass, issuer } = record(answer.data);
  if (answer.status === 200 && typeof pass === 'string' && PASS_SHAPE.test(pass)) {
    return { pass, assertionUrl: textOrNull(record(issuer).assertion_url) };
  }
  const code = answer.code === null ? '' : ` ${answer.code}`;
  const what = answer.status === 200 ? 'an answer without a pass' : `HTTP ${answer.status}${code}`;
  return refuse(passRefusalKind(answer), `pass ${purpose}: ${what}`);
}

/** No answer is status 0. */
async function hop(url: string, headers: Record<string, string>, body: JsonRecord): Promise<HopAnswer> {
  const request = {
    method: 'POST',
    headers: { ...headers, 'content-type': 'application/json' },
    body: JSON.stringify(body),
  };
  try {
    // The body is read inside the time limit too, so an answer that starts but never ends is also
    // given up.
    return await withAbortAfter(HOP_TIMEOUT_MS, async (signal) => {
      const response = await fetch(url, { ...request, signal });
      return { status: response.status, body: record(jsonAnswer(response.status, await response.text())) };
    });
  } catch {
    // Whatever throws above, a timeout included, becomes status 0, which `hopKind` turns into
    // 'network'.
    return { status: 0, body: {} };
  }
}

/**
 * A 401 here is 'issuer' and not 'sign-in', because it refuses the pass or the assertion, not the
 * person's session. A 200 without the expected member ends here as well.
 */
function hopKind(status: number): AiAuthKind {
  if (status === 0) return 'network';
  return status === 429 ? 'busy' : 'issuer';
}

/** Only a plain error word is logged: free text could echo the secret that was sent. */
function reasonOf({ error }: JsonRecord): string {
  // The error may be a word itself or an object with a `type`: both "invalid_grant" and a type of
  // "invalid_grant" give " (invalid_grant)".
  const word = textOrNull(error) ?? textOrNull(record(error).type) ?? '';
  return /^[a-z_]{1,40}$/.test(word) ? ` (${word})` : '';
}

function requireSecret({ status, body }: HopAnswer, member: string, who: string): string {
  // An empty string is refused like a missing member.
  const secret = status === 200 && textOrNull(body[member]);
  if (secret) return secret;
  return refuse(hopKind(status), `${who} answered ${status === 0 ? 'nothing' : `HTTP ${status}`}${reasonOf(body)}`);
}

async function getAssertion({ pass, assertionUrl }: Pass, purpose: string, issuer: string): Promise<string> {
  // `URL.parse` gives null for a malformed address instead of throwing, and the check below then
  // refuses it. A missing address falls back to the issuer's own.
  const url = URL.parse(assertionUrl || `${issuer}/v1/assertion`);
  // The pass goes to this address, so it must be https and of the configured issuer. `origin` has
  // no path or trailing slash, so the configured issuer must be written that way too. It also
  // leaves out a user name and password, hence the separate checks.
  if (url?.protocol !== 'https:' || url.origin !== issuer || url.username || url.password) {
    refuse('issuer', `assertion ${purpose}: the pass named an issuer other than Tolvik's own — not used`);
  }
  const answer = await hop(url.href, { authorization: `Bearer ${pass}` }, {});
  return requireSecret(answer, 'assertion', `assertion ${purpose}: the issuer`);
}

export async function mint(
  uid: string,
  purpose: string,
  federation: AiFederationInfo,
): Promise<{ token: string; lifetimeSeconds: number }> {
  // The pass is fetched first, then traded for the assertion, and a refusal at either hop throws
  // before the vendor is called. Nothing is kept here: caching and sharing are up to `aiBearer`.
  const exchange = {
    grant_type: JWT_BEARER_GRANT,
    assertion: await getAssertion(await getPass(uid, purpose), purpose, federation.issuer),
    federation_rule_id: federation.federationRuleId,
    organization_id: federation.organizationId,
    service_account_id: federation.serviceAccountId,
    workspace_id: federation.workspaceId,
  };
  const answer = await hop(TOKEN_URL, { 'anthropic-version': API_VERSION }, exchange);
  const token = requireSecret(answer, 'access_token', `token ${purpose}: Anthropic's exchange`);
  const given = answer.body.expires_in;
  // A lifetime given as text, zero or a negative number falls back to the default, so that the
  // caller's expiry sum stays a real number.
  const isUsable = typeof given === 'number' && Number.isFinite(given) && given > 0;
  return { token, lifetimeSeconds: isUsable ? given : FALLBACK_LIFETIME_S };
}
