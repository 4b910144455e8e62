/** Between WebAuthn's JSON forms, which the service speaks, and the add-on's records. */
import { fromBase64url } from '#core/base/hash';
import type { Assertion, AssertionRequest, Registration, RegistrationRequest } from '#core/base/passkey-addon';
import { NETWORK_DOMAIN } from '#shared/addresses';
import { type JsonRecord, list, parseJson, record, text, textOrNull } from '#shared/values';

/** The only relying party that this app acts for. */
export const RP_ID = NETWORK_DOMAIN;

/**
 * An entry may be a bare id or an object with an `id`. Anything else becomes an empty string,
 * which the pattern then drops, so one bad entry does not spoil the rest.
 */
function ids(entries: unknown): string[] {
  return list(entries)
    .map((entry) => textOrNull(entry) ?? textOrNull(record(entry).id) ?? '')
    .filter((id) => /^[\w-]{8,1400}$/.test(id));
}

/**
 * The challenge is taken from `publicKey`, or from beside it when it is not there. It must be at
 * least 22 characters of unpadded base64url.
 */
function usableChallenge(data: JsonRecord, rpId: unknown): string | null {
  const challenge = text(record(data.publicKey).challenge ?? data.challenge);
  // Options that name no relying party are taken as meant for `RP_ID`; those that name another are
  // refused.
  return /^[\w-]{22,}$/.test(challenge) && (rpId ?? RP_ID) === RP_ID ? challenge : null;
}

/** Null when the options cannot be used. */
export function requestOptions(data: unknown): AssertionRequest | null {
  const options = record(record(data).publicKey);
  const challenge = usableChallenge(record(data), options.rpId);
  const allow = ids(options.allowCredentials);
  // Spreading false adds nothing, so with no usable ids `allowCredentials` is absent and not an
  // empty list.
  return challenge ? { rpId: RP_ID, challenge, ...(allow.length > 0 && { allowCredentials: allow }) } : null;
}

/** Null when the options cannot be used. */
export function creationOptions(data: unknown): RegistrationRequest | null {
  const options = record(record(data).publicKey);
  const challenge = usableChallenge(record(data), record(options.rp).id);
  const { id, name, displayName } = record(options.user);
  // Without a `displayName` the account name stands in. The name itself has no substitute, so an
  // empty one makes the options unusable.
  const user = { id: text(id), name: text(name), displayName: text(displayName ?? name) };
  if (!challenge || !/^[\w-]{8,}$/.test(user.id) || !user.name) return null;
  const exclude = ids(options.excludeCredentials);
  return { rpId: RP_ID, challenge, user, ...(exclude.length > 0 && { excludeCredentials: exclude }) };
}

/**
 * The part that both kinds of answer share. `id` and `rawId` are the same text, because the JSON
 * form writes the raw bytes as base64url.
 */
function credential(id: string, response: JsonRecord): JsonRecord {
  return {
    id,
    rawId: id,
    type: 'public-key',
    authenticatorAttachment: 'platform',
    response,
    clientExtensionResults: {},
  };
}

export function assertionCredential(assertion: Assertion): JsonRecord {
  const { credentialId, clientDataJSON, authenticatorData, signature, userHandle } = assertion;
  // `userHandle` is left out when the authenticator gave none, so the service never sees it empty.
  return credential(credentialId, { clientDataJSON, authenticatorData, signature, ...(userHandle && { userHandle }) });
}

export function registrationCredential({ credentialId, clientDataJSON, attestationObject }: Registration): JsonRecord {
  // The transports are fixed here and not reported by the add-on.
  return credential(credentialId, { clientDataJSON, attestationObject, transports: ['internal', 'hybrid'] });
}

/** The challenge as the authenticator wrote it, which is how the service will read it. */
export function signedChallenge({ clientDataJSON }: Assertion): string | null {
  // Decodes base64url to JSON text and takes its `challenge`. The result is null when that member
  // is not text.
  return textOrNull(record(parseJson(fromBase64url(clientDataJSON).toString())).challenge);
}
