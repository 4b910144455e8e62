/*
 * Answers the interface's calls about a company: its profile, overview, seats, inbox, people and
 * departments. Arguments come over the bridge, so their declared types are not relied on: ids,
 * flags, decisions and names are checked here before the work is handed to the modules that do it.
 * Calls that decide or assign first resolve the id to a company the person belongs to, and return
 * a refusal as an answer, whereas a profile change that is not allowed throws.
 */
import type { Operations, Sender } from '#bridge/operations';
import { background } from '#core/base/background';
import { refusal } from '#core/base/refusal';
import { promptly } from '#core/base/steps';
import { assertCan, kindDenyReason } from '#core/identity/access';
import { NotAllowed } from '#core/identity/errors';
import { inbox } from '#core/payments/inbox';
import { decide, type InboxDecision, inboxDecisionOf, type OnCard } from '#core/payments/inbox/decide';
import { fromSnapshot } from '#core/store/db';
import { perCompany } from '#core/store/per-company';
import { DEPARTMENTS, type Department } from '#shared/budget/heads';
import { clippedOrNull, idOf, isOneOf, isRecord } from '#shared/values';
import {
  accountProfile,
  allAccountProfiles,
  type FullAccountProfile,
  type ProfilePatch,
  setAccountProfile,
  withChangeRights,
} from './account-profile';
import { suggestCompanyType } from './kind-suggestion';
import { overviewNeeds } from './overview/needs';
import { overviewSummary } from './overview/summary';
import { department, peopleMatrix } from './people-matrix';
import { memberCompany, NOT_MEMBER } from './rules/source';
import { seatsState } from './seats';
import { readBadges } from './seats/badges';

/** What the payment key's prompt has room for. */
const LONGEST_WORDS = 160;
/**
 * Checks the length and the characters, hex digits and hyphens, but not where the hyphens stand.
 */
const PERSON_UID = /^[\da-f-]{36}$/i;

function changeKind(mcId: number, patch: ProfilePatch): FullAccountProfile {
  // This local name hides the imported `refusal` function inside the method. The right is checked
  // before anything is written.
  const refusal = kindDenyReason(mcId);
  if (refusal) throw new NotAllowed(refusal);
  return setAccountProfile(mcId, patch);
}

export const companyOperations = {
  accountProfileGet: perCompany((_sender: Sender, id: number) => withChangeRights(accountProfile(idOf(id)))),
  accountProfilesAll: () => allAccountProfiles(),
  accountProfileSet: perCompany((_sender: Sender, id: number, patch: ProfilePatch) =>
    withChangeRights(changeKind(idOf(id), patch)),
  ),
  accountProfileSuggest: perCompany((_sender: Sender, id: number) => {
    // The right is checked before the suggestion is forced.
    assertCan(idOf(id), 'docs.add');
    return suggestCompanyType(idOf(id), { force: true });
  }),

  overviewSummary: () => promptly(fromSnapshot(overviewSummary())),
  overviewNeeds: (_sender: Sender, id: number) => overviewNeeds(idOf(id)),

  seatsState: () => seatsState(),
  // `force === true` takes nothing but the real boolean, so a stray string or number from the
  // bridge does not force a fresh read.
  badges: async (_sender: Sender, force?: boolean) => {
    const { served, rows, at } = await readBadges(force === true);
    return { served, rows, at };
  },
  inbox: (_sender: Sender, force?: boolean) => inbox(force === true),
  /** `card` is what the person was shown. */
  inboxDecide: async (_sender: Sender, id: number, decision: InboxDecision, what?: string, card?: OnCard) => {
    const company = memberCompany(id);
    if (company === null) return NOT_MEMBER;
    const sound = inboxDecisionOf(decision);
    if (!sound) return refusal('Not a decision the inbox takes');
    // The words are cut to 160 characters, and a general phrase stands in where none are left.
    const words = clippedOrNull(what, LONGEST_WORDS) ?? 'confirm this decision';
    const answer = await decide(company, sound, words, isRecord(card) ? card : null);
    // A decision changes what the badges count, so they are read afresh, but in the background:
    // the answer does not wait for it. After a refusal nothing has changed.
    if (answer.ok) background('[seats] badges', () => readBadges(true));
    return answer;
  },

  peopleMatrix: async (_sender: Sender, id: number) => {
    const company = memberCompany(id);
    return company === null ? NOT_MEMBER : peopleMatrix(company);
  },
  department: async (_sender: Sender, id: number, person: string, dept: Department | null, lead: boolean) => {
    const company = memberCompany(id);
    if (company === null) return NOT_MEMBER;
    // The order matters for the answer: membership first, then the person, then the department. A
    // null department passes.
    if (typeof person !== 'string' || !PERSON_UID.test(person)) return refusal('Not a person');
    if (dept !== null && !isOneOf(dept, DEPARTMENTS)) return refusal('Not a department');
    return department(company, person, dept, lead === true);
  },
} satisfies Operations;
