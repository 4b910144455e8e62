/** Profiles as the network service, other devices and older versions have left them. Anyone on the network can write one. */
import { uniqueBy } from '#shared/collections';
import { isKeyOf, isOneOf, isRecord, parseJson, recordOrNull } from '#shared/values';
import { type CounterpartyProfile, PROFILE_KINDS, type ProfileEvidence, type StoredProfile } from './records';

type Check = (value: unknown) => boolean;

const isText: Check = (value) => typeof value === 'string';
const isNumber: Check = (value) => Number.isFinite(value);
const orNull =
  (check: Check): Check =>
  (value) =>
    value === null || check(value);
const listOf =
  (check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.every(check);
const recordOf =
  (members: Record<string, Check>): Check =>
  (value) =>
    isRecord(value) && Object.entries(members).every(([name, check]) => check(value[name] ?? null));

/** The members on which a reader would trip if they were of another kind. */
const SHAPES = {
  legalName: orNull(isText),
  tradingName: orNull(isText),
  kind: (value) => isOneOf(value, PROFILE_KINDS),
  industry: orNull(isText),
  parentGroup: orNull(isText),
  defaultCategory: orNull(isText),
  country: orNull(isText),
  city: orNull(isText),
  address: orNull(isText),
  website: orNull(isText),
  email: orNull(isText),
  registrationNumber: orNull(isText),
  vatId: orNull(isText),
  summary: orNull(isText),
  description: orNull(isText),
  confidence: isNumber,
  sources: listOf(isText),
  evidence: listOf(recordOf({ type: isText, label: isText, url: orNull(isText) })),
  verified: isRecord,
  vies: orNull(isRecord),
  geo: orNull(recordOf({ lat: isNumber, lon: isNumber, label: isText })),
  // Whoever made the profile counted other payments.
  stats: () => false,
  model: isText,
  v: isNumber,
} satisfies Partial<Record<keyof CounterpartyProfile, Check>>;

/** Earlier versions gave the papers' numbers and counted the payments, whichever company they were of. */
function withoutNumbers(evidence: readonly ProfileEvidence[]): ProfileEvidence[] {
  const named = evidence.map(({ type, label, url }) => {
    if (type === 'bank') return { type, label: 'bank data', url };
    return { type, label: type === 'invoice' ? (label.split(' ')[0] ?? '') : label, url };
  });
  return uniqueBy(named, ({ type, label, url }) => `${type}|${label}|${url}`);
}

/** Without the members that are of the wrong shape. */
export function readProfile(stored: string | null): StoredProfile | null {
  const profile = recordOrNull(parseJson(stored));
  if (!profile) return null;
  const isSound = ([name, value]: [string, unknown]) => !isKeyOf(name, SHAPES) || SHAPES[name](value);
  const sound: StoredProfile = Object.fromEntries(Object.entries(profile).filter(isSound));
  if (!sound.evidence) return sound;
  const evidence = withoutNumbers(sound.evidence);
  return { ...sound, evidence, sources: evidence.map(({ label }) => label) };
}
