/** The bank portal, at the maker's address and at the partner's. Each address has its own customers. */
import { Hono } from 'hono';
import type { StandIn, StandInContext } from '#sandbox/frame/stand-in';
import { MAKER_PORTAL_HOST, PARTNER_PORTAL_HOST } from '#shared/addresses';
import { accountRoutes } from './accounts';
import type { Api } from './api';
import { attachmentRoutes } from './attachments';
import { cardRoutes } from './cards';
import { addHolder, Holder } from './holder';
import { loginPage } from './login-page';
import type { NewHolder, PortalState } from './records';
import { sessionRoutes } from './sessions';
import { transferRoutes } from './transfers';

/**
 * Lets the caller steer the portal from outside, without HTTP. The holder methods work on the kept
 * portal state; `failWith` and `recover` only switch an outage on and off.
 */
export interface PortalHandle {
  addHolder(holder: NewHolder): Holder;
  holder(username: string): Holder;
  /** Answers every API request with this status until `recover`. */
  failWith(status: number, retryAfter?: string): void;
  recover(): void;
}

/**
 * Accounts and ids live in the state from `context.keep`, whose counter starts at 100000. The
 * outage is a local variable, so a newly built portal starts without one.
 */
export function portalStandIn(context: StandInContext): StandIn<PortalHandle> {
  const portal = context.keep<PortalState>('portal', () => ({ lastId: 100_000, holders: [] }));
  let outage: ResponseInit | null = null;

  const api: Api = new Hono();
  // Added before the other API handlers, so an outage answers even a login. The login page at `/`
  // is outside this API and stays up.
  api.use(async (_request, next) => (outage ? Response.json({}, outage) : next()));
  sessionRoutes(api, portal);
  accountRoutes(api);
  cardRoutes(api);
  transferRoutes(api);
  attachmentRoutes(api);

  // Hono copies the routes that exist at this moment, so everything must be added to `api` before
  // it is mounted.
  const routes = new Hono().route('/api/client', api);
  routes.get('/', ({ req, html }) =>
    html(loginPage(req.url.includes(PARTNER_PORTAL_HOST) ? 'Corvane Money' : 'Tolvik')),
  );

  const handle: PortalHandle = {
    addHolder: (holder) => addHolder(portal, holder),
    // Searches by username alone, across both addresses; the first match wins.
    holder(username) {
      const state = portal.holders.find((holder) => holder.username === username);
      if (!state) throw new Error(`The portal has no holder ${username}.`);
      return new Holder(portal, state);
    },
    failWith(status, retryAfter) {
      outage = { status, headers: retryAfter ? { 'Retry-After': retryAfter } : {} };
    },
    recover() {
      outage = null;
    },
  };
  return { hosts: [MAKER_PORTAL_HOST, PARTNER_PORTAL_HOST], routes, handle };
}
