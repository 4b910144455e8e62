/** Federated tokens, one for each person, company and purpose. They are kept in memory only. */
import { AiAuthError, type AiAuthKind } from '#core/ai/errors';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { listAccess } from '#core/identity/access';
import { workingCompany } from '#core/identity/company-context';
import { type AiFederationInfo, aiFederationInfo, hasFeature, onFeaturesChanged } from '#core/identity/features';
import { currentPersonUid } from '#core/identity/session-store';
import { entityOf } from '#core/store/companies';
import { SingleFlights } from '#shared/async';
import { steadyNow } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { mint } from './mint';

/** A token is given up this long before it expires. */
const MARGIN_MS = 60 * SECOND_MS;
/** Many calls during an outage cost one try. */
const FAIL_MEMO_MS = 30 * SECOND_MS;

class TokenCache {
  readonly tokens = new Map<string, { token: string; until: number; ids: string }>();
  readonly mints = new SingleFlights<string, string>();
  readonly failures = new Map<string, { until: number; kind: AiAuthKind }>();
  lastCompany: string | null = null;
}

const state = perRun(() => ({ cache: new TokenCache() }));

function activeFederation(): AiFederationInfo | null {
  return hasFeature('ai_federation') ? aiFederationInfo() : null;
}

export function federationOn(): boolean {
  return activeFederation() !== null;
}

/** A mint still under way ends in the cache that it began with, so its token is forgotten too. */
function forgetAiTokens(): void {
  state().cache = new TokenCache();
}

export function installFederationWatch(): void {
  onFeaturesChanged((flags, previous) => {
    if (!previous.ai_federation || flags.ai_federation) return;
    forgetAiTokens();
    log.info('[ai] Tolvik turned Claude without a stored key off — the key path is used again');
  });
}

function companyFromGrants(): string | null {
  const active = listAccess().filter((grant) => grant.state === 'active');
  const usable = active.filter((grant) => grant.via === 'godmode' || grant.abilities.includes('docs.add'));
  const pool = (usable.length > 0 ? usable : active).map((grant) => grant.companyUid.toLowerCase());
  return pool.find((uid) => uid === state().cache.lastCompany) ?? pool[0] ?? null;
}

/** The company that a token is minted for: the one being worked on, else one of the person's. */
export function aiCompanyUid(): string | null {
  try {
    const mcId = workingCompany();
    return (mcId === null ? null : entityOf(mcId).uid) ?? companyFromGrants();
  } catch {
    return null;
  }
}

function idsOf({ issuer, organizationId, serviceAccountId, federationRuleId, workspaceId }: AiFederationInfo): string {
  return [issuer, organizationId, serviceAccountId, federationRuleId, workspaceId].join('|');
}

/** `rejected` is a token that the vendor has just refused: it is replaced, whatever failed a moment ago. */
export async function aiBearer(companyUid: string, purpose: string, rejected?: string): Promise<string> {
  const federation = activeFederation();
  if (!federation) throw new AiAuthError('off');
  const { cache } = state();
  const uid = companyUid.toLowerCase();
  const key = `${currentPersonUid()}|${uid}|${purpose}`;
  const ids = idsOf(federation);

  const kept = cache.tokens.get(key);
  if (kept?.ids === ids && kept.token !== rejected && steadyNow() < kept.until) return kept.token;
  cache.tokens.delete(key);

  const failure = cache.failures.get(key);
  if (!rejected && failure && steadyNow() < failure.until) throw new AiAuthError(failure.kind);

  return cache.mints.run(key, async () => {
    try {
      const { token, lifetimeSeconds } = await mint(uid, purpose, federation);
      const usableMs = lifetimeSeconds * SECOND_MS - MARGIN_MS;
      if (usableMs > 0) cache.tokens.set(key, { token, until: steadyNow() + usableMs, ids });
      cache.failures.delete(key);
      cache.lastCompany = uid;
      return token;
    } catch (error) {
      // A sign-in must take effect at the very next call.
      if (error instanceof AiAuthError && error.kind !== 'sign-in') {
        cache.failures.set(key, { until: steadyNow() + FAIL_MEMO_MS, kind: error.kind });
      }
      throw error;
    }
  });
}
