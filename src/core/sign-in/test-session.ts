/** A development run can start signed in, from a session prepared in a file. */

import { readFileSync } from 'node:fs';
import type { Person } from '#core/identity/session-store';
import { privateKeyFromPkcs8 } from '#core/network/ed25519';
import { SERVICE_NAME } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { isUuid, list, record, textOrNull } from '#shared/values';

const LOOPBACK_HOSTS = ['127.0.0.1', '[::1]', '::1'];

interface TestSession {
  token: string;
  pkcs8: Buffer;
  person: Person;
}

/** By address only: the name "localhost" can be made to point anywhere. */
export function isLoopbackBase(address: string): boolean {
  // URL.parse answers null for what is no URL. The empty string that stands in for it is not in
  // the list, so the answer is false.
  return LOOPBACK_HOSTS.includes(URL.parse(address)?.hostname ?? '');
}

/**
 * Throws on whatever it cannot use; testSessionFrom turns the message into the reason.
 */
function parseTestSession(json: string): TestSession {
  const file = record(JSON.parse(json));
  const token = textOrNull(file.token);
  const { uid, name, emails } = record(file.person);
  // Base64 decoding skips characters it does not know instead of throwing. A missing key becomes
  // an empty buffer, which the next check catches, and a garbled one is left to the key parser.
  const pkcs8 = Buffer.from(textOrNull(file.device_key_pkcs8_b64) ?? '', 'base64');
  if (!token || !isUuid(uid) || pkcs8.length === 0) throw new Error('needs token, device_key_pkcs8_b64 and person.uid');
  if (privateKeyFromPkcs8(pkcs8).asymmetricKeyType !== 'ed25519') throw new Error('the device key is not Ed25519');
  // An entry may be an address or an object with an email. Anything else becomes an empty list,
  // which flatMap drops.
  const addresses = list(emails).flatMap((entry) => textOrNull(entry) || textOrNull(record(entry).email) || []);
  const person = {
    uid: uid.toLowerCase(),
    name: textOrNull(name),
    emails: addresses.map((email) => ({ email, confirmed: true })),
  };
  return { token, pkcs8, person };
}

/** `reason` says why a file that was named is ignored. */
export function testSessionFrom(
  env: NodeJS.ProcessEnv,
  apiBase: string,
  installed: boolean,
  read = (path: string) => readFileSync(path, 'utf8'),
): { session: TestSession | null; reason: string | null } {
  const path = env.QUENDRILL_TEST_SESSION;
  // Without the variable there is nothing to report, so the reason is null as well.
  if (!path) return { session: null, reason: null };
  const ignored = (why: string) => ({ session: null, reason: `QUENDRILL_TEST_SESSION ignored: ${why}` });
  // Both refusals come before the read, so an installed app does not even open the named file.
  if (installed) return ignored('an installed app never takes a test session');
  if (!isLoopbackBase(apiBase)) return ignored(`${SERVICE_NAME} does not point at 127.0.0.1`);
  try {
    return { session: parseTestSession(read(path)), reason: null };
  } catch (error) {
    return ignored(errorText(error));
  }
}
