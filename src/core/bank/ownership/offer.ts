/** The network service's answer to "whose bank account is this?". */
import { nowIso } from '#shared/clock';
import { isConnectionUid } from '#shared/connection-uid';
import {
  clippedOrNull,
  isOneOf,
  isPresent,
  isUuid,
  type JsonRecord,
  oneOf,
  record,
  records,
  textOrNull,
  texts,
} from '#shared/values';
import { shortTexts, supportAddress, supportEmail } from './banking';

/** One of the person's companies that the bank's holder matches. */
export interface NamedCompany {
  /**
   * In lower case, on which offeredCompany relies when it compares.
   */
  uid: string;
  name: string;
  decision: 'accept' | 'review';
  assurance: 'strong' | 'name' | 'forced' | null;
  basis: string[];
  reasons: string[];
  /** The person may hold the company's bank connection. */
  canHold: boolean;
  /**
   * Null when the service sent none or one of the wrong form. Such a company is not offered, since
   * attaching needs the uid.
   */
  connectionUid: string | null;
  connectionKnown: boolean;
  preselect: boolean;
  /** One of the maker's administrators made the match. */
  tolvikAdmin: boolean;
}

/** The bank was being added to one company, and belongs to another of the person's. */
export interface CompanySwitch {
  fromCompanyUid: string;
  companyUid: string;
  name: string;
  canHold: boolean;
  connectionUid: string | null;
  connectionKnown: boolean;
  /**
   * How many choices the service counted, as a whole number; 1 when it gave no number.
   */
  choices: number;
}

export interface IdentifyOffer {
  status: 'found' | 'review' | 'none' | 'unknown';
  companies: NamedCompany[];
  /** Those to which the person can attach the bank. */
  offered: NamedCompany[];
  /** The uid of one of `offered`. */
  preselect: string | null;
  /**
   * Accepted companies whose connection the person may not hold. One that the person may hold but
   * that has no connection uid is neither here nor in `offered`, only in `companies`.
   */
  cannotHold: NamedCompany[];
  inReview: NamedCompany[];
  holder: { name: string | null; registrationNumber: string | null };
  switchCompany: CompanySwitch | null;
  reasons: string[];
  supportEmail: string;
  at: string;
}

/**
 * Only a literal true counts as a yes, so a missing field, 1 or "true" all mean no.
 */
function parseConnection(given: JsonRecord) {
  return {
    canHold: given.can_hold === true,
    connectionUid: isConnectionUid(given.connection_uid) ? given.connection_uid : null,
    connectionKnown: given.connection_known === true,
  };
}

function parseCompany(given: JsonRecord): NamedCompany | null {
  const { uid, decision } = given;
  // An entry without a UUID or with an unknown decision gives null and is filtered out by
  // parseIdentify, so one bad entry does not cost the others.
  if (!isUuid(uid) || !isOneOf(decision, ['accept', 'review'])) return null;
  return {
    uid: uid.toLowerCase(),
    name: clippedOrNull(given.name, 255) ?? 'this company',
    decision,
    assurance: oneOf(given.assurance, ['strong', 'name', 'forced']),
    basis: shortTexts(given.basis),
    reasons: shortTexts(given.reasons),
    ...parseConnection(given),
    preselect: given.preselect === true,
    tolvikAdmin: given.tolvik_admin === true,
  };
}

/**
 * Null when either uid is missing or malformed, which is also the result when the answer holds no
 * switch.
 */
function parseSwitch(given: JsonRecord): CompanySwitch | null {
  const { company_uid: to, from_company_uid: from, choices } = given;
  if (!isUuid(to) || !isUuid(from)) return null;
  // Choices of 2.7 become 2, and -1 becomes 0.
  return {
    fromCompanyUid: from.toLowerCase(),
    companyUid: to.toLowerCase(),
    name: clippedOrNull(given.name, 255) ?? 'another of your companies',
    ...parseConnection(given),
    choices: typeof choices === 'number' ? Math.max(0, Math.trunc(choices)) : 1,
  };
}

/**
 * Null for none and for several, so that nothing is picked where the person has a choice to make.
 */
function soleUid(companies: NamedCompany[]): string | null {
  return companies.length === 1 ? (companies[0]?.uid ?? null) : null;
}

export function parseIdentify(data: unknown): IdentifyOffer | null {
  const given = record(data);
  const status = oneOf(given.status, ['found', 'review', 'none', 'unknown']);
  // Only an unknown status makes the whole answer void; other fields fall back to null, an empty
  // list or a default.
  if (!status) return null;
  const companies = records(given.companies).map(parseCompany).filter(isPresent);
  const accepted = companies.filter(({ decision }) => decision === 'accept');
  // Attaching needs both the right to hold the connection and its uid, so `offered` asks for both.
  const offered = accepted.filter(({ canHold, connectionUid }) => canHold && connectionUid);
  const holder = record(given.holder);
  // The preselection is the one offered company that the service flagged, or else the only one
  // offered. With three offered, one flag picks that company, while two flags or none give null.
  return {
    status,
    companies,
    offered,
    preselect: soleUid(offered.filter(({ preselect }) => preselect)) ?? soleUid(offered),
    cannotHold: accepted.filter(({ canHold }) => !canHold),
    inReview: companies.filter(({ decision }) => decision === 'review'),
    holder: {
      name: clippedOrNull(holder.name, 255),
      registrationNumber: clippedOrNull(holder.registration_number, 64),
    },
    switchCompany: parseSwitch(record(given.switch_company)),
    reasons: texts(given.reasons),
    supportEmail: supportAddress(given.support) ?? supportEmail(),
    at: textOrNull(given.identified_at) ?? nowIso(),
  };
}
