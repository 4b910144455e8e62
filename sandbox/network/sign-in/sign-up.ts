/** The ways of signing in that are open, and new accounts. */
import { ANSWER_CODES } from '#shared/answer-codes';
import { MINUTE_MS } from '#shared/days';
import { text } from '#shared/values';
import { randomToken } from '../crypto';
import type { Network } from '../network';
import { refuse, requiredText } from '../refusals';
import { maskedAddress } from './codes';
import { type DeviceClaim, readDeviceClaim, requireDeviceProof } from './devices';

/**
 * Registers the open routes for a two-step sign-up. The start route stores the email, the device
 * claim and the sent code under a random challenge; the verify route needs that challenge, a
 * device proof and the code before it adds the person and signs the device in. The pending
 * sign-ups live in a map in the closure, so they belong to one call of `signUpRoutes`.
 */
const SIGN_UP_LIFE_MS = 10 * MINUTE_MS;
const PASSWORD_MIN = 10;

/** The handle's `options` are the answer to "which ways are open", for tests to change. */
export function signUpRoutes(network: Network) {
  // The options route answers with this very object, so a change made through the handle shows in
  // the next answer. Here only `signup` is enforced, and only at the start: a sign-up already
  // begun can still be verified after it is switched off.
  const options = { passkeys: true, passkey_handoff: true, qr: true, signup: true, google: true, apple: true };
  const begun = new Map<string, { email: string; claim: DeviceClaim; code: string; expiresAt: number }>();

  network.openRoute('GET', 'thistlecomb/auth/options', () => options);

  network.openRoute('POST', 'thistlecomb/auth/signup/start', ({ body }) => {
    if (!options.signup) refuse(403, 2215, 'Sign-up is not open.');
    const claim = readDeviceClaim(body);
    const email = requiredText(body, 'email').toLowerCase();
    const challenge = randomToken();
    const code = network.codes.send(email, 'sign-up');
    begun.set(challenge, { email, claim, code, expiresAt: network.now() + SIGN_UP_LIFE_MS });
    return { challenge, masked_destination: maskedAddress(email) };
  });

  network.openRoute('POST', 'thistlecomb/auth/signup/verify', ({ body }) => {
    const challenge = requiredText(body, 'challenge');
    const signUp = begun.get(challenge);
    if (!signUp || network.now() > signUp.expiresAt) {
      refuse(410, ANSWER_CODES.challengeExpired, 'This sign-up has expired — start again.');
    }
    const { email, claim } = signUp;
    const [name, password] = [text(body.name).trim(), text(body.password)];
    requireDeviceProof(claim, challenge, requiredText(body, 'device_proof'));
    if (body.code !== signUp.code) refuse(422, ANSWER_CODES.wrongPassword, 'That code is not right — try again.');
    if (network.directory.findPersonByEmail(email)) {
      refuse(409, 2241, 'This email already has a Tolvik account — sign in instead.');
    }
    if (password.length < PASSWORD_MIN) refuse(422, 2242, 'Choose a longer password.');
    if (!name) refuse(422, 2243, 'Enter your name.');
    // Deleted only once every check has passed, so a mistyped code, a short password or an empty
    // name leaves the challenge usable until it expires. After this line the same challenge gets
    // the 410 answer.
    begun.delete(challenge);
    const person = network.directory.addPerson({ name, email, password });
    return { ...network.devices.signIn(person, claim).answer, new_account: true };
  });

  return { options };
}
