/** A signed-in person's session: "me", renewal, the administrators' step-up and sign-out. */
import { ANSWER_CODES } from '#shared/answer-codes';
import { MINUTE_MS } from '#shared/days';
import { REGISTRY_SHA256, REGISTRY_VERSION } from '#shared/log-types';
import type { JsonRecord } from '#shared/values';
import { personAnswer } from '../directory';
import type { Grant, Network, PersonCall } from '../network';
import { refuse } from '../refusals';
import { passThroughEnd } from './devices';

const MAX_WRONG_CODES = 5;
const WRONG_CODE_MEMORY_MS = 10 * MINUTE_MS;

interface SessionHandle {
  /** Laid over every "me" answer, for `min_version`, `sync_rewind` or an answer that is wrong. */
  meOverrides: JsonRecord;
}

function isoOrNull(time: number | null): string | null {
  return time === null ? null : new Date(time).toISOString();
}

/** How the pass-through stands, as "me" and a step-up both tell it. */
export function passThroughAnswer(network: Network, call: PersonCall): JsonRecord {
  // The end time is shown to administrators alone, whereas `two_factor_at` is told to anyone who
  // has proven a factor on this device.
  return {
    godmode_ready: network.passesThrough(call),
    godmode_until: call.person.isAdmin ? isoOrNull(passThroughEnd(call.device)) : null,
    two_factor_at: isoOrNull(call.device.twoFactorAt),
  };
}

function companyEntry(network: Network, grant: Grant, call: PersonCall): JsonRecord {
  const { uid, name, type, bankKind, bankConnections, rules } = grant.company;
  const { membership } = grant;
  // With a membership the company's own fields sit under `company`, beside the role; without one
  // they lie at the top of the entry.
  const naming = membership
    ? { company: { uid, name, type }, membership_uid: membership.uid, role: membership.role, title: membership.title }
    : { uid, name, type };
  const entry = {
    ...naming,
    abilities: grant.abilities,
    can_admin: grant.can('people.admin'),
    bank_kind: bankKind,
    bank_connections: bankConnections,
    rules,
  };
  // Parts are laid over the entry in the order in which families added them, so a later part wins
  // over an earlier one and over the fields above. A part without `company` gives undefined, which
  // `Object.assign` skips.
  return Object.assign(entry, ...network.meParts.map((part) => part.company?.(grant, call)));
}

function meAnswer(network: Network, call: PersonCall): JsonRecord {
  const { person } = call;
  // Split below by membership: grants that have one become `memberships`, the others
  // `godmode_companies`.
  const grants = network.grantsOf(call);
  const entry = (grant: Grant) => companyEntry(network, grant, call);
  const me = {
    person: personAnswer(person),
    memberships: grants.filter(({ membership }) => membership).map(entry),
    godmode: person.isAdmin,
    godmode_companies: grants.filter(({ membership }) => !membership).map(entry),
    godmode_needs_authenticator: person.isAdmin && !network.passesThrough(call),
    ...passThroughAnswer(network, call),
    features: Object.fromEntries([...network.features].map((name) => [name, true])),
    registry: { version: REGISTRY_VERSION, sha256: REGISTRY_SHA256 },
    min_version: null,
  };
  return Object.assign(me, ...network.meParts.map((part) => part.top?.(call)));
}

export function sessionRoutes(network: Network): SessionHandle {
  const handle: SessionHandle = { meOverrides: {} };
  // Shared by all administrators and filtered by person when counted. A correct code does not
  // clear it.
  let wrongCodes: { personUid: string; at: number }[] = [];

  // The overrides come last and replace whole members: setting `registry` there drops both its
  // version and its hash unless they are given again.
  network.personRoute('GET', 'me', (call) => ({ ...meAnswer(network, call), ...handle.meOverrides }));

  // The old token keeps working until the new one is first used, and for two minutes after that,
  // so an answer lost on the way does not sign the device out.
  network.personRoute('POST', 'session/renew', ({ device, token }) => network.devices.issueToken(device, token));

  network.personRoute('POST', 'session/step-up', (call) => {
    const { person, device, body } = call;
    if (!person.isAdmin) refuse(403, ANSWER_CODES.notAnAdministrator, 'Only administrators step up.');
    // Each wrong code is forgotten ten minutes after it was entered. With five entered at minutes
    // 0 to 4, even the right code gets 429 until minute 10, when the first one drops out.
    wrongCodes = wrongCodes.filter(({ at }) => network.now() - at < WRONG_CODE_MEMORY_MS);
    if (wrongCodes.filter(({ personUid }) => personUid === person.uid).length >= MAX_WRONG_CODES) {
      refuse(429, ANSWER_CODES.tooManyStepUpCodes, 'Too many attempts.');
    }
    if (body.code !== person.authenticatorCode) {
      // Recorded before `refuse`, which throws, so nothing after it would run.
      wrongCodes.push({ personUid: person.uid, at: network.now() });
      refuse(422, ANSWER_CODES.wrongStepUpCode, 'The code is not valid.');
    }
    device.twoFactorAt = network.now();
    return passThroughAnswer(network, call);
  });

  network.personRoute('POST', 'auth/sign-out', ({ device }) => {
    // Ends this device; its tokens stop working because their holder must be active.
    device.state = 'ended';
    return {};
  });

  return handle;
}
