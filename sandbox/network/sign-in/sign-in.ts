/** Signing in with a password and a one-time code. */
import { ANSWER_CODES } from '#shared/answer-codes';
import { MINUTE_MS } from '#shared/days';
import type { JsonRecord } from '#shared/values';
import { randomToken } from '../crypto';
import type { Person } from '../directory';
import type { Network } from '../network';
import { refuse, requiredText } from '../refusals';
import { maskedAddress } from './codes';
import { type DeviceClaim, readDeviceClaim, requireDeviceProof } from './devices';

const CHALLENGE_LIFE_MS = 10 * MINUTE_MS;
const MAX_WRONG_CODES = 5;

interface Attempt {
  person: Person;
  email: string;
  claim: DeviceClaim;
  expiresAt: number;
  /**
   * Null when the person's second factor involves no mail, that is for `authenticator` and `none`.
   */
  mailedCode: string | null;
  wrongCodes: number;
}

export function signInRoutes(network: Network): void {
  const attempts = new Map<string, Attempt>();

  function mailCode({ secondFactor }: Person, email: string): string | null {
    return secondFactor === 'email' || secondFactor === 'both' ? network.codes.send(email, 'sign-in') : null;
  }

  // An unknown challenge and an expired one get the same 410, so the caller starts again in both
  // cases.
  function attemptOf(body: JsonRecord): [challenge: string, attempt: Attempt] {
    const challenge = requiredText(body, 'challenge');
    const attempt = attempts.get(challenge);
    if (!attempt || network.now() > attempt.expiresAt)
      refuse(410, ANSWER_CODES.challengeExpired, 'This sign-in has expired.');
    return [challenge, attempt];
  }

  network.openRoute('POST', 'thistlecomb/auth/start', ({ body }) => {
    const claim = readDeviceClaim(body);
    const email = requiredText(body, 'email').toLowerCase();
    const person = network.directory.findPersonByEmail(email);
    // An unknown address and a wrong password give the same answer.
    if (!person || person.password !== body.password)
      refuse(403, ANSWER_CODES.wrongPassword, 'These credentials do not match.');
    const challenge = randomToken();
    const mailedCode = mailCode(person, email);
    attempts.set(challenge, {
      person,
      email,
      claim,
      expiresAt: network.now() + CHALLENGE_LIFE_MS,
      mailedCode,
      wrongCodes: 0,
    });
    return { challenge, method: person.secondFactor, masked_destination: mailedCode && maskedAddress(email) };
  });

  network.openRoute('POST', 'thistlecomb/auth/resend', ({ body }) => {
    const [, attempt] = attemptOf(body);
    // Replaces the earlier code, which stops working. The expiry and the count of wrong codes stay
    // as they were, so asking again does not win more tries.
    attempt.mailedCode = mailCode(attempt.person, attempt.email);
    return {};
  });

  network.openRoute('POST', 'thistlecomb/auth/verify', ({ body }) => {
    const [challenge, attempt] = attemptOf(body);
    const { person, claim, mailedCode } = attempt;
    // Comes before the codes are looked at, so a bad device proof does not count as a wrong code.
    requireDeviceProof(claim, challenge, requiredText(body, 'device_proof'));
    // After five wrong codes the sixth try gets 429 even if its code is right; a new start is
    // needed.
    if (attempt.wrongCodes >= MAX_WRONG_CODES) refuse(429, null, 'Too many wrong codes — enter your password again.');

    const hasAuthenticator = person.secondFactor === 'authenticator' || person.secondFactor === 'both';
    // With `both`, either code signs in, but just the authenticator's marks the device as having
    // proven a strong factor.
    const twoFactor = hasAuthenticator && body.code === person.authenticatorCode;
    // The null check matters for `authenticator`: without it a body whose `code` is null would
    // equal the missing mailed code and pass. With `none` no code is asked for.
    if (person.secondFactor !== 'none' && !twoFactor && (mailedCode === null || body.code !== mailedCode)) {
      attempt.wrongCodes += 1;
      refuse(422, null, 'The code is not valid.');
    }
    // A challenge serves one sign-in; using it again gives 410.
    attempts.delete(challenge);
    return network.devices.signIn(person, claim, { twoFactor }).answer;
  });
}
