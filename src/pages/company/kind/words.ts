/** What the screens say about a company's kind. */

import { initialsOf } from '#pages/kit/avatar';
import { dayWord } from '#pages/kit/format';
import { type AccountProfile, COMPANY_KINDS, type CompanyKind, type KindSuggestion } from '#shared/company-kind';
import { roleWord } from '#shared/role-words';
import { joinPresent } from '#shared/text';

/**
 * The short words are for the chip and the window's head; sentences and cards take theirs from
 * KIND_LABEL.
 */
export const KIND_SHORT: Record<CompanyKind, string> = {
  vessel: 'Vessel',
  shore: 'Shore-based',
  holding: 'Holding',
  personal: 'Personal',
};

export const KIND_LABEL: Record<CompanyKind, string> = {
  vessel: 'Vessel company',
  shore: 'Shore-based company',
  holding: 'Holding company',
  personal: 'Personal account',
};

export const KIND_HINT: Record<CompanyKind, string> = {
  vessel: 'Owns or runs a yacht, with its crew, voyages and provisioning.',
  shore: 'Works from an office, such as a management firm or an agency.',
  holding: 'Owns other companies and assets, and has no payroll.',
  personal: 'One person’s own money, apart from any company.',
};

export const KIND_CHANGES =
  'The kind decides which tabs and which dashboard everyone in the company sees. No data is changed or removed.';

export const PERSONAL_CHANGES =
  'A personal account puts away the company’s tabs, such as tax, payroll and people. No data is removed, and nobody loses access.';

type Profile = AccountProfile | null;

/** Someone who can see a personal account. */
export interface AccessRow {
  name: string;
  role: string | null;
  title: string | null;
  /**
   * Only 'suspended' is marked in the list; other values add nothing.
   */
  status: string;
  isOwner: boolean;
}

export function kindsOffered(current: CompanyKind | null, personalOn: boolean): CompanyKind[] {
  // Keeps the order of COMPANY_KINDS. A company that is personal already keeps that option while
  // personalOn is false, or its own kind would be absent from the choices.
  return COMPANY_KINDS.filter((kind) => kind !== 'personal' || personalOn || current === 'personal');
}

/** The kind's label inside a sentence. */
export function kindPhrase(kind: CompanyKind): string {
  return KIND_LABEL[kind].toLowerCase();
}

export function mayChangeKind(profile: Profile): boolean {
  // Only an explicit false refuses. A null profile, or one without mayChange, counts as allowed,
  // and the save call can still refuse.
  return profile?.mayChange !== false;
}

export function kindChipWords(profile: Profile): { text: string; change: boolean; unset: boolean; tip: string } {
  const change = mayChangeKind(profile);
  // A profile that could not be read and one without a kind get the same words.
  if (!profile?.entityType) {
    const tip = change
      ? 'Say what kind of company this is — a vessel, shore-based or a holding.'
      : profile?.changeBlocked || 'Owners, Managers and Tolvik set what kind of company it is.';
    return { text: 'Kind not set', change, unset: true, tip };
  }
  const ending = change ? 'Click to change what kind of company it is.' : 'Owners, Managers and Tolvik change it.';
  return { text: KIND_SHORT[profile.entityType], change, unset: false, tip: kindTip(profile, ending) };
}

/** The kind in the window's head. */
export function kindEyebrowWords(profile: Profile): {
  word: string | null;
  link: boolean;
  unset: boolean;
  tip: string;
} {
  const { text, change: link, unset, tip } = kindChipWords(profile);
  if (unset) return { word: link ? 'Choose the kind' : null, link, unset, tip };
  // The chip's tip says that a click changes the kind, but the head opens the company card, so a
  // linked word gets its own ending.
  const linkTip = kindTip(profile, 'Opens the company card, where the kind is changed.');
  return { word: text, link, unset, tip: link ? linkTip : tip };
}

/**
 * The sheet's button and saveKind both follow this one rule. With 'vessel' stored, choosing
 * 'vessel' disables saving and choosing 'shore' allows it. blocked is null in both cases, as it is
 * given only to someone who may not change the kind.
 */
export function kindSheetState(
  profile: Profile,
  chosen: CompanyKind | null,
): { mayChange: boolean; saveDisabled: boolean; blocked: string | null } {
  const mayChange = mayChangeKind(profile);
  const whyNot =
    profile?.changeBlocked ||
    'Only the company’s Owners and Managers, or Tolvik, can change what kind of company it is.';
  return {
    mayChange,
    saveDisabled: !mayChange || !chosen || chosen === profile?.entityType,
    blocked: mayChange ? null : whyNot,
  };
}

export function kindStatusLine(profile: Profile): string {
  if (!profile?.entityType) return 'It has not been chosen yet.';
  // When the profile names nobody, setBy gives null and only the first sentence is left.
  return joinPresent([`Now: ${KIND_LABEL[profile.entityType]}.`, setBy(profile)], ' ');
}

/** The toast after saving; `viewers` is how many can see a personal account, when that was read. */
export function kindSavedWords(kind: CompanyKind, viewers: number | null): string {
  if (kind !== 'personal') return `Saved as ${kindPhrase(kind)}`;
  // Null means that the viewers were not read, which is not the same as none: 0 gives '0 people
  // can see it', and 1 gives '1 person can see it'.
  if (viewers === null) return 'Now a personal account';
  return `Now a personal account — ${viewers} ${viewers === 1 ? 'person can see it' : 'people can see it'}`;
}

export function confidenceWords({ confidence }: KindSuggestion): string {
  // Expects a fraction, not a percentage: 0.874 gives 87%.
  return `${Math.round(confidence * 100)}%`;
}

/** The line over the AI's reasons. When it `agrees` with the kind, it only explains. */
export function suggestionHead(suggestion: KindSuggestion, agrees: boolean): string {
  const phrase = kindPhrase(suggestion.entityType);
  // The percentage appears only in the second form, where the reader has to weigh the reading
  // against another kind.
  const head = agrees
    ? `Why Tolvik’s AI reads it as ${phrase}`
    : `Tolvik’s AI reads it as ${phrase} (${confidenceWords(suggestion)})`;
  return joinPresent([head, suggestion.at && dayWord(suggestion.at)]);
}

/** What to tell the person after the AI was asked. */
export function askedWords(profile: Profile, error: string | null | undefined): string | null {
  // An error comes first, even when a profile came with it.
  if (error) return `Kind: ${error}`;
  if (!profile?.suggestion) return null;
  const { suggestion, source, entityType } = profile;
  // Only a kind with source 'set' is called a choice. An inferred kind, or one from the network,
  // gets the plain sentence even if the suggestion differs.
  const dissent = source === 'set' && entityType !== suggestion.entityType ? ' — not what was chosen; see why' : '';
  return `Kind: reads as ${kindPhrase(suggestion.entityType)} (${confidenceWords(suggestion)})${dissent}.`;
}

export function accessLines(rows: readonly AccessRow[]): { name: string; role: string; initials: string }[] {
  return rows.map(({ name, role, title, status, isOwner }) => {
    // A title takes the place of the role word, and the marks follow it. Role 'manager' with
    // isOwner gives 'Manager · owner', while role 'owner' gets no mark, so that the word is not
    // said twice.
    const words = joinPresent([
      title || roleWord(role),
      isOwner && role !== 'owner' && 'owner',
      status === 'suspended' && 'suspended',
    ]);
    return { name, role: words || 'Member', initials: initialsOf(name) };
  });
}

function kindTip(profile: Profile, ending: string): string {
  // The parts keep this order, and absent ones drop out: a confirmed kind with no name on it
  // leaves just the ending.
  return joinPresent(
    [profile?.source === 'inferred' && 'Read by Tolvik — not confirmed yet.', setBy(profile), ending],
    ' ',
  );
}

function setBy(profile: Profile): string | null {
  // A date without a name is not shown, since the sentence needs someone to name.
  if (!profile?.by) return null;
  return `Set by ${profile.by}${profile.at ? ` on ${dayWord(profile.at)}` : ''}.`;
}
