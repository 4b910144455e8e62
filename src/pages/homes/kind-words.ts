import type { CompanyKind } from '#shared/company-kind';

const KIND_WORDS: Record<CompanyKind, string | null> = {
  vessel: 'Vessel',
  shore: 'Shore-based',
  holding: 'Holding',
  // Its name says enough.
  personal: null,
};

/** The small word beside a company's name; null when it needs none. */
export function kindWords(kind: CompanyKind | null | undefined): string | null {
  return kind ? KIND_WORDS[kind] : 'Kind not set';
}
