/** The AI's federated sign-in: the network service gives a pass, its issuer an assertion, the vendor a token. */
import { Hono } from 'hono';
import type { StandInContext } from '#sandbox/frame/stand-in';
import { randomToken } from '#sandbox/network/crypto';
import type { Network } from '#sandbox/network/network';
import { refuse, requiredText } from '#sandbox/network/refusals';
import { MAKER_DOMAIN } from '#shared/addresses';
import { now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { LABELS } from '#shared/labels';
import { record, text } from '#shared/values';

/**
 * Plays three parties of a sign-in in which each step trades one short-lived secret for the next:
 * a pass for an assertion, an assertion for a token. They share one state object, whose three maps
 * hold the claim behind each secret. The company and purpose given for the pass travel unchanged
 * to the token, while each step sets its own expiry.
 */
export const ISSUER_HOST = `ai-issuer.${MAKER_DOMAIN}`;
const ISSUER_URL = `https://${ISSUER_HOST}`;
const JWT_BEARER_GRANT = 'urn:ietf:params:oauth:grant-type:jwt-bearer';
const HOP_LIFETIME_MS = 2 * MINUTE_MS;

const FEDERATION_IDS = {
  organization_id: 'org-sandbox',
  service_account_id: 'svac_sandbox',
  federation_rule_id: 'fdrl_sandbox',
  workspace_id: 'wrkspc_sandbox',
};

/** For whom a pass, an assertion or a token was made. */
interface Claim {
  company: string;
  purpose: string;
  /**
   * Milliseconds on the clock of now(); at this exact moment the claim has already expired.
   */
  until: number;
}

/** Shared by the three parties, in place of the signatures that they would check. */
export function federationState(keep: StandInContext['keep']) {
  return keep('model.federation', () => ({
    passes: new Map<string, Claim>(),
    assertions: new Map<string, Claim>(),
    tokens: new Map<string, Claim>(),
    tokenLifetimeSeconds: 600,
    assertionUrl: `${ISSUER_URL}/v1/assertion`,
  }));
}

export type Federation = ReturnType<typeof federationState>;

/**
 * A missing or malformed header gives an empty string, which matches no claim, since issued
 * secrets contain at least their two dots.
 */
export function bearerOf(authorization: string | undefined): string {
  return /^Bearer (\S+)$/.exec(authorization ?? '')?.[1] ?? '';
}

export function validClaim(claims: Map<string, Claim>, secret: string): Claim | null {
  const claim = claims.get(secret);
  return claim && now() < claim.until ? claim : null;
}

function issue(claims: Map<string, Claim>, prefix: string, claim: Omit<Claim, 'until'>, lifetimeMs: number): string {
  // Each issue first sweeps out expired claims, so secrets that nobody used do not pile up in the
  // map.
  for (const [secret, { until }] of claims) if (until <= now()) claims.delete(secret);
  const secret = `${prefix}.${randomToken()}.${randomToken()}`;
  // The new expiry must come after the spread: the later steps pass in a whole claim, whose old
  // expiry would otherwise win.
  claims.set(secret, { ...claim, until: now() + lifetimeMs });
  return secret;
}

/** The network service's share. */
export function aiPassRoutes(network: Network): Federation {
  const federation = federationState(network.keep);
  network.features.add('ai_federation').add('ai_read');
  network.meParts.push({ top: () => ({ ai_federation: { issuer: ISSUER_URL, ...FEDERATION_IDS } }) });
  network.personRoute('POST', 'ai/pass', (call) => {
    // Looked up on each call, so taking the feature out of the set later switches the route off
    // without removing it.
    if (!network.features.has('ai_federation')) refuse(404, 2241, 'AI without a key is switched off.');
    const company = requiredText(call.body, 'company_uid');
    const purpose = requiredText(call.body, 'purpose');
    if (!network.grantsOf(call).some((grant) => grant.company.uid === company)) {
      refuse(403, 2240, 'You may not use the AI for this company.');
    }
    return {
      pass: issue(federation.passes, LABELS.aiPass, { company, purpose }, HOP_LIFETIME_MS),
      issuer: { assertion_url: federation.assertionUrl },
    };
  });
  return federation;
}

export function issuerStandIn({ keep }: StandInContext) {
  const federation = federationState(keep);
  const routes = new Hono().post('/v1/assertion', (c) => {
    const pass = bearerOf(c.req.header('authorization'));
    const claim = validClaim(federation.passes, pass);
    if (!claim) return c.json({ error: 'invalid_pass' }, 401);
    // Spent before the assertion is made, so a pass works once and a second try gets the 401.
    federation.passes.delete(pass);
    return c.json({ assertion: issue(federation.assertions, 'assertion', claim, HOP_LIFETIME_MS) });
  });
  return { hosts: [ISSUER_HOST], routes, handle: federation };
}

/** The vendor's share. An assertion buys one token. */
export function exchangeAssertion(federation: Federation, request: unknown): Response {
  const body = record(request);
  if (body.grant_type !== JWT_BEARER_GRANT) return Response.json({ error: 'unsupported_grant_type' }, { status: 400 });
  const claim = validClaim(federation.assertions, text(body.assertion));
  // All four ids must match exactly. A refusal here leaves the assertion unspent, so a corrected
  // request can still use it until it expires.
  if (!claim || Object.entries(FEDERATION_IDS).some(([name, id]) => body[name] !== id)) {
    return Response.json({ error: 'invalid_grant' }, { status: 400 });
  }
  federation.assertions.delete(text(body.assertion));
  // Read at each exchange, so a change to the shared state affects later tokens only. The default
  // of 600 seconds becomes 600,000 milliseconds for the claim, and stays 600 in the answer.
  const lifetime = federation.tokenLifetimeSeconds;
  const token = issue(federation.tokens, 'token', claim, lifetime * SECOND_MS);
  return Response.json({ access_token: token, token_type: 'Bearer', expires_in: lifetime });
}
