/** What a failed bank login means, and how its message may be logged. */
import { perRun } from '#core/base/lifecycle';
import { clip, collapseSpaces } from '#shared/text';

export const LOCK_WORDS = /ERR(?:104|005|319)|\block(?:ed)?\b|too many|blocked|wait \d+ ?min|try again in \d/i;
export const LOCKED_WORDS =
  'The bank has locked this login for a few minutes. Nothing was retried — wait, then press Sign in again.';
export const WRONG_CODE_WORDS = 'That code was not accepted — try again.';

const MAX_LOGGED_CHARS = 80;

export type LoginStage = 'password' | 'code';
export type FailureClass = 'unreachable' | 'locked' | 'refused' | 'wrong-code';

interface LoginFailure {
  httpStatus?: number;
  error?: string;
  notSent?: true;
}

const stagesLogged = perRun(() => new Set<LoginStage>());

/** A login that our own request budget held back says nothing about the password. */
export function classifyFailure(
  { httpStatus = 0, error = '', notSent }: LoginFailure,
  stage: LoginStage,
): FailureClass {
  if (notSent || httpStatus === 0 || httpStatus === 408 || httpStatus >= 500) return 'unreachable';
  if (httpStatus === 429 || LOCK_WORDS.test(error)) return 'locked';
  if (httpStatus < 400) return 'unreachable';
  return stage === 'password' ? 'refused' : 'wrong-code';
}

export function redactBankMessage(message: string | null | undefined, username: string): string {
  const user = username.trim();
  const withoutEmails = collapseSpaces(message ?? '').replace(/[^\s@<>()]+@[^\s@<>()]+/g, '<email>');
  const withoutUser = user.length >= 2 ? withoutEmails.replaceAll(user, '<user>') : withoutEmails;
  return clip(withoutUser.replace(/[\w+/=-]{20,}/g, '<token>').replace(/\d{4,}/g, '####'), MAX_LOGGED_CHARS);
}

/** A line for the log, for the first answer of each stage in a run; null after that. */
export function loginDiagnostic(
  mcId: number,
  stage: LoginStage,
  httpStatus: number | null | undefined,
  message: string | null | undefined,
  username: string,
): string | null {
  if (stagesLogged().has(stage)) return null;
  stagesLogged().add(stage);
  const said = redactBankMessage(message, username);
  return `[bank-login] mc=${mcId} first ${stage}-step answer this launch: HTTP ${httpStatus || 'none'} ${said ? `"${said}"` : '(no message)'}`;
}
