/** A company's people, and the person's own addresses, devices and account. All of it lives on the network service. */
import { type Refusal, refusal } from '#core/base/refusal';
import { type Answer, type HttpMethod, personCall } from '#core/network/client';
import { apiRootBase } from '#core/network/endpoint';
import { NeedsSignIn } from '#core/network/errors';
import { SERVICE_NAME, SUPPORT_EMAIL } from '#shared/addresses';
import { appDisplayName, isThistlecomb } from '#shared/edition';
import { NO_INTERNET } from '#shared/errors';
import { mailtoLink } from '#shared/mailto';
import { isKeyOf, isUuid, type JsonRecord, list, record, text, textOrNull } from '#shared/values';
import { SIGN_IN_FIRST } from './sign-in-words';

/**
 * A longer reason is cut rather than refused: of 1500 characters, the first 1000 are sent.
 */
const REASON_MAX = 1000;
const INVALID_ID = 'That is not a valid id.';
const DELETION_WORDS =
  'Tolvik has your request. Your login and personal data are deleted within 30 days; records your companies must keep by law stay with them.';
/** The routes that every edition may call. */
const PERSONAL = ['thistlecomb/people/me/', 'thistlecomb/devices', 'thistlecomb/device-groups/'];

/**
 * A failure is returned as a refusal with words for the person, so callers look at `ok`.
 */
export type PeopleResult<Data = unknown> = { ok: true; data: Data } | Refusal;

export interface DeletionAnswer {
  /**
   * This is the service's own word, `requested` when it gives none, or `email` when the person
   * still has to send the mail.
   */
  status: string;
  requestedAt: string | null;
  message: string;
  /** With the status "email": the request, ready to be mailed. */
  mailto?: string;
}

interface PeopleRequest {
  method: HttpMethod;
  /** The segments that follow the API's root. */
  path: string[];
  /** The company that the request is signed for. */
  company?: string;
  body?: unknown;
}

/**
 * Ids are compared and put into routes in this one form, so spaces and capitals in what the caller
 * passes do not matter.
 */
function uidOf(given: unknown): string {
  return text(given).trim().toLowerCase();
}

function failureWords(error: unknown): string {
  if (error instanceof NeedsSignIn) return SIGN_IN_FIRST;
  // Only an abort or a timeout is told apart by its name. Other failures, apart from a missing
  // sign-in, are reported as a lost connection.
  const timedOut = error instanceof Error && /^(Abort|Timeout)Error$/.test(error.name);
  return timedOut ? `${SERVICE_NAME} did not answer in time — try again.` : NO_INTERNET;
}

async function send({ method, path, company, body }: PeopleRequest): Promise<Answer | Refusal> {
  // No encoding keeps such a segment from turning the request into one for another route.
  if (path.some((segment) => /^\.{0,2}$/.test(segment))) return refusal(INVALID_ID);
  // `encodeURIComponent` throws on half of a surrogate pair, so such text is repaired first. A
  // slash inside an argument becomes "%2F" and cannot start a new segment.
  const route = path.map((segment) => encodeURIComponent(segment.toWellFormed())).join('/');
  // The finished route is compared, so the slash after `me` matters:
  // `thistlecomb/people/me/emails` passes in any edition, while `thistlecomb/people/merge` does
  // not.
  if (!isThistlecomb() && !PERSONAL.some((start) => route.startsWith(start))) {
    return refusal('Only in Tolvik Thistlecomb');
  }
  // A rejected call becomes a refusal here, so the callers below need no error handling for the
  // network.
  return personCall(method, `${apiRootBase()}/${route}`, company ?? null, body).catch((error: unknown) =>
    refusal(failureWords(error)),
  );
}

function wrap<Data>(answer: Answer | Refusal, pick: (data: JsonRecord) => Data): PeopleResult<Data> {
  // `ok` is what tells a refusal from an answer of the service. A refusal passes through unchanged
  // and `pick` is not run.
  if ('ok' in answer) return answer;
  const { status, data, message, code } = answer;
  if (status >= 200 && status < 300) return { ok: true, data: pick(record(data)) };
  // Status 0 stands for a request that got no answer, so it gets the offline words. Otherwise the
  // service's message is used, or its status if the message is empty.
  return refusal(status === 0 ? NO_INTERNET : message || `${SERVICE_NAME} answered ${status}`, code);
}

async function call(request: PeopleRequest, pick: (data: JsonRecord) => unknown = (data) => data) {
  return wrap(await send(request), pick);
}

async function callCompany(method: HttpMethod, companyUid: unknown, path: string[], body?: unknown) {
  const company = uidOf(companyUid);
  // The id is checked here because it becomes part of the route and also names the company that
  // the request is signed for. A wrong one is refused without a request.
  if (!isUuid(company)) return refusal(INVALID_ID);
  return call({ method, company, path: ['quendrill', company, 'people', ...path], body });
}

function callOwn(method: HttpMethod, path: string[], body?: unknown) {
  return call({ method, path: ['thistlecomb', ...path], body });
}

function deletionAnswer({ status, requested_at, message }: JsonRecord): DeletionAnswer {
  const words = textOrNull(message);
  // An empty status counts as missing and becomes `requested`. A message of nothing but spaces
  // gives way to our own words in the same way.
  return {
    status: textOrNull(status) || 'requested',
    requestedAt: textOrNull(requested_at),
    message: words?.trim() ? words : DELETION_WORDS,
  };
}

function deletionMailto(to: string, app: string, who: JsonRecord, reason: string): string {
  const facts = { 'Account email': text(who.email), Name: text(who.name), Person: text(who.uid), Reason: reason };
  // Facts without a value leave no line behind, so the mail has no empty labels.
  const lines = Object.entries(facts).flatMap(([label, value]) => (value ? `${label}: ${value}` : []));
  const body = ['Please delete my Tolvik account and personal data.', '', ...lines, '', `Sent from ${app}.`];
  return mailtoLink(to, `${app} account deletion request`, body.join('\n'));
}

/** `who` (`email`, `name`, `uid`) is used only when the service takes such requests by mail. */
export async function requestDeletion(given?: unknown, who?: unknown): Promise<PeopleResult<DeletionAnswer>> {
  // Trimming comes before the cut, so leading spaces do not use up the limit. A reason of spaces
  // alone is left out of the request.
  const reason = text(given).trim().slice(0, REASON_MAX);
  const path = ['thistlecomb', 'people', 'me', 'deletion-request'];
  const answer = await send({ method: 'POST', path, body: reason ? { reason } : {} });
  // Only a 404 leads to the mail. A refusal or any other status is handled like the answers of the
  // other operations.
  if ('ok' in answer || answer.status !== 404) return wrap(answer, deletionAnswer);
  const message = `This ${SERVICE_NAME} takes the request by e-mail: write to ${SUPPORT_EMAIL} — the message is ready.`;
  const mailto = deletionMailto(SUPPORT_EMAIL, appDisplayName(), record(who), reason);
  // `ok` here means that the mail is ready, not that the request was made: nothing is filed until
  // the person sends it.
  return { ok: true, data: { status: 'email', requestedAt: null, message, mailto } };
}

/**
 * `devices` and `signedInOn` send this same request and pick different parts of its answer.
 */
const LIST_DEVICES: PeopleRequest = { method: 'GET', path: ['thistlecomb', 'devices'] };

/**
 * The keys are the names that `peopleCall` accepts, so adding an entry makes it callable.
 * Arguments arrive as `unknown`, which is why ids pass through `uidOf` or `text` before they enter
 * a route.
 */
const people = {
  list: (company) => callCompany('GET', company, []),
  invite: (company, invited) => {
    // Only these three fields go on to the service, and anything else in `invited` is dropped. A
    // missing title is sent as null.
    const { email, role, title = null } = record(invited);
    return callCompany('POST', company, ['invite'], { email, role, title });
  },
  update: (membership, changes) => callOwn('POST', ['memberships', uidOf(membership)], changes),
  move: (membership, company) =>
    callOwn('POST', ['memberships', uidOf(membership), 'move'], { to_company_uid: uidOf(company) }),
  end: (membership) => callOwn('DELETE', ['memberships', uidOf(membership)]),
  attachEmail: (company, person, email) => callCompany('POST', company, [uidOf(person), 'emails'], { email }),
  merge: (from, into) =>
    callOwn('POST', ['people', 'merge'], { from_person_uid: uidOf(from), into_person_uid: uidOf(into) }),

  requestDeletion,
  addMyEmail: (email) => callOwn('POST', ['people', 'me', 'emails'], { email }),
  confirmMyEmail: (email, code) => callOwn('POST', ['people', 'me', 'emails', 'confirm'], { email, code }),
  devices: () => call(LIST_DEVICES, ({ devices }) => list(devices)),
  // Null means that the service gave no such list, which a caller can tell from an empty one.
  signedInOn: () => call(LIST_DEVICES, ({ signed_in_on }) => (Array.isArray(signed_in_on) ? signed_in_on : null)),
  revokeDevice: (device) => callOwn('DELETE', ['devices', text(device)]),
  revokeDeviceGroup: (group) => callOwn('DELETE', ['device-groups', text(group)]),
} satisfies Record<string, (...args: unknown[]) => Promise<PeopleResult>>;

export type PeopleOperation = keyof typeof people;

export async function peopleCall(name: unknown, ...args: unknown[]): Promise<PeopleResult> {
  // The name is checked before the lookup, so inherited names such as `constructor` are refused
  // like unknown ones.
  if (!isKeyOf(name, people)) return refusal('Unknown people operation');
  // The operations take different numbers of arguments. The wider type lets one call pass on
  // whatever was given, and each operation checks its own.
  const operation: (...args: unknown[]) => Promise<PeopleResult> = people[name];
  return operation(...args);
}
