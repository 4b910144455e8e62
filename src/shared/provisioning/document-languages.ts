/** The languages in which orders and other documents are written. */
import { unique } from '#shared/collections';
import { isOneOf, lowerOrNull, oneOf } from '#shared/values';

export const DOCUMENT_LANGUAGES = ['en', 'fr', 'it', 'es'] as const;
export type DocumentLanguage = (typeof DOCUMENT_LANGUAGES)[number];

const SWITCHED_ON: readonly string[] = ['en'];

/** English first. */
function languagesOn(switchedOn: readonly string[]): DocumentLanguage[] {
  const written = switchedOn.map(lowerOrNull).filter((language) => isOneOf(language, DOCUMENT_LANGUAGES));
  return unique<DocumentLanguage>(['en', ...written]);
}

/** The language asked for when it is on, else English. */
export function pickDocLang(asked: unknown, switchedOn = SWITCHED_ON): DocumentLanguage {
  return oneOf(lowerOrNull(asked), languagesOn(switchedOn)) ?? 'en';
}
