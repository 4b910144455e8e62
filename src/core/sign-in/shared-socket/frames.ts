/** What the editions say to each other over the socket: one JSON line each way. */
import type { Socket } from 'node:net';
import { after } from '#shared/clock';
import type { AppFlavor } from '#shared/edition';
import { isRecord, isUuid, type JsonRecord, parseJson, text, textOrNull } from '#shared/values';
import { isMacApp, validKey } from '../device-group/keys';
import type { GroupPerson } from '../device-group/store';

/**
 * Both sides must speak the same number: decodeFrame drops a frame whose v differs, so a request
 * from an edition with another number is answered as a bad request.
 */
export const SOCKET_V = 1;
/** With the line feed. */
const FRAME_MAX_BYTES = 8192;
const MAX_ERROR_LENGTH = 200;

export type SocketRequest = { v: typeof SOCKET_V; app: AppFlavor } & (
  | { kind: 'offer' }
  | { kind: 'proof'; device_key: string; time: number }
);

type Held = GroupPerson & { holder_app: AppFlavor };

export type SocketAnswer = { v: typeof SOCKET_V } & (
  | { kind: 'error'; error: string }
  | ({ kind: 'offer' } & Held)
  | ({ kind: 'proof'; group_key: string; time: number; group_proof: string } & Held)
);

/**
 * JSON.stringify escapes line feeds inside strings, so the one added here is the only one in the
 * frame and readLine can end on it. The limit counts UTF-8 bytes, since a name with accents takes
 * more bytes than characters.
 */
export function encodeFrame(frame: SocketRequest | SocketAnswer): string {
  const line = `${JSON.stringify(frame)}\n`;
  if (Buffer.byteLength(line) > FRAME_MAX_BYTES) throw new Error('frame too large');
  return line;
}

function decodeFrame(line: string): JsonRecord | null {
  const frame = Buffer.byteLength(line) > FRAME_MAX_BYTES ? null : parseJson(line.trim());
  return isRecord(frame) && frame.v === SOCKET_V ? frame : null;
}

export function parseRequest(line: string): SocketRequest | null {
  const { kind, app, device_key, time } = decodeFrame(line) ?? {};
  if (!isMacApp(app)) return null;
  // The result is built anew from the checked fields, so whatever else the frame carried is
  // dropped.
  if (kind === 'offer') return { v: SOCKET_V, kind, app };
  if (kind !== 'proof' || !validKey(device_key) || typeof time !== 'number' || !Number.isInteger(time)) return null;
  return { v: SOCKET_V, kind, app, device_key, time };
}

export function parseAnswer(line: string): SocketAnswer | null {
  const { kind, error, person_uid, name, email, holder_app, group_key, group_proof, time } = decodeFrame(line) ?? {};
  // Error answers carry no person, so they are read before the person is checked. A missing text
  // becomes 'refused'.
  if (kind === 'error') return { v: SOCKET_V, kind, error: text(error ?? 'refused').slice(0, MAX_ERROR_LENGTH) };
  if (!isUuid(person_uid) || !isMacApp(holder_app)) return null;
  const held = { person_uid: person_uid.toLowerCase(), name: textOrNull(name), email: textOrNull(email), holder_app };
  if (kind === 'offer') return { v: SOCKET_V, kind, ...held };
  if (kind !== 'proof' || !validKey(group_key) || typeof group_proof !== 'string' || typeof time !== 'number')
    return null;
  return { v: SOCKET_V, kind, ...held, group_key, time, group_proof };
}

/** The text before the first line feed; null when none comes in time or within the size of a frame. */
export function readLine(socket: Socket, timeoutMs: number): Promise<string | null> {
  return new Promise((resolve) => {
    let collected = '';
    const giveUp = (): void => finish(null);
    const cancelTimeout = after(timeoutMs, giveUp);

    // Can run more than once, as when 'end' is followed by 'close'; the promise keeps its first
    // result.
    function finish(line: string | null): void {
      cancelTimeout();
      socket.off('data', collect);
      resolve(line);
    }
    function collect(chunk: string): void {
      // A line may arrive in several chunks, so the search runs over everything received so far.
      // Text after the line feed is dropped.
      collected += chunk;
      const end = collected.indexOf('\n');
      if (end >= 0) finish(collected.slice(0, end));
      else if (Buffer.byteLength(collected) > FRAME_MAX_BYTES) giveUp();
    }
    // Decoding in the stream keeps a character whole when its bytes are split between two chunks.
    socket.setEncoding('utf8').on('data', collect).once('end', giveUp).once('close', giveUp).once('error', giveUp);
  });
}
