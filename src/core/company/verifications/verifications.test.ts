/*
 * Drives company and identity checks through the bridge, against a sandboxed service and a clock
 * that is moved by hand. One test follows a company from the register search to an approved check,
 * one asks what is allowed and what is refused, and one plays the host's part for the window. Each
 * starts a core of its own, so nothing carries over between them.
 */
import { expect, test } from 'vitest';
import { seedCompanyCards } from '#sandbox/demo/company-cards';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import type { VerificationAnswer, VerificationData, VerificationOp } from '#shared/company/verification';
import { SECOND_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { startSignedIn } from '#testing/sign-in';
import { kybKnown, kybOf } from './checks';

const LINK = 'https://verify.didit.example/session/1';

/**
 * A refusal throws with the whole answer as JSON, so a failing test shows its error and code.
 */
async function dataOf(call: Promise<VerificationAnswer>): Promise<VerificationData> {
  const answer = await call;
  if (!answer.ok || !answer.data) throw new Error(JSON.stringify(answer));
  return answer.data;
}

test('the register is searched, its officers screened, and a later company check takes the lookup’s place', async () => {
  const { bridge, clock, mcIdOf } = await startSignedIn({ prepare: seedCompanyCards });
  const id = mcIdOf('boreas');
  const call = (op: VerificationOp, given?: unknown) => dataOf(bridge.verificationsCall(op, id, given));
  const started = await call('registrySearch', { country: ' mt ', name: 'boreas', registration_number: ' ' });
  expect(started).toMatchObject({ state: 'started', summary: { query: { country: 'MT', name: 'boreas' } } });
  expect(kybKnown(id)).toBe(false);
  await clock.advance(5 * SECOND_MS);
  const candidate = (await call('list')).search?.summary?.candidates?.[0]?.id;
  // True with null: once the list was asked for, it is known that there is no company check. A
  // search does not count as one.
  expect([kybKnown(id), kybOf(id)]).toEqual([true, null]);

  const lookup = await call('registrySelect', { searchId: started.id, candidate });
  expect(kybOf(id)).toEqual(lookup);
  const screenings = await Promise.all((lookup.summary?.people ?? []).map(({ name }) => call('aml', { name })));
  // `Promise.all` keeps the order of the officers, so the one hit belongs to the second.
  expect(screenings.map(({ summary }) => summary?.hits?.length)).toEqual([0, 1, 0]);

  await clock.advance(SECOND_MS);
  const check = await call('kyb');
  // Stands in for the person on the provider's page. The core learns of the approval only by the
  // refresh that follows.
  await fetch(check.url ?? '', {
    method: 'POST',
    redirect: 'manual',
    body: new URLSearchParams({ state: 'approved' }),
  });
  await call('refresh', check.id);
  expect(kybOf(id)).toMatchObject({ kind: 'kyb', state: 'approved' });
  expect((await bridge.companyCardRefresh(id)).card.locked).toHaveLength(4);
});

test('anyone checks their own identity; the rest is refused in words, and bad arguments are never sent', async () => {
  const { bridge, mcId, sandbox } = await startSignedIn({ as: 'crew' });
  const { uid } = DEMO_COMPANIES.aurelia;
  // The uid in capitals has to find the same company: `me` then gives this very check for `mcId`.
  const own = await dataOf(bridge.verificationsCall('kycMe', uid.toUpperCase(), { email: true }));
  expect(own.sent_to).toBe(DEMO_PEOPLE.crew.email);
  expect((await dataOf(bridge.verificationsCall('me', mcId))).kyc).toEqual(own);
  expect(await bridge.verificationsCall('list', mcId)).toMatchObject({ ok: false, code: 2095 });

  // Counted before the bad arguments and again after them: an equal number shows that they were
  // refused before any request.
  const sent = sandbox.requests(/verifications/).length;
  const cases: [VerificationOp, unknown, string][] = [
    ['aml', { name: ' x ' }, 'Who should be screened?'],
    ['kyc', 'somebody', 'Unknown person'],
    ['refresh', 0.5, 'Unknown verification'],
    ['registrySelect', { searchId: 1 }, 'Pick a company from the search'],
  ];
  for (const [op, given, error] of cases) {
    expect(await bridge.verificationsCall(op, mcId, given)).toEqual({ ok: false, error, code: null });
  }
  expect(await bridge.verificationsCall('me', '../me')).toMatchObject({ error: 'This company has no Tolvik UID yet.' });
  expect(sandbox.requests(/verifications/)).toHaveLength(sent);

  sandbox.failNext(/verifications/, { status: 404 });
  expect(await bridge.verificationsCall('me', mcId)).toMatchObject({
    error: expect.stringMatching(/does not run verifications yet/),
  });
  sandbox.setOffline(true);
  expect(await bridge.verificationsCall('me', mcId)).toMatchObject({ error: expect.stringMatching(/^No internet/) });
});

test('the window stays with the provider, is one at a time, and closes at the end of the check', async () => {
  const { bridge, host, clock } = await startOfflineCore();
  // The provider's domain is in this host but not at its end, where the pattern is anchored.
  await expect(bridge.verificationOpen('https://didit.example.evil.example/')).rejects.toThrow('Not a Didit');
  // Not awaited, as it settles only when its window has gone. The same link again answers at once;
  // another link closes this window.
  const first = bridge.verificationOpen(LINK);
  expect(await bridge.verificationOpen(LINK)).toEqual({ finished: false, closed: false });
  const second = bridge.verificationOpen(`${LINK}2`);
  expect(await first).toEqual({ finished: false, closed: true });

  const [, window] = host.windows.popups;
  // The refused ones fail by scheme, by the missing dot before the domain, and by not parsing as
  // an address.
  const targets = [LINK, 'http://verify.didit.example/', 'https://notdidit.example/', 'nowhere'];
  expect(targets.map((url) => window?.navigate(url))).toEqual([true, false, false, false]);
  for (const url of ['https://help.example/', 'file:///etc/passwd']) window?.options.onNewWindow?.(url);
  await clock.settle();
  expect(host.shown.links).toEqual(['https://help.example/']);
  // The done path closes the window, so the navigation is refused although the check has finished.
  expect(window?.navigate('https://any.example/x/api/v1/didit/done/')).toBe(false);
  expect(await second).toEqual({ finished: true, closed: false });
});
