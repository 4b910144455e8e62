import { describe, expect, test } from 'vitest';
import { PORTAL_CODE } from '#sandbox/portal/records';
import { range } from '#shared/collections';
import { startCore } from '#testing/core';
import { connectPortal, PORTAL_PASSWORD } from '#testing/fixtures/portal';
import { bankSaidStop } from '../errors';
import { getStaleness } from '../read-cache';
import { asBackground, asUser, bankBudgetStatus, resumeBankRequests, setServerStop } from '../request-budget';
import { logoutFromBank } from '../router';
import { getCards } from './accounts';
import { programmaticLogin, sha512Hex } from './login';
import { call, pingSession } from './session';
import { getSessionInfo, getToken, isLoggedIn } from './token';

const PROFILE = '/api/client/v3/profile';

async function setUp(options?: Parameters<typeof connectPortal>[1]) {
  const core = await startCore();
  const { id, holder } = await connectPortal(core, options);
  const outcome = (work: Promise<unknown>) => core.clock.run(work.catch((error) => error));
  return { core, id, holder, outcome };
}

describe('portal requests', () => {
  test('equal reads share a request; others wait their turn and send the renewed token', async () => {
    const { core, id } = await setUp({ kind: 'corvane' });
    const start = core.clock.now();
    await core.clock.run(Promise.all([call(id, PROFILE), call(id, PROFILE), pingSession(id)]));
    const sent = core.sandbox.requests('portal.corvane.example');
    expect(sent.map(({ status }) => status)).toEqual([200, 200]);
    expect(core.clock.now() - start).toBe(350);
    expect(sent[1]?.headers['x-auth-token']).not.toBe(sent[0]?.headers['x-auth-token']);
    expect(sent[1]?.headers.cookie).toBeUndefined();
    expect(await getSessionInfo(id)).toMatchObject({ hasToken: true, secondsLeft: 1799 });
  });

  test('a token that drew a 401 is neither sent nor counted again', async () => {
    const { core, id, holder, outcome } = await setUp();
    holder.endSessions();
    expect(await outcome(call(id, PROFILE))).toMatchObject({
      status: 401,
      code: 'UNAUTHORIZED',
      message: 'Session expired',
    });
    expect(await outcome(call(id, PROFILE))).toMatchObject({ status: 401, code: 'SESSION_DEAD' });
    expect(bankBudgetStatus(id).lastHour).toBe(1);
    expect([await isLoggedIn(id), (await getSessionInfo(id)).secondsLeft]).toEqual([false, 0]);
    expect(core.events('bankBudget')).toMatchObject([[{ mcId: id, code: 'NEEDS_USER' }]]);
    await core.restart();
    expect([await isLoggedIn(id), (await getSessionInfo(id)).secondsLeft]).toEqual([false, 0]);
  });

  test('tells a time-out from a lost connection, and backs off after both', async () => {
    const { core, id, outcome } = await setUp();
    core.sandbox.hold(PROFILE);
    const late = await outcome(call(id, PROFILE));
    expect(late).toMatchObject({ status: 0, code: 'TIMEOUT', message: 'Bank: request timed out after 30s' });
    expect(await outcome(call(id, PROFILE))).toMatchObject({ code: 'BUDGET_BACKOFF' });

    expect(resumeBankRequests(id)).toBeNull();
    core.sandbox.dropNext(PROFILE);
    const lost = await outcome(call(id, PROFILE));
    expect([bankSaidStop(late), bankSaidStop(lost)]).toEqual([false, true]);
  });

  test('the 121st request in an hour never reaches the bank, even after a restart', async () => {
    const { core, id, outcome } = await setUp();
    const read = (path: string) => asUser(() => call(id, path));
    await core.clock.run(Promise.all(range(120).map((index) => read(`${PROFILE}?n=${index}`))));
    await core.restart();
    expect(await outcome(read(PROFILE))).toMatchObject({ code: 'BUDGET_CAP_HOUR', status: 429 });
    expect(core.sandbox.requests(PROFILE)).toHaveLength(120);
  }, 60_000);

  test('honours the bank’s own stop', async () => {
    const { core, id, outcome } = await setUp();
    core.sandbox.portal.failWith(423, '3600');
    expect(await outcome(call(id, PROFILE))).toMatchObject({ status: 423, message: 'HTTP 423' });
    core.sandbox.portal.recover();
    expect(await outcome(call(id, PROFILE))).toMatchObject({ code: 'BUDGET_BANK_STOPPED' });
    expect(resumeBankRequests(id)).toContain('wait until');
  });
});

describe('portal login', () => {
  test('takes the password, then the code, and ends with the logout', async () => {
    const { core, id, holder, outcome } = await setUp({ signedIn: false });
    const logIn = (password: string, otp?: string) =>
      outcome(programmaticLogin(id, ` ${holder.state.username} `, password, otp));
    expect(await outcome(call(id, PROFILE))).toMatchObject({ code: 'NO_COOKIE' });
    expect(await logIn('wrong')).toEqual({
      status: 'failed',
      httpStatus: 401,
      error: 'Incorrect username or password.',
    });
    expect(bankBudgetStatus(id).needsUser).toBeNull();
    expect(await logIn(PORTAL_PASSWORD)).toEqual({ status: 'needs_otp', channel: 'sms' });
    expect(await logIn(PORTAL_PASSWORD, '000000')).toMatchObject({ error: 'That code was not accepted — try again.' });
    expect(await logIn(PORTAL_PASSWORD, PORTAL_CODE)).toEqual({ status: 'ok' });
    expect(await outcome(getCards(id))).toHaveLength(1);

    await outcome(logoutFromBank(id));
    expect([await getToken(id), holder.state.tokens.size, getStaleness(id).hasAnyData]).toEqual([null, 0, false]);
    expect(core.logText()).not.toContain(sha512Hex(PORTAL_PASSWORD));
  });

  test('a saved digest goes unchanged, and a lock is named', async () => {
    const { id, holder, outcome } = await setUp({ signedIn: false });
    const logIn = () =>
      outcome(programmaticLogin(id, holder.state.username, sha512Hex(PORTAL_PASSWORD), PORTAL_CODE, { hashed: true }));
    expect(await logIn()).toEqual({ status: 'ok' });
    holder.state.locked = true;
    expect(await logIn()).toMatchObject({ error: expect.stringContaining('has locked this login') });
  });

  test('a login that the budget holds back says that it was not sent', async () => {
    const { core, id, outcome } = await setUp({ signedIn: false });
    const logIn = () => programmaticLogin(id, 'aurora', PORTAL_PASSWORD);
    expect(await outcome(asBackground(logIn))).toMatchObject({ status: 'failed', httpStatus: 401, notSent: true });
    setServerStop(id, 'Paused by Tolvik.');
    expect(await outcome(logIn())).toMatchObject({ error: 'Paused by Tolvik.', notSent: true });
    expect(core.sandbox.requests('/api/client/token')).toEqual([]);
  });
});
