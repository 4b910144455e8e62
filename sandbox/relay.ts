/** The maker's fixed-address relay. It opens a tunnel to Revolut for whoever shows a pass of the network service. */
import { Hono } from 'hono';
import { RELAY_HOST, REVOLUT_ADDRESSES } from '#shared/addresses';
import type { StandIn } from './frame/stand-in';

interface RelayHandle {
  isDown: boolean;
  /** The status of each CONNECT so far. */
  connects: number[];
}

/** `environmentOf` answers what a pass is good for; null for one that is not valid now. */
export function relayStandIn(
  environmentOf: (pass: string) => keyof typeof REVOLUT_ADDRESSES | null,
): StandIn<RelayHandle> {
  const handle: RelayHandle = { isDown: false, connects: [] };

  function statusFor(target: string, authorization: string): number {
    if (handle.isDown) return 503;
    const environment = environmentOf(/^Bearer (.+)$/.exec(authorization)?.[1] ?? '');
    if (!environment) return 407;
    return target === `${new URL(REVOLUT_ADDRESSES[environment].api).hostname}:443` ? 200 : 403;
  }

  function admitTunnel(target: string, authorization: string): number {
    const status = statusFor(target, authorization);
    handle.connects.push(status);
    return status;
  }

  return { hosts: [RELAY_HOST], routes: new Hono(), handle, admitTunnel };
}
