/** The ways in which AI work fails or has to wait, and the words for each. */
import { errorCode } from '#shared/errors';

/** A failed model call. The status is 0 when no answer came. */
export class ClaudeError extends Error {
  override readonly name: string = 'ClaudeError';
  readonly status: number;
  readonly body: unknown;

  constructor(message: string, status: number, body?: unknown) {
    super(message);
    this.status = status;
    this.body = body;
  }
}

const AUTH_REFUSALS = {
  'not-allowed': { status: 403, message: "Your role can't use Tolvik's AI for this company." },
  'sign-in': { status: 401, message: "Sign in to Tolvik to use Tolvik's AI." },
  busy: { status: 429, message: "Tolvik's AI is busy just now — wait a few minutes and try again." },
  network: { status: 0, message: "Tolvik's AI could not be reached — check the internet connection and try again." },
  issuer: { status: 503, message: "Tolvik's AI sign-in service isn't answering — try again in a few minutes." },
  off: { status: 404, message: "Tolvik's AI is not switched on." },
} as const;

export type AiAuthKind = keyof typeof AUTH_REFUSALS;

/** A refusal of AI access through the network service. */
export class AiAuthError extends ClaudeError {
  override readonly name = 'AiAuthError';
  readonly kind: AiAuthKind;

  constructor(kind: AiAuthKind) {
    super(AUTH_REFUSALS[kind].message, AUTH_REFUSALS[kind].status);
    this.kind = kind;
  }
}

/** Whether the message is an access sentence fit to be shown. "Off" is not one: a stored key takes over then. */
export function isAiAuthWords(message: unknown): message is string {
  return Object.entries(AUTH_REFUSALS).some(([kind, refusal]) => kind !== 'off' && refusal.message === message);
}

export function isBusyStatus(status: number): boolean {
  return status === 429 || status >= 500;
}

function isTimeOut(message: unknown): boolean {
  return /timed out/i.test(String(message));
}

/** No access, no model left, or a service that is busy or down. */
const UNASKED_STATUSES = [401, 403, 404, 429, 502, 503, 529];

/** The vendor refuses an account without credit as it does a faulty request, so that only its words tell. */
function isOutOfCredit(status: number | null | undefined, message: unknown): boolean {
  return status === 402 || (status === 400 && /credit balance|usage limit/i.test(String(message)));
}

/**
 * Whether no model could be asked. That says nothing about the item, so it is not one of the two failures after which
 * the item is given up. A request that timed out is: a large file may time out, and be paid for, every time.
 */
export function isUnasked(error: unknown): boolean {
  if (!(error instanceof ClaudeError)) return false;
  if (error.status === 0) return !isTimeOut(error.message);
  return UNASKED_STATUSES.includes(error.status) || isOutOfCredit(error.status, error.message);
}

/** Whether the person's role may not ask one, which waiting does not change. */
export function isClosedToRole(error: unknown): boolean {
  return error instanceof AiAuthError && error.kind === 'not-allowed';
}

const REFUSED_FILE_STATUSES = [400, 413, 415, 422];

/** Whether it lies in the file: it has a password, say, is too large, or is a photo of which the model makes nothing. */
export function isFilesFault(error: unknown): boolean {
  // What fails at this computer has a code. Without one, the photo could not be opened, or the answer made no sense.
  if (!(error instanceof ClaudeError)) return errorCode(error) === null;
  return REFUSED_FILE_STATUSES.includes(error.status) && !isUnasked(error);
}

/** The reader's sentence for a failed call. */
export function aiFailureWords(status: number | null | undefined, message?: unknown): string {
  if (isAiAuthWords(message)) return message;
  if (status === 401 || status === 403 || isOutOfCredit(status, message)) {
    return 'Reading documents is set up by Tolvik — ask Tolvik to switch it on.';
  }
  if (status === 0) {
    return isTimeOut(message)
      ? 'Tolvik’s reader took too long — try again in a minute.'
      : 'Tolvik’s reader could not be reached — check the internet connection and try again.';
  }
  if (isBusyStatus(status ?? -1)) return 'Tolvik’s reader is busy — try again in a minute.';
  if (/password/i.test(String(message))) {
    return 'This file has a password — add a copy without it, or add its figures by hand.';
  }
  return 'Tolvik could not read this document — try another copy, or add its figures by hand.';
}

export const WAITING_WORDS = {
  barrier: 'Waiting for Tolvik’s copy first',
  'off-lease': 'Another device reads this company’s documents — this one uses its results',
} as const;

export type WaitReason = keyof typeof WAITING_WORDS;

/** Automatic work that may not run now. Nothing has failed; the caller tries again later. */
export class AiWaiting extends Error {
  override readonly name = 'AiWaiting';
  readonly why: WaitReason;

  constructor(why: WaitReason) {
    super(WAITING_WORDS[why]);
    this.why = why;
  }
}
