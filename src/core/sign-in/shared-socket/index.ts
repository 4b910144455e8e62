/** The local socket over which the editions on a Mac share a sign-in when their keychain item cannot be used. */
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { attempt, background } from '#core/base/background';
import { OWNER_ONLY, removePath } from '#core/base/files';
import { host } from '#core/base/host';
import { onStop, perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { nativePasskeys } from '#core/base/native-addon';
import { hasFeature } from '#core/identity/features';
import { withTimeout } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { APPLE_TEAM_ID } from '#shared/edition';
import { errorCode, errorText } from '#shared/errors';
import { record } from '#shared/values';
import { encodeFrame, parseAnswer, parseRequest, readLine, type SocketAnswer, type SocketRequest } from './frames';
import { answerRequest } from './holder';

const ANSWER_TIMEOUT_MS = 3 * SECOND_MS;
const OWNER_ONLY_FOLDER = 0o700;

const state = perRun<{ server: Server | null }>(() => ({ server: null }));

/** Outside every edition's own folder, so that they all meet there. */
export function sharedDir(): string {
  return join(host().app.path('appData'), 'Tolvik', 'shared');
}

export function socketPath(): string {
  return join(sharedDir(), 'session.sock');
}

function isMac(): boolean {
  return host().app.platform === 'darwin';
}

function teamRequirement(): string {
  return `anchor apple generic and certificate leaf[subject.OU] = "${APPLE_TEAM_ID}"`;
}

/** Node has no public way to a socket's descriptor. */
function descriptorOf(socket: Socket): number | null {
  const { fd } = record(record(socket)._handle);
  return typeof fd === 'number' && fd >= 0 ? fd : null;
}

/** Whether the other end is an app signed by the maker. Both ends ask before they read or write anything. */
export function peerOk(socket: Socket): boolean {
  const descriptor = descriptorOf(socket);
  const check = descriptor === null ? undefined : nativePasskeys()?.peerCheck?.(descriptor, teamRequirement());
  if (check?.ok) return true;
  if (!host().app.isPackaged && process.env.TOLVIK_DEV_SHARED_SOCKET === '1') return true;
  const detail = check ? `osstatus ${check.osstatus}, team '${check.teamId ?? ''}'` : 'no check';
  log.warn(`[one-login] socket: the other end is not a Tolvik app (${detail}) — not answered`);
  return false;
}

/** An error closes the connection, which its reader takes as no answer. */
function closingOnError(socket: Socket): Socket {
  return socket.on('error', () => socket.destroy());
}

/** Null when nobody listens. */
async function connectToHolder(): Promise<Socket | null> {
  const socket = closingOnError(connect(socketPath()));
  const connected = once(socket, 'connect').then(
    () => true,
    () => false,
  );
  if (await withTimeout(connected, ANSWER_TIMEOUT_MS, () => false)) return socket;
  socket.destroy();
  return null;
}

async function onConnection(socket: Socket): Promise<void> {
  try {
    const line = peerOk(socket) ? await readLine(socket, ANSWER_TIMEOUT_MS) : null;
    if (line !== null) socket.write(encodeFrame(answerRequest(parseRequest(line))));
  } finally {
    socket.destroySoon();
  }
}

function prepareFolder(): boolean {
  try {
    mkdirSync(sharedDir(), { recursive: true, mode: OWNER_ONLY_FOLDER });
    chmodSync(sharedDir(), OWNER_ONLY_FOLDER);
    return true;
  } catch (error) {
    log.warn(`[one-login] socket folder: ${errorText(error, 120)}`);
    return false;
  }
}

/** A file at which nobody answers was left by an edition that did not clean up, and is removed. */
async function isTaken(): Promise<boolean> {
  if (!existsSync(socketPath())) return false;
  const probe = await connectToHolder();
  if (!probe) {
    await attempt('[one-login] socket: removing the stale file', () => removePath(socketPath()));
    return false;
  }
  log.info('[one-login] another Tolvik app already answers on this Mac');
  probe.destroy();
  return true;
}

function listen(): Promise<void> {
  const held = state();
  const path = socketPath();
  const server = createServer((socket) => background('[one-login] socket', () => onConnection(closingOnError(socket))));
  held.server = server;
  onStop(() => server.close());
  return new Promise((resolve) => {
    server.on('error', (error) => {
      log.warn(`[one-login] socket: ${errorCode(error) ?? errorText(error)}`);
      if (held.server === server) held.server = null;
      resolve();
    });
    server.once('close', resolve);
    server.unref().listen(path, () => {
      background('[one-login] socket: setting its mode', () => chmodSync(path, OWNER_ONLY));
      log.info('[one-login] answering the sister apps on this Mac');
      resolve();
    });
  });
}

export async function startSharedSocket(): Promise<void> {
  if (state().server || !isMac() || !hasFeature('device_sessions') || !prepareFolder()) return;
  if (!(await isTaken()) && !state().server) await listen();
}

/** Closing the listener also deletes its file. */
export function stopSharedSocket(): void {
  state().server?.close();
  state().server = null;
}

/** Null when nothing usable comes back, for whatever reason. */
export async function askHolder(request: SocketRequest): Promise<SocketAnswer | null> {
  const socket = isMac() && existsSync(socketPath()) ? await connectToHolder() : null;
  if (!socket) return null;
  try {
    if (!peerOk(socket)) return null;
    socket.write(encodeFrame(request));
    return parseAnswer((await readLine(socket, ANSWER_TIMEOUT_MS)) ?? '');
  } catch (error) {
    log.warn(`[one-login] socket: ${errorText(error, 120)}`);
    return null;
  } finally {
    socket.destroy();
  }
}
