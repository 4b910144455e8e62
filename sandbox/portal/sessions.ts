/** Logins, session tokens, and the one-time codes that confirm an action. */
import { createHash, randomUUID } from 'node:crypto';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { type Api, type ApiContext, bodyOf, refuse } from './api';
import { type Holder, holdersAt } from './holder';
import { PORTAL_CODE, type PortalState } from './records';

/**
 * The values accepted in the `channel` query when a code is sent.
 */
export const CHANNELS = ['nativeApp', 'sms'];
const CHALLENGE = 'plainOtp';
const VERIFICATION_LIFE_MS = 5 * MINUTE_MS;

/** A browser goes by the real time, which need not be the sandbox's, and so gets a cookie without an end. */
function tokenCookie(context: ApiContext, token: string): string {
  const isBrowser = context.req.header('sec-fetch-site') !== undefined;
  // Counted from the sandbox's clock, which is why only callers that are no browser are given it.
  const end = new Date(now() + 30 * MINUTE_MS).toUTCString();
  return `COToken=${token}; Path=/; Secure${isBrowser ? '' : `; Expires=${end}`}`;
}

/** Goes first: every route added after it needs a session. */
export function sessionRoutes(api: Api, portal: PortalState): void {
  // Looks only among the holders of the requested host, so a username or a token from one address
  // finds nobody at the other.
  const holdersOf = ({ req }: ApiContext) => holdersAt(portal, new URL(req.url).hostname);

  // Stands before the guard below, since a caller has no token yet at login.
  api.post('/token', (context) => {
    const holder = holdersOf(context).find(({ state }) => state.username === context.req.header('x-username'));
    const token = checkLogin(context, holder).openSession();
    return context.json({ session: token }, 200, { 'X-Auth-Token': token, 'Set-Cookie': tokenCookie(context, token) });
  });

  // Guards the routes added after it. It finds the holder by token and puts holder and session
  // into the context, where the handlers read them. A token whose `until` equals the present
  // moment has already run out.
  api.use(async (context, next) => {
    const token = context.req.header('x-auth-token') ?? '';
    const holder = holdersOf(context).find(({ state }) => state.tokens.has(token));
    const held = holder?.state.tokens.get(token);
    if (!holder || !held || held.until <= now()) refuse(401, 'UNAUTHORIZED', 'Session expired');
    if (context.req.header('x-requested-with') !== 'XMLHttpRequest') refuse(403, 'FORBIDDEN', 'Not an API request');
    context.set('holder', holder);
    context.set('session', held.session);
    await next();
    // A handler such as logout may have ended the session. The token is therefore looked up again,
    // and only a session that still holds it gets a fresh token in the answer.
    if (holder.state.tokens.has(token)) context.header('X-Auth-Token', holder.openSession(held.session));
  });

  api.get('/has-active-accounts', (context) => context.json(context.var.holder.state.accounts.length > 0));

  api.post('/logout/', (context) => {
    context.var.holder.endSessions(context.var.session);
    return context.body(null, 204);
  });

  // Needs an action already opened by `startChallenge`. Nothing is really sent: the route only
  // checks the challenge and the channel.
  api.post('/2fa/action/:action/send-challenge', (context) => {
    openChallenge(context);
    if (!CHANNELS.includes(context.req.query('channel') ?? '')) refuse(400, 'CHANNEL', 'Unknown channel');
    return context.body(null, 204);
  });

  // A wrong code is refused before anything changes, so the challenge stays open for another try.
  // The right one uses the challenge up and gives a token in exchange, which `requireVerification`
  // accepts for this action alone, for five minutes.
  api.patch('/2fa/action/:action/confirm', async (context) => {
    const action = openChallenge(context);
    if ((await bodyOf(context)).otp !== PORTAL_CODE) refuse(400, 'WRONG_CODE', 'The code is not correct');
    const { challenges, verifications } = context.var.holder.state;
    const verificationToken = randomUUID();
    challenges.delete(action);
    verifications.set(verificationToken, { action, until: now() + VERIFICATION_LIFE_MS });
    return context.json({ verificationToken });
  });
}

/**
 * The order decides the answer. A locked holder gets 403 even with the right password, and an
 * unknown username gets the same answer as a wrong password. The header carries the password's
 * SHA-512 in hex. With two factors on, a login without the challenge header gets 401 2FA_REQUIRED,
 * and the caller tries again with the code.
 */
function checkLogin({ req }: ApiContext, holder: Holder | undefined): Holder {
  if (holder?.state.locked) refuse(403, 'ERR319', 'ERR319 Too many attempts, wait 5 min');
  if (!holder || req.header('x-password') !== createHash('sha512').update(holder.state.password).digest('hex')) {
    refuse(401, 'BAD_CREDENTIALS', 'Incorrect username or password.');
  }
  if (!holder.state.twoFactor) return holder;
  if (req.header('x-challenge-type') !== CHALLENGE) {
    refuse(401, '2FA_REQUIRED', '2FA required', { messageArgs: { channel: 'sms' } });
  }
  if (req.header('x-plain-otp') !== PORTAL_CODE) refuse(400, 'WRONG_CODE', 'The code is not correct');
  return holder;
}

/**
 * Returns the action of the path if it was opened and the query names the right kind of challenge;
 * otherwise it refuses.
 */
function openChallenge({ req, var: { holder } }: ApiContext): string {
  const action = req.param('action') ?? '';
  const isOpen = holder.state.challenges.has(action) && req.query('challenge') === CHALLENGE;
  return isOpen ? action : refuse(400, 'NO_CHALLENGE', 'No code was requested for this action');
}

/**
 * The actions form a set, so asking twice for the same one leaves a single open challenge.
 */
export function startChallenge(holder: Holder, action: string) {
  holder.state.challenges.add(action);
  return { action, challenge: CHALLENGE };
}

/**
 * A missing header finds no entry, and an absent entry fails the first comparison, so `until` is
 * read only from a real one. The action must match exactly: a token for `payment_100007` does not
 * authorise `payment_100008`.
 */
export function requireVerification({ req, var: { holder } }: ApiContext, action: string): void {
  const given = holder.state.verifications.get(req.header('x-secure-action-verification-token') ?? '');
  if (given?.action !== action || given.until <= now()) refuse(400, 'NOT_VERIFIED', 'The action was not confirmed');
}
