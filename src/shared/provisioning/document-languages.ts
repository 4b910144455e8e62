/** The languages in which orders and other documents are written. */
import { unique } from '#shared/collections';
import { isOneOf, lowerOrNull, oneOf } from '#shared/values';

export const DOCUMENT_LANGUAGES = ['en', 'fr', 'it', 'es'] as const;
export type DocumentLanguage = (typeof DOCUMENT_LANGUAGES)[number];

const SWITCHED_ON: readonly string[] = ['en'];

/** The languages offered, English first. */
export function docLanguagesOn(switchedOn = SWITCHED_ON): DocumentLanguage[] {
  const written = switchedOn.map(lowerOrNull).filter((language) => isOneOf(language, DOCUMENT_LANGUAGES));
  return unique<DocumentLanguage>(['en', ...written]);
}

/** Whether there is more than one to choose from. */
export function docLanguageChoice(): boolean {
  return docLanguagesOn().length > 1;
}

/** The language asked for when it is on, else English. */
export function pickDocLang(asked: unknown, switchedOn = SWITCHED_ON): DocumentLanguage {
  return oneOf(lowerOrNull(asked), docLanguagesOn(switchedOn)) ?? 'en';
}

/** That of the first who asked for a written one, as far as it is on. */
export function firstDocLang(asked: readonly unknown[], switchedOn = SWITCHED_ON): DocumentLanguage {
  return pickDocLang(
    asked.find((language) => isOneOf(lowerOrNull(language), DOCUMENT_LANGUAGES)),
    switchedOn,
  );
}
