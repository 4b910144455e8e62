/**
 * Revolut can limit a business's API to listed addresses, and a desktop has no fixed one. While the network service
 * says so, Revolut's requests leave through the maker's relay.
 */
import { onStop, perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { hasFeature, onFeaturesChanged, relayInfo } from '#core/identity/features';
import { uidOf } from '#core/network/company-calls';
import { RELAY_IPV4 } from '#shared/addresses';
import { singleFlight } from '#shared/async';
import { now } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import type { ApiAnswer } from '../api-connector/http';
import { WebbankError } from '../errors';
import type { BankEnvironment } from '../records';
import { causeOf, RelayError, relayFailure } from './errors';
import { fetchPass, type RelayPass } from './pass';
import { type RelayInit, type RelayRoute, relayHttp } from './request';
import { TunnelAgent } from './tunnel';

const state = perRun(() => ({
  /** By company and environment, which never share a pass or a tunnel. */
  routes: new Map<string, RelayRoute>(),
  /** As the last pass named it. */
  ipv4: null as string | null,
}));

export function relayOn(): boolean {
  return hasFeature('revolut_relay');
}

export function relayIpv4(): string {
  return state().ipv4 ?? relayInfo()?.ipv4 ?? RELAY_IPV4;
}

function newRoute(companyUid: string, environment: BankEnvironment): RelayRoute {
  let cached: RelayPass | null = null;
  const renew = singleFlight(async () => {
    cached = await fetchPass(companyUid, environment);
    state().ipv4 = cached.ipv4 ?? state().ipv4;
    return cached.pass;
  });
  const relayPass = async () => (cached && cached.until > now() ? cached.pass : renew());
  return {
    agent: new TunnelAgent(relayPass),
    dropPass() {
      cached = null;
    },
  };
}

function forgetRelayPasses(): void {
  for (const { agent } of state().routes.values()) agent.destroy();
  state().routes.clear();
  state().ipv4 = null;
}

export function installRelayWatch(): void {
  const { routes } = state();
  onStop(() => {
    for (const { agent } of routes.values()) agent.destroy();
  });
  onFeaturesChanged((flags, previous) => {
    if (!previous.revolut_relay || flags.revolut_relay) return;
    forgetRelayPasses();
    log.info('[revolut] Tolvik turned its fixed address off — Revolut is reached directly again');
  });
}

function detailOf(error: unknown): string {
  if (!(error instanceof RelayError)) return causeOf(error);
  return error.kind === 'pass' ? 'a new pass was refused too' : error.detail;
}

/** Any answer of the bank is a result. Everything else fails with one of the relay's three bank errors. */
export async function sendViaRelay(
  mcId: number,
  environment: BankEnvironment,
  url: string,
  init: RelayInit,
): Promise<ApiAnswer> {
  const companyUid = uidOf(mcId)?.toLowerCase();
  if (!companyUid) {
    log.warn(`[revolut] mc=${mcId} relay: this account has no Tolvik UID — no pass`);
    throw relayFailure('RELAY_REFUSED');
  }
  const route = getOrCreate(state().routes, `${companyUid}|${environment}`, () => newRoute(companyUid, environment));
  try {
    return await relayHttp(url, init, route);
  } catch (error) {
    if (error instanceof WebbankError) throw error;
    log.warn(`[revolut] mc=${mcId} relay: ${detailOf(error)}`);
    throw relayFailure('RELAY_UNREACHABLE');
  }
}
