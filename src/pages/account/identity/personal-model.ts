/** The offer of a personal account, and the list "My companies" inside it. */
import { uniqueBy } from '#shared/collections';
import { asKind, type CompanyKind, kindOfCompanyType } from '#shared/company-kind';
import { roleWord } from '#shared/role-words';
import { joinPresent } from '#shared/text';
import { clamp, isUuid, type JsonRecord, list, record, records, text, textOrNull } from '#shared/values';

const NAME_MAX = 191;
/**
 * One basis point is 0.01 %, so 10,000 are the whole.
 */
const WHOLE_IN_BASIS_POINTS = 10_000;

const KIND_WORDS: Record<CompanyKind, string> = {
  vessel: 'Vessel company',
  shore: 'Shore-based',
  holding: 'Holding',
  personal: 'Personal',
};

export interface PersonalOffer {
  show: boolean;
  label: string;
  existingUid: string | null;
}

export interface MyCompany {
  uid: string;
  name: string;
  kindWord: string;
  /**
   * Null when no usable share was given, which differs from a recorded "0 %".
   */
  sharePct: string | null;
  roles: string[];
  member: boolean;
  /** The line under the name. */
  sub: string;
}

export const MY_PERSONAL_ACCOUNT = 'My personal account';

/**
 * An existing account wins over both flags. Without one, each flag must be exactly true, so a
 * missing flag or a 1 hides the offer.
 */
export function openOffer(home: unknown): PersonalOffer {
  const { on, mayOpen, personal } = record(home);
  if (personal) return { show: true, label: MY_PERSONAL_ACCOUNT, existingUid: textOrNull(record(personal).uid) };
  return { show: on === true && mayOpen === true, label: 'Open my personal account', existingUid: null };
}

export function kindWord(kind: CompanyKind | null): string {
  return kind ? KIND_WORDS[kind] : 'Company';
}

/**
 * Entries without a valid uid are dropped first. Duplicates are sought after the mapping, because
 * myCompany puts the uids in lower case and they are compared in that form.
 */
export function myCompaniesModel(answer: unknown): MyCompany[] {
  const rows = records(record(answer).companies)
    .filter(({ uid }) => isUuid(uid))
    .map(myCompany);
  return uniqueBy(rows, ({ uid }) => uid).sort((left, right) => left.name.localeCompare(right.name));
}

function myCompany(entry: JsonRecord): MyCompany {
  // Entries that are not texts are removed before roleWord sees them.
  const roles = list(entry.roles)
    .filter((role) => typeof role === 'string')
    .map(roleWord);
  const sharePct = shareWords(entry.share_bp);
  // Only an explicit false makes someone a non-member; a missing field counts as membership.
  const member = entry.member !== false;
  return {
    uid: text(entry.uid).toLowerCase(),
    name: textOrNull(entry.name)?.trim().slice(0, NAME_MAX) || 'A company',
    kindWord: kindWord(asKind(entry.kind) ?? kindOfCompanyType(entry.type)),
    sharePct,
    roles,
    member,
    sub: joinPresent([
      roles.join(', '),
      sharePct ? `${sharePct} owned` : 'share not recorded',
      !member && 'not a member — from your ownership records',
      member && list(entry.sources).includes('relation') && 'in your ownership records',
    ]),
  };
}

/**
 * For example, 333 gives "3.33 %" and 12,000 is clamped to 10,000 and gives "100 %". Rounding to
 * whole basis points before the division leaves at most two decimals. Anything but a finite number
 * gives null.
 */
function shareWords(basisPoints: unknown): string | null {
  if (typeof basisPoints !== 'number' || !Number.isFinite(basisPoints)) return null;
  return `${Math.round(clamp(basisPoints, 0, WHOLE_IN_BASIS_POINTS)) / 100} %`;
}
