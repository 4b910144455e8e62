/** What an answer of the network service means for the card, and how a refusal is told. */
import { SERVICE_NAME } from '#shared/addresses';
import { ANSWER_CODES } from '#shared/answer-codes';
import { labelOf, labelsOf } from '#shared/company/card/paths';
import { type CompanyCard, LOGO_MAX_BYTES } from '#shared/company/card/records';
import { joinWords } from '#shared/text';
import { numberOr, record, recordOrNull, text, texts } from '#shared/values';

export const CARD_CODES = {
  absent: 2790,
  stale: 2791,
  locked: 2792,
  invalid: 2793,
  notWritable: 2794,
  badFile: 2795,
  noDocument: 2796,
  verifiedDocument: 2797,
  notReady: 2798,
} as const;

/** `legacy`: the service has no company cards yet. */
export type AnswerClass = 'ok' | 'conflict' | 'legacy' | 'retry' | 'refused';

/** With one of these, a 404 comes from a service that does know the route. */
const KNOWING_NOT_FOUND: (number | null)[] = [CARD_CODES.noDocument, 2027, 2840, 2847];
/**
 * Status 0 stands for no answer at all, which wordsOfStatus tells as no connection. With these a
 * change is worth sending again, unlike other statuses below 500.
 */
const PASSING_STATUSES = [0, 401, 408, 425, 429];
const MOST_REASONS = 3;

export const LOGO_TOO_LARGE = 'The logo is over 2 MB — choose a smaller picture.';
export const FILE_TOO_LARGE = 'The file is over 15 MB — scan it at a lower resolution, or split it.';
export const WRONG_FILE_KIND = 'Only PDF, JPEG or PNG files can be added to the company card (a logo: PNG or JPEG).';
export const DOCUMENT_GONE = 'That document is not on the company card any more.';
export const VERIFIED_DOCUMENT_STAYS = 'A verified document stays on the company card — it can’t be removed.';

/**
 * Keyed by answer code. Codes missing here, such as 2792 and 2793, get sentences that refusalWords
 * builds from the body. The type promises a string for every number, yet an unlisted one gives
 * undefined, so a lookup needs a fallback.
 */
const FIXED_WORDS: Record<number, string> = {
  2790: `The new company card is not on ${SERVICE_NAME} yet — this was saved the way it was saved before.`,
  2791: 'Someone else changed the company card at the same time. Your change was put on the newest card.',
  2797: VERIFIED_DOCUMENT_STAYS,
  2798: 'The company card was not ready — try again in a moment.',
  2799: 'The company card changes only through the card itself.',
  2094: `Your access to this company was removed on ${SERVICE_NAME}.`,
  2095: 'Only the company’s Owners and Managers change the company card.',
  2096: 'Enter your authenticator code again to change the company card.',
  2027: `${SERVICE_NAME} does not know this company.`,
  2840: 'Personal accounts aren’t switched on yet.',
  2842: 'This app doesn’t know personal accounts yet — update it.',
  2847: 'This is not a personal account.',
};

/**
 * The first match wins, so the narrow pairs of status and code stand before the broad ranges: 503
 * with 2790 is `legacy`, while 503 with another code falls through to the rule for 500 and above
 * and is `retry`. What matches nothing is `refused`.
 */
export function classifyAnswer(status: number, code: number | null): AnswerClass {
  if ([200, 201, 304].includes(status)) return 'ok';
  if (status === 409 && code === CARD_CODES.stale) return 'conflict';
  if (status === 503 && code === CARD_CODES.absent) return 'legacy';
  // A 404 with no code, or with an unlisted one, counts as a route that the service lacks. With
  // 2796 the route exists and only the document is gone, so it ends as `refused`. A 405 counts
  // only without a code.
  if ((status === 404 && !KNOWING_NOT_FOUND.includes(code)) || (status === 405 && code === null)) return 'legacy';
  if (PASSING_STATUSES.includes(status) || status >= 500) return 'retry';
  if (status === 403 && code === ANSWER_CODES.stepUpNeeded) return 'retry';
  return status === 428 && code === CARD_CODES.notReady ? 'retry' : 'refused';
}

export function lockedWords(paths: string[], card: CompanyCard | null): string {
  const labels = labelsOf(paths, card);
  // The verb follows the number of labels, not of paths; with no label the subject is "This field
  // comes".
  const subject = `${joinWords(labels) || 'This field'} ${labels.length > 1 ? 'come' : 'comes'}`;
  return `${subject} from the company register and can’t be changed here. If the register is wrong, ask Tolvik to correct it.`;
}

export function notWritableWords(paths: string[], card: CompanyCard | null): string {
  const fields = joinWords(labelsOf(paths, card)) || 'a field';
  return `Not saved — ${fields} can’t be changed from this app. Update the app if this keeps happening.`;
}

function invalidWords(errors: unknown, card: CompanyCard | null): string {
  // Each field gives only its first message, whether one string or a list came. Its closing full
  // stop goes, since the reasons are joined by semicolons and the sentence adds its own: `['Too
  // long.', 'Bad']` becomes "Too long". Fields after the third are left out.
  const reasons = Object.entries(record(errors))
    .slice(0, MOST_REASONS)
    .map(([path, messages]) => `${labelOf(path, card)}: ${text([messages].flat()[0]).replace(/\.$/, '')}`);
  if (reasons.length === 0) return `Not saved — ${SERVICE_NAME} did not accept the value. Check it and try again.`;
  return `Not saved — ${reasons.join('; ')}.`;
}

function fileWords(status: number, maxBytes: unknown): string {
  // The limit sent along tells which file was too large: one up to LOGO_MAX_BYTES is the logo's.
  // Without a number it counts as infinite, which gives the words for a document.
  if (status === 413) return numberOr(maxBytes, Infinity) <= LOGO_MAX_BYTES ? LOGO_TOO_LARGE : FILE_TOO_LARGE;
  return status === 415 ? WRONG_FILE_KIND : 'The file could not be read — choose it again.';
}

/** The fields and items to which the service objects, as far as it names them. */
export function refusedPaths(answered: unknown): string[] {
  const body = record(answered);
  const details = record(record(body.error).details);
  // Locked paths and errors may stand at the top of the body or under `error.details`; the top
  // wins. These defaults step in only for undefined, not for null.
  const { locked = details.locked, errors = details.errors, unknown, read_only } = body;
  return [...texts(locked), ...Object.keys(record(errors)), ...texts(unknown), ...texts(read_only)];
}

function wordsOfStatus(status: number): string {
  if (status === 0) return `No connection — saved on this Mac; it goes to ${SERVICE_NAME} when you’re back online.`;
  if (status >= 500) return `${SERVICE_NAME} did not answer properly — saved on this Mac and sent again shortly.`;
  if (status === 403) return 'Your role in this company doesn’t allow changing the company card.';
  return `${SERVICE_NAME} refused the change (HTTP ${status}).`;
}

export function refusalWords(
  answer: { status: number; code: number | null; body: unknown },
  card: CompanyCard | null = null,
): string {
  const { status, code } = answer;
  const body = record(answer.body);
  const details = record(record(body.error).details);
  switch (code) {
    case CARD_CODES.locked:
      // Where neither place has a list, the legal name is taken as the locked field. An empty list
      // counts as given.
      return lockedWords(texts(body.locked ?? details.locked ?? ['identity.legal_name']), card);
    case CARD_CODES.invalid:
      return invalidWords(recordOrNull(body.errors) ?? details.errors, card);
    case CARD_CODES.notWritable:
      return notWritableWords([...texts(body.unknown), ...texts(body.read_only)], card);
    case CARD_CODES.badFile:
      return fileWords(status, body.max_bytes);
    case CARD_CODES.noDocument:
      return body.external_url
        ? 'This document is kept on the Tolvik document host — it opens from there.'
        : DOCUMENT_GONE;
    default:
      // A null code is looked up as 0, which has no entry, so the status decides: 403 without a
      // code speaks of the role.
      return FIXED_WORDS[code ?? 0] ?? wordsOfStatus(status);
  }
}
