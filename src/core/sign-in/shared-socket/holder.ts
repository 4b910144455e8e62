/** What the edition that holds the group key answers. The key itself never leaves it. */
import type { KeyObject } from 'node:crypto';
import { log } from '#core/base/log';
import { hasFeature } from '#core/identity/features';
import { loadSession, serverNowSec } from '#core/identity/session-store';
import { publicKeyB64 } from '#core/network/ed25519';
import { appFlavor } from '#shared/edition';
import { signJoinProof } from '../device-group/keys';
import { type GroupPerson, groupKey, groupPersonOf, loadGroup } from '../device-group/store';
import { SOCKET_V, type SocketAnswer, type SocketRequest } from './frames';

/**
 * Applies either way: with the server at 1000, a time from 700 to 1300 passes and 1301 is refused.
 */
const JOIN_SKEW_SECONDS = 300;

/** Read for every request, so that a sign-out holds from the next answer on. */
function holder(): { person: GroupPerson; key: KeyObject } | null {
  const session = loadSession();
  if (!hasFeature('device_sessions') || session?.state !== 'active') return null;
  // A group stored for another person counts as none, so its key does not sign for whoever is
  // signed in now.
  const key = loadGroup()?.person_uid === session.person.uid ? groupKey() : null;
  return key && { person: groupPersonOf(session.person), key };
}

function refused(error: 'bad request' | 'not signed in' | 'same app' | 'time'): SocketAnswer {
  return { v: SOCKET_V, kind: 'error', error };
}

export function answerRequest(request: SocketRequest | null): SocketAnswer {
  if (!request) return refused('bad request');
  const held = holder();
  if (!held) return refused('not signed in');
  const holder_app = appFlavor();
  if (request.app === holder_app) return refused('same app');
  const { person, key } = held;
  // An offer only tells who is signed in; nothing is signed, so no device key or time is needed
  // yet.
  if (request.kind === 'offer') return { v: SOCKET_V, kind: 'offer', ...person, holder_app };

  const { app, device_key, time } = request;
  if (Math.abs(time - serverNowSec()) > JOIN_SKEW_SECONDS) return refused('time');
  // The proof is made for this person, app, device key and time together. The time goes back
  // unchanged in the answer, so the asker holds each value that went into it.
  const group_proof = signJoinProof(key, { personUid: person.person_uid, app, deviceKey: device_key, time });
  log.info(`[one-login] socket: signed a join for ${app} on this Mac`);
  return { v: SOCKET_V, kind: 'proof', ...person, group_key: publicKeyB64(key), time, group_proof, holder_app };
}
