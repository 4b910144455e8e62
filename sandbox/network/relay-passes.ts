/** Passes for the fixed-address relay. Its switch, `revolut_relay`, is off until a test adds it. */
import { RELAY_HOST } from '#shared/addresses';
import { SECOND_MS } from '#shared/days';
import { LABELS } from '#shared/labels';
import { oneOf } from '#shared/values';
import { randomToken } from './crypto';
import type { Network } from './network';
import { refuse, requiredText } from './refusals';

const PASS_LIFE_SECONDS = 300;
const ENVIRONMENTS = ['production', 'sandbox'] as const;

interface IssuedPass {
  env: (typeof ENVIRONMENTS)[number];
  expiresAt: number;
}

export function relayPassRoutes(network: Network) {
  const issued = network.keep('network.relayPasses', () => new Map<string, IssuedPass>());
  const relay = { url: `https://${RELAY_HOST}`, ipv4: '203.0.113.24' };
  network.meParts.push({ top: () => ({ relay }) });

  network.personRoute('POST', 'relay/pass', (call) => {
    // The company_uid is read before the switch is tested, so a request without one gets 422 even
    // while the relay is off.
    const { company } = network.inCompany(call, requiredText(call.body, 'company_uid'), 'bank.hold');
    if (!network.features.has('revolut_relay')) refuse(403, 2230, 'The relay is not on.');
    const env = oneOf(call.body.env, ENVIRONMENTS) ?? refuse(422, null, 'The environment is not known.');
    // Kept in milliseconds here, while the claims carry whole seconds, rounded down: issued at
    // 1,000,500 ms, a pass ends at 1,300,500 ms and its `exp` is 1300.
    const expiresAt = network.now() + PASS_LIFE_SECONDS * SECOND_MS;
    const claims = { company: company.uid, env, exp: Math.floor(expiresAt / SECOND_MS) };
    // The random last part keeps two passes with equal claims apart, since the whole text is the
    // key in `issued`.
    const pass = [LABELS.relayPass, Buffer.from(JSON.stringify(claims)).toString('base64url'), randomToken()].join('.');
    issued.set(pass, { env, expiresAt });
    return { pass, expires_in: PASS_LIFE_SECONDS, relay };
  });

  // Looks the pass up whole and does not read its claims. An unknown pass and an expired one both
  // give null; at the very millisecond of `expiresAt` it has expired.
  function environmentOf(pass: string): IssuedPass['env'] | null {
    const known = issued.get(pass);
    return known && known.expiresAt > network.now() ? known.env : null;
  }

  return { issued, ipv4: relay.ipv4, environmentOf };
}
