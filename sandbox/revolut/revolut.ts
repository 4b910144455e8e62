/** Revolut Business: its API, the settings page that takes a certificate, and the consent page. */
import { Hono } from 'hono';
import type { StandInContext } from '#sandbox/frame/stand-in';
import { REVOLUT_ADDRESSES, REVOLUT_SETTINGS_URL } from '#shared/addresses';
import { now } from '#shared/clock';
import { type JsonRecord, text } from '#shared/values';
import { apiRoutes } from './api';
import { Business } from './business';
import { certificatePage, clientIdPage, consentPage, noticePage } from './pages';
import { type BusinessState, refuse } from './records';
import { approve, grantToken, opens } from './tokens';

const pathOf = (url: string) => new URL(url).pathname;

export function revolutStandIn(context: StandInContext) {
  const businesses = context.keep('revolut', () => new Map<string, BusinessState>());

  // Throws for an unknown name, so a misspelt business fails at once. Each call makes a new
  // `Business` around the state held in the map.
  function business(name: string): Business {
    const state = businesses.get(name);
    if (!state) throw new Error(`Revolut has no business named ${name}.`);
    return new Business(state);
  }

  // Adding a name that is already there replaces its state, clients and transactions included.
  // `cards` starts as an empty list, not null, so the consent counts as one that includes cards.
  function addBusiness(name: string, address: JsonRecord = {}): Business {
    const lists = { clients: [], pockets: [], cards: [], team: [], counterparties: [], transactions: [], drafts: [] };
    businesses.set(name, { name, address, ...lists });
    return business(name);
  }

  const allClients = () =>
    [...businesses.values()].flatMap(({ name, clients }) => clients.map((client) => ({ name, client })));

  /** Whom a consent address asks for, if it is all that the client registered. */
  function asked(consentUrl: string) {
    // If a parameter is repeated in the address, the last one wins.
    const { client_id, redirect_uri, response_type } = Object.fromEntries(new URL(consentUrl).searchParams);
    if (response_type !== 'code') return undefined;
    // The id and the redirect address must both belong to the same client, compared as exact
    // strings.
    return allClients().find(({ client }) => client.id === client_id && client.redirectUri === redirect_uri);
  }

  function businessOf(authorization: string | undefined): Business {
    // The bearer token alone identifies the business, as API paths carry no business name.
    // `refuse` throws, so the other branch yields no value.
    const holder = allClients().find(({ client }) => opens(client, authorization));
    return holder ? business(holder.name) : refuse(401, 9001, 'The request should be authorized.');
  }

  /** `clockSkewMs` is how far Revolut's clock is ahead of the computer's. */
  const handle = { addBusiness, business, approveAt, clockSkewMs: 0 };
  // Reads the skew on each call, so a test can change `handle.clockSkewMs` midway. The skew moves
  // the Date header and the expiry of client assertions, while codes and access tokens are timed
  // by plain `now()`. With a skew of 60000, an assertion that expires in 30 seconds by the
  // computer's clock is already refused.
  const time = () => now() + handle.clockSkewMs;

  const { api, consent } = REVOLUT_ADDRESSES.production;
  const routes = new Hono()
    .use(async (c, next) => {
      // The header is set after the handler has run, so that it lands on the finished response.
      await next();
      c.header('Date', new Date(time()).toUTCString());
    })
    .post(`${pathOf(api)}/auth/token`, async (c) => {
      const clients = allClients().map(({ client }) => client);
      return c.json(grantToken(clients, await c.req.parseBody(), time()));
    })
    .route(pathOf(api), apiRoutes(businessOf))
    .get(pathOf(REVOLUT_SETTINGS_URL), (c) => c.html(certificatePage([...businesses.keys()])))
    .post(pathOf(REVOLUT_SETTINGS_URL), async (c) => {
      const form = await c.req.parseBody();
      const certificate = { certificatePem: text(form.certificate), redirectUri: text(form.redirect) };
      try {
        return c.html(clientIdPage(business(text(form.business)).addCertificate(certificate)));
      } catch {
        return c.html(noticePage('That is not a valid X509 certificate.'), 400);
      }
    })
    .on(['GET', 'POST'], pathOf(consent), async (c) => {
      // Runs for GET and POST alike, so the client is checked again when the answer arrives and
      // nothing is remembered between the two requests.
      const ask = asked(c.req.url);
      if (!ask) return c.html(noticePage('This application is not known.'), 400);
      if (c.req.method === 'GET') return c.html(consentPage(ask.name));
      const isApproved = (await c.req.parseBody()).answer === 'approve';
      // Status 303 makes the browser fetch the redirect address with GET, although it has just
      // posted a form.
      return c.redirect(isApproved ? approve(ask.client) : `${ask.client.redirectUri}?error=access_denied`, 303);
    });

  /** The owner approves on the consent page of this address. Answers where that page goes next. */
  function approveAt(consentUrl: string): string {
    // Takes the same path as the Authorise button, without the form: it stores a fresh code on the
    // client and returns the redirect address that carries it.
    const ask = asked(consentUrl);
    if (!ask) throw new Error(`Revolut does not know the application of ${consentUrl}`);
    return approve(ask.client);
  }

  // Hosts of every entry in the address table lead to these routes, which are mounted at the
  // production paths.
  const addresses = Object.values(REVOLUT_ADDRESSES).flatMap((each) => [each.api, each.consent]);
  return { hosts: addresses.map((url) => new URL(url).hostname), routes, handle };
}
