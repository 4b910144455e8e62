/*
 * Exercises a bank sign-in through the popup window from both ends: the desktop bridge on one
 * side, the sandboxed bank and service on the other. Each test starts its own signed-in core,
 * opens the window, and then plays the person by setting cookies in the client's partition or
 * closing the popup. The result promise stays pending meanwhile and is awaited only once the scene
 * is set. Time moves by the core's clock, so delayed work such as the first read and the access
 * events needs an explicit advance before it can be checked.
 */
import { expect, test } from 'vitest';
import { countStored } from '#core/ledger/transaction-lists';
import { getOrThrow } from '#core/store/managed-clients';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { SECOND_MS } from '#shared/days';
import { startDevice } from '#testing/device';
import { addCompanyHolder, connectBank } from '#testing/fixtures/bank';
import { portalRows } from '#testing/fixtures/portal';
import { type SignedInCore, signIn, startSignedIn } from '#testing/sign-in';
import { TOKEN_COOKIE } from './portal/token';

const { aurelia } = DEMO_COMPANIES;

/**
 * The login is started but not awaited, because it settles only when the window does. The
 * preflight and the lease come before the popup, hence the poll for one more popup than before.
 * The promise is returned inside an object, since an async function that returned it bare would
 * wait for it.
 */
async function openWindow(core: SignedInCore) {
  const { popups } = core.host.windows;
  const before = popups.length;
  const result = core.bridge.bankOpenLogin(core.mcId);
  await expect.poll(() => popups).toHaveLength(before + 1);
  return { result, popup: popups[before] };
}

test('the window closes itself on the session cookie, the history arrives and the service hears of it', async () => {
  const core = await startSignedIn();
  const { id, holder } = await addCompanyHolder(core, { rows: portalRows(450) });
  const { bank_partition, bank_url } = getOrThrow(id);
  const partition = core.host.partition(bank_partition);
  const { result, popup } = await openWindow(core);

  // Name and address must both fit: the right cookie on another site and another cookie on the
  // bank's site each leave the window open after a second.
  await partition.setCookie('https://elsewhere.example', { name: TOKEN_COOKIE, value: 'other' });
  await partition.setCookie(bank_url, { name: 'language', value: 'en' });
  await core.clock.advance(SECOND_MS);
  // A second request while the window is open opens no other one. It focuses the first, which goes
  // on waiting, and answers at once.
  expect(await core.bridge.bankOpenLogin(id)).toEqual({ ok: false, reason: 'window-closed' });
  expect(popup?.isClosed()).toBe(false);
  expect(popup?.timesFocused).toBe(1);

  await partition.setCookie(bank_url, { name: TOKEN_COOKIE, value: holder.openSession() });
  expect(await core.clock.run(result)).toEqual({ ok: true });
  expect(popup?.isClosed()).toBe(true);
  await core.clock.advance(10 * SECOND_MS);
  expect(countStored(id)).toBe(450);
  // The 450 rows take exactly three requests, so an extra or a missing read fails here.
  expect(core.sandbox.requests('transactions/v2')).toHaveLength(3);

  await core.clock.run(core.bridge.bankSyncHistory(id));
  await core.clock.advance(20 * SECOND_MS);
  // An array given to toMatchObject must also match in length, so the connect and the refresh have
  // to be the only two events, in this order.
  expect(core.sandbox.network.accessEvents.of(aurelia)).toMatchObject([
    { kind: 'bank.connect', detail: { via: 'bank window' }, actor: { label: 'Marco Bellandi' } },
    { kind: 'bank.refresh', detail: { rows: 450 } },
  ]);
});

test('a window that the person closes connects nothing and leaves the lease held', async () => {
  const core = await startSignedIn();
  const { result, popup } = await openWindow(core);
  popup?.close();
  expect(await result).toEqual({ ok: false, reason: 'window-closed' });
  // The lease was taken before the window opened, and closing the window does not give it back.
  expect(core.sandbox.network.bankLeases.held(aurelia)).toHaveLength(1);
  expect(await core.bridge.bankOpenLogin(9999)).toEqual({ ok: false, reason: 'unknown-client' });
});

test('a session that began after a colleague had taken the bank over ends at once', async () => {
  const core = await startSignedIn();
  const { id, holder } = await addCompanyHolder(core);
  const { result } = await openWindow(core);
  // The takeover comes after the window has opened, so the lease guard has already passed and only
  // the second look after the login can notice it.
  const device = await startDevice(core);
  const colleague = await signIn(device, core.sandbox, 'operator');
  await device.bridge.bankLeaseTakeover(colleague.mcId);
  const { bank_partition, bank_url } = getOrThrow(id);
  await core.host.partition(bank_partition).setCookie(bank_url, { name: TOKEN_COOKIE, value: holder.openSession() });
  expect(await core.clock.run(result)).toMatchObject({ ok: false, leaseHeld: true });
  // No token is left at the bank, which shows that the new session was logged out and not merely
  // ignored.
  expect(holder.state.tokens.size).toBe(0);

  // Once the colleague has disconnected, the next session takes the bank for this computer again.
  await core.bridge.bankLeaseTakeover(id);
  const { result: next } = await openWindow(core);
  // The colleague takes the lease and frees it while the window is open, so the look after the
  // login meets nobody else's lease.
  await device.bridge.bankLeaseTakeover(colleague.mcId);
  await device.bridge.bankLogout(colleague.mcId);
  await core.host.partition(bank_partition).setCookie(bank_url, { name: TOKEN_COOKIE, value: holder.openSession() });
  expect(await core.clock.run(next)).toEqual({ ok: true });
  expect(await core.bridge.bankLeaseStatus(id)).toMatchObject({ status: 'held' });
});

test('a window closed right after the sign-in still counts, so that the holder is checked', async () => {
  const core = await startSignedIn();
  const { id, holder } = await addCompanyHolder(core);
  const { bank_partition, bank_url } = getOrThrow(id);
  const { result, popup } = await openWindow(core);
  await core.host.partition(bank_partition).setCookie(bank_url, { name: TOKEN_COOKIE, value: holder.openSession() });
  // The clock does not move between the cookie and the close, so the sign-in has to be recognised
  // although the window is already gone.
  popup?.close();
  expect(await core.clock.run(result)).toEqual({ ok: true });
  expect(core.sandbox.requests('/check')).toHaveLength(1);
});

test('logging out ends the session, frees the lease and is registered', async () => {
  const core = await startSignedIn();
  const { id } = await connectBank(core);
  await core.clock.run(core.bridge.bankLogout(id));
  await core.clock.advance(20 * SECOND_MS);
  expect(await core.bridge.bankIsLoggedIn(id)).toBe(false);
  expect(await core.bridge.bankLeaseStatus(id)).toMatchObject({ status: 'free', connection: null });
  // The connection was registered earlier, so the disconnect is looked for as the last event.
  expect(core.sandbox.network.accessEvents.of(aurelia).at(-1)?.detail).toEqual({ via: 'disconnect' });
});
