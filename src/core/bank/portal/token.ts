/** The portal's session token. It lives only in a cookie of the client's partition, which the login window shares. */
import { attempt } from '#core/base/background';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import * as managed from '#core/store/managed-clients';
import type { Cookie, Partition } from '#host/host';
import { SerialQueues } from '#shared/async';
import { now } from '#shared/clock';
import type { ManagedClient } from '#shared/managed-client';
import { stripTrailingSlashes } from '#shared/text';
import { WebbankError } from '../errors';
import type { PortalSessionInfo } from '../records';
import { bankBudgetStatus } from '../request-budget';

export const TOKEN_COOKIE = 'COToken';
export const TOKEN_HEADER = 'X-Auth-Token';
const SESSION_SLIDE_MINUTES = 30;

const state = perRun(() => ({
  rotateChains: new SerialQueues<number>(),
  /** The token that last drew a 401. */
  deadToken: new Map<number, string>(),
}));

export function partitionOf(client: ManagedClient): Partition {
  return host().partition(client.bank_partition);
}

/** The portal's base address, with no slash at its end. */
export function bankHost(mcId: number): string {
  const client = managed.get(mcId);
  if (!client) throw new WebbankError('Bank: unknown managed client', 401, 'NO_CLIENT');
  return stripTrailingSlashes(client.bank_url);
}

async function tokenCookie(client: ManagedClient): Promise<Cookie | undefined> {
  const cookies = await partitionOf(client).cookies(client.bank_url);
  return cookies.find(({ name }) => name === TOKEN_COOKIE);
}

export async function getToken(mcId: number): Promise<string | null> {
  return (await tokenCookie(managed.getOrThrow(mcId)))?.value || null;
}

function isDead(mcId: number, token: string): boolean {
  return token === state().deadToken.get(mcId);
}

/** The budget also remembers across a restart that the bank has ended the session. */
function hasEnded(mcId: number, token: string): boolean {
  return isDead(mcId, token) || bankBudgetStatus(mcId).needsUser?.status === 401;
}

/** Sends nothing, so of a session that the bank has ended it hears only after the next request. */
export async function isLoggedIn(mcId: number): Promise<boolean> {
  const token = await getToken(mcId);
  return token !== null && !hasEnded(mcId, token);
}

export async function getSessionInfo(mcId: number): Promise<PortalSessionInfo> {
  const client = managed.get(mcId);
  const cookie = client ? await tokenCookie(client) : undefined;
  const expiresAt = cookie?.expiresAt ?? null;
  if (cookie && hasEnded(mcId, cookie.value)) return { hasToken: true, expiresAt, secondsLeft: 0 };
  const secondsLeft = expiresAt === null ? null : Math.floor(expiresAt - now() / 1000);
  return { hasToken: cookie !== undefined, expiresAt, secondsLeft };
}

/** Leaves the first managed client signed out, and the other one, at the same address, signed in in its place. */
export async function moveSession(from: ManagedClient, to: ManagedClient): Promise<void> {
  for (const cookie of await partitionOf(from).cookies(from.bank_url)) {
    await partitionOf(to).setCookie(to.bank_url, cookie);
  }
  await partitionOf(from).clear();
}

/** The token to send. One that the bank has refused is never sent again. */
export async function liveToken(mcId: number): Promise<string> {
  const token = await getToken(mcId);
  if (!token) throw new WebbankError('Bank: not logged in', 401, 'NO_COOKIE');
  if (isDead(mcId, token)) {
    throw new WebbankError('Bank session expired — reconnect to continue.', 401, 'SESSION_DEAD');
  }
  return token;
}

export function markTokenDead(mcId: number, token: string): void {
  state().deadToken.set(mcId, token);
}

export function forgetDeadToken(mcId: number): void {
  state().deadToken.delete(mcId);
}

/** Keeps the renewed token that an answer carries, if any. Never fails. */
export async function rotateTokenFromResponse(mcId: number, response: Response): Promise<void> {
  const token = response.headers.get(TOKEN_HEADER);
  if (token) await writeRotatedToken(mcId, token);
}

/** Writes the token and slides its expiry. Never fails. */
export function writeRotatedToken(mcId: number, token: string): Promise<void> {
  async function write(): Promise<void> {
    const client = managed.get(mcId);
    if (!client) return;
    const current = await tokenCookie(client);
    await partitionOf(client).setCookie(client.bank_url, {
      // The bank's own page, opened again in the login window, reads its token from this cookie.
      secure: true,
      httpOnly: false,
      sameSite: 'none',
      // With the domain and path of the cookie it replaces, or the old token would stay beside the new one.
      ...current,
      name: TOKEN_COOKIE,
      value: token,
      expiresAt: Math.floor(now() / 1000) + SESSION_SLIDE_MINUTES * 60,
    });
  }
  return attempt('[bank] keeping the renewed session', () => state().rotateChains.run(mcId, write));
}
